// The text and token functions of the C API. They report nothing: a failure is the result.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <string_view>
#include <utility>

#include "engine/api/boundary.h"
#include "engine/api/fyn24b.h"
#include "resources/lss.h"

// Tokens point to the language system that made them, so whoever holds tokens holds a reference to it: a
// token may outlive the database.
struct sText {
  VykPointer<FynLanguageSystem> languageSystem;
  FynTextBuffer buffer;
};
struct sToken {
  VykPointer<FynLanguageSystem> languageSystem;
  FynToken token;
};
struct sTokenList {
  // Empty until sTextScanTokens() fills the list; a new sToken likewise has none until
  // sTokenListGetToken().
  VykPointer<FynLanguageSystem> languageSystem;
  FynTokenList tokens;
};

namespace {

template <typename Object>
int destroy(Object* object) {
  // Deleting null does nothing, so the delete functions accept null and return 0 for it too.
  delete object;
  return 0;
}

// Runs a function on objects of the application; the result is `failure` when one of them is null.
template <typename Result, typename Function, typename... Objects>
Result with(Result failure, Function&& function, Objects*... objects) {
  // The function runs only when every pointer is set, and gets references. Out parameters and C
  // strings can be passed the same way, which saves their null checks in the callers.
  return (objects && ...) ? function(*objects...) : failure;
}

int assign(sText& target, std::string_view text) {
  return VykResultCode(target.buffer.assign(text));
}

bool hasToken(const sTokenList* list, int index) {
  // The index is tested for being negative before the cast makes it unsigned. An index equal to
  // the count has no token either.
  return list && index >= 0 && static_cast<std::size_t>(index) < list->tokens.count();
}

}  // namespace

sText* sTextNew(sDatabase* handle, int capacity) {
  return FynWithWords<sText*>(handle, nullptr, [capacity](FynDatabaseInfo& database) {
    auto* text = new sText{VykPointer(&database.languageSystem()), FynTextBuffer(capacity)};
    // A buffer that couldn't get its memory shows it only by a smaller capacity. The exchange
    // leaves null in `text`, so the half-made object is deleted and the caller gets null.
    if (text->buffer.capacity() < capacity) delete std::exchange(text, nullptr);
    return text;
  });
}
int sTextDelete(sText* text) {
  return destroy(text);
}

int sTextPutZString(sText* text, const char* string) {
  return with(
      LSS_RANGE_ERROR, [](sText& target, const char& first) { return assign(target, &first); }, text, string);
}
int sTextPutBuffer(sText* text, const void* bytes, int count) {
  // A void pointer can't become a reference, so with() can't check it. A count of 0 is allowed as
  // long as `bytes` isn't null.
  if (!bytes || count < 0) return LSS_RANGE_ERROR;
  return with(
      LSS_RANGE_ERROR, [&](sText& target) { return VykResultCode(target.buffer.assign(bytes, count)); },
      text);
}
int sTextToSchemaString(sText* text, sText* other) {
  return with(
      LSS_RANGE_ERROR, [](sText& from, sText& to) { return assign(to, from.buffer.view()); }, text, other);
}
int sTextFromSchemaString(sText* text, sText* other) {
  // The same copy with the roles swapped: here the second argument is the source.
  return sTextToSchemaString(other, text);
}

char* sTextGetMemPtr(sText* text) {
  // The result type is spelled out because nullptr alone would make it std::nullptr_t.
  return with<char*>(
      nullptr, [](sText& of) { return of.buffer.data(); }, text);
}

int sTextNullTerminate(sText* text) {
  constexpr std::string_view zero("", 1);
  return with(
      LSS_RANGE_ERROR,
      [&](sText& of) { return VykResultCode(of.buffer.replace(of.buffer.length(), 0, zero)); }, text);
}

int sContentsAsZString(sText* text, char* target, int targetSize, int* length) {
  return with(
      0,
      [=](sText& of, int& needed) {
        // Reports the full size including the zero, even when the target is missing or too small,
        // so a first call with a null target tells how much to allocate. A text of 5 characters
        // and a target of 4 give a length of 6, three characters and the zero.
        needed = of.buffer.length() + 1;
        if (!target || targetSize < 1) return 0;
        *std::copy_n(of.buffer.data(), std::min(of.buffer.length(), targetSize - 1), target) = '\0';
        return 0;
      },
      text, length);
}

int sTextLength(sText* text) {
  return with(
      0, [](sText& of) { return of.buffer.length(); }, text);
}
void sTextNewLength(sText* text, int length) {
  if (text) text->buffer.length(length);
}
void sTextClear(sText* text) {
  if (text) text->buffer.clear();
}
int sTextSize(sText* text) {
  return with(
      0, [](sText& of) { return of.buffer.capacity(); }, text);
}
int sTextResize(sText* text, int capacity) {
  return with(
      LSS_RANGE_ERROR, [=](sText& of) { return VykResultCode(of.buffer.reserve(capacity)); }, text);
}

int sTextTell(sText* text) {
  return with(
      0, [](sText& of) { return of.buffer.position(); }, text);
}

