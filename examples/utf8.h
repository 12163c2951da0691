/* Texts in UTF-8, for an engine that knows ISO 8859-1. */
#include <fyn24b.h>

/*
 * Converts a text from one character set to another. What that one doesn't have becomes something alike, or a
 * question mark. Gives the new length, or -1 when the text isn't valid or has no room.
 */
int convert(const char* from, const char* to, const char* text, size_t length, char* result, size_t room);

/* Lets the library read files in UTF-8: 1, or 0 for a failure. */
int readUtf8(sEnvironment* environment);
