// Reads labelled ink through the built library, as a host does, and prints how much of it is read right.
// Labels of one character are judged as isolated characters, once with all labels allowed and once among digits,
// capitals or small letters alone; the others as words. A lexicon is a stored resource or a list of words, see
// word_list.h. It comes with a language, so that lines are read too, and has no say about isolated characters.
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <iterator>
#include <map>
#include <sstream>
#include <stdexcept>

#include "arguments.h"
#include "habits.h"
#include "host/resting_pen.h"
#include "host/runtime/text.h"
#include "labelled_ink.h"
#include "require.h"
#include "tavorine/api.h"
#include "tavorine/properties.h"
#include "word_list.h"

using namespace tavorine;

namespace {

// Ends in a colon because main appends the list of habits.
constexpr const char* Usage =
    "usage: evaluate LABELLED_INK... [--model FILE] [--lexicon FILE] [--library FILE] [--speed 0..255] "
    "[--show-errors] [--habit NAME=N]\n"
    "Each line of a file is one sample: label, writer and ink, separated by tabs. A habit is a way of writing that the "
    "samples are brought to; it counts in hundredths of a small x, so that must be about 100 high:\n";

/// The product as its user has it.
class Reader {
 public:
  explicit Reader(const Arguments& arguments) {
    const std::string library = arguments.text("--library", TAVORINE_LIBRARY);
    const std::string model = arguments.text("--model", TAVORINE_MODELS "/latin.res");
    require(engine_.loadComponent(library.c_str()), "the library " + library + " cannot be loaded");
    model_ = engine_.loadFile(model);
    require(bool(model_), "the model " + model + " cannot be loaded");
    // The stored object decides the recognizer: a bundle needs the full one, any other model the
    // simple one.
    recognizer_ = engine_.create(model_.isA(TypeId::ModelBundle) ? TypeId::FullRecognizer : TypeId::SimpleRecognizer);
    require(recognizer_ && engine_.addResource(recognizer_, model_), "the model " + model + " cannot be used");
    // Three candidates are what Score looks at. Without --speed the recognizer keeps the level it
    // has from the start.
    require(engine_.set(recognizer_, CandidateCountCProperty, u32(3)) &&
                (!arguments.has("--speed") ||
                 engine_.set(recognizer_, SpeedQualityProperty, u8(arguments.number("--speed", 0, 255, 0)))),
            "a setting is refused");
    // The language and the lexicon are only loaded here. They have no effect until useLexicon adds
    // them to the recognizer.
    if (!arguments.has("--lexicon")) return;
    language_ = makeLanguage(engine_, "en_US");
    lexicon_ = loadLexicon(engine_, arguments.text("--lexicon"));
  }

  /// Does nothing without one.
  void useLexicon(bool wanted) {
    // The flag remembers whether both are in the recognizer, so asking twice for the same state
    // neither adds nor removes anything. It is exchanged only if there is a lexicon.
    if (!lexicon_ || wanted == std::exchange(usesLexicon_, wanted)) return;
    for (host::Object* each : {&language_, &lexicon_}) {
      require(wanted ? engine_.addResource(recognizer_, *each) : engine_.removeResource(recognizer_, *each),
              "the lexicon cannot be used");
    }
  }

  /// Empty: everything.
  void allowOnly(std::string_view characters) {
    // The previous filter leaves the recognizer before its handle is closed. After a call with no
    // characters `filter_` is empty, and the next call has nothing to remove.
    if (filter_) require(engine_.removeResource(recognizer_, filter_), "the filter stays");
    filter_.close();
    if (characters.empty()) return;
    filter_ = engine_.create(TypeId::LabelFilter);
    const auto* labels = engine_.publicTable<LabelFilterApi>(LabelFilterApi::interfaceId);
    // The filter gets its characters before it is added. The conditions run in this order, and the
    // first that fails ends the rest.
    require(filter_ && labels && labels->labelFilterOpB(engine_.handle(), filter_.handle()) &&
                labels->labelFilterClusterOpC(engine_.handle(), filter_.handle(), characters.data(),
                                              u32(characters.size())) &&
                engine_.addResource(recognizer_, filter_),
            "the filter cannot be used");
  }

  /// The candidates, the best first.
  std::vector<std::string> read(const LabelledInk& ink) {
    // The time covers the whole round trip, from clearing the old ink to fetching the candidates,
    // and adds up in `seconds_` until takeSeconds.
    const auto start = std::chrono::steady_clock::now();
    require(engine_.clearInput(recognizer_), "the old ink stays");
    host::Input input = engine_.input(recognizer_);
    for (const Stroke& stroke : ink.strokes) require(input.stroke<f32>(stroke), "the ink is refused");
    // A sample without strokes, such as typed=0 makes, hands over its label as typed text instead.
    if (ink.strokes.empty()) require(input.text(ink.label), "the text is refused");
    require(engine_.run(recognizer_), "the run fails");
    std::vector<std::string> texts;
    for (host::Candidate& candidate : engine_.candidates(recognizer_)) texts.push_back(std::move(candidate.text));
    seconds_ += std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    return texts;
  }

