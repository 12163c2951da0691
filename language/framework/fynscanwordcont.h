// FynScanWordCont: the word scanner whose words follow rules, so that they can have an apostrophe, a hyphen
// or a dot inside and nowhere else.
//
// Its definition has three lists:
//   classes   names of character classes
//   rules     what words are made of: lists of class names, see fyncharclasstree.h
//   map       pairs of a character and the name of its class; all others are separators
//
// Stored: the definition as a schema element, in the form into which it was brought to be used.
#pragma once

#include <memory>

#include "language/framework/fyncharclasses.h"
#include "language/framework/fyncharclasstree.h"
#include "language/framework/fynprotocols.h"

class FynWordContTree {
 public:
  // Takes the entry of the component as it was written, or as it was stored.
  VykMsg* build(const FynSchemaElt& entry);
  const FynSchemaElt& definition() const { return definition_; }
  // The longest text that the rules allow, cut back to where a word may end.
  void match(std::string_view text, std::size_t& position, FynWordScannerProtocol::Word& word) const;

 private:
  VykMsg* internalize();
  VykMsg* mapClasses(const FynSchemaElt& map, const FynSchemaElt& classes);

  FynSchemaElt definition_;
  FynCharClassMapper::Map classOf_{};
  FynCharClassTree tree_;
};

class FynScanWordCont final : public FynWordScannerProtocol {
 public:
  FynScanWordCont();
  VykMsg* createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) override;
  std::size_t nextWords(std::string_view text, std::size_t& position, std::span<Word> words) const override;

 protected:
  std::size_t dataSize() const override { return words_->definition().interopSize(); }
  VykMsg* storeData(FynPackedBuffer& out) const override { return words_->definition().interopStore(out); }
  VykMsg* restoreData(const VykSearchPath& path, FynPackedBuffer& in) override;

 private:
  VykMsg* build(const FynSchemaElt& entry);

  std::unique_ptr<FynWordContTree> words_;
};
