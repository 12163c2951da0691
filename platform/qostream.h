// Helpers over the C library's streams and over whole files, for the readers of definition files, lists and
// histories.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>

#include "platform/export.h"
#include "platform/w32file.h"

// Reads one line of up to size - 1 characters into `buffer`, whose size is at least 1. LF, CR LF and a lone
// CR end it and come as one LF; a zero byte comes as a blank. A longer line comes in pieces. Null when there
// is nothing left to read.
FYN_EXPORT char* qoReadLine(char* buffer, std::size_t size, std::FILE* stream);

// The next number or word of a text, wherever its lines end. `line` holds the current line, `offset` the
// place in it; both are the caller's between the calls and begin with an empty line. False at the end of the
// stream.
//
// A run of digits is a number; a sign in front does not belong to it, and the largest number stands for all
// above it.
FYN_EXPORT bool qoNextNumber(std::FILE* stream, char* line, std::size_t size, std::size_t& offset,
                             std::int32_t& value);
// `word` has room for `longest` characters and a zero byte; what is longer comes in pieces.
FYN_EXPORT bool qoNextWord(std::FILE* stream, char* line, std::size_t size, std::size_t& offset, char* word,
                           std::size_t longest);

// Reads a text backwards, line by line. It begins with an empty buffer, `index` 0 and the stream where
// reading begins, usually its end. After each call the line, with its line end, stands in `buffer` from
// `index` on; of a line that does not fit in the buffer, or in `limit` bytes (0: any) with its zero byte, the
// end comes first. False at the start of the stream, or when it cannot be read. Between the calls the stream
// stays at the place of buffer[0].
FYN_EXPORT bool qoReadLineBackward(std::FILE* stream, char* buffer, std::size_t size, std::size_t limit,
                                   std::size_t& index);

// As fseek, but a stream that is there already keeps what it has buffered.
FYN_EXPORT int qoFSeek(std::FILE* stream, std::int64_t offset, int whence);
inline int qoFFlush(std::FILE* stream) {
  return std::fflush(stream);
}

// -1 when there is no such file.
FYN_EXPORT std::int64_t qoFileSize(const char* name);
// 0 for success, else -1.
FYN_EXPORT int qoSetFileLength(const char* name, std::int64_t length);
// Appends what the source holds to the target, a working file that is made where it is missing. After a
// failure, which is reported, the target is as long as before.
FYN_EXPORT bool qoCopyFile(const char* source, const char* target);

// Takes the whole file into memory.
FYN_EXPORT VykMsg* qoReadFile(const char* name, std::string& bytes);
// Puts these bytes under the name. Whatever happens, it leads to the whole old file or to the whole new one.
// A symbolic link stays one. A shared file keeps its rights.
FYN_EXPORT VykMsg* qoReplaceFile(const char* name, std::string_view bytes,
                                 VykFileSystem::Access access = VykFileSystem::Access::shared);

// Prints a hit as it lies in memory (u32 document, u8 flag, u16 score) to the information callback.
FYN_EXPORT void qoPrintHit(std::span<const unsigned char, 7> hit);
