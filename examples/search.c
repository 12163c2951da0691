/*
 * Makes a database of the text files below a folder, and answers queries: the documents that fit best, with
 * the lines that say why.
 *
 *   search LIBRARY DATABASE FOLDER [QUERY...]
 *
 * LIBRARY is the directory that was installed with the library. The database is made when there is none of
 * that name; its files are DATABASE.db and, while it is written, DATABASE.lck. Without a query the lines of
 * the standard input are queries.
 *
 * Texts may be in UTF-8 or in ISO 8859-1: utf8.c belongs to this program.
 */
#define _XOPEN_SOURCE 700

#include <ftw.h>
#include <langinfo.h>
#include <limits.h>
#include <locale.h>
#include <stdlib.h>
#include <string.h>

#include "utf8.h"

enum { MOST_DOCUMENTS = 5, MOST_LINES = 3 };

static void showMessage(char* text) {
  fprintf(stderr, "%s%s", text, strchr(text, '\n') ? "" : "\n");
}

/* What nftw calls has no other way to them. */
static sTRANStag* transaction;
static int files;

static int addFile(const char* path, const struct stat* status, int type, struct FTW* place) {
  (void)place;
  if (type != FTW_F || status->st_size == 0) return 0;
  sAddFileDB(transaction, path); /* a file that can't be read is told to the callbacks, and left out */
  if (++files % 100 == 0) fprintf(stderr, "\r%d files", files);
  return transaction->state; /* not 0: nothing more can be added */
}

/* All files in one transaction: the fastest way, and the database has all of them or none. */
static int fill(sDatabase* database, const char* folder) {
  int result = 0;
  transaction = sStartTransDB(database, 1, &result);
  if (!transaction) return 0;
  char path[PATH_MAX]; /* a relative one would begin in the directory of the database */
  if (realpath(folder, path) && nftw(path, addFile, 16, FTW_PHYS) == 0 && files > 0) {
    fprintf(stderr, "\r%d files, writing the index\n", files);
    if (sProcessTransDB(transaction) && sCommitTransDB(transaction, NULL)) return 1;
  } else if (transaction->state == 0) {
    fprintf(stderr, "There are no files in %s\n", folder);
  }
  sAbortTransDB(transaction);
  return 0;
}

static sDatabase* openOrMake(sEnvironment* environment, const char* path, const char* folder) {
  sDBSTATtag status = {.name = "texts"};
  snprintf(status.path, sizeof status.path, "%s", path);
  char file[sizeof status.path + 4];
  snprintf(file, sizeof file, "%s.db", status.path);
  FILE* existing = fopen(file, "rb");
  int isReady = 0;
  if (existing) {
    fclose(existing);
    isReady =
        sAddDBL(environment, status.name, path, NULL) && sOpenDB(environment, status.name, NULL, 0, &status);
  } else {
    isReady = sCreateDB(environment, NULL, &status) && fill(status.handle, folder);
    if (status.handle && !isReady)
      sDelIndexDB(environment, status.name); /* an empty one would find nothing */
  }
  return isReady ? status.handle : NULL;
}

/* Shows a line with its words that the query is for in brackets, as the terminal understands it. */
static void showLine(sDatabase* database, const char* line) {
  char marked[1000], shown[4000];
  int length = 0, start = 0, end = 0;
  while (sHighLightDB(database, line, &start, &end)) {
    length += sprintf(marked + length, "%.*s[%.*s]", start, line, end - start, line + start);
    line += end;
  }
  sprintf(marked + length, "%.*s", (int)strcspn(line, "\n"), line);
  const char* terminal = nl_langinfo(CODESET);
  const int fits = convert("ISO-8859-1", terminal, marked, strlen(marked) + 1, shown, sizeof shown) > 0;
  printf("    %s\n", fits ? shown : marked);
}

static void answer(sDatabase* database, const char* query) {
  char latin1[4000];
  const int isUtf8 = convert("UTF-8", "ISO-8859-1", query, strlen(query) + 1, latin1, sizeof latin1) > 0;
  printf("%s: %d documents\n", query, sSearchDB(database, isUtf8 ? latin1 : query, 1));
  unsigned docid = 0;
  for (int i = 0; i < MOST_DOCUMENTS && sGetHitDocidDB(database, &docid); ++i) {
    sDOCtag document;
    if (!sSeekToDocDB(database, (int)docid, &document)) continue;
    printf("  %.*s\n", (int)sizeof document.cntnr, document.cntnr);
    char line[256];
    int start = 0, end = 0;
    for (int shown = 0; shown < MOST_LINES && sGetDocLineDB(database, 0, line, sizeof line) > 0;) {
      if (!sHighLightDB(database, line, &start, &end)) continue;
      showLine(database, line);
      ++shown;
    }
  }
}

int main(int count, char** arguments) {
  if (count < 4) {
    fprintf(stderr, "usage: %s LIBRARY DATABASE FOLDER [QUERY...]\n", arguments[0]);
    return 2;
  }
  setlocale(LC_CTYPE, "");
  sINITtag client = {
      .version = FYN24B_VERSION, .internalCallback = showMessage, .warningCallback = showMessage};
  sEnvironment* environment = sInit(arguments[1], NULL, "/tmp", &client);
  if (!environment || !readUtf8(environment)) return 1;
  sDatabase* database = openOrMake(environment, arguments[2], arguments[3]);
  for (int i = 4; database && i < count; ++i) answer(database, arguments[i]);
  char query[1000];
  if (database && count == 4) fputs("Type a query, or Ctrl+D to end\n", stderr);
  while (database && count == 4 && fgets(query, sizeof query, stdin)) {
    query[strcspn(query, "\n")] = '\0';
    answer(database, query);
  }
  sQuit(environment);
  return database ? 0 : 1;
}