  /// Of the last reading, letter by letter, and of the right text, which is then read without any other choice. Behind
  /// each letter stand the strokes and points that it takes up, and how well the model finds that it fits there. Where
  /// the right letters fit no worse, spelling or gaps spoke against them; where there are none, the ink cannot be read
  /// so.
  void printError(const LabelledInk& ink, const std::string& best) {
    // Must follow the reading of the same ink, since the first line shows the result that the
    // recognizer still holds.
    constexpr u32 AsListed = 0;
    std::printf("  %s\t%s\n    read  %s\n", ink.label.c_str(), best.c_str(), lettersOfBestReading().c_str());
    host::Object rightText = compileWordList(engine_, std::vector<CountedWord>{{ink.label, 0}});
    // The second recognizer gets the same model but neither filter, language nor lexicon; its word
    // list holds the label alone.
    host::Object other = engine_.create(recognizer_.typeId());
    require(engine_.set(rightText, MatchModeProperty, AsListed) && engine_.addResource(other, model_) &&
                engine_.addResource(other, rightText),
            "the right text cannot be used");
    // read and lettersOfBestReading work on `recognizer_`, so the other one takes its place for a
    // moment. The time is put back afterwards, so that showing errors does not lower the printed
    // speed.
    const f64 seconds = seconds_;
    std::swap(recognizer_, other);
    read(ink);
    std::printf("    right %s\n", lettersOfBestReading().c_str());
    std::swap(recognizer_, other);
    seconds_ = seconds;
  }

  // Starts the clock anew, so that each judgement reports only its own readings.
  f64 takeSeconds() { return std::exchange(seconds_, 0); }

 private:
  /// Calls `take(part, chosen)` for each part of an alternative, with an iterator that stands on what was chosen there.
  template <class Take>
  void forEachPart(const host::Object& alternative, const Take& take) {
    const u32 user = engine_.handle();
    const host::Object part(user, alternatives().scoredIteratorOpenChild(user, alternative.handle()));
    // Only a plain 0 goes on; any other answer ends the loop.
    while (part && parts().labelIteratorIsAtEnd(user, part.handle()) == 0) {
      const host::Object chosen(user, parts().labelIteratorOpenCandidates(user, part.handle()));
      // The iterator over the candidates opens on the first, and the number given here is how many
      // steps lie between it and the chosen one: 0 stays, 2 steps twice.
      for (i32 rank = parts().labelIteratorGetCount(user, part.handle()); rank > 0; rank--) {
        alternatives().scoredIteratorNext(user, chosen.handle());
      }
      take(part, chosen);
      parts().labelIteratorNext(user, part.handle());
    }
  }

  // Goes down two levels from the best alternative: its parts are words, and the parts of a word
  // are letters. The iterator over the alternatives is not moved on, so the others are left out.
  // Without any alternative the text is empty.
  std::string lettersOfBestReading() {
    const u32 user = engine_.handle();
    std::string letters;
    const auto addLetter = [&](const host::Object& part, const host::Object& letter) {
      char text[64], place[64];
      CallerTextBuffer textBuffer = {text, sizeof text};
      ResultItem ink[16];
      CallerItemBuffer inkBuffer = {ink, std::size(ink)};
      // Leaves out what has no visible text or no ink, such as gaps. The cast matters where char
      // is signed: the bytes of letters beyond ASCII would be negative and pass for blanks. A
      // letter with more than 16 pieces of ink is left out too, since its last piece would lie
      // outside the array.
      if (!alternatives().scoredIteratorGetLabel(user, letter.handle(), 0, &textBuffer) || textBuffer.length == 0 ||
          u8(text[0]) <= ' ' || !parts().labelIteratorGetItems(user, part.handle(), &inkBuffer) ||
          inkBuffer.count == 0 || inkBuffer.count > std::size(ink)) {
        return;
      }
      // Only the outer ends are shown, though a letter may have several pieces with other ink
      // between them. Strokes and points count from 0: 0.3-1.4 runs from point 3 of the first
      // stroke to point 4 of the second.
      const SourcePosition start = ink[0].start, end = ink[inkBuffer.count - 1].end;
      std::snprintf(place, sizeof place, " %d.%d-%d.%d %.3f", start.input, start.point, end.input, end.point,
                    f64(alternatives().scoredIteratorGetSecondScore(user, letter.handle())));
      letters += "  " + std::string(text, textBuffer.length) + place;
    };
    const host::Object result(
        user, engine_.publicTable<ResultProviderApi>()->getRecognitionResult(user, recognizer_.handle()));
    const host::Object texts(user, engine_.publicTable<ResultApi>()->resultOpenIterator(user, result.handle()));
    if (texts && alternatives().scoredIteratorIsAtEnd(user, texts.handle()) == 0) {
      forEachPart(texts, [&](const host::Object&, const host::Object& word) { forEachPart(word, addLetter); });
    }
    return letters;
  }
  const ScoredIteratorApi& alternatives() { return *engine_.publicTable<ScoredIteratorApi>(); }
  const LabelIteratorApi& parts() { return *engine_.publicTable<LabelIteratorApi>(); }

