/*
 * Checks the dictionary from a given word on, in strides of random length, and if asked the
 * postings of each word it stops at, and their documents. verifyWords holds the current key and
 * value and leads through verifyPostings to verifyPosting. Errors don't end the work at once: they
 * are counted by addError, and mustStop, asked in each loop, ends it after an interruption or too
 * many of them. Where the dictionary can't be read, passOver looks for the next word that can.
 */
#include "database/fynindexverifier.h"

#include <algorithm>
#include <ctime>
#include <random>

#include "index/fynindexwords.h"
#include "index/fynterm.h"
#include "platform/fynhost.h"
#include "resources/iss.h"

namespace {

constexpr std::int32_t enoughErrors = 30, wordsBetweenProgress = 100;

}  // namespace

FynIndexVerifier::Result FynIndexVerifier::verify(std::string_view firstWord, std::int32_t step,
                                                  std::int32_t most) {
  // Both limits have to be set before the words, since verifyPosting measures documents and fields
  // against them.
  highestDocument_ = database_.locations().highestId();
  fields_ = static_cast<std::int32_t>(database_.fields().size());
  const bool checksWords = has(words) || checksPostings();
  // The step is at least 1 because it is a divisor and the upper end of the random distance.
  if (checksWords) verifyWords(firstWord, std::max(step, 1), most);
  document_ = {};
  if (errors_ >= enoughErrors && !has(allErrors)) {
    database_.handler().warning(FynSystemString(tooManyErrorsLine).view());
  } else if (has(tellsProgress)) {
    database_.handler().information(FynSystemString(verifiedLine).view(), errors_, warnings_);
  }
  return result_;
}

bool FynIndexVerifier::mustStop() {
  // The interruption stays in result_, so the loop over the words ends too after the one over the
  // postings has.
  if (interrupt_.isAsked()) result_ = interrupted;
  return result_ == interrupted || (errors_ >= enoughErrors && !has(allErrors));
}

template <typename... Arguments>
void FynIndexVerifier::addError(std::int32_t number, const Arguments&... arguments) {
  database_.handler().internal(number, arguments...);
  ++errors_;
  result_ = errors;
}

void FynIndexVerifier::addError(VykMsg* cause) {
  VykReportWarning(cause);
  ++errors_;
  result_ = errors;
}

void FynIndexVerifier::passOver(VykMsg* cause, std::string& key, std::string& value) {
  const std::string_view lost = database_.index().dictionary().lastKeyLost();
  // Reading goes on from the key that was lost. One that lies before the present key isn't used,
  // as it would lead back to words already passed.
  FynIndexWords words(database_.index(), lost < key ? std::string_view() : lost);
  // Each further failure is an error of its own. If no word is left the key comes back empty, and
  // that ends the loop in verifyWords.
  for (; cause && !mustStop(); cause = words.key().empty() ? nullptr : words.next()) addError(cause);
  key = words.key();
  value = words.value();
}

VykMsg* FynIndexVerifier::current(std::string& key, std::string& value) {
  std::string_view itsKey, itsValue;
  VykMsg* cause = database_.index().current(itsKey, itsValue);
  // Copied, so that they don't depend on what is read from the index later. Both are set even when
  // a failure is returned.
  key = itsKey;
  value = itsValue;
  return cause;
}

VykMsg* FynIndexVerifier::findFirst(std::string_view word, std::string& key, std::string& value) {
  FynTextBuffer text(word);
  if (VykMsg* cause = database_.languageSystem().canonize(text)) return cause;
  std::string wanted;
  if (VykMsg* cause = database_.languageSystem().sortableKey(text.view(), wanted, fynLongestKey))
    return cause;
  std::string_view found;
  // The value found isn't used: what matters is the place in the index, which current then reads.
  // The key there may be another than the wanted one.
  if (VykMsg* cause = database_.index().find(word.empty() ? std::string() : wanted, found)) return cause;
  if (VykMsg* cause = current(key, value)) return cause;
  if (!word.empty() && key != wanted && has(tellsProgress)) {
    database_.handler().information(FynSystemString(otherStartLine).view(), database_.wordOf(key));
  }
  return nullptr;
}

