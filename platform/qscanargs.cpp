// qscanargs: the command line of a program, described in one text. fyn24b.h says how.
//
// The description is read once into words, each with the places that its values go to; the scan, the errors
// and the usage line are all made from these.
#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "platform/export.h"

namespace {

constexpr std::string_view blanks = " \t\n";

// What a letter of the description stands for. Word::is() asks for the first of `letters`, so that
// one must differ from row to row.
struct Kind {
  std::string_view letters;
  std::string_view characters;  // that a number may have
  int base;                     // 0: the number says it
  const char* missing;
};

constexpr Kind kinds[] = {
    {"dD", "+-0123456789", 10, "missing decimal argument"},
    {"oO", "01234567", 8, "missing octal argument"},
    {"xX", "0123456789abcdefABCDEF", 16, "missing hexadecimal argument"},
    {"nN", "+-xX0123456789abcdefABCDEF", 0, "missing numeric argument"},
    {"s", "", 0, "missing string argument"},
    {"-", "", 0, "flag argument missing"},
    {"$", "", 0, ""},
};

// One word of the description. `name` is a view into the description, which must outlive the word,
// and `kind` is null until takeWord() has found it.
struct Word {
  std::string_view name;  // the letters, for flags
  const Kind* kind = nullptr;
  bool required = false, repeated = false, list = false;
  std::vector<Word> values;  // of a flag
  int* count = nullptr;      // of repeated and listed values
  void* target = nullptr;

  bool is(char letter) const { return kind->letters[0] == letter; }
};

bool atWordEnd(std::string_view format) {
  return format.empty() || blanks.find(format[0]) != blanks.npos;
}

// Takes a word off the description, with all that follows a flag up to the next blank.
bool takeWord(std::string_view& format, Word& word) {
  // The name ends at its marker, '%' or '!'. For "n%*d" the name is "n", the '*' sets `repeated`,
  // and `end` stops at the 'd'.
  const std::size_t marker = std::min(format.find_first_of("%! \t\n"), format.size());
  std::size_t end = marker + 1;
  for (; end < format.size() && (format[end] == '*' || format[end] == ','); ++end) {
    (format[end] == '*' ? word.repeated : word.list) = true;
  }
  // The length is tested first: without a marker `marker` is the size of the description, and
  // format[marker] must not be read. A blank found instead of a marker also means that the word
  // has none.
  if (end >= format.size() || blanks.find(format[marker]) != blanks.npos) return false;
  word.name = format.substr(0, marker);
  word.required = format[marker] == '!';
  word.kind = std::ranges::find_if(
      kinds, [&](const Kind& kind) { return kind.letters.find(format[end]) != kind.letters.npos; });
  if (word.kind == std::end(kinds)) return false;
  // A flag sets one bit of an unsigned for its letter, hence at most 32 letters.
  if ((word.is('-') || word.is('$')) && (word.repeated || word.list || word.name.size() > 32)) return false;

  format.remove_prefix(end + 1);
  // The values of a flag follow without a blank: "o%-out!swidth%d" is flag o with the required
  // text "out" and the optional number "width". A flag among them is let through here, so that
  // scan() can refuse it with a usage line.
  while (word.is('-') && !atWordEnd(format)) {
    if (!takeWord(format, word.values.emplace_back()) || word.values.back().is('$')) return false;
  }
  return true;
}

// Must read the pointers in the order in which the caller passes them: a count before its array, a
// flag before its values. The list goes by reference, so that each call continues where the last
// one stopped.
void takeTargets(std::va_list& targets, Word& word) {
  if (word.repeated || word.list) word.count = va_arg(targets, int*);
  word.target = va_arg(targets, void*);
  for (Word& value : word.values) takeTargets(targets, value);
}

// Brackets mark what may be left out, at every level: "o%-out!swidth%d" becomes "[-o out
// [width]]", and "vq%-" becomes "[-{vq}]".
std::string synopsis(const Word& word) {
  std::string text(word.name);
  if (word.is('-')) text = text.size() > 1 ? "-{" + text + "}" : "-" + text;
  for (const Word& value : word.values) text += " " + synopsis(value);
  if (word.list) text += ",...";
  if (word.repeated || word.is('$')) text += " ...";
  return word.required || word.is('$') ? text : "[" + text + "]";
}

// A minus before a digit belongs to a number.
bool isFlag(const char* argument) {
  // A lone "-" and "--" count as flags too; an empty argument does not, and its second byte is not
  // read.
  return argument[0] == '-' && (argument[1] < '0' || argument[1] > '9');
}

// Looks only at the characters, not at their order: "1-2" fits a decimal word and fails later in
// convert(), while "1G" does not fit a hexadecimal word, which is then reported as missing.
bool fits(const char* argument, const Word& word) {
  if (word.is('s')) return argument[0] != '-';
  const std::string_view text(argument);
  return !isFlag(argument) && text.find_first_of("0123456789abcdefABCDEF") != text.npos &&
         std::ranges::all_of(text, [&](char c) {
           return word.kind->characters.find(c) != text.npos || (word.list && std::strchr(" \t,", c));
         });
}

// The value points into the argument itself, so it lives as long as the caller's argv. The unused
// Kind lets take() call both forms alike.
bool convert(char* text, const Kind&, char*& value) {
  value = text;
  return true;
}

bool convert(const char* text, const Kind& kind, int& value) {
  std::string digits(text);
  int base = kind.base;
  // The prefix is looked for behind a minus and cut out, as from_chars knows none: "-0X1F" becomes
  // "-1F" in base 16, which is -31. "017" is octal, and so is "0", with the same value in any
  // base.
  if (base == 0) {
    const std::size_t first = digits.starts_with('-');
    const std::string_view start = std::string_view(digits).substr(first, 2);
    const bool hexadecimal = start == "0x" || start == "0X";
    base = hexadecimal ? 16 : start.starts_with('0') ? 8 : 10;
    if (hexadecimal) digits.erase(first, 2);
  }
  std::int64_t number = 0;
  const char* const end = digits.data() + digits.size();
  const auto [rest, error] = std::from_chars(digits.data(), end, number, base);
  value = static_cast<int>(number);
  // Hexadecimal and octal digits may stand for all 32 bits: ffffffff is -1.
  const bool isInRange = number == value || (base != 10 && number == static_cast<unsigned>(value));
  // Each part refuses something else: the error an empty text ("0x" without its prefix) or more
  // than 64 bits, `rest` leftover characters as in "08", the range 2147483648 in decimal or
  // 0x100000000.
  return error == std::errc() && rest == end && isInRange;
}

// Its functions return null, or what is wrong with the arguments.
class Scan {
 public:
  Scan(int argc, char** argv)
      : arguments_(argv, argv + std::max(argc, 0)), used_(std::max<std::size_t>(arguments_.size(), 1)) {
    // The program's name is neither a value nor left over. This also gives the backward search in
    // run() a place to stop, even when argc is 0.
    used_[0] = true;
  }

