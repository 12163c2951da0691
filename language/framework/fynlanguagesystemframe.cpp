/*
 * Builds a language system out of its components, stores and restores it, and turns text into
 * tokens with it. createFromDef and restoreData both go through eachComponent: they make a
 * component, let adopt take its character width and locale, load it, and put it in its member only
 * when all that succeeded. The required ones must be in place before text is passed in, since
 * scanning does not test for them. scanTokens finds the words and processTokens refines them in
 * the same list. parts_, split_ and stems_ are working state kept between calls, so two scans must
 * not run on one object at once.
 */
#include "language/framework/fynlanguagesystemframe.h"

#include <algorithm>
#include <array>

#include "language/framework/fyncomponentmanager.h"
#include "resources/lss.h"
#include "resources/schema.h"
#include "schema/fynschema.h"

FynLanguageSystemFrame::FynLanguageSystemFrame()
    : FynLanguageSystemFrame(OLI_SUBPROTO_LSS_StdFrameWork, LSS_Standard8Bit_NAME, LSS_Standard8Bit_INFO) {}

// The stem table gets its 1024 places here and keeps that size, as stem() takes the remainder by
// it to choose a place.
FynLanguageSystemFrame::FynLanguageSystemFrame(std::int32_t subProtocol, std::int32_t name, std::int32_t info)
    : FynLanguageSystem(subProtocol, name, info), stems_(1024) {}

// The locale is read first so that what the definition says wins over what adopt() finds in the
// components. The defaults come last, for what neither of them has settled.
VykMsg* FynLanguageSystemFrame::createFromDef(const VykSearchPath& path, const FynSchemaElt& definition) {
  const FynSchemaElt& settings = definition.value();
  const auto text = [&](std::int32_t key) { return settings.lookup(FynSchemaKey(key)).string(); };
  locale_ = {text(SCHEMA_KEY_Language), text(SCHEMA_KEY_Territory), text(SCHEMA_KEY_Charset)};

  VykMsg* message = eachComponent(*this, [&](auto& component, std::int32_t key, std::int32_t, Need need) {
    return create(component, path, settings, key, need);
  });
  // The word scanner reports offsets into the text, and scanTokens checks that the buffer kept its
  // length, so a canonizer that can change the number of bytes is refused here rather than at the
  // first scan.
  if (!message && preCanonizer_ && preCanonizer_->changesSize()) {
    const FynProtocolInfo& info = preCanonizer_->protocolInfo();
    message = VykError(LSS_PRECAN_SIZECHANGE, info.name, info.subProtocol);
  }
  // Both calls hand out this system, so they wait until every component is in its member: the stop
  // words are read in the system's canonical form, which takes the canonizers.
  if (!message) message = stemmer_->setLanguageSystem(*this);
  if (!message) message = stopWordList_->bind(*this);
  if (message) return message;

  // The default territory goes with the default language only. A definition that names a language
  // but no territory keeps the territory empty instead of getting one that belongs to another
  // language.
  if (locale_.language.empty()) {
    locale_.language = VykResultString(LSS_DEFAULT_LocaleLanguage, true);
    if (locale_.territory.empty()) locale_.territory = VykResultString(LSS_DEFAULT_LocaleTerritory, true);
  }
  if (locale_.charset.empty()) locale_.charset = VykResultString(LSS_DEFAULT_LocaleCharSet, true);
  return nullptr;
}

namespace {

// The protocol that serves under a definition key; most keys are the name of the protocol.
std::int32_t protocolOf(std::int32_t key) {
  return key == SCHEMA_KEY_PreCanonizer || key == SCHEMA_KEY_PostCanonizer ? OLI_PROTO_LSS_Canonizer : key;
}

}  // namespace

