// FynSystemSchema: the defaults file, "defaults.fyn" in the library directory, which configures the whole
// process.
//
// Line n, counted from 0, is system string n: engine parts read texts and switches by their number. Digits
// and blanks at the start of a line are skipped, so a line may show its own number. A fixed table binds 63
// lines to settings, which form the top layer of every schema.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/fynhost.h"
#include "schema/fynschema.h"

class FynSystemSchema : public FynSchema {
 public:
  FynSystemSchema(const VykString& searchPath, const VykString& fileName);

  VykMsg* load();
  // Empty for a line that the file does not have.
  const VykString& string(int line) const;
  // As it was when the file was loaded.
  std::int32_t apiCallAuditing() const { return apiCallAuditing_; }

 protected:
  ~FynSystemSchema() override;

 private:
  VykMsg* readFile();
  void bindKeys();
  void bindLine(class FynDefFileParser& parser, FynSystemLine line);
  VykMsg* checkDefaults();
  // The text of a bound line; empty when it equals the null marker.
  std::string_view boundText(int line) const;

  VykString searchPath_, fileName_;
  std::vector<VykString> lines_;
  std::int32_t apiCallAuditing_ = 0;
};

// The one system schema of the process, or null.
FynSystemSchema* FynGetSystemSchema();

// What the platform layer asks of the configuration. The engine adds the directories.
class FynSchemaHost : public FynHost {
 public:
  VykString systemString(FynSystemLine line) const override;
  std::int32_t systemNumber(std::int32_t keyCode, std::int32_t missing) const override;
  unsigned char upperCase(unsigned char byte) const override;
};