  // Words choose in the order of the description, each taking the first unused argument that fits,
  // so "-7 file" serves a text word followed by a number. What was stored before an error stays
  // stored.
  const char* run(const std::vector<Word>& words) {
    std::size_t end = arguments_.size();
    for (const Word& word : words) {
      if (word.is('$')) {
        // The index behind the last argument used: with only argument 1 taken it is 2. Arguments
        // from there on are left to the caller and do not count as extra.
        end = static_cast<std::size_t>(std::find(used_.rbegin(), used_.rend(), true).base() - used_.begin());
        *static_cast<int*>(word.target) = static_cast<int>(end);
        break;
      }
      if (const char* error = word.is('-') ? takeFlag(word) : takeValue(word, 1, false)) return error;
    }
    for (std::size_t i = 1; i < end; ++i) {
      if (!used_[i] && std::strcmp(arguments_[i], "--") != 0) return "extra arguments not processed";
    }
    return nullptr;
  }

 private:
  // A flag word is a set of letters of which one may be given, once. The last letter is bit 0: in
  // "vq", q is 1 and v is 2. The bit is added to the target, so the caller must have set that to a
  // start value.
  const char* takeFlag(const Word& word) {
    std::size_t found = 0;
    for (std::size_t i = 1; i < arguments_.size(); ++i) {
      const char* const argument = arguments_[i];
      const std::size_t letter = isFlag(argument) ? word.name.find(argument[1]) : word.name.npos;
      if (used_[i] || letter == word.name.npos) continue;
      if (found > 0) return "more than one exclusive flag chosen";
      if (argument[2] != '\0') return "extra flags ignored";
      *static_cast<unsigned*>(word.target) |= 1U << (word.name.size() - 1 - letter);
      used_[i] = true;
      found = i;
    }
    // Without the flag its values are not looked for, not even the required ones.
    if (found == 0) return word.required ? word.kind->missing : nullptr;
    for (const Word& value : word.values) {
      if (const char* error = takeValue(value, found + 1, true)) return error;
    }
    return nullptr;
  }