// Makes one component from its entry in the settings. A missing entry is an error only for a
// required component; an optional one then stays null, which the other methods read as a step to
// leave out.
template <typename Component>
VykMsg* FynLanguageSystemFrame::create(VykPointer<Component>& component, const VykSearchPath& path,
                                       const FynSchemaElt& settings, std::int32_t key, Need need) {
  const VykString keyText = VykResultString(key, true), protocol = VykResultString(protocolOf(key), true);
  const FynSchemaElt entry = settings.findEntry(keyText);
  if (entry.isEmpty())
    return need == optional ? nullptr : VykError(LSS_MISSING_SCHEMA_FOR_PROTOCOL, keyText, protocol);
  // Positions in a schema list count from 1, so this is the first element of the entry's value:
  // the subprotocol, which together with the protocol selects the class to make.
  const FynSchemaElt& subProtocol = entry.value().at(1);
  if (subProtocol.isEmpty()) return VykError(LSS_MISSING_SUBPROTOCOL, protocol);

  FynProtocolInfo wanted;
  wanted.protocol = protocol;
  wanted.subProtocol = subProtocol.string();
  VykPointer<Component> made;
  if (VykMsg* message = FynGetComponentManager().make(wanted, made)) return message;
  // Comes before createFromDef, so the first component has already settled the character width
  // when it and the later ones are loaded and checked.
  if (VykMsg* message = adopt(*made)) return message;
  VykMsg* cause = made->createFromDef(path, entry);
  if (!cause) cause = checkCompatible(*made);
  // A failure while loading or in the compatibility check is wrapped with the identification and
  // version of the component, and `made` is dropped without ever reaching the member.
  if (cause) {
    const FynProtocolInfo& info = made->protocolInfo();
    return VykError(cause, LSS_CREATEFROMDEF, info.protocol, info.subProtocol, info.majorVersion,
                    info.minorVersion);
  }
  component = made;
  return nullptr;
}

// The first component settles the width of the characters; each may fill in what the definition leaves open.
VykMsg* FynLanguageSystemFrame::adopt(const FynLangSysRTTI& component) {
  // A maximum of 0 means that no component has been seen yet. A first component with 1 and 2 bytes
  // is accepted; one with 0 and 1, or with 2 and 1, is refused. Later components leave the two
  // values as they are.
  if (maxBytesPerChar_ == 0) {
    minBytesPerChar_ = component.minBytesPerChar();
    maxBytesPerChar_ = component.maxBytesPerChar();
    if (minBytesPerChar_ == 0 || minBytesPerChar_ > maxBytesPerChar_) {
      return VykError(LSS_INVALID_CHARSIZES, component.protocolInfo().name, minBytesPerChar_,
                      maxBytesPerChar_);
    }
  }
  const FynLocale other = component.locale();
  // Language and territory are taken as a pair from the first component that has a language, even
  // if the definition gave a territory alone, so the two do not come from different sources. The
  // character set is filled in separately.
  if (locale_.language.empty() && !other.language.empty()) {
    locale_.language = other.language;
    locale_.territory = other.territory;
  }
  if (locale_.charset.empty()) locale_.charset = other.charset;
  return nullptr;
}

// The order of these calls is the order of the stored form, so moving, adding or removing one
// makes data that is already stored unreadable. The string operations come first and thereby
// settle the character width. After the first message the remaining calls do nothing.
template <typename Self, typename Visit>
VykMsg* FynLanguageSystemFrame::eachComponent(Self& self, Visit&& visit) {
  VykMsg* message = visit(self.stringOps_, OLI_PROTO_LSS_StringOps, SCHEMA_KEY_StringOps, required);
  const auto next = [&](auto& component, std::int32_t key, std::int32_t name, Need need) {
    if (!message) message = visit(component, key, name, need);
  };
  // The two canonizers share one protocol, so each goes by its own schema key; protocolOf() turns
  // that key back into the protocol.
  next(self.preCanonizer_, SCHEMA_KEY_PreCanonizer, SCHEMA_KEY_PreCanonizer, optional);
  next(self.wordScanner_, OLI_PROTO_LSS_WordScanner, SCHEMA_KEY_Tokenizer, required);
  next(self.postCanonizer_, SCHEMA_KEY_PostCanonizer, SCHEMA_KEY_PostCanonizer, optional);
  next(self.stemmer_, OLI_PROTO_LSS_Stemmer, SCHEMA_KEY_Stemmer, required);
  next(self.decompounder_, OLI_PROTO_LSS_Decompounder, SCHEMA_KEY_Decompounder, optional);
  next(self.cognateGenerator_, OLI_PROTO_LSS_CognateGenerator, SCHEMA_KEY_CognateGenerator, optional);
  next(self.collator_, OLI_PROTO_LSS_Collator, SCHEMA_KEY_Collator, required);
  next(self.stopWordList_, OLI_PROTO_LSS_StopWordList, SCHEMA_KEY_StopWordList, required);
  next(self.paragraphScanner_, OLI_PROTO_LSS_ParagraphScan, SCHEMA_KEY_ParagraphScan, required);
  return message;
}

