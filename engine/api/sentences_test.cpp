// What people type and paste finds the text that they mean, whatever stands between its words.
#include <gtest/gtest.h>
#include <iconv.h>
#include <string>
#include <vector>

#include "engine/api/testing/apitest.h"

namespace {

// As applications convert texts, with the quotation marks and dashes that many of them add.
std::string bytesOf(std::string text) {
  // iconv_open takes the target first and the source second.
  iconv_t converter = iconv_open("CP1252", "UTF-8");
  // CP1252 has one byte for a character and UTF-8 has one to four, so the length of the source is
  // room enough.
  std::string bytes(text.size(), '\0');
  // iconv moves these pointers and counts the sizes down as it goes. It wants a pointer to mutable
  // text, which the parameter, being a copy, can give.
  char *from = text.data(), *to = bytes.data();
  std::size_t left = text.size(), room = bytes.size();
  // The result is the number of characters that could only be converted inexactly, or -1 as a
  // size_t on an error. Zero therefore means that the whole text exists in CP1252, which new texts
  // and cases must keep to.
  EXPECT_EQ(iconv(converter, &from, &left, &to, &room), 0U) << text;
  iconv_close(converter);
  // What is left in room was not written. "€20" has 5 bytes in UTF-8 and becomes 3, so room ends
  // at 2 and the string is cut to 3.
  bytes.resize(bytes.size() - room);
  return bytes;
}

struct Language {
  // Goes into the name of the database and into the Language line of its definition, so it must be
  // a language that the engine knows.
  std::string name;
  // The place in the list decides the document's number: the first text is document 1. Texts may
  // contain line breaks, but no line that looks like the marks which fill() puts around them.
  std::vector<std::string> texts;
  // Something that one might type, and how the text begins that it must find, and no other.
  struct Case {
    // The beginning must be long enough to tell the text from its neighbours: "What" would fit
    // both of the first two English texts, "What's the best" fits one.
    std::string typed, found;
  };
  // Both strings are UTF-8 here. Only the typed one is converted before the search, while the
  // other is compared with the text as it stands in the list.
  std::vector<Case> cases;
};

// The texts are queries as well, so a new one must find itself and nothing else, and must not turn
// up for what the others ask: a second hit makes the count 2 and fails the test. The typed cases
// may have words that their text lacks, as "Which way is best?" has, or other quotation marks, as
// "‘French quotes’" has for «French quotes».
const Language english = {
    "english",
    {
        "What is love?",
        "What's the best way to cook an egg?",
        "Where do I find the \"Save as...\" button?",
        "Why doesn't my printer work (error 0x80070057)?",
        "Who killed J.F.K.?",
        "How much is 15% of 200? ~30, or 2 + 2 = 5?",
        "To be, or not to be, that is the question.",
        "Not in our name: thousands march against war",
        "Life in a village: adjacent fields, the same old roads",
        "President's speech 'a disgrace', says minister",
        "Rock 'n' roll isn't dead; it's near/far, wherever you are",
        "AT&T and T-Mobile call off $26bn merger",
        "Q&A session with the Ph.D. students @ 5 p.m.",
        "C++ templates vs. Java generics",
        "Using .NET and ASP.NET on Linux",
        "Top 10 reasons why we're #1!",
        "50% off everything today!!!",
        "Germany beat Brazil 7:1 in Belo Horizonte",
        "Please write to john.smith+news@example.com or mary_jones@title.example.org.",
        "From: Bob <bob@text.com>, To: alice@site.com",
        "https://www.example.com/articles/2024/05/12/index.html?id=42&lang=en#top",
        "C:\\Users\\Anna\\Documents\\letter (final) v2.docx",
        "~/projects/engine/main.cpp",
        "backup_2023-11-05.tar.gz",
        "The price rose from $1,299.99 to £1.500,-",
        "Tickets: €20 / $25 each",
        "On 12/05/1999, 11:45 a.m.",
        "Born 4 July 1776 – died 14.04.1865",
        "ISBN 978-3-16-148410-0",
        "Call +1 (555) 010-9999 ext. 12",
        "“Curly quotes” and ‘single ones’ are everywhere",
        "«French quotes», ‹small› and »German ones«",
        "She said \"stop\" and he said 'leave'.",
        "\"An unclosed quote begins here",
        "6\" pipe, 5' long",
        "milk, eggs; bread / butter & jam",
        "- apples - pears\n- plums",
        "* first point\n* second point",
        "1. introduction 2) methods c) results",
        "[draft] {secret} <hidden> (public)",
        "while (x < y && y >= z) { return list[i] != y; }",
        "$ grep -rn \"foo*bar\" src/ | wc -l",
        "std::vector<int> numbers; // y^2 + 3*z",
        "and/or clauses in contracts",
        "24/7 support, 9-to-5 jobs",
        "it's Mother's Day - don't forget O’Brien’s flowers",
        "well-known state-of-the-art e-mail software",
        "@home with the Smiths",
        "#metoo trending on Twitter",
        "Yahoo! Jeopardy! and Panic! at the Disco",
        "Wait... what?! Really??",
        "a.k.a. The U.S.A. vs. the U.K.",
        "The text was published in 1984",
        "T-shirt size: XL/XXL",
        "H2O and CO2",
        "O.K., let's go: ready -> steady -> go",
        "?????? ??? *must* boil for 70~80 minutes",
        "Read <a href=\"chapter.html\">this chapter</a>, <t>or that</t>",
        "Reliability matters most",
        "undefined: SECTION_NOT_FOUND, MAX_Q_1",
        "#endif /* !CONFIG_NET */",
        "Upgrade 7.3 -> 8.4, and <p>foot-note</p> <b>side-bar</b>",
        "<h1>Author</h1> <b>Title</b>",
        "It was a <b>rainy</b> day",
        "if (book->title) free(book->author);",
        "You must *not* touch these wires",
        "Trains from Z?rich to Malm? are late",
        "We read *The Captain's Daughter* at school",
        "?ships in harbours? was painted on wood",
        "https://example.org/?s=whales, or viewtopic.php?t=77",
    },
    {
        {"love?", "What is love"},
        {"Which way is best?", "What's the best"},
        {"how do i cook an egg?", "What's the best"},
        {"about ~30", "How much"},
        {"AT&T merger", "AT&T"},
        {"t mobile", "AT&T"},
        {"C++ generics", "C++"},
        {"asp.net linux", "Using"},
        {"50 % off", "50%"},
        {"brazil 7 : 1", "Germany"},
        {"<mary_jones@title.example.org>", "Please"},
        {"bob@text.com", "From"},
        {"index.html?id=42", "https"},
        {"c:\\users\\anna", "C:"},
        {"letter (final) v2.docx", "C:"},
        {"2023-11-05", "backup"},
        {"1,299.99", "The price"},
        {"€20", "Tickets"},
        {"14.04.1865", "Born"},
        {"010-9999", "Call"},
        {"\"curly quotes\"", "“Curly"},
        {"‘French quotes’", "«French"},
        {"a foo*bar", "$ grep"},
        {"y^2", "std"},
        {"mother´s day", "it's"},
        {"O'Brien", "it's"},
        {"state of the art", "well"},
        {"Yahoo!", "Yahoo"},
        {"Was it published in 1984?", "The text"},
        {"rock & roll", "Rock"},
        {"to be or not to be - what a question!", "To be"},
    },
};

// The cases here add spellings that must meet: "fussball" finds "Fußball", "hans.müller" finds
// "hans.mueller", "größere" finds "GRÖSSERE", and "Kolleg*innen" finds "Kolleg_innen".
const Language german = {
    "german",
    {
        "Wie geht's, wie steht's?",
        "Warum heißt es „Butterbrot“, z. B. in Köln?",
        "z.B. Äpfel, Birnen u.a. Früchte",
        "Das „große“ Geschäft – und das ‚kleine‘",
        "»Guten Tag«, sagte der Händler.",
        "Bayern schlägt Köln 3:1",
        "Preis: 1.299,99 € inkl. 19% MwSt.",
        "Der Müller & Sohn GmbH & Co. KG",
        "Straße/Hausnummer: Goethestr. 12a",
        "Am 24.12.1999 um 18.30 Uhr",
        "E-Mail an: hans.mueller@t-online.de",
        "Die U-Bahn-Linie U6 fährt nicht.",
        "Kinder- und Jugendbücher",
        "Schüler/-innen und Lehrer*innen",
        "Liebe Leser:innen, liebe Kolleg_innen!",
        "Fußball-WM '74",
        "Ist das nicht schön?!",
        "§ 823 Abs. 1 BGB",
        "3-Zimmer-Wohnung, ca. 80 m²",
        "ICH MÖCHTE EINE GRÖSSERE WOHNUNG",
    },
    {
        {"z. B. in Köln", "Warum"},
        {"Wie heißt ein Butterbrot?", "Warum"},
        {"Birnen?", "z.B. Äpfel"},
        {"3 : 1", "Bayern"},
        {"Müller und Sohn", "Der Müller"},
        {"hans.müller@t-online.de", "E-Mail"},
        {"U-Bahn Linie", "Die U-Bahn"},
        {"Lehrer*innen", "Schüler"},
        {"Kolleg*innen", "Liebe"},
        {"fussball wm", "Fußball"},
        {"größere wohnung", "ICH"},
    },
};

class SentencesTest : public ApiDatabaseTest {
 protected:
  // The texts become documents in their order.
  sDatabase* fill(const Language& language, const std::string& stemming) {
    // Gives names such as "englishN" and "germanY", so that the databases of one test don't share
    // files.
    const std::string name = language.name + stemming;
    sDatabase* database = make(name, "title (DS)\nauthor (DS)\ntext (DS)\nLanguage = " + language.name +
                                         "\nSTEMMING = " + stemming + "\n");
    std::string texts;
    // The marks make one document of each text, though all of them stand in one file. The text
    // goes in as CP1252, just as the queries do later.
    for (const std::string& text : language.texts) texts += "-TEXT-\n" + bytesOf(text) + "\n-ENDDOC-\n";
    write(name + ".txt", texts);
    add(database, {(name + ".txt").c_str()});
    return database;
  }