  // Hides the function of the namespace, which is why that one is called by its full name, and
  // supplies the engine to it.
  void require(bool succeeded, std::string_view what) { tavorine::require(engine_, succeeded, what); }

  // Declared before the objects made with it, so that it is destroyed after them.
  host::Engine engine_;
  host::Object recognizer_, model_, filter_, language_, lexicon_;
  bool usesLexicon_ = false;
  f64 seconds_ = 0;
};

// `first` is at most `firstThree`, and that at most `count`.
struct Score {
  u32 count = 0, first = 0, firstThree = 0;

  void add(const std::vector<std::string>& texts, const std::string& label) {
    count++;
    // Stops at the first match, so a text that comes twice counts once. With the label 1 and the
    // texts l, 1, I, `firstThree` grows and `first` does not.
    for (size_t rank = 0; rank < texts.size() && rank < 3; rank++) {
      if (texts[rank] != label) continue;
      first += rank == 0;
      firstThree++;
      break;
    }
  }
  // Gives 0 for an empty whole. The factor 100.0 makes the sum one of doubles, so a large part
  // cannot overflow.
  static f64 percent(u32 part, u32 whole) { return whole ? 100.0 * part / whole : 0; }
  void print(const char* name) const {
    std::printf("%-30s %7u samples  %6.2f %% right  %6.2f %% among the first three\n", name, count,
                percent(first, count), percent(firstThree, count));
  }
};

// Expects labels of exactly one character. Each group is a pass of its own over the ink, so a
// digit is read twice: among all labels and among digits.
void judgeCharacters(Reader& reader, std::span<const LabelledInk> inks, bool showsErrors) {
  constexpr size_t MostListedLabels = 200;
  struct Group {
    const char *name, *characters;
  };
  constexpr Group groups[] = {{"all labels", ""},
                              {"digits, filtered", "0123456789"},
                              {"capitals, filtered", "ABCDEFGHIJKLMNOPQRSTUVWXYZ"},
                              {"small letters, filtered", "abcdefghijklmnopqrstuvwxyz"}};
  std::map<std::string, Score> classes;
  // Counts readings, not samples, to match the time that takeSeconds gives.
  u32 count = 0;
  // The words of an earlier file may have left the lexicon in.
  reader.useLexicon(false);
  for (const Group& group : groups) {
    const std::string_view characters = group.characters;
    const auto belongs = [&](const LabelledInk& ink) {
      return characters.empty() || characters.find(ink.label) != std::string_view::npos;
    };
    // Without this a group that has no samples would print a line of zeros.
    if (std::ranges::none_of(inks, belongs)) continue;
    reader.allowOnly(characters);
    Score score;
    for (const LabelledInk& ink : inks) {
      if (!belongs(ink)) continue;
      const std::vector<std::string> texts = reader.read(ink);
      score.add(texts, ink.label);
      // Only the pass without a filter counts by label; the filtered ones would flatter the
      // figures.
      if (characters.empty()) classes[ink.label].add(texts, ink.label);
      count++;
      const std::string best = texts.empty() ? "" : texts[0];
      if (showsErrors && best != ink.label) reader.printError(ink, best);
    }
    score.print(group.name);
  }
  // The words that may follow must be read without a filter.
  reader.allowOnly("");
  std::printf("%.0f characters a second\n", count / reader.takeSeconds());
  // Comes after takeSeconds, so that the clock is reset even when the table is left out.
  if (classes.size() > MostListedLabels) return;
  std::printf("right by label, in %%:");
  u32 column = 0;
  for (const auto& [label, score] : classes) {
    std::printf("%s%s %5.1f", column++ % 10 ? "   " : "\n  ", label.c_str(), Score::percent(score.first, score.count));
  }
  std::printf("\n");
}

// Counts code points, not bytes: ü is two bytes in UTF-8 but one character here. Text that cannot
// be decoded throws, which ends the program through main.
std::vector<i32> charactersOf(std::string_view text) {
  std::vector<i32> characters;
  if (!runtime::fromUtf8(text, characters)) throw std::runtime_error("a label is no UTF-8");
  return characters;
}

// Parts at any run of white space, line breaks included, so pages work like lines and no word is
// empty.
std::vector<std::string> wordsOf(const std::string& text) {
  std::istringstream stream(text);
  return {std::istream_iterator<std::string>(stream), {}};
}

/// How many characters or words must be changed, added or taken out: the edit distance.
template <class T>
u32 distance(const std::vector<T>& a, const std::vector<T>& b) {
  // One row of the table is enough: row[j] is the cost of turning the first i items of `a` into
  // the first j of `b`. For "at" and "art" it goes from 0 1 2 3 to 1 0 1 2 and then to 2 1 1 1, so
  // the distance is 1.
  std::vector<u32> row(b.size() + 1);
  for (u32 j = 0; j < row.size(); j++) row[j] = j;
  for (u32 i = 1; i <= a.size(); i++) {
    // `corner` holds the value up and to the left, which the row itself has already overwritten.
    u32 corner = std::exchange(row[0], i);
    for (u32 j = 1; j < row.size(); j++) {
      const u32 changed = corner + (a[i - 1] != b[j - 1]);
      corner = row[j];
      row[j] = std::min({changed, row[j] + 1, row[j - 1] + 1});
    }
  }
  return row.back();
}

void judgeWords(Reader& reader, std::span<const LabelledInk> inks, bool showsErrors) {
  Score score;
  u32 characters = 0, wrongCharacters = 0, words = 0, wrongWords = 0, withoutText = 0;
  reader.useLexicon(true);
  for (const LabelledInk& ink : inks) {
    const std::vector<std::string> texts = reader.read(ink);
    // No candidate counts as empty text, so every character and word of the label is wrong.
    const std::string best = texts.empty() ? "" : texts[0];
    score.add(texts, ink.label);
    withoutText += best.empty();
    characters += u32(charactersOf(ink.label).size());
    // Added characters count as well, so the share can pass 100 %: "is" read as "island" has 4
    // errors in 2 characters.
    wrongCharacters += distance(charactersOf(ink.label), charactersOf(best));
    words += u32(wordsOf(ink.label).size());
    wrongWords += distance(wordsOf(ink.label), wordsOf(best));
    if (showsErrors && best != ink.label) reader.printError(ink, best);
  }
  // More words than samples means that some label has several.
  const bool hasLines = words > inks.size();
  score.print(hasLines ? "lines" : "words");
  if (hasLines) std::printf("%.2f %% of their words wrong\n", Score::percent(wrongWords, words));
  std::printf("%.2f %% of their characters wrong\n", Score::percent(wrongCharacters, characters));
  if (withoutText > 0) std::printf("%u without any text\n", withoutText);
  std::printf("%.0f characters a second\n", characters / reader.takeSeconds());
}

/// Taken down as an application should.
std::vector<LabelledInk> withHabit(const std::string& habit, std::span<const LabelledInk> samples) {
  constexpr f64 LeastStep = 1;  // habits are for ink in which a small x is about 100 high
  std::vector<LabelledInk> inks = writtenWith(habit, samples);
  for (LabelledInk& ink : inks) {
    // Runs after the habit is applied, so that the points of rest=N go through it as well.
    for (Stroke& stroke : ink.strokes) stroke = host::withoutRests<f32>(stroke, LeastStep);
  }
  return inks;
}

}  // namespace