// Has to add up exactly what storeData writes: the three strings, then 4 bytes of size for each
// component and its content. One of 20 bytes counts as 24, an absent one as 4.
std::size_t FynLanguageSystemFrame::dataSize() const {
  std::size_t size = qoPackStringSize(locale_.language) + qoPackStringSize(locale_.territory) +
                     qoPackStringSize(locale_.charset);
  eachComponent(*this, [&](const auto& component, auto...) -> VykMsg* {
    size += 4 + (component ? component->storedSize() : 0);
    return nullptr;
  });
  return size;
}

// Writes the size before each component, 0 for an absent one, because restore() needs it to tell
// whether the component read just what belongs to it.
VykMsg* FynLanguageSystemFrame::storeData(FynPackedBuffer& out) const {
  qoPackPutString(qoPackPutString(qoPackPutString(out, locale_.language), locale_.territory),
                  locale_.charset);
  return eachComponent(*this, [&](const auto& component, auto...) {
    qoPackPutU32(out, component ? static_cast<std::uint32_t>(component->storedSize()) : 0);
    return component ? component->storeOn(out) : nullptr;
  });
}

// Reads in the order of storeData. The stemmer is given the system again, as a pointer to it
// cannot be stored; the stop-word list is not bound again, since it brings its words along.
VykMsg* FynLanguageSystemFrame::restoreData(const VykSearchPath& path, FynPackedBuffer& in) {
  qoPackGetString(qoPackGetString(qoPackGetString(in, locale_.language), locale_.territory), locale_.charset);
  if (!in.ok() || in.left() == 0) return VykError(LSS_INBUFF_EMPTY);
  VykMsg* message = eachComponent(*this, [&](auto& component, std::int32_t, std::int32_t name, Need need) {
    return restore(component, path, in, name, need);
  });
  return message ? message : stemmer_->setLanguageSystem(*this);
}

template <typename Component>
VykMsg* FynLanguageSystemFrame::restore(VykPointer<Component>& component, const VykSearchPath& path,
                                        FynPackedBuffer& in, std::int32_t name, Need need) {
  const auto missing = [&](VykMsg* cause) {
    return VykError(cause, LSS_MISSING_STORED_COMPONENT, VykResultString(name, true));
  };
  std::int32_t size = 0;
  qoPackGetI32(in, size);
  if (!in.ok()) return missing(VykError(LSS_INBUFF_EMPTY));
  if (size < 0) return missing(VykError(LSS_NEG_STOREDSIZE, size));
  // A size of 0 is how storeData marks an absent component, which is acceptable only where the
  // component is optional.
  if (size == 0) return need == optional ? nullptr : missing(VykError(LSS_COMPONENT_NOTSTORED));
  if (static_cast<std::size_t>(size) > in.left()) return missing(VykError(LSS_INBUFF_EMPTY));

  // The identification is read ahead only to learn which class to make. The cursor then goes back,
  // because the component's own restoreFrom starts with that same identification.
  const std::size_t start = in.cursor();
  FynProtocolInfo stored;
  stored.restoreFrom(in);
  if (stored.protocol.empty() || stored.subProtocol.empty())
    return missing(VykError(LSS_NO_STORED_PROTOCOLINFO));
  in.seek(start);
  VykPointer<Component> made;
  if (VykMsg* cause = FynGetComponentManager().make(stored, made)) return missing(cause);
  if (VykMsg* cause = adopt(*made)) return missing(cause);
  if (VykMsg* cause = made->restoreFrom(path, in)) return missing(cause);
  // A component that reads more or less than its size would leave the cursor in the wrong place
  // for the next one. With a size of 100, reading 90 bytes gives the message for too little and
  // 110 the one for too much.
  const std::size_t used = in.cursor() - start;
  if (used != static_cast<std::size_t>(size)) {
    const bool tooMuch = used > static_cast<std::size_t>(size);
    return missing(VykError(tooMuch ? LSS_COMPONENT_USEDTOOMUCH : LSS_COMPONENT_USEDTOOLITTLE,
                            made->protocolInfo().name, used, size));
  }
  component = made;
  return nullptr;
}