int sTextSeek(sText* text, int whence, int offset) {
  if (!text) return 0;
  FynTextBuffer& buffer = text->buffer;
  // Only QOSEEK_SET heeds the sign of the offset: QOSEEK_CUR always moves forward and QOSEEK_END
  // always counts back from the end. At position 4 of 10, QOSEEK_CUR with -3 leads to 7. 64 bits
  // hold the absolute value of the smallest int and the sums, before the clamp brings the position
  // back into the text. Any other `whence` leads to 0.
  const std::int64_t distance = std::abs(std::int64_t{offset});
  std::int64_t position = 0;
  if (whence == QOSEEK_SET) position = offset;
  if (whence == QOSEEK_CUR) position = buffer.position() + distance;
  if (whence == QOSEEK_END) position = buffer.length() - distance;
  buffer.position(static_cast<std::int32_t>(std::clamp<std::int64_t>(position, 0, buffer.length())));
  return buffer.position();
}

int sTextPut(sText* text, sText* other, int count) {
  return with(
      LSS_RANGE_ERROR,
      [count](sText& target, sText& source) {
        const int length = source.buffer.length();
        return VykResultCode(
            target.buffer.put(source.buffer.data(), count < 0 ? length : std::min(count, length)));
      },
      text, other);
}

int sTextDelBeginOfBuff(sText* text) {
  if (!text) return 0;
  // Drops what lies before the position and moves the position to the end of the rest: with 10
  // characters and position 4, 6 remain and the position is 6.
  text->buffer.erase(0, text->buffer.position());
  text->buffer.position(text->buffer.length());
  return 0;
}

int sTextScanTokens(sText* text, sTokenList* list, int* firstTruncated, int flags) {
  return with(
      LSS_RANGE_ERROR,
      [flags](sText& of, sTokenList& tokens, int& truncated) {
        // The list takes its reference before the scan, so the language system is held from the
        // first token on.
        tokens.languageSystem = of.languageSystem;
        return FynResultOf([&] {
          return of.languageSystem->scanTokens(of.buffer, tokens.tokens, truncated,
                                               static_cast<unsigned>(flags));
        });
      },
      text, list, firstTruncated);
}

sTokenList* sTokenListNew(int capacity) {
  // Raising the capacity to 100 before the cast also keeps a negative one from becoming huge. If
  // there is no memory for the object, the result is null.
  return new (std::nothrow) sTokenList{{}, FynTokenList(static_cast<std::size_t>(std::max(capacity, 100)))};
}
int sTokenListDelete(sTokenList* list) {
  return destroy(list);
}
int sTokenListLength(sTokenList* list) {
  return with(
      0, [](sTokenList& of) { return static_cast<int>(of.tokens.count()); }, list);
}

int sTokenListGetToken(sTokenList* list, int index, sToken* token) {
  if (!token || !hasToken(list, index)) return LSS_RANGE_ERROR;
  const FynToken& source = list->tokens[static_cast<std::size_t>(index)];
  FynToken copy(source);
  // A copy that ran out of memory is recognised by its shorter text. The caller's token is touched
  // only after this test, so on failure it keeps its old content.
  if (copy.view().size() != source.view().size()) return VYK_MEMORY;
  token->token = std::move(copy);
  // Comes after the token is replaced, so the old token's language system is still held while its
  // content is being given up.
  token->languageSystem = list->languageSystem;
  return 0;
}

int sTokenListGetText(sTokenList* list, int index, sText* text) {
  if (!text || !hasToken(list, index)) return LSS_RANGE_ERROR;
  return assign(*text, list->tokens[static_cast<std::size_t>(index)].view());
}

sToken* sTokenNew() {
  return new (std::nothrow) sToken;
}
int sTokenDelete(sToken* token) {
  return destroy(token);
}
int sTokenGetText(sToken* token, sText* text) {
  return with(
      LSS_RANGE_ERROR, [](sToken& of, sText& to) { return assign(to, of.token.view()); }, token, text);
}
int sTokenLength(sToken* token) {
  return with(
      0, [](sToken& of) { return of.token.text().length(); }, token);
}
int sTokenSourcePosition(sToken* token) {
  return with(
      0, [](sToken& of) { return static_cast<int>(of.token.sourcePosition()); }, token);
}
int sTokenSourceLength(sToken* token) {
  return with(
      0, [](sToken& of) { return static_cast<int>(of.token.sourceLength()); }, token);
}
int sTokenIsIndexTerm(sToken* token) {
  // Null counts as a token without the property, here and in the flag tests that follow, so the
  // result is 0 or 1 and never an error.
  return token && token->token.is(FynToken::indexTerm);
}
int sTokenIsMaybeTruncated(sToken* token) {
  return token && token->token.is(FynToken::maybeTruncated);
}
int sTokenIsStopword(sToken* token) {
  return token && token->token.is(FynToken::stopWord);
}
int sTokenIsDelimiters(sToken* token) {
  return token && token->token.is(FynToken::delimiters);
}
int sTokenIsStemmed(sToken* token) {
  return token && token->token.is(FynToken::stemmed);
}

int sTokenIsNumber(sToken* token, unsigned* value) {
  // The digits are read by the language system, so a token that was never filled is no number.
  // `value` may be null if only the answer is wanted.
  if (!token || !token->token.is(FynToken::number) || !token->languageSystem) return 0;
  if (value) token->languageSystem->stringOps().parseUnsigned(token->token.view(), *value);
  return 1;
}

int sTokenStem(sToken* token) {
  // Without a stemmer the token stays as it is and the result is still 0, so 0 doesn't prove that
  // it was stemmed; sTokenIsStemmed() asks for the flag.
  if (!token || !token->languageSystem || !token->languageSystem->hasStemmer()) return 0;
  return FynResultOf([&] { return token->languageSystem->stemToken(token->token); });
}
