// FynContnrListFile: the distinct names of a database, such as those of its containers. Each has a
// number, by which documents refer to it, and a value, which counts them.
//
//   record n         i32 value, the characters of the name
//   named record     "<name> FynContnrListFile Ver 3.0": u32 major version 3, u32 minor version 1, u8 flags
//
// All is big-endian; files that were made without the first flag hold their values little-endian until
// their first write transaction. With the second flag a B-tree file, "<name> Value AM 1.0", leads from
// each name to its number (u32); without it, which suits a few names, they are searched one by one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "storage/fynbtreefile.h"
#include "storage/fyncollection.h"
#include "storage/fynordrdlistfile.h"

class FynContnrListFile : public FynCollection {
 public:
  static constexpr const char* CLASSNAME = "FynContnrListFile";

  // Makes a file for names of up to `recordSize` bytes, at most 251, which is then open for writing.
  FynContnrListFile(FynErrorHandler* handler, FynPageManager* pageManager, const VykString& name,
                    std::uint16_t recordSize, std::uint16_t blockSize, std::uint16_t nodeSize,
                    std::int32_t memory, bool withIndex);
  // For an existing file; `open` does the rest.
  FynContnrListFile(FynErrorHandler* handler, FynPageManager* pageManager, const VykString& name,
                    std::int32_t memory)
      : FynCollection(handler, pageManager, name),
        names_(handler, pageManager, name, memory),
        memory_(memory) {}
  ~FynContnrListFile() override { close(); }

  const char* className() const override { return CLASSNAME; }

  bool open(FynMode mode) override;
  bool isOpen() const override { return names_.isOpen(); }
  bool close() override;

  bool start(FynMode mode, bool reload) override;
  bool commit() override;
  bool abort() override;
  bool inTransaction() const override { return names_.inTransaction(); }

  std::uint32_t count() override { return names_.count(); }
  bool copyInto(FynCollection& other) override;
  bool spaceStats(FynBTreeFile::Space& space) { return names_.spaceStats(space); }

  // The longest name.
  std::uint16_t recordSize() const { return static_cast<std::uint16_t>(names_.recordSize() - valueSize); }
  // The highest number in use, and the highest that was in this transaction; see `FynRelativeFile`.
  std::int32_t lastNumber() { return names_.lastNumber(); }
  std::int32_t highestNumber() { return names_.highestNumber(); }

  // The number of a name; 0 when it is absent, -1 when that cannot be told.
  std::int32_t lookup(std::string_view name);
  // Appends the numbers of a name that may be stored with zero bytes behind it; false when that fails.
  bool lookupPadded(std::string_view name, std::vector<std::uint32_t>& numbers);
  // The name, until the next operation.
  bool getName(std::uint32_t n, std::string_view& name);
  // -1 when there is no name n.
  std::int32_t value(std::uint32_t n);
  bool setValue(std::uint32_t n, std::int32_t value);
  // False, with nothing changed, when another number has the name.
  bool rename(std::uint32_t n, std::string_view name);
  // Adds a name, which the caller has looked up before, under a number that is free, or for 0 under one that
  // no name has had in this transaction. Gives the number; 0 when it cannot be added.
  std::int32_t add(std::string_view name, std::int32_t value, std::uint32_t n = 0);
  bool remove(std::uint32_t n);

 private:
  static constexpr std::size_t valueSize = 4;
  enum Flags : std::uint8_t { bigEndian = 1, indexed = 2 };
  struct Entry {
    std::int32_t value = 0;
    std::string_view name;
  };

  // False, without a message, when there is no entry n.
  bool read(std::uint32_t n, Entry& entry);
  bool write(std::uint32_t n, std::int32_t value, std::string_view name);
  // Calls `visit` with each number and entry until it answers false; false when one cannot be read.
  template <typename Visit>
  bool forEach(Visit visit);
  bool addToIndex(std::string_view name, std::uint32_t n);

  // A file without the named record has no flags.
  bool readFlags();
  bool writeFlags();
  // Makes the values of an old file big-endian.
  bool turnValues();

  static bool check(VykMsg* failure) {
    VykReportWarning(failure);
    return !failure;
  }

  FynOrdrdListFile names_;
  std::optional<FynBTreeFile> index_;
  std::int32_t memory_;
  std::uint8_t flags_ = 0;
  std::uint32_t found_ = 0;  // by the last search without an index; the next one often wants it again
};