// Checks the canonizer's promise on every call: length and position must be as before, or offsets
// into the text would no longer fit. Each further message takes the one before as its cause, so
// none is lost.
VykMsg* FynLanguageSystemFrame::precanonize(FynTextBuffer& text) {
  const std::int32_t length = text.length();
  VykMsg* message = preCanonizer_->canonize(text);
  if (text.length() != length)
    message = VykError(message, LSS_PRESCAN_CHANGED_BUFFER_LENGTH, length, text.length());
  if (text.position() > 0) message = VykError(message, LSS_CANONIZER_CHANGED_BUFFER_CURRENT);
  return message;
}

// Can be called again on the same buffer to go on where a full token list stopped it, as the
// position reached is written back to the text.
VykMsg* FynLanguageSystemFrame::scanTokens(FynTextBuffer& text, FynTokenList& tokens,
                                           std::int32_t& firstTruncated, unsigned flags) {
  tokens.rewind();
  firstTruncated = -1;
  // Canonizing runs from the position to the end, so the call at position 0 treats the whole text
  // and later calls must not repeat it.
  if (preCanonizer_ && text.position() == 0) {
    if (VykMsg* message = precanonize(text)) return message;
  }

  const std::string_view bytes = text.view();
  auto position = static_cast<std::size_t>(text.position());
  bool maybeTruncated = false;
  VykMsg* message = nullptr;
  const auto add = [&](std::size_t from, std::size_t to, unsigned kind) {
    message = tokens.next().take(*this, kind, bytes, from, to);
  };
  std::array<FynWordScannerProtocol::Word, 64> words;
  while (!message && position < bytes.size() && tokens.room() > 0) {
    std::size_t start = position;
    // A word makes two tokens with the delimiters before it.
    const std::size_t most = (flags & keepDelimiters) ? 1 : std::min(tokens.room(), words.size());
    // The batch is limited by the room left: with room for 10 tokens at most 10 words are asked
    // for, with room for 200 the array's 64. Where delimiters are kept it is one word, and the
    // room is looked at again after each.
    const std::size_t found = wordScanner_->nextWords(bytes, position, std::span(words).first(most));
    for (std::size_t i = 0; !message && i < found; ++i) {
      const FynWordScannerProtocol::Word& word = words[i];
      if ((flags & keepDelimiters) && start < word.start) add(start, word.start, FynToken::delimiters);
      // An empty word adds no token, but its start still closes the delimiters before it. In "ab
      // " the word is 0 to 2, and an empty one at 4 makes the blanks from 2 to 4 a delimiter
      // token.
      if (!message && word.start < word.end) {
        maybeTruncated |= word.maybeTruncated;
        add(word.start, word.end, FynToken::indexTerm | (word.maybeTruncated ? FynToken::maybeTruncated : 0));
      }
      start = word.end;
    }
  }
  text.position(static_cast<std::int32_t>(position));
  if (!message) message = processTokens(tokens, flags);
  // Looked up only now because removing stop words and splitting compounds shift the places of the
  // tokens.
  for (std::size_t i = 0; maybeTruncated && !message && i < tokens.count() && firstTruncated < 0; ++i) {
    if (tokens[i].is(FynToken::maybeTruncated)) firstTruncated = static_cast<std::int32_t>(i);
  }
  return message;
}

