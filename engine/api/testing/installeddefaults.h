// For tests and measurements: the library as it is installed, but for some lines of its defaults file.
#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "platform/testing/temporarydirectory.h"
#include "resources/defaults.h"

// Fills a directory that `sInit` takes for the one of the library.
inline void installWithDefaults(const TemporaryDirectory& directory,
                                const std::map<int, std::string>& lines) {
  for (const auto& entry : std::filesystem::directory_iterator(FYN_RESOURCES)) {
    std::filesystem::create_symlink(entry.path(), directory.path(entry.path().filename().string()));
  }
  std::string defaults = directory.read("defaults.fyn");
  for (const auto& [number, text] : lines) {
    char line[8];
    std::snprintf(line, sizeof line, "%03d ", number);
    const std::size_t start = defaults.find("\n" + std::string(line)) + 1;
    defaults.replace(start, defaults.find('\n', start) - start, line + text);
  }
  std::filesystem::remove(directory.path("defaults.fyn"));
  directory.write("defaults.fyn", defaults);
}
