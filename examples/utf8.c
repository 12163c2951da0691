/*
 * A format of plain texts that the application reads itself. The library asks it about each file that is
 * added, and for the text whenever it needs that: to index, show or remove the document. Files that aren't
 * valid UTF-8, or have 500 MB, are left to the formats that are built in. So are texts with marked fields,
 * which must be in ISO 8859-1 already.
 */
#include "utf8.h"

#include <iconv.h>
#include <stdlib.h>
#include <string.h>

typedef struct sSTORAGEKEYtag Keys;
typedef struct Text {
  Keys keys;
  int length;
  char bytes[];
} Text;

int convert(const char* from, const char* to, const char* text, size_t length, char* result, size_t room) {
  char target[100];
  snprintf(target, sizeof target, "%s//TRANSLIT", to);
  const iconv_t converter = iconv_open(target, from);
  if (converter == (iconv_t)-1) return -1;
  char* end = result;
  const size_t failure = iconv(converter, (char**)&text, &length, &end, &room);
  iconv_close(converter);
  return failure == (size_t)-1 ? -1 : (int)(end - result);
}

static void* openText(void* context, Keys* keys) {
  (void)context;
  FILE* file = fopen(keys->cntnr, "rb");
  if (!file) return NULL;
  fseek(file, 0, SEEK_END);
  const size_t length = (size_t)ftell(file), room = 4 * length; /* a character can become "(TM)" */
  rewind(file);
  /* The bytes of the file stand behind the room for the text. */
  Text* text = length < 500000000 ? malloc(sizeof *text + room + length) : NULL;
  if (text) {
    char* bytes = text->bytes + room;
    const size_t read = fread(bytes, 1, length, file);
    for (size_t i = 0; i < read; ++i) bytes[i] = bytes[i] ? bytes[i] : ' '; /* a zero byte ends a line */
    text->keys = *keys;
    text->length = read == length ? convert("UTF-8", "ISO-8859-1", bytes, length, text->bytes, room) : -1;
  }
  fclose(file);
  if (text && text->length >= 0) return text;
  free(text);
  return NULL;
}

static int canInstantiate(void* context, sDatabase* database, Keys* keys, int level) {
  (void)database, (void)level;
  void* text = openText(context, keys);
  if (!text) return 0;
  free(text);
  strcpy(keys->className, "UTF-8");
  keys->classLength = 5;
  return 1;
}

static int keySizes(void* context, sDatabase* database, Keys* sizes) {
  (void)context, (void)database;
  sizes->cntnrLength = sizeof sizes->cntnr;
  return 1;
}

static int keysOf(void* instance, Keys* keys) {
  *keys = ((Text*)instance)->keys;
  return 1;
}

static int rawSize(void* instance) {
  return ((Text*)instance)->length;
}

static int size(void* instance, int field) {
  return field <= 1 ? rawSize(instance) : 0;
}

static int rawRead(void* instance, char* data, int capacity, unsigned offset) {
  const Text* text = instance;
  if (offset >= (unsigned)text->length) return 0;
  const int left = text->length - (int)offset, count = left < capacity ? left : capacity;
  memcpy(data, text->bytes + offset, (size_t)count);
  return count;
}

static int readText(void* instance, char* data, int capacity, int* field, unsigned* position) {
  const int count = rawRead(instance, data, capacity, *position);
  *field = 1;
  *position += (unsigned)count;
  return count;
}

int readUtf8(sEnvironment* environment) {
  return sRegisterRecHandler(
      environment,
      &(FynHandlerRecordDescriptor){.name = "UTF-8", .keySizes = keySizes, .canInstantiate = canInstantiate},
      &(FynHandlerRecordCallbacks){.open = openText,
                                   .keys = keysOf,
                                   .read = readText,
                                   .size = size,
                                   .rawRead = rawRead,
                                   .rawSize = rawSize,
                                   .close = free});
}
