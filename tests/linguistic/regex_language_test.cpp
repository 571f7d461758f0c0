// Random expressions over three letters: the compiled grammar accepts what a plain matcher accepts, with no state too
// many.
#include <functional>
#include <map>
#include <random>

#include "linguistic/grammar_fixture.h"

namespace tavorine {
namespace {

/// An expression as the test sees it: how it is written, and from which places of a word it reaches which.
struct Expression {
  // Patterns can be joined as they stand, because alternatives are always written in parentheses:
  // "a" beside "(b|c)" needs no more.
  std::string pattern;
  // Gives the places where a match that starts at from can end. No match gives an empty set, and a
  // match of no letters gives from itself.
  std::function<std::set<size_t>(const std::string& word, size_t from)> reach;
};

class RegexLanguageTest : public GrammarTest {
 protected:
  using Places = std::set<size_t>;

  static Places reachAll(const Expression& expression, const std::string& word, const Places& from) {
    Places reached;
    for (size_t place : from) reached.merge(expression.reach(word, place));
    return reached;
  }
  // Goes on only from places not seen before, so it ends even when the expression can match no
  // letters. The start itself counts only if some pass reaches it: "a" on "aab" from 0 gives 1,
  // then 2, then nothing new.
  static Places repeat(const Expression& expression, const std::string& word, Places from) {
    Places reached;
    while (!from.empty()) {
      Places next;
      for (size_t place : reachAll(expression, word, from)) {
        if (reached.insert(place).second) next.insert(place);
      }
      from = next;
    }
    return reached;
  }
  static bool matches(const Expression& expression, const std::string& word) {
    return expression.reach(word, 0).contains(word.size());
  }

  // The accepted letters are passed beside the pattern so that the matcher never has to read a
  // pattern.
  Expression letters(const std::string& pattern, const std::string& accepted) {
    return {pattern, [=](const std::string& word, size_t from) {
              return from < word.size() && accepted.find(word[from]) != std::string::npos ? Places{from + 1} : Places{};
            }};
  }

  /// Definitions that the expression needs are made in the grammar.
  Expression random(RegexResource& grammar, int depth) {
    // The remainder is taken by hand because the standard leaves open which numbers a distribution
    // makes, while the checksum needs the same ones everywhere.
    const auto pick = [this](int n) { return int(random_() % unsigned(n)); };
    if (depth == 0 || pick(6) == 0) {
      const std::string letter(1, "abc"[pick(3)]);
      switch (pick(6)) {
        case 0:
          return letters("[ab]", "ab");
        case 1:
          // For "b" the matcher gets "ac", which is the three letters without the one at index 1.
          return letters("[^" + letter + "]", std::string("abc").erase(size_t(letter[0] - 'a'), 1));
        default:
          return letters(letter, letter);
      }
    }
    // Operands are drawn in statements of their own, which fixes the order in which random numbers
    // are used up.
    const Expression a = random(grammar, depth - 1);
    switch (pick(8)) {
      case 0:
        return {"(" + a.pattern + ")?", [=](const std::string& word, size_t from) {
                  Places reached = a.reach(word, from);
                  reached.insert(from);
                  return reached;
                }};
      case 1:
        return {"(" + a.pattern + ")+", [=](const std::string& word, size_t from) { return repeat(a, word, {from}); }};
      case 2:
        return {"(" + a.pattern + ")*", [=](const std::string& word, size_t from) {
                  Places reached = repeat(a, word, {from});
                  reached.insert(from);
                  return reached;
                }};
      case 3: {
        const std::string name = "d" + std::to_string(definitions_++);
        // Weights go from -1 to 1 in halves: a pick of 4 gives (4 - 2) / 2 = 1. The matcher
        // ignores them, as they do not decide what is accepted.
        EXPECT_TRUE(define(grammar, name, a.pattern, weighted_ ? f32(pick(5) - 2) / 2 : 0));
        return {"{" + name + "}", a.reach};
      }
      case 4:
      case 5: {
        const Expression b = random(grammar, depth - 1);
        return {"(" + a.pattern + "|" + b.pattern + ")", [=](const std::string& word, size_t from) {
                  Places reached = a.reach(word, from);
                  reached.merge(b.reach(word, from));
                  return reached;
                }};
      }
      default: {
        const Expression b = random(grammar, depth - 1);
        return {a.pattern + b.pattern,
                [=](const std::string& word, size_t from) { return reachAll(b, word, a.reach(word, from)); }};
      }
    }
  }

