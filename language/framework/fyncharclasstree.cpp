/*
 * Builds a graph of character classes from word rules and reshapes it so that a word can be
 * followed from node to node by its classes alone. addRule() hangs each rule below the root as a
 * chain of new nodes. optimize() then merges, shortcuts and links these chains in four passes,
 * each repeated until it changes nothing. The tree owns the nodes, while the edges are plain
 * pointers that may share a node or lead back to it. All rules should be added before optimizing,
 * since a new rule again starts a chain of its own.
 */
#include "language/framework/fyncharclasstree.h"

#include <algorithm>

#include "language/framework/fyncharclasses.h"
#include "platform/fyntextbuffer.h"
#include "resources/lss.h"

FynCharClassNode* FynCharClassNode::childWithCode(std::uint8_t code) const {
  for (FynCharClassNode* child : children_) {
    if (child->code_ == code) return child;
  }
  return nullptr;
}

bool FynCharClassNode::hasChild(const FynCharClassNode* node) const {
  return std::find(children_.begin(), children_.end(), node) != children_.end();
}

// Compares nodes and not classes, so two children of the same class can stand side by side until
// they are merged or dropped.
bool FynCharClassNode::addChild(FynCharClassNode* node) {
  if (hasChild(node)) return false;
  children_.push_back(node);
  return true;
}

bool FynCharClassNode::addChildrenFrom(const FynCharClassNode& other) {
  bool changed = false;
  // With |= the call is made for each child, even after one of them has changed something.
  for (std::size_t i = 0; i < other.children_.size(); ++i) changed |= addChild(other.children_[i]);
  return changed;
}

// Rules with a common beginning share its nodes.
bool FynCharClassNode::mergeSiblings() {
  // The rules "A" and "A B" first give two children A. The first keeps its end mark and takes over
  // B, and the second is unlinked; its memory stays with the tree, as other nodes may still point
  // to it.
  const std::size_t before = children_.size();
  for (std::size_t i = 0; i < children_.size(); ++i) {
    for (std::size_t j = i + 1; j < children_.size();) {
      FynCharClassNode *const kept = children_[i], *const merged = children_[j];
      if (kept->code_ != merged->code_) {
        ++j;
        continue;
      }
      // In this order: this node may be the one that is kept, and the merged one its own child.
      kept->addChildrenFrom(*merged);
      kept->canEnd_ |= merged->canEnd_;
      children_.erase(children_.begin() + static_cast<std::ptrdiff_t>(j));
    }
  }
  return children_.size() != before;
}

// A class that follows itself repeats in one node.
bool FynCharClassNode::absorbRepeats() {
  // For the rule "A A", the first A drops the second, takes its end mark and gets an edge to
  // itself, so it then allows A, AA and longer runs.
  std::vector<const FynCharClassNode*> absorbed;
  for (std::size_t i = 0; i < children_.size();) {
    const FynCharClassNode* const child = children_[i];
    if (child == this || child->code_ != code_) {
      ++i;
      continue;
    }
    children_.erase(children_.begin() + static_cast<std::ptrdiff_t>(i));
    // A child with an edge to itself comes back with its own children. It is removed again but not
    // expanded twice, or the loop would not end.
    if (std::find(absorbed.begin(), absorbed.end(), child) != absorbed.end()) continue;
    absorbed.push_back(child);
    addChildrenFrom(*child);
    canEnd_ |= child->canEnd_;
  }
  if (!absorbed.empty()) addChild(this);
  return !absorbed.empty();
}

