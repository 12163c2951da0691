// FynLocations: where the documents of a database are found again. Each has an id, from 1 on, and under it
// the storage keys by which its reader finds it (`FynRecordKeys`).
//
//   "Location File 2.0"         document n: u8 class, u8 application, u32 container, then the record key
//   "Class Name File 2.0",
//   "Application Name File 2.0",
//   "Container Name File 2.0"   the names behind these numbers, each with the number of documents that use it
//   "Location File 2.0 Ids"     a named record: u32, the highest id that was ever given
//
// All is big-endian. An id is never given again: what the index may still hold of a removed document would
// find the new one. What fails is reported.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "documents/framework/fynrecordkeys.h"
#include "index/postings/fyndocumentwalk.h"
#include "storage/fyncontnrlistfile.h"

class FynLocations {
 public:
  static constexpr std::size_t longestRecordKey = 94;

  // How many bytes of their pages the file of locations, and each of the three others, may keep in memory.
  struct Memory {
    std::int32_t locations, names;
  };
  // The least size of the leaves, and that of the nodes.
  struct Blocks {
    std::uint16_t leaf, node;
  };
  struct Layout {
    Blocks locations, names;
    std::size_t longestApp, longestCntnr;  // of the record classes
  };

  // Messages call the database by its path.
  FynLocations(FynErrorHandler& handler, const VykString& path) : handler_(handler), path_(path) {}

  bool create(FynPageManager& locations, FynPageManager& names, const Layout& layout, const Memory& memory);
  bool open(FynPageManager& locations, FynPageManager& names, FynMode mode, const Memory& memory);

  // They take part in the transactions of the files.
  bool start(FynMode mode, bool reload);
  bool commit();
  bool abort();
  bool copyInto(FynLocations& other);

  std::uint32_t count() { return locations_->count(); }
  bool has(std::int32_t docid);
  // False, without a message, when there is no such document.
  bool find(std::int32_t docid, FynRecordKeys& keys);
  // The number of the document's container; 0 when there is no such document.
  std::uint32_t containerOf(std::int32_t docid);
  // The documents of a container, in their order. All documents are gone through for that, and again only
  // when others have changed those of the container.
  std::vector<std::int32_t> documentsIn(std::uint32_t container);
  // That was ever given; 0 for none, -1 when it can't be read.
  std::int32_t highestId();
  bool store(std::int32_t docid, const FynRecordKeys& keys);
  bool replace(std::int32_t docid, const FynRecordKeys& keys);
  bool remove(std::int32_t docid);

  // Ids in their order: the one `offset` documents behind docid, or before it; 0 when there is none.
  std::int32_t step(std::int32_t docid, std::int32_t offset);
  // The first document with at least that id; 0 when there is none.
  std::int32_t atOrBehind(std::int32_t docid);
  std::int32_t first() { return locations_->firstNumber(); }
  std::int32_t last() { return locations_->lastNumber(); }

  // A transaction handles each document once. `touch` is false for one that it has handled, and for an id
  // that no document can have.
  bool touch(std::int32_t docid) {
    return docid > 0 && docid <= FynDocumentWalk::highest && locations_->markDeleted(numberOf(docid));
  }
  void untouch(std::int32_t docid) { locations_->unmarkDeleted(numberOf(docid)); }
  bool isTouched(std::int32_t docid) const { return locations_->isDeleted(numberOf(docid)); }

  FynContnrListFile& containers() { return *containers_; }
  // Adds to the figures of the four files.
  void spaceStats(FynBTreeFile::Space& classes, FynBTreeFile::Space& apps, FynBTreeFile::Space& containers,
                  FynBTreeFile::Space& locations) {
    classes_->spaceStats(classes);
    apps_->spaceStats(apps);
    containers_->spaceStats(containers);
    locations_->spaceStats(locations);
  }

 private:
  struct Record {
    std::uint32_t classNumber = 0, app = 0, cntnr = 0;
    std::string_view key;
  };

  static std::uint32_t numberOf(std::int32_t docid) { return static_cast<std::uint32_t>(docid); }
  template <typename Visit>
  bool forEach(Visit visit);
  bool read(std::int32_t docid, Record& record);
  std::uint32_t acquire(FynContnrListFile& names, std::string_view name, std::uint32_t highest);
  bool release(FynContnrListFile& names, std::uint32_t number);
  bool acquireNames(const FynRecordKeys& keys, Record& record);
  bool releaseNames(const Record& record);
  bool write(std::int32_t docid, const Record& record, bool isNew);
  bool readHighestId();
  bool writeHighestId();

  FynErrorHandler& handler_;
  VykString path_;
  FynPageManager* pages_ = nullptr;  // that hold the locations
  std::optional<FynOrdrdListFile> locations_;
  std::optional<FynContnrListFile> classes_, apps_, containers_;
  std::uint32_t highestId_ = 0, storedHighestId_ = 0;
  // Containers and their documents, as they were when somebody asked for those of one, and what was stored
  // since.
  std::vector<std::pair<std::uint32_t, std::int32_t>> contents_, stored_;
};
