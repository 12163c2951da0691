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
  VykPointer<FynLanguageSystem> languageSystem;
  FynTokenList tokens;
};

namespace {

template <typename Object>
int destroy(Object* object) {
  delete object;
  return 0;
}

int assign(sText& target, std::string_view text) {
  return VykResultCode(target.buffer.assign(text));
}

bool hasToken(const sTokenList& list, int index) {
  return index >= 0 && static_cast<std::size_t>(index) < list.tokens.count();
}

}  // namespace

sText* sTextNew(sDatabase* handle, int capacity) {
  return FynWithWords<sText*>(handle, nullptr, [capacity](FynDatabaseInfo& database) {
    auto* text = new sText{VykPointer(&database.languageSystem()), FynTextBuffer(capacity)};
    if (text->buffer.capacity() < capacity) delete std::exchange(text, nullptr);
    return text;
  });
}
int sTextDelete(sText* text) {
  return destroy(text);
}

int sTextPutZString(sText* text, const char* string) {
  return assign(*text, string);
}
int sTextPutBuffer(sText* text, const void* bytes, int count) {
  return VykResultCode(text->buffer.assign(bytes, count));
}
int sTextToSchemaString(sText* text, sText* other) {
  return assign(*other, text->buffer.view());
}
int sTextFromSchemaString(sText* text, sText* other) {
  return assign(*text, other->buffer.view());
}

char* sTextGetMemPtr(sText* text) {
  return text->buffer.data();
}

int sTextNullTerminate(sText* text) {
  return VykResultCode(text->buffer.replace(text->buffer.length(), 0, std::string_view("", 1)));
}

int sContentsAsZString(sText* text, char* target, int targetSize, int* length) {
  *length = text->buffer.length() + 1;
  if (targetSize < 1) return 0;
  *std::copy_n(text->buffer.data(), std::min(text->buffer.length(), targetSize - 1), target) = '\0';
  return 0;
}

int sTextLength(sText* text) {
  return text->buffer.length();
}
void sTextNewLength(sText* text, int length) {
  text->buffer.length(length);
}
void sTextClear(sText* text) {
  text->buffer.clear();
}
int sTextSize(sText* text) {
  return text->buffer.capacity();
}
int sTextResize(sText* text, int capacity) {
  return VykResultCode(text->buffer.reserve(capacity));
}

int sTextTell(sText* text) {
  return text->buffer.position();
}

int sTextSeek(sText* text, int whence, int offset) {
  FynTextBuffer& buffer = text->buffer;
  const std::int64_t distance = std::abs(std::int64_t{offset});
  std::int64_t position = 0;
  if (whence == QOSEEK_SET) position = offset;
  if (whence == QOSEEK_CUR) position = buffer.position() + distance;
  if (whence == QOSEEK_END) position = buffer.length() - distance;
  buffer.position(static_cast<std::int32_t>(std::clamp<std::int64_t>(position, 0, buffer.length())));
  return buffer.position();
}

int sTextPut(sText* text, sText* other, int count) {
  const int length = sTextLength(other);
  return VykResultCode(text->buffer.put(other->buffer.data(), count < 0 ? length : std::min(count, length)));
}

int sTextDelBeginOfBuff(sText* text) {
  text->buffer.erase(0, text->buffer.position());
  text->buffer.position(text->buffer.length());
  return 0;
}

int sTextScanTokens(sText* text, sTokenList* list, int* firstTruncated, int flags) {
  list->languageSystem = text->languageSystem;
  return FynResultOf([&] {
    return text->languageSystem->scanTokens(text->buffer, list->tokens, *firstTruncated,
                                            static_cast<unsigned>(flags));
  });
}

sTokenList* sTokenListNew(int capacity) {
  return new (std::nothrow) sTokenList{{}, FynTokenList(static_cast<std::size_t>(std::max(capacity, 100)))};
}
int sTokenListDelete(sTokenList* list) {
  return destroy(list);
}
int sTokenListLength(sTokenList* list) {
  return static_cast<int>(list->tokens.count());
}

int sTokenListGetToken(sTokenList* list, int index, sToken* token) {
  if (!hasToken(*list, index)) return LSS_RANGE_ERROR;
  const FynToken& source = list->tokens[static_cast<std::size_t>(index)];
  FynToken copy(source);
  if (copy.view().size() != source.view().size()) return VYK_MEMORY;
  token->token = std::move(copy);
  token->languageSystem = list->languageSystem;
  return 0;
}

int sTokenListGetText(sTokenList* list, int index, sText* text) {
  if (!hasToken(*list, index)) return LSS_RANGE_ERROR;
  return assign(*text, list->tokens[static_cast<std::size_t>(index)].view());
}

sToken* sTokenNew() {
  return new (std::nothrow) sToken;
}
int sTokenDelete(sToken* token) {
  return destroy(token);
}
int sTokenGetText(sToken* token, sText* text) {
  return assign(*text, token->token.view());
}
int sTokenLength(sToken* token) {
  return token->token.text().length();
}
int sTokenSourcePosition(sToken* token) {
  return static_cast<int>(token->token.sourcePosition());
}
int sTokenSourceLength(sToken* token) {
  return static_cast<int>(token->token.sourceLength());
}
int sTokenIsIndexTerm(sToken* token) {
  return token->token.is(FynToken::indexTerm);
}
int sTokenIsMaybeTruncated(sToken* token) {
  return token->token.is(FynToken::maybeTruncated);
}
int sTokenIsStopword(sToken* token) {
  return token->token.is(FynToken::stopWord);
}
int sTokenIsDelimiters(sToken* token) {
  return token->token.is(FynToken::delimiters);
}
int sTokenIsStemmed(sToken* token) {
  return token->token.is(FynToken::stemmed);
}

int sTokenIsNumber(sToken* token, unsigned* value) {
  if (!token->token.is(FynToken::number) || !token->languageSystem) return 0;
  if (value) token->languageSystem->stringOps().parseUnsigned(token->token.view(), *value);
  return 1;
}

int sTokenStem(sToken* token) {
  if (!token->languageSystem || !token->languageSystem->hasStemmer()) return 0;
  return FynResultOf([&] { return token->languageSystem->stemToken(token->token); });
}
