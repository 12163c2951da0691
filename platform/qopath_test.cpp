/*
 * Pins down how paths are split, resolved and joined, how temporary names are chosen, and how a
 * search path picks a file. The path cases work on strings alone. The other two tests make real
 * files in a TemporaryDirectory, because there the answer depends on which files exist and what is
 * in them.
 */
#include "platform/qopath.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "platform/testing/temporarydirectory.h"
#include "platform/vyksearchpath.h"

namespace {

TEST(Paths, AreTakenApartAndPutTogether) {
  // `name` is resolved against the directory of the file `base`. Row two takes backslashes as
  // separators too, though the joint is a slash; row three keeps an absolute name whole; the last
  // keeps the slash of the root.
  const struct {
    const char *base, *name, *directory, *resolved;
  } cases[] = {
      {"/db/doc.txt", "map.fmp", "/db", "/db/map.fmp"},
      {"\\db\\doc.txt", "sub\\map.fmp", "\\db", "\\db/sub\\map.fmp"},
      {"/db/doc.txt", "/other/map.fmp", "/db", "/other/map.fmp"},
      {"doc.txt", "map.fmp", "", "map.fmp"},
      {"/doc.txt", "map.fmp", "/", "/map.fmp"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(qoSplitPath(c.base), c.directory) << c.base;
    EXPECT_EQ(qoResolvePath(c.base, c.name), c.resolved) << c.name;
  }
  EXPECT_EQ(qoJoinPath("/tmp/", "/x"), "/tmp/x");
}

TEST(TemporaryNames, LeadOnWhenOneIsTakenAndBelongToTheUserAlone) {
  const TemporaryDirectory directory;
  std::unique_ptr<VykAbsBinaryFile> first, second;
  ASSERT_EQ(qoCreateTemp(directory.path(), "idXXXXXX", first, ".txt"), nullptr);
  ASSERT_EQ(qoCreateTemp(directory.path(), "idXXXXXX", second, ".txt"), nullptr);
  EXPECT_EQ(first->name().view().substr(directory.path().size(), 4), "/ida");
  EXPECT_EQ(second->name().view().substr(directory.path().size(), 4), "/idb");
  EXPECT_EQ(first->name().view().substr(first->name().length() - 4), ".txt");
  struct stat status;
  ASSERT_EQ(::stat(first->name().c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  // Whatever the number of files: z leads to the next character.
  std::string id = std::to_string(::getpid());
  std::reverse(id.begin(), id.end());
  // The digits of the process id stand in reverse, filled up or cut to five: 1234 gives 43210,
  // 1234567 gives 76543.
  id.resize(5, '0');
  std::vector<std::string> names;
  for (int i = 0; i < 53; ++i) {
    names.emplace_back(qoMakeTemp(directory.path(), "XXXXXX").view().substr(directory.path().size() + 1));
    // The file has to exist before the next call, or the same name would still be free.
    directory.write(names.back(), "");
  }
  EXPECT_EQ(names[0], "a" + id);
  EXPECT_EQ(names[25], "z" + id);
  // The second letter takes the place of the first digit: with the id 43210, index 0 is a43210 and
  // index 26 is aa3210.
  EXPECT_EQ(names[26], "aa" + id.substr(1));
  EXPECT_EQ(names[52], "ba" + id.substr(1));

  // Five, seven or no X at all: the pattern has to end in exactly six.
  for (const char* wrong : {"idXXXXX", "idXXXXXXX", "id"}) {
    EXPECT_NE(qoCreateTemp(directory.path(), wrong, first), nullptr) << wrong;
    EXPECT_EQ(qoMakeTemp(directory.path(), wrong), "") << wrong;
  }
  EXPECT_NE(qoCreateTemp(directory.path("missing"), "idXXXXXX", first), nullptr);
}

TEST(VykSearchPath, FindsTheFirstFileWithContent) {
  const TemporaryDirectory a, b;
  a.write("f.dat", "");
  b.write("f.dat", "x");
  const VykSearchPath path(VykString("\n" + a.path() + "\n\n" + b.path() + "\n"));
  EXPECT_EQ(path.count(), 2u);
  EXPECT_EQ(path.path(), std::string_view(a.path() + "\n" + b.path()));
  // The file in `a` comes first but is empty, so the one in `b` is found.
  EXPECT_EQ(path.resolve("f.dat"), std::string_view(b.path("f.dat")));
  EXPECT_EQ(path.resolve(b.path("f.dat")), std::string_view(b.path("f.dat")));
  EXPECT_EQ(path.resolve("g.dat"), "");
  EXPECT_EQ(VykSearchPath(VykString("/")).resolve("tmp"), "") << "a directory is no data file";
}

}  // namespace