  // What stands first in the list of hits.
  static std::string best(sDatabase* database, const Language& language) {
    unsigned docid = 0;
    // Documents count from 1 and the list from 0. Asking also moves on to the next hit, so this
    // may be called once after a search: with a single hit, a second call would say "nothing".
    return sGetHitDocidDB(database, &docid) ? language.texts.at(docid - 1) : "nothing";
  }
};

TEST_F(SentencesTest, FindTheirText) {
  // Two languages with and without stemming make four databases, each filled anew.
  for (const Language* language : {&english, &german}) {
    for (const std::string stemming : {"N", "Y"}) {
      SCOPED_TRACE(stemming);
      sDatabase* database = fill(*language, stemming);
      for (const std::string& text : language->texts) {
        // A whole text, with all its punctuation, must be taken as a question and not as an
        // expression with operators, and have exactly one hit. The messages are fetched only when
        // that fails.
        EXPECT_EQ(sSearchDB(database, bytesOf(text).c_str(), 1), 1) << text << messages();
        // The count alone could be right with the wrong document, so the hit itself is compared
        // too.
        EXPECT_EQ(best(database, *language), text);
      }
      for (const auto& [typed, found] : language->cases) {
        EXPECT_EQ(sSearchDB(database, bytesOf(typed).c_str(), 1), 1) << typed << messages();
        // Here the beginning is enough, as the cases give no more of the text.
        EXPECT_TRUE(best(database, *language).starts_with(found)) << typed;
      }
    }
  }
}

}  // namespace