int main(int argc, char** argv) try {
  const Arguments arguments(argc, argv, std::string(Usage) + HabitUsage,
                            {"--model", "--lexicon", "--library", "--speed", "--habit"}, {"--show-errors"});
  if (arguments.files.empty()) arguments.refuse("no ink is named");
  const bool showsErrors = arguments.has("--show-errors");
  // One reader serves all files, so its filter and lexicon carry over from one judgement to the
  // next.
  Reader reader(arguments);
  for (const std::filesystem::path path : arguments.files) {
    std::vector<LabelledInk> inks = readLabelledInk(path);
    if (arguments.has("--habit")) inks = withHabit(arguments.text("--habit"), inks);
    const auto isCharacter = [](const LabelledInk& ink) { return charactersOf(ink.label).size() == 1; };
    // Puts the single characters first; `words` is where the others begin. An empty label counts
    // as a word. A side without samples is not judged.
    const auto words = std::partition(inks.begin(), inks.end(), isCharacter);
    std::printf("%s\n", path.filename().c_str());
    if (words != inks.begin()) judgeCharacters(reader, {inks.begin(), words}, showsErrors);
    if (words != inks.end()) judgeWords(reader, {words, inks.end()}, showsErrors);
  }
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  // Linux gives this in kilobytes. It is the peak of the process over all files.
  std::printf("%.1f MB of memory at most\n", f64(usage.ru_maxrss) / 1024);
} catch (const std::exception& failure) {
  std::fprintf(stderr, "evaluate: %s\n", failure.what());
  return 1;
}