// A child that completes a rule goes on as the rules that begin with its class.
bool FynCharClassNode::linkContinuations(const FynCharClassNode& root) {
  // With the rules "A B" and "B C", the B below A completes its rule and so takes over C from the
  // B below the root: A B C becomes a word.
  bool changed = false;
  for (std::size_t i = 0; i < children_.size(); ++i) {
    FynCharClassNode* const child = children_[i];
    FynCharClassNode* const start = root.childWithCode(child->code_);
    if (child == this || !child->canEnd_ || !start || start == this) continue;
    // If the node below the root can end as well, it can stand in for the child: it receives the
    // child's successors and the edge moves to it.
    if (start->canEnd_ && !hasChild(start)) {
      start->addChildrenFrom(*child);
      // Stepping back makes the loop visit the element that moved into this slot. At index 0 the
      // unsigned value wraps around, and the loop's increment brings it back to 0.
      children_.erase(children_.begin() + static_cast<std::ptrdiff_t>(i--));
      children_.push_back(start);
      changed = true;
    } else {
      changed |= child->addChildrenFrom(*start);
    }
  }
  return changed;
}

bool FynCharClassNode::dropDuplicates() {
  return std::erase_if(children_, [this](const FynCharClassNode* child) {
           return childWithCode(child->code_) != child;
         }) > 0;
}

// After an error the nodes made so far stay in the tree, but the unfinished chain gets no end
// mark.
VykMsg* FynCharClassTree::addRule(const FynSchemaElt& rule, const FynSchemaElt& classes) {
  FynCharClassNode* last = nullptr;
  for (const FynSchemaElt& item : FynSchemaEltIterator(rule)) {
    const VykString name = item.string();
    if (name.view().starts_with('*')) {
      if (!last) return VykError(LSS_WORDCONT_WILDCARD);
      // The edge to itself is the repeat: a further character of this class stays in the node.
      last->addChild(last);
      continue;
    }
    const FynSchemaElt code = classes.lookup(name);
    if (code.isNil()) {
      FynTextBuffer text;
      rule.writeText(text, 0);
      return VykError(LSS_CHARCLASSNAME, "FynCharClassTree", name, text.view());
    }
    if (code.number() == FynCharClassNames::endRule) break;
    if (code.number() < 0 || code.number() >= static_cast<std::int32_t>(FynCharClassNames::most)) {
      return VykError(LSS_TBLDTOK_CLASSCODE_VALUE, name, code.number());
    }
    // Each node is allocated on its own, so the pointers in the edges stay valid when the vector
    // grows.
    nodes_.push_back(std::make_unique<FynCharClassNode>(static_cast<std::uint8_t>(code.number())));
    (last ? last : &root_)->addChild(nodes_.back().get());
    last = nodes_.back().get();
  }
  // An empty rule marks nothing, so the root itself cannot end a word.
  if (last) last->canEnd_ = true;
  return nullptr;
}

template <typename Change>
void FynCharClassTree::settle(Change&& change) {
  for (bool changed = true; changed;) {
    changed = false;
    // A new number makes the marks of the last round stale without clearing them. Without marks,
    // the walk would not end in a graph with cycles.
    ++visit_;
    std::vector<FynCharClassNode*> open{&root_};
    while (!open.empty()) {
      FynCharClassNode* const node = open.back();
      open.pop_back();
      if (node->visit_ == visit_) continue;
      node->visit_ = visit_;
      changed |= change(*node);
      // Read after the change, so the walk follows the new edges. The reverse order puts the first
      // child on top of the stack.
      open.insert(open.end(), node->children_.rbegin(), node->children_.rend());
    }
  }
}

// Merging comes first and includes the root, so that linkContinuations() finds a single node for
// each class that begins a word. Taking over children in the later passes can put two of the same
// class below a node again, which the last pass clears up.
void FynCharClassTree::optimize() {
  const auto belowRoot = [this](auto&& change) {
    settle([&](FynCharClassNode& node) { return &node != &root_ && change(node); });
  };
  settle([](FynCharClassNode& node) { return node.mergeSiblings(); });
  belowRoot([](FynCharClassNode& node) { return node.absorbRepeats(); });
  belowRoot([this](FynCharClassNode& node) { return node.linkContinuations(root_); });
  belowRoot([](FynCharClassNode& node) { return node.dropDuplicates(); });
}
