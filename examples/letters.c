/*
 * Keeps a database of the letters in the working directory, however they change, and shows those that a query
 * finds, by their authors.
 *
 *   letters LIBRARY QUERY
 *
 * Letters have marked fields, and a file has one or several. 7.letter:
 *
 *   -NUMBER-7
 *   -AUTHOR-Ahab
 *   -TEXT-
 *   The white whale swims towards the ship.
 *   -ENDDOC-
 */
#define _XOPEN_SOURCE 700

#include <fyn24b.h>
#include <glob.h>
#include <unistd.h>

static void showMessage(char* text) {
  fprintf(stderr, "%s\n", text);
}

static void passOver(char* text) {
  (void)text;
}

static int create(sEnvironment* environment, sDBSTATtag* status) {
  FILE* definition = fopen("letters.def", "w");
  if (!definition) return 0;
  fputs("number (D)\nauthor (DST)\ntext (DS)\n", definition);
  return fclose(definition) == 0 && sCreateDB(environment, NULL, status);
}

static int update(sDatabase* letters) {
  int result = 0;
  sTRANStag* transaction = sStartTransDB(letters, 1, &result);
  if (!transaction) return 0;
  /* Any file that the database knows may have changed or gone. Some numbers are free. */
  for (int number = 1, left = sNumCntnrDB(letters); left > 0; ++number) {
    sCNTNRtag file;
    if (!sFindCntnrDB(letters, number, &file)) continue;
    --left;
    sDelFileDB(transaction, file.name);
  }
  glob_t files = {0};
  glob("*.letter", 0, NULL, &files);
  for (size_t i = 0; i < files.gl_pathc; ++i) sAddFileDB(transaction, files.gl_pathv[i]);
  globfree(&files);
  if (sProcessTransDB(transaction) && sCommitTransDB(transaction, NULL)) return 1;
  sAbortTransDB(transaction);
  return 0;
}

int main(int count, char** arguments) {
  if (count != 3) return fprintf(stderr, "usage: %s LIBRARY QUERY\n", arguments[0]), 2;
  sINITtag client = {.version = FYN24B_VERSION, .internalCallback = passOver, .warningCallback = showMessage};
  sEnvironment* environment = sInit(arguments[1], NULL, "/tmp", &client);
  if (!environment) return fprintf(stderr, "There is no library in %s\n", arguments[1]), 1;
  sDBSTATtag status = {.name = "letters", .path = "letters"};
  const int isNew = access("letters.db", F_OK) != 0;
  int isReady = isNew ? create(environment, &status)
                      : sAddDBL(environment, "letters", NULL, NULL) &&
                            sOpenDB(environment, "letters", NULL, 1, &status);
  isReady = isReady && update(status.handle);
  if (isReady && sSearchDB(status.handle, arguments[2], 0) > 0) {
    sSortHitsByFieldsDB(status.handle, "author,number", (int[]){0, 0}, 2);
    for (unsigned docid = 0; sGetHitDocidDB(status.handle, &docid);) {
      char line[256];
      sSeekToDocDB(status.handle, (int)docid, NULL);
      while (sGetDocLineDB(status.handle, 0, line, sizeof line) > 0) fputs(line, stdout);
    }
  }
  if (!isReady) fprintf(stderr, "The letters can't be searched now\n");
  sQuit(environment);
  return isReady ? 0 : 1;
}