  const char* takeValue(const Word& word, std::size_t first, bool ofFlag) {
    return word.is('s') ? take<char*>(word, first, ofFlag) : take<int>(word, first, ofFlag);
  }

  // Takes what fits from the arguments from `first` on; those of a flag end at the next flag.
  template <typename Value>
  const char* take(const Word& word, std::size_t first, bool ofFlag) {
    // Values are gathered here first, so a bad number leaves the target as it was.
    std::vector<Value> values;
    for (std::size_t i = first; i < arguments_.size() && !(ofFlag && isFlag(arguments_[i])); ++i) {
      if (used_[i] || !fits(arguments_[i], word)) continue;
      used_[i] = true;
      char* rest = nullptr;
      // strtok_r writes zero bytes into the argument, so the texts of argv must be writable.
      // Neighbouring separators count as one: "a, b" gives "a" and "b".
      char* text = word.list ? ::strtok_r(arguments_[i], " \t,", &rest) : arguments_[i];
      for (; text; text = word.list ? ::strtok_r(nullptr, " \t,", &rest) : nullptr) {
        if (!convert(text, *word.kind, values.emplace_back())) return "Bad numeric argument";
      }
      if (!word.repeated) break;
    }
    if (values.empty()) return word.required ? word.kind->missing : nullptr;
    // Without a count the one value goes straight to the target. Otherwise the caller gets an
    // array from malloc and has to free it; for texts, only the array and not the texts.
    if (!word.count) {
      *static_cast<Value*>(word.target) = values[0];
      return nullptr;
    }
    void* const array = std::malloc(values.size() * sizeof(Value));
    if (!array) throw std::bad_alloc();
    *static_cast<Value**>(word.target) =
        static_cast<Value*>(std::memcpy(array, values.data(), values.size() * sizeof(Value)));
    *word.count = static_cast<int>(values.size());
    return nullptr;
  }

  std::vector<char*> arguments_;
  std::vector<bool> used_;
};

std::string_view takeBlanks(std::string_view text) {
  // Without the minimum, a text of nothing but blanks would make substr() throw.
  return text.substr(std::min(text.find_first_not_of(blanks), text.size()));
}

bool scan(int argc, char** argv, std::string_view format, std::va_list& targets) {
  format = takeBlanks(format);
  std::string usage(format.substr(0, format.find_first_of(blanks)));
  format = takeBlanks(format.substr(usage.size()));
  if (usage.starts_with('%')) {
    const std::string_view program = argc > 0 ? argv[0] : "";
    // Where the path has no slash, rfind() gives npos, and npos + 1 is 0: the whole name is taken.
    usage.replace(0, 1, program.substr(program.rfind('/') + 1));
  }

  std::vector<Word> words;
  for (; !format.empty(); format = takeBlanks(format)) {
    // A word must end at a blank or at the end, which refuses "v%dx". No usage line is printed,
    // since it is only half made.
    if (!takeWord(format, words.emplace_back()) || !atWordEnd(format)) {
      std::fputs("error in call to scanargs\n", stderr);
      return false;
    }
    usage += " " + synopsis(words.back());
  }
  const char* error = nullptr;
  for (Word& word : words) {
    if (std::ranges::any_of(word.values, [](const Word& value) { return value.is('-'); })) {
      error = "Format error: flag conditional on flag not allowed";
    }
    takeTargets(targets, word);
    if (word.is('$')) break;  // the scan ends there
  }
  // Not run after a format error: takeValue() would treat a flag inside a flag as a number.
  if (!error) error = Scan(argc, argv).run(words);
  if (error) std::fprintf(stderr, " %s\nusage : %s\n", error, usage.c_str());
  return !error;
}

}  // namespace

extern "C" FYN_EXPORT int qscanargs(int argc, char** argv, const char* format, ...) {
  bool done = false;
  std::va_list targets;
  va_start(targets, format);
  try {
    done = scan(argc, argv, format, targets);
  } catch (const std::bad_alloc&) {
    // `done` is still false, so running out of memory gives 0 like the other failures, and va_end
    // is reached on this way too.
    std::fputs("malloc failed in scanargs, exiting\n", stderr);
  }
  va_end(targets);
  return done;
}