  /// Nodes of the same state have the same arcs. States from which the same can follow must be one state.
  void expectMinimal(LabeledResource& resource) {
    const u32 count = resource.stateCount(engine.ctx);
    std::vector<std::vector<Arc>> arcs;
    // Nodes that agree in finality and targets count as one state, so all final nodes without arcs
    // share the key (true, {}).
    std::set<std::pair<bool, std::vector<u32>>> states;
    std::vector<u32> classes(count);
    for (u32 node = 0; node < count; node++) {
      arcs.push_back(arcsOf(resource, node));
      std::vector<u32> targets;
      std::set<Label> labels;
      for (const Arc& arc : arcs.back()) {
        targets.push_back(arc.target);
        EXPECT_TRUE(labels.insert(arc.label).second) << "two arcs with one label";
      }
      classes[node] = resource.stateIsFinal(engine.ctx, node);
      states.insert({classes[node] != 0, targets});
    }
    // Starts with final and other nodes apart and splits a class whenever its nodes lead to
    // different classes by some label. A node's old class is part of the key, so classes are only
    // split and never joined, and an unchanged count means that nothing is left to split.
    for (size_t before = 0;;) {
      std::map<std::pair<u32, std::map<Label, u32>>, u32> known;
      std::vector<u32> refined;
      for (u32 node = 0; node < count; node++) {
        std::map<Label, u32> follow;
        for (const Arc& arc : arcs[node]) follow[arc.label] = classes[arc.target];
        // The size is read before the insertion, so a new key gets the next free number and a
        // known key keeps its own.
        refined.push_back(known.emplace(std::pair(classes[node], follow), u32(known.size())).first->second);
      }
      classes = refined;
      if (known.size() == before) break;
      before = known.size();
    }
    // More states than classes would mean that two states with the same continuations were kept
    // apart.
    EXPECT_EQ(states.size(), std::set(classes.begin(), classes.end()).size());
  }

  // The list grows while it is walked, hence the index, which outlives a reallocation. Length 6
  // gives 1 + 3 + 9 + ... + 729 = 1093 words.
  static std::vector<std::string> allWords(size_t length) {
    std::vector<std::string> words = {""};
    for (size_t i = 0; i < words.size(); i++) {
      for (char letter : {'a', 'b', 'c'}) {
        if (words[i].size() < length) words.push_back(words[i] + letter);
      }
    }
    return words;
  }

  // The generator runs on from round to round, so a round's expression depends on all rounds
  // before it.
  std::minstd_rand random_{1};
  int definitions_ = 0;
  bool weighted_ = false;
};

TEST_F(RegexLanguageTest, AcceptsWhatAPlainMatcherAccepts) {
  const std::vector<std::string> all = allWords(6);
  for (int round = 0; round < 500; round++) {
    host::Object object = engine.create(RegexResource::typeId);
    auto& grammar = *object.as<RegexResource>();
    ASSERT_TRUE(define(grammar, "letters", "abc")) << "negated classes need them";
    weighted_ = round % 4 == 3;
    const Expression expression = random(grammar, 1 + round % 5);
    SCOPED_TRACE(std::to_string(round) + ": " + expression.pattern);
    ASSERT_TRUE(defineMain(grammar, expression.pattern, weighted_ ? 0.5f : 0));
    // Neither step of the reduction may change what is accepted.
    const u8 skipDeterminize = round % 8 == 5, skipMinimize = round % 8 == 6;
    // These are rounds 5, 13, 21 and 6, 14, 22 and so on. None of them is weighted, as weighted
    // rounds leave 3 when divided by 4.
    engine.set(object, SkipDeterminizeProperty, skipDeterminize);
    engine.set(object, SkipMinimizeProperty, skipMinimize);
    ASSERT_TRUE(engine.compile(object)) << std::hex << engine.lastError();
    std::set<std::string> expected;
    std::ranges::copy_if(all, std::inserter(expected, expected.end()),
                         [&](const std::string& word) { return matches(expression, word); });
    ASSERT_EQ(words(object), expected);
    // The check compares acceptance alone and knows nothing of weights, so weighted rounds are
    // left out.
    if (!weighted_ && !skipDeterminize && !skipMinimize) expectMinimal(grammar);
    if (HasFailure()) return;
    // All rounds go into one checksum, so a change to the seed, the number of rounds or the order
    // of picks changes the expected number too.
    addToChecksum(*engine.save(object));
  }
  EXPECT_EQ(checksum_, 6283865296269462435u) << "every processor stores the same";
}

}  // namespace
}  // namespace tavorine
