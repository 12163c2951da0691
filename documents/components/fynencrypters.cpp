/*
 * Transforms bytes in memory, or a file in its place, by a step that is its own inverse. The file
 * function builds on this: it counts what was written, and after a failure transforms just that
 * part again. The renaming comes last, so its failure can be undone in the same way.
 */
#include "documents/components/fynencrypters.h"

#include <algorithm>
#include <memory>

#include "platform/w32file.h"

void qoTransformBytes(std::span<char> data) {
  constexpr unsigned char highestKept = 31;
  for (char& byte : data) {
    const auto value = static_cast<unsigned char>(byte);
    // 'a' is 97 and becomes 31 - 97 = -66, as a byte 190; 31 - 190 = -159 is 97 again.
    if (value > highestKept) byte = static_cast<char>(highestKept - value);
  }
}

namespace {

// Transforms the bytes before `end`, and says how many it came to.
VykMsg* transform(VykAbsBinaryFile& file, std::uint64_t end, std::uint64_t& done) {
  char block[16384];
  for (done = 0; done < end;) {
    const auto count = static_cast<std::size_t>(std::min<std::uint64_t>(sizeof block, end - done));
    if (VykMsg* message = file.read(done, block, count)) return message;
    qoTransformBytes({block, count});
    std::size_t written = 0;
    VykMsg* cause = file.write(done, block, count, written);
    // Counted before the failure is looked at, so that a block written in part is undone too.
    done += written;
    if (cause) return VykError(cause, VYK_CANNOT_WRITE, file.name());
  }
  return nullptr;
}

}  // namespace

int qoTransformFile(const char* name, const char* newName) {
  std::unique_ptr<VykAbsBinaryFile> file;
  if (VykMsg* cause = VykBinaryFileOpenReadWrite(name, file)) {
    VykReportTrouble(VykError(cause, VYK_CANNOT_OPEN_OUTPUT, name));
    return 0;
  }
  VykFileOffset length;
  std::uint64_t done = 0, undone = 0;
  VykMsg* message = file->getLength(length);
  if (!message) message = transform(*file, length.magnitude(), done);
  if (!message && newName) message = VykFileRename(name, newName);
  if (!message) return 1;
  VykReportTrouble(message);
  return transform(*file, done, undone) ? -1 : 0;  // the second time brings the first bytes back
}
