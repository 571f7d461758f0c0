// Numbers with marks, and initials, to judge the model of letters by. There are too few in real ink.
#include <array>
#include <cmath>
#include <fstream>
#include <map>
#include <set>
#include <stdexcept>

#include "train/trainers.h"
#include "train/words/made_ink.h"

namespace tavorine::train {

namespace {

/// 0 stands for any digit, A for any capital.
struct Kind {
  // Also the name of the file that the samples go to.
  const char* name;
  std::array<const char*, 3> forms;
};
// The forms are used in turn, so 300 samples have 100 of each. "A.A." stands twice, which makes
// two thirds of the initials two letters long.
constexpr Kind Kinds[] = {{"dates-dots", {"0.0.0000", "00.00.00", "00.00.0000"}},
                          {"dates-dashes", {"0-0-0000", "00-00-00", "00-00-0000"}},
                          {"dates-slashes", {"0/0/0000", "00/00/00", "00/00/0000"}},
                          {"prices", {"0.00", "00.00", "0,000"}},
                          {"telephones", {"000-0000", "0000-0000", "000-000-0000"}},
                          {"times", {"0:00", "00:00", "00:00:00"}},
                          {"plain", {"00", "0000", "00000"}},
                          {"initials", {"A.A.", "A.A.", "A.A.A."}}};

// Signs other than 0 and A stay as they are: "00:00" may become "47:12".
std::string textOf(std::string_view form, Random& random) {
  std::string text(form);
  for (char& character : text) {
    if (character == '0') character = char('0' + random.below(10));
    if (character == 'A') character = char('A' + random.below(26));
  }
  return text;
}

// Writes the notation that readLabelledInk reads, with coordinates rounded to whole numbers. A
// semicolon goes before the first point of each stroke but the first, a space before each later
// point.
void write(const LabelledInk& ink, std::ofstream& to) {
  to << ink.label << "\tmade\t";
  for (size_t i = 0; i < ink.strokes.size(); i++) {
    for (size_t j = 0; j < ink.strokes[i].size(); j++) {
      const auto [x, y] = ink.strokes[i][j];
      to << (j > 0 ? " " : i > 0 ? ";" : "") << std::lround(x) << ',' << std::lround(y);
    }
  }
  to << '\n';
}

}  // namespace

void makeNumbers(const std::filesystem::path& characters, const std::filesystem::path& folder) {
  constexpr u32 CountOfEach = 300;
  std::vector<LabelledInk> inks = readLabelledInk(characters);
  std::erase_if(inks, [](const LabelledInk& ink) { return ink.label.size() != 1; });
  // Only who wrote all digits gives whole numbers in one hand.
  std::map<std::string, std::set<char>> digits;
  for (const LabelledInk& ink : inks) {
    if (std::isdigit(ink.label[0])) digits[ink.writer].insert(ink.label[0]);
  }
  // The set holds each digit once, so ten entries mean all ten digits. A writer without digits
  // gets an empty set here and is dropped as well, letters included.
  std::erase_if(inks, [&](const LabelledInk& ink) { return digits[ink.writer].size() < 10; });
  if (inks.empty()) throw std::runtime_error("nobody in " + characters.string() + " wrote all ten digits");
  const WordMaker maker(inks);

  std::filesystem::create_directories(folder);
  // The fixed seed repeats the same choices on each run. All kinds draw from this one sequence, so
  // a change to one kind alters those after it.
  Random random(1);
  for (const Kind& kind : Kinds) {
    std::ofstream file(folder / (std::string(kind.name) + ".txt"));
    for (u32 i = 0; i < CountOfEach; i++) write(maker.make(random, textOf(kind.forms[i % 3], random)), file);
    // Flushed here because the destructor would hide a failed write; a file that could not be
    // opened is caught too.
    if (!file.flush()) throw std::runtime_error("cannot write to " + folder.string());
  }
}

}  // namespace tavorine::train