void FynIndexVerifier::verifyWords(std::string_view firstWord, std::int32_t step, std::int32_t most) {
  std::string key, value, previous;
  if (VykMsg* cause = findFirst(firstWord, key, value)) passOver(cause, key, value);
  std::uint32_t position = 0;
  static_cast<void>(database_.index().tell(position));  // it stays 0 where words can't be counted
  // Rounded up: 1000 words from position 0 with step 3 give 1002 / 3 = 334. The distances drawn
  // below are 3 at most, so more words than that may be checked.
  const std::int64_t planned = (std::int64_t{database_.index().numWords()} - position + step - 1) / step;
  if (has(tellsProgress)) database_.handler().information(FynSystemString(plannedLine).view(), planned);
  const bool showsProgress = has(tellsProgress) && !FynSystemYes(noProgressLine);

  std::minstd_rand random(static_cast<std::minstd_rand::result_type>(std::time(nullptr)));
  // With step 1 the distance can only be 1, and no word is left out. Otherwise the seed makes runs
  // at different times choose different words.
  std::uniform_int_distribution<std::int32_t> distance(1, step);
  for (std::int32_t done = 0; !key.empty() && (most <= 0 || done < most) && !mustStop(); ++done) {
    if (showsProgress && done % wordsBetweenProgress == 0) {
      database_.handler().information(FynSystemString(verifyingLine).view(), done,
                                      done * std::int64_t{100} / std::max<std::int64_t>(planned, 1));
    }
    const std::string word = database_.wordOf(key);
    // Keys have to rise strictly, so a repeated key is an error as well. The first one passes,
    // because `previous` is still empty.
    if (key <= previous) addError(1295, word, database_.wordOf(previous));
    if (database_.index().count(value) != 0) {
      if (checksPostings()) verifyPostings(word, value);
    } else {
      if (!has(noWarnings)) database_.handler().internal(1296);
      // A word without postings is only a warning: it doesn't count towards the limit of errors,
      // and std::max keeps a result that ranks higher.
      ++warnings_;
      result_ = std::max(result_, onlyWarnings);
    }
    previous = key;
    VykMsg* cause = database_.index().seek(distance(random), 1);
    // The end of the dictionary arrives as a message too, and must not be taken for a failure.
    if (VykResultCode(cause) == ISS_BTREENODE_EOT) return;
    if (!cause) cause = current(key, value);
    if (cause) passOver(cause, key, value);
  }
}

// A list that is not in order, or has a posting twice, can't be read.
void FynIndexVerifier::verifyPostings(const std::string& word, std::string_view value) {
  std::unique_ptr<FynPostingList> list;
  VykMsg* cause = database_.index().postings(value, nullptr, list);
  const posting* p = nullptr;
  if (!cause) cause = list->next(p);
  posting last;
  for (std::int32_t number = 0; !cause && p && !mustStop(); ++number) {
    // What an older text left in a document stands among places of later paragraphs, or of earlier ones.
    if (p->doc == last.doc && p->field == last.field && p->segment < last.segment) {
      addError(1299, word, number, list->total(), p->doc, p->field, p->position, last.doc, last.field,
               last.position);
    }
    verifyPosting(word, number, *p);
    last = *p;
    cause = list->next(p);
  }
  // Also the way out when mustStop ended the loop; only a failure to read is added here, followed
  // by the word it belongs to.
  if (!cause) return;
  addError(cause);
  database_.handler().warning("Error on word <%s>", word);
}

void FynIndexVerifier::verifyPosting(const std::string& word, std::int32_t number, const posting& p) {
  if (p.doc == 0 || p.doc > highestDocument_) {
    addError(1300, number, word);
  } else if (p.field > fields_) {
    // A posting gets one error at most, and a document out of range is never opened.
    addError(1301, p.field, number, word);
  } else if (has(documents)) {
    // The view is kept from call to call, so a run of postings in one document opens it once. If
    // it can't be opened, each of them is an error.
    if (p.doc != openedDocument_) {
      openedDocument_ = p.doc;
      document_ = database_.openDocView(p.doc, FynRecordMixin::PROTOCOL, "FYN_ASCII_POL");
    }
    if (!document_) addError(1302, p.doc, number, word);
  }
}
