/* An application written in C: it includes nothing but the public header. */
#include "engine/api/fyn24b.h"

#include <string.h>

/* Scans the text and writes its index terms, stemmed, each with a blank behind it. Returns 0 when every call
 * succeeded. */
int writeTermsInC(sDatabase* database, const char* string, char* target, int size);

int writeTermsInC(sDatabase* database, const char* string, char* target, int size) {
  int failure = 0, firstTruncated = 0, length = 0;
  sText* text = sTextNew(database, 0);
  sText* term = sTextNew(database, 0);
  sToken* token = sTokenNew();
  sTokenList* list = sTokenListNew(0);

  failure |= sTextPutZString(text, string);
  while (!failure && sTextTell(text) < sTextLength(text)) {
    failure |= sTextScanTokens(text, list, &firstTruncated, sScanStem);
    for (int i = 0; i < sTokenListLength(list); ++i) {
      failure |= sTokenListGetToken(list, i, token);
      if (!sTokenIsIndexTerm(token)) continue;
      failure |= sTokenGetText(token, term);
      failure |= sContentsAsZString(term, target, size, &length);
      target += length - 1;
      size -= length;
      *target++ = ' ';
    }
  }
  *target = '\0';
  sTokenListDelete(list);
  sTokenDelete(token);
  sTextDelete(term);
  sTextDelete(text);
  return failure;
}
