// Classes of characters: word rules are written over them, in place of bytes. A class is a small number, its
// code, and a name.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "platform/vykerror.h"
#include "schema/fyndeffile.h"
#include "schema/fynschemaelt.h"

class FynCharClassNames {
 public:
  // Every list begins with these.
  enum Code : std::uint8_t {
    invalid = 0,
    endRule = 1,
    separator = 2,  // "Break": no word has one
    endBuff = 3,    // the end of the text
  };
  static constexpr std::size_t most = 256;

  FynCharClassNames();

  // Codes in between stay without a name.
  VykMsg* insert(std::size_t code, const VykString& name);
  std::size_t count() const { return names_.size(); }
  const VykString& at(std::size_t code) const { return names_[code]; }
  int indexOf(std::string_view name) const;  // -1 for none
  // From each name to its code.
  FynSchemaElt toAssocList() const;

  // Reads a name from each line, up to the end of the file or the name "EndRule", and gives them the next
  // codes.
  VykMsg* loadNames(FynDefFile& file);

 private:
  std::vector<VykString> names_;
};

// The class of each byte: "Break", and "EndBuff" for the byte 0, until a table says otherwise.
class FynCharClassMapper {
 public:
  using Map = std::array<std::uint8_t, 256>;

  FynCharClassMapper();
  // Reads a character and the name of its class from each line, up to the end of the file, "EndRule" or a
  // negative character. The lines before a bad one hold.
  VykMsg* loadMap(FynDefFile& file, const FynCharClassNames& names);
  const Map& map() const { return map_; }

 private:
  Map map_;
};