// One step after the other for all words: the processor then works on several words at a time. It cannot
// guess which of them are stop words, so nothing that is done for each branches on that.
VykMsg* FynLanguageSystemFrame::processTokens(FynTokenList& tokens, unsigned flags) {
  // Comes before the stop words are marked, since the list holds them in canonical form and would
  // miss a word that is not yet in it.
  for (std::size_t i = 0; postCanonizer_ && i < tokens.count(); ++i) {
    if (VykMsg* message = postCanonizer_->canonize(tokens[i].text())) return message;
  }
  markStopWords(tokens, flags);
  if ((flags & decompoundWords) && decompounder_) {
    if (VykMsg* message = splitCompounds(tokens, flags)) return message;
  }
  for (std::size_t i = 0; i < tokens.count(); ++i) {
    FynToken& token = tokens[i];
    std::uint32_t value = 0;
    const bool isNumber = stringOps_->parseUnsigned(token.view(), value);
    // The bitwise & evaluates both sides and so avoids a branch per word. Delimiters and stop
    // words are not index terms and never count as numbers.
    token.set(FynToken::number, isNumber & token.is(FynToken::indexTerm));
    if ((flags & stemWords) && token.is(FynToken::indexTerm) && !token.is(FynToken::stemmed)) {
      if (VykMsg* message = stem(token)) return message;
    }
  }
  return nullptr;
}

// Looks the word up in the table before it asks the stemmer. Each hash has one place, so a new
// word simply overwrites an older one there.
VykMsg* FynLanguageSystemFrame::stem(FynToken& token) {
  FynTextBuffer& text = token.text();
  // Head and length are taken before stemming, because the stemmer changes the text in place and
  // the table needs the word as it was.
  const FynWordHead word = FynWordHead::of(text);
  const std::int32_t length = text.length();
  KnownStem& known = stems_[word.hash() % stems_.size()];
  if (known.word == word && known.wordLength == length) {
    token.set(FynToken::stemmed, known.isStemmed);
    return known.stem.putInto(text, known.stemLength);
  }
  if (isStemmable(token.view())) {
    if (VykMsg* message = stemmer_->stem(token)) return message;
  }
  constexpr std::int32_t most = sizeof word;
  // Only a word that fits into the head whole, along with its stem, is kept; a longer one could
  // not be told from others with the same beginning, nor its stem be put back. Words that are not
  // stemmable are kept too, with their text unchanged.
  if (length <= most && text.length() <= most) {
    known = {word, FynWordHead::of(text), length, text.length(), token.is(FynToken::stemmed)};
  }
  return nullptr;
}

void FynLanguageSystemFrame::markStopWords(FynTokenList& tokens, unsigned flags) const {
  for (std::size_t i = 0; i < tokens.count(); ++i) {
    FynToken& token = tokens[i];
    // An empty token, such as canonizing may leave behind, counts as a stop word. The flag then
    // takes away indexTerm, so such a token is neither split, counted as a number nor stemmed.
    const bool isStopWord = token.view().empty() | stopWordList_->isStopWord(token.text());
    token.set(FynToken::stopWord, isStopWord);
    token.set(FynToken::indexTerm, token.is(FynToken::indexTerm) & !isStopWord);
  }
  if (flags & keepStopWords) return;
  // A stop word at the end of the text stays, since it may be only the beginning of a longer word:
  // "the" could go on as "theory".
  tokens.removeIf([](const FynToken& token) {
    return token.is(FynToken::stopWord) && !token.is(FynToken::maybeTruncated);
  });
}

