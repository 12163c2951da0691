// The programs in examples/, as a user runs them.
#include <cstdio>
#include <gtest/gtest.h>
#include <string>

#include "engine/api/testing/installeddefaults.h"

namespace {

class ExamplesTest : public testing::Test {
 protected:
  // In a directory of its own: what it writes, with its failures.
  std::string run(const std::string& command) const {
    // The command begins with the name of a program, which is joined to the directory of the
    // examples. Error output goes into the same text, so that the tests can compare messages as
    // well.
    std::FILE* output = ::popen(
        ("cd " + directory_.path() + " && LC_ALL=C.UTF-8 " FYN_RESOURCES "/" + command + " 2>&1").c_str(),
        "r");
    std::string text;
    // fgets gives at most 255 characters at a time; longer lines are put together again here.
    for (char piece[256]; std::fgets(piece, sizeof piece, output);) text += piece;
    // Checks that the program could be waited for, not its exit status; a failing program shows in
    // its text.
    EXPECT_NE(::pclose(output), -1);
    return text;
  }

  const TemporaryDirectory directory_;
};

TEST_F(ExamplesTest, KeepLettersInStepWithTheirFiles) {
  const auto letter = [](const std::string& number, const std::string& author, const std::string& text) {
    return "-NUMBER-" + number + "\n-AUTHOR-" + author + "\n-TEXT-\n" + text + "\n-ENDDOC-\n";
  };
  const std::string search = "letters " FYN_RESOURCES " whale";
  const std::string ahab = "-NUMBER-7\n-AUTHOR-Ahab\n-TEXT-\nA white whale.\n";
  const std::string pip = "-NUMBER-8\n-AUTHOR-Pip\n-TEXT-\nA whale.\n";
  directory_.write("7.letter", letter("7", "Ahab", "A white whale."));
  directory_.write("8.letter", letter("8", "Pip", "A whale."));
  EXPECT_EQ(run(search), ahab + pip);
  // The new text still has the word, so the letter is found again. It now comes first, as the hits
  // stand in the order of their authors: Aaron before Ahab.
  directory_.write("8.letter", letter("8", "Aaron", "No whale."));
  EXPECT_EQ(run(search), "-NUMBER-8\n-AUTHOR-Aaron\n-TEXT-\nNo whale.\n" + ahab);
  std::filesystem::remove(directory_.path("8.letter"));
  EXPECT_EQ(run(search), ahab);
  // Two letters in one file, with Pip first. The expected order is still Ahab and then Pip, so it
  // doesn't come from the places in the file.
  directory_.write("7.letter", letter("8", "Pip", "A whale.") + letter("7", "Ahab", "A white whale."));
  EXPECT_EQ(run(search), ahab + pip);
  // The file gets shorter again, and the letter that is no longer in it must not be found.
  directory_.write("7.letter", letter("7", "Ahab", "A white whale."));
  EXPECT_EQ(run(search), ahab);
}

TEST_F(ExamplesTest, LeaveNoDatabaseOfAFolderThatIsNotThere) {
  EXPECT_EQ(run("search " FYN_RESOURCES " sea missing whale"), "There are no files in missing\n");
  std::filesystem::create_directory(directory_.path("missing"));
  directory_.write("missing/one.txt", "A whale.\n");
  // Runs the same command again now that the folder exists. It finds the document, so the failed
  // run has left nothing behind that would keep the new file out.
  EXPECT_NE(run("search " FYN_RESOURCES " sea missing whale").find("whale: 1 documents\n"),
            std::string::npos);
}

TEST_F(ExamplesTest, SearchAFolderForADatabaseInAnother) {
  // The database and the texts get a folder each; the paths in the command are relative to the
  // directory in which run() starts the program.
  for (const char* name : {"texts", "databases"}) std::filesystem::create_directory(directory_.path(name));
  directory_.write("texts/one.txt", "A whale.\n");
  const std::string told = run("search " FYN_RESOURCES " databases/sea texts whale");
  EXPECT_NE(told.find("whale: 1 documents\n"), std::string::npos) << told;
}

TEST_F(ExamplesTest, SearchTextsInUtf8AndOthers) {
  std::filesystem::create_directory(directory_.path("texts"));
  std::string umlauts = "a";  // so that pieces end in a letter
  // Gives 1000 lines of 49 umlauts and a line end. At two bytes for an umlaut a line has 99 bytes,
  // so some 99,000 bytes lie between the two hits of this file.
  for (int i = 0; i < 50000; ++i) umlauts += i % 50 == 49 ? "\n" : "ü";
  directory_.write("texts/utf8.txt", "\uFEFFDie „Größe“ – в метрах\n" + umlauts + "Die Größe am Ende");
  // The last letter is written as \x65, since a hexadecimal escape takes in all the hexadecimal
  // digits that follow, and an e is one.
  directory_.write("texts/latin1.txt", "Die T\xFCr, ihre Gr\xF6\xDF\x65\n");
  // The length is given because the text begins with zero bytes, where a plain literal would end.
  // It is 23: two zeros, 20 bytes of words and blanks with two for ö and for ß, and the line end.
  directory_.write("texts/zero.txt", std::string("\0\0Die Größe dahinter\n", 23));
  // The output is expected with plain quotes and a plain dash, and with a question mark for each
  // Cyrillic letter: one and then six for the two words.
  const std::string told = run("search " FYN_RESOURCES " sea texts größe");
  for (const char* expected :
       {"größe: 3 documents\n", "    Die ,,[Größe]\" - ? ??????\n", "    Die [Größe] am Ende\n",
        "    Die Tür, ihre [Größe]\n", "      Die [Größe] dahinter\n"}) {
    EXPECT_NE(told.find(expected), std::string::npos) << expected << told;
  }
}

// They were built with what is installed, one in C++ and one in C, and the program knows nothing of them.
TEST_F(ExamplesTest, ReadFormatsOfReaderLibraries) {
  const TemporaryDirectory library;
  // This directory takes the place of the usual resources in the command below, so that the
  // program reads these defaults and finds the two libraries named in them.
  installWithDefaults(library, {{readerLibrariesLine, "letterreader.so namereader.so"}});
  std::filesystem::create_directory(directory_.path("texts"));
  directory_.write("texts/letter", "Dear Ishmael");
  // Found by the word in its name and not by its content, while the letter is found by the name in
  // it and not by its greeting. So each count shows that the format's own reader was used.
  directory_.write("texts/whale.name", "nothing");
  for (const auto& [word, count] :
       std::map<std::string, int>{{"ishmael", 1}, {"whale", 1}, {"dear", 0}, {"nothing", 0}}) {
    const std::string told = run("search " + library.path() + " sea texts " + word);
    EXPECT_NE(told.find(word + ": " + std::to_string(count) + " documents\n"), std::string::npos) << told;
  }
}

}  // namespace
