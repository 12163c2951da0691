/* A reader library in C: the text of a file that ends in ".name" is its name. */
#include <fyn24b.h>
#include <stdlib.h>
#include <string.h>

typedef struct sSTORAGEKEYtag Keys;

static int keySizes(void* context, sDatabase* database, Keys* sizes) {
  (void)context, (void)database;
  sizes->cntnrLength = sizeof sizes->cntnr;
  return 1;
}

static int canInstantiate(void* context, sDatabase* database, Keys* keys, int level) {
  (void)context, (void)database, (void)level;
  if (!strstr(keys->cntnr, ".name")) return 0;
  /* This repeats the name registered below, and 5 is its length without the terminator. */
  strcpy(keys->className, "names");
  keys->classLength = 5;
  return 5;
}

/* The copy lets the instance outlive the caller's keys. It is a single block, so plain free serves
   as close; without memory the result is null. */
static void* openName(void* context, Keys* keys) {
  (void)context;
  Keys* instance = malloc(sizeof *instance);
  if (instance) *instance = *keys;
  return instance;
}

static int keysOf(void* instance, Keys* keys) {
  *keys = *(Keys*)instance;
  return 1;
}

/* Gives the name piece by piece and without a terminator: for a.name and a capacity of 4, offset 0
   gives a.na, offset 4 gives me, and offset 6 ends with 0. The offset must not lie beyond the end
   of the name. */
static int rawRead(void* instance, char* data, int capacity, unsigned offset) {
  const char* rest = ((Keys*)instance)->cntnr + offset;
  const size_t length = strnlen(rest, (size_t)capacity);
  memcpy(data, rest, length);
  return (int)length;
}

/* The caller holds the position, so the instance keeps no state between reads. */
static int readText(void* instance, char* data, int capacity, int* field, unsigned* position) {
  const int length = rawRead(instance, data, capacity, *position);
  *field = 1;
  *position += (unsigned)length;
  return length;
}

static int rawSize(void* instance) {
  return ((Keys*)instance)->cntnrLength;
}

static int size(void* instance, int field) {
  /* Field 0 counts the same as field 1, to which readText assigns the whole text. */
  return field <= 1 ? rawSize(instance) : 0;
}

/* Declared first because compilers can warn of a global function without an earlier prototype. */
void registerDLLReader(sEnvironment* environment);

void registerDLLReader(sEnvironment* environment) {
  const FynHandlerRecordDescriptor names = {
      .name = "names", .keySizes = keySizes, .canInstantiate = canInstantiate};
  const FynHandlerRecordCallbacks callbacks = {.open = openName,
                                               .keys = keysOf,
                                               .read = readText,
                                               .size = size,
                                               .rawRead = rawRead,
                                               .rawSize = rawSize,
                                               .close = free};
  sRegisterRecHandler(environment, &names, &callbacks);
}