VykMsg* FynLanguageSystemFrame::splitCompounds(FynTokenList& tokens, unsigned flags) {
  split_.rewind();
  VykMsg* message = nullptr;
  for (std::size_t i = 0; !message && i < tokens.count(); ++i) message = addSplit(tokens[i], flags);
  // Exchanges the two lists instead of copying tokens; the old ones stay in split_ until the next
  // call rewinds it.
  tokens.swapTokens(split_);
  return message;
}

// Splits from the front: all parts but the last go to split_, and the last becomes the word of the
// next round. If 12 bytes come apart into 5 and 7, the 7 are tried again, but a last part that is
// not shorter than 7 ends the loop.
VykMsg* FynLanguageSystemFrame::addSplit(FynToken& word, unsigned flags) {
  // The last part may be a compound itself, but only a shorter one: or this would never end.
  for (std::size_t length = SIZE_MAX; word.is(FynToken::indexTerm) && word.view().size() < length;) {
    length = word.view().size();
    if (VykMsg* message = decompound(word, parts_)) return message;
    if (parts_.count() < 2) break;
    markStopWords(parts_, flags);
    // Every part was a stop word that is not to be kept, so the compound leaves no token at all.
    if (parts_.count() == 0) return nullptr;
    for (std::size_t i = 0; i + 1 < parts_.count(); ++i) split_.next().swap(parts_[i]);
    word.swap(parts_[parts_.count() - 1]);
  }
  split_.next().swap(word);
  return nullptr;
}

VykMsg* FynLanguageSystemFrame::canonize(FynTextBuffer& text) {
  VykMsg* message = preCanonizer_ ? preCanonizer_->canonize(text) : nullptr;
  return message || !postCanonizer_ ? message : postCanonizer_->canonize(text);
}

VykMsg* FynLanguageSystemFrame::sortableKey(std::string_view text, std::string& key, std::size_t maximum) {
  return collator_->sortableKey(text, key, maximum);
}

VykMsg* FynLanguageSystemFrame::textFromKey(std::string_view key, FynTextBuffer& text) {
  return collator_->textFromKey(key, text);
}

// The key does not say whether it was made from a stem, so the caller has to; the number flag is
// worked out anew from the text.
VykMsg* FynLanguageSystemFrame::tokenFromKey(std::string_view key, bool stemmed, FynToken& token) {
  token.reset(this);
  if (VykMsg* message = collator_->textFromKey(key, token.text())) return message;
  std::uint32_t value = 0;
  token.set(FynToken::stemmed, stemmed);
  token.set(FynToken::indexTerm, true);
  token.set(FynToken::number, stringOps_->parseUnsigned(token.view(), value));
  return nullptr;
}

bool FynLanguageSystemFrame::isStemmable(std::string_view text) const {
  return stemmer_->minimumLength() <= text.size() && !stringOps_->containsDigit(text);
}

// Unlike stem(), this bypasses the table and the isStemmable test, and brings the stem into
// canonical form afterwards.
VykMsg* FynLanguageSystemFrame::stemToken(FynToken& token) {
  if (VykMsg* message = stemmer_->stem(token)) return message;
  return canonize(token.text());
}

// Without a decompounder the parts stay empty and there is no message; fewer than two parts mean
// that the word is no compound.
VykMsg* FynLanguageSystemFrame::decompound(const FynToken& word, FynTokenList& parts) {
  parts.rewind();
  return decompounder_ ? decompounder_->decompound(word, parts) : nullptr;
}

// Without a generator the result is a null iterator and no message, so callers must test the
// iterator as well.
VykMsg* FynLanguageSystemFrame::makeCognateIterator(const FynToken& word, bool keysStemmed,
                                                    FynDictionary& dictionary,
                                                    std::unique_ptr<FynCognateIterator>& iterator) {
  iterator.reset();
  return cognateGenerator_ ? cognateGenerator_->makeIterator(word, keysStemmed, dictionary, iterator)
                           : nullptr;
}
