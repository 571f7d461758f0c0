// How grammars are written, compiled, priced and stored.
#include "linguistic/grammar_fixture.h"
#include "linguistic/lexicon/lexicon_resource.h"
#include "linguistic/old_streams.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Words = std::set<std::string>;

// Each test starts with an empty grammar that is not yet compiled. The reference points into the
// object and must be declared after it; it is not valid once the object has been closed and
// released.
class RegexGrammarTest : public GrammarTest {
 protected:
  host::Object object = engine.create(RegexResource::typeId);
  RegexResource& grammar = *object.as<RegexResource>();
};

TEST_F(RegexGrammarTest, ReadsPatterns) {
  const struct {
    const char* pattern;
    Words words;
  } cases[] = {
      {"a*b", {"b", "ab", "aab"}},
      {"*a", {"*a"}},
      {"a|", {"a"}},
      {"a||b", {"a", "|b"}},
      {"(a|)b()?", {"not compiled"}},
      {"a\\*\\p{Alpha}", {"a*\U000F0025"}},
      {".%$", {"\U000F0005\U000F0006\U000F0007"}},
      {"{#0}{#3}{#08}", {"\U000F0010\U000F0013\U000F0018"}},
      {"[a-c]", {"a", "b", "c"}},
      {"[c-a-]", {"a", "b", "c", "-"}},
      {"[-a\\]]", {"-", "a", "]"}},
      {"[a^.]", {"a", "^", "."}},
      {"[^ab]|a|b|c|\n|.", {"a", "b", "c", "\n", "\U000F0005"}},
      {"e\u0301[e\u0301x]", {"e\u0301e\u0301", "e\u0301x"}},
      {"[a-e\u0301]", {"a", "-", "e\u0301"}},
      {"[\uD7FF-\uE000]", {"\uD7FF", "\uE000"}},
  };
  for (const auto& [pattern, expected] : cases) EXPECT_EQ(words(compiled(pattern), 3), expected) << pattern;

  // This has to be asked before the version is lowered, since the lowered version holds for the
  // rest of the test.
  EXPECT_FALSE(defineMain(grammar, "a]b}"));
  engine.ctx.engineVersion = 0x04020000;
  EXPECT_EQ(words(compiled("a]b}")), Words{"a]b}"}) << "older engines are not strict";
}

TEST_F(RegexGrammarTest, RefusesBadPatterns) {
  // Nesting a million deep must end in an error and not in an exhausted stack, both for groups and
  // for marks piled on one symbol.
  const std::string manyGroups(1000000, '('), manyMarks = "a" + std::string(1000000, '?');
  // The number 4294967296 is 2^32: cut to 32 bits it would be 0, and {#0} is a valid sign, so it
  // must be refused by its full value.
  const struct {
    std::string_view pattern;
    u32 error;
  } cases[] = {
      {")", ErrorSyntaxUnbalancedGroup},
      {"(a", ErrorSyntaxUnbalancedGroup},
      {"{x}(", ErrorSyntaxUnbalancedGroup},
      {"[a", ErrorSyntaxUnclosedClass},
      {"{abc", ErrorSyntaxUnclosedBrace},
      {"a\\", ErrorSyntaxEscape},
      {"[a\\", ErrorSyntaxEscape},
      {"\\p{Lu", ErrorSyntaxEscape},
      {"\\p", ErrorSyntaxBadCharacter},
      {"\\pLu", ErrorSyntaxBadCharacter},
      {"{x#}", ErrorSyntaxBadCharacter},
      {"{1x}", ErrorSyntaxBadCharacter},
      {"{x y", ErrorSyntaxBadCharacter},
      {"{e\u0301}", ErrorSyntaxBadCharacter},
      {"a\xFF", ErrorSyntaxBadCharacter},
      {"\uFEFF", ErrorSyntaxBadCharacter},
      {"{}", ErrorSyntaxUnknownName},
      {"{other}", ErrorSyntaxUnknownName},
      {"{#}", ErrorSyntaxUnknownName},
      {"{#9}", ErrorSyntaxUnknownName},
      {"{#4294967296}", ErrorSyntaxUnknownName},
      {"\\p{lu}", ErrorSyntaxUnknownName},
      {"a]", ErrorSyntaxStrayBracket},
      {"a}", ErrorSyntaxStrayBrace},
      {"", ErrorInvalidArgument},
      {"a()", ErrorInvalidArgument},
      {"[\x01-\U0010FFFF]", ErrorSyntaxTooComplex},
      {manyGroups, ErrorSyntaxTooComplex},
      {manyMarks, ErrorSyntaxTooComplex},
  };
  // The name x has to exist, or "{x}(" would fail for the unknown name before its open group is
  // noticed.
  ASSERT_TRUE(define(grammar, "x", "ab"));
  for (const auto& [pattern, error] : cases) {
    // Counting shows that a bad pattern reports exactly one error and not a chain of them.
    const u32 errors = engine.errorCount();
    // Messages show only the beginning, as two of the patterns are a million characters long.
    EXPECT_FALSE(define(grammar, "x", pattern)) << pattern.substr(0, 20);
    EXPECT_EQ(engine.lastError(), error) << pattern.substr(0, 20);
    EXPECT_EQ(engine.errorCount(), errors + 1) << pattern.substr(0, 20);
  }
  for (std::string_view name : {"", "1x", "a b", "#1", "\xFF"}) {
    EXPECT_FALSE(define(grammar, name, "a"));
    EXPECT_EQ(engine.lastError(), ErrorSyntaxBadCharacter) << name;
  }
  ASSERT_TRUE(defineMain(grammar, "{x}c") && engine.compile(object));
  EXPECT_EQ(words(object), Words{"abc"}) << "the former definition stays";
}

TEST_F(RegexGrammarTest, ExtendsDefinitions) {
  // Whoever referred to x before keeps what it was then.
  ASSERT_TRUE(define(grammar, "x", "a") && define(grammar, "y", "{x}") && define(grammar, "x", "{x}b"));
  // Now y is still "a", while x is "ab" or "abc".
  ASSERT_TRUE(define(grammar, "x", "{x}|{x}c"));
  // A list that grows word by word, each with a weight, neither nests nor keeps a word twice.
  for (int i = 0; i < 3000; i++) {
    const std::string pattern = i == 0 ? "000" : "{z}|" + std::to_string(i % 900 + 100);
    ASSERT_TRUE(define(grammar, "z", pattern, f32(i % 3) / 2)) << i;
  }
  ASSERT_TRUE(defineMain(grammar, "{x}{y}|{z}") && engine.compile(object));
  Words accepted = words(object);
  // There are 901 words in z, "000" and the numbers 100 to 999, and two more from {x}{y}: "aba"
  // and "abca". The repeats after the first 900 rounds add nothing.
  EXPECT_EQ(accepted.size(), 903u);
  EXPECT_TRUE(accepted.contains("aba") && accepted.contains("abca") && accepted.contains("999"));
}

TEST_F(RegexGrammarTest, KeepsADefinitionWhoseExtensionFails) {
  // The former definition stands in turn at the start of the extension, inside a group, behind
  // another alternative and in the middle of a sequence, because each place may take a different
  // path when the old tree is reused.
  const struct {
    const char *former, *extension;
    f32 weight;
    Words before, after;
  } cases[] = {{"a", "{x}|b", 0, {"a"}, {"a", "b"}},
               {"a|c", "({x}|b)d", 0, {"a", "c"}, {"ad", "bd", "cd"}},
               {"a|c", "b|{x}", 0.5f, {"a", "c"}, {"a", "b", "c"}},
               {"a?c", "[b]{x}d", 0, {"ac", "c"}, {"bacd", "bcd"}}};
  for (const auto& [former, extension, weight, before, after] : cases) {
    bool extended = false;
    // A later allocation fails in each round until the extension gets through. Every failed
    // attempt must leave x exactly as it was, never half extended.
    for (u64 n = 1; !extended; n++) {
      host::Object made = engine.create(RegexResource::typeId);
      auto& resource = *made.as<RegexResource>();
      ASSERT_TRUE(define(resource, "x", former, weight));
      engine.failAllocation(n);
      extended = define(resource, "x", extension, weight);
      // Failures are switched off first, so that only the extension is put to the test and not the
      // compiling that reveals its result.
      engine.failAllocation(0);
      ASSERT_TRUE(defineMain(resource, "{x}") && engine.compile(made)) << extension << n;
      ASSERT_EQ(words(made), extended ? after : before) << extension << n;
    }
  }
}

TEST_F(RegexGrammarTest, KeepsEachWordsWeightInAGrowingList) {
  std::multiset<Cost> expected, found;
  for (int i = 0; i < 600; i++) {
    // These are the two bytes of a UTF-8 letter: round 0 gives C4 80, which is U+0100, and round
    // 39 gives U+0127. From round 40 on the word is always "a", with the two weights in turn.
    const char letter[] = {char(0xC4 + i / 64), char(0x80 + i % 64), 0};
    const std::string word = i < 40 ? letter : "a";
    ASSERT_TRUE(define(grammar, "x", i == 0 ? word : "{x}|" + word, i % 2 ? 1 : -0.5f));
  }
  // The 40 letters keep one arc each, and the 560 additions of "a" shrink to two, one for each
  // weight. Of these 42, the odd ones have weight 1 and the even ones -0.5. The plain "a" in the
  // main definition adds the cost 0.
  for (int i = 0; i < 42; i++) expected.insert(i % 2 ? -22937 : 11559);
  ASSERT_TRUE(defineMain(grammar, "{x}|a") && engine.compile(object));
  expected.insert(0);
  CostTable* table = grammar.createCostTable(engine.ctx, ClassifierKind::Mixed);
  for (const Arc& arc : arcsOf(grammar, 0, table)) found.insert(arc.cost);
  grammar.freeCostTable(engine.ctx, table);
  EXPECT_EQ(found, expected);
}

TEST_F(RegexGrammarTest, BoundsExplosiveExpressions) {
  // Defining must succeed even for these, since a definition can refer to an earlier one without
  // being written out; the limit is met only in compiling. After "a", each round of {x}{x} doubles
  // the length.
  const auto refuses = [&](std::string_view first, std::string_view next, int times, std::string_view main) {
    host::Object explosive = engine.create(RegexResource::typeId);
    auto& resource = *explosive.as<RegexResource>();
    ASSERT_TRUE(define(resource, "x", first));
    for (int i = 0; i < times; i++) ASSERT_TRUE(define(resource, "x", next));
    ASSERT_TRUE(defineMain(resource, main));
    // Clears what earlier calls left, so that the error read below can only come from compiling.
    engine.clearError();
    EXPECT_FALSE(engine.compile(explosive)) << main;
    EXPECT_EQ(engine.lastError(), ErrorSyntaxTooComplex) << main;
  };
  refuses("a", "{x}{x}", 60, "{x}");                    // 2^60 states
  refuses("(a|b)", "{x}(a|b)", 40, "(a|b)*a{x}");       // 2^40 sets of states
  refuses("[\u4E00-\u9FFF]", "({x})", 1, "({x}{x})+");  // 20,000 symbols, each after each
  refuses("[^\u0100-\uD7FF]|a", "{x}{x}", 13, "{x}");   // 55,000 labels looked at for each arc

  ASSERT_TRUE(define(grammar, "x", "a"));
  bool defined = true;
  // Every round puts the former tree inside a new group, so its height grows until a definition is
  // refused. The last one accepted stays in x and must still compile, which ties the limit on
  // height to what the compiler can manage.
  for (int i = 0; defined && i < 1000; i++) defined = define(grammar, "x", "({x}b)?");
  EXPECT_FALSE(defined) << "nested without end";
  EXPECT_EQ(engine.lastError(), ErrorSyntaxTooComplex);
  EXPECT_TRUE(defineMain(grammar, "{x}") && engine.compile(object)) << "the highest tree that is allowed";
}

TEST_F(RegexGrammarTest, CompilesOnce) {
  EXPECT_FALSE(engine.isReady(object));
  EXPECT_FALSE(engine.save(object));
  EXPECT_EQ(engine.lastError(), ErrorAttachRefused);
  // The call is made before the lambda reads the last error, and && keeps several such checks in
  // order, so each error belongs to its own call.
  const auto isNotReady = [&](bool done) { return !done && engine.lastError() == ErrorNotReady; };
  EXPECT_TRUE(isNotReady(engine.compile(object)) && isNotReady(engine.set(object, SkipDeterminizeProperty, u8(1))));
  ASSERT_TRUE(define(grammar, "x", "a"));
  EXPECT_TRUE(isNotReady(engine.compile(object))) << "has no main definition";
  ASSERT_TRUE(defineMain(grammar, "{x}"));

  std::vector<std::pair<i32, i32>> progress;
  // The comma operator records the step and then returns true, which lets the compiling go on.
  ASSERT_TRUE(engine.compile(object, [&](i32 done, i32 scale) { return progress.emplace_back(done, scale), true; }));
  using Progress = decltype(progress);
  EXPECT_EQ(progress, (Progress{{0, 12200}, {2000, 12200}, {7000, 12200}, {12000, 12200}, {12200, 12200}}));
  // Compiling again is harmless and succeeds, but the definitions are closed from now on.
  EXPECT_TRUE(engine.isReady(object) && engine.compile(object));
  EXPECT_TRUE(isNotReady(defineMain(grammar, "a")));

  host::Object failed = engine.create(RegexResource::typeId);
  // An empty class is a valid pattern, yet no word matches it, so only compiling fails. That
  // failure is final: the grammar can be neither compiled again nor given another definition.
  ASSERT_TRUE(defineMain(*failed.as<RegexResource>(), "[]"));
  EXPECT_FALSE(engine.compile(failed));
  EXPECT_EQ(engine.lastError(), ErrorProcessingFailed);
  EXPECT_TRUE(isNotReady(engine.compile(failed)) && isNotReady(defineMain(*failed.as<RegexResource>(), "a")));
}

TEST_F(RegexGrammarTest, MayBeClosedWhileItIsCompiled) {
  ASSERT_TRUE(defineMain(grammar, "a"));
  // The handle is given up in the middle of compiling, but the compiling keeps the object alive
  // until it returns. Afterwards the count is zero, and the fixture's reference must not be used.
  EXPECT_TRUE(engine.compile(object, [&](i32, i32) {
    object.close();
    EXPECT_EQ(engine.liveObjects(RegexResource::typeId), 1u);
    return true;
  }));
  EXPECT_EQ(engine.liveObjects(RegexResource::typeId), 0u);
}

TEST_F(RegexGrammarTest, PricesFirstSymbols) {
  Context& ctx = engine.ctx;
  // What a definition is extended by has a weight of its own.
  ASSERT_TRUE(define(grammar, "x", "d", -0.5f) && define(grammar, "x", "{x}|a?bc", 1) && define(grammar, "x", "{x}|e"));
  ASSERT_TRUE(defineMain(grammar, "{x}") && engine.compile(object));
  // A new table is made for each call and freed before returning; the costs are copied out by the
  // text of the symbol, as the order of arcs is of no interest.
  const auto costs = [&](ClassifierKind kind) {
    CostTable* table = grammar.createCostTable(ctx, kind);
    std::map<std::string, Cost> found;
    for (const Arc& arc : arcsOf(grammar, 0, table)) {
      OwnedText text(ctx);
      grammar.alphabet->textOfLabel(ctx, arc.label, text);
      found[std::string(std::string_view(text))] = arc.cost;
    }
    EXPECT_TRUE(grammar.costTableFlag(ctx, table));
    grammar.freeCostTable(ctx, table);
    return found;
  };
  using Costs = std::map<std::string, Cost>;
  // Since a is optional, b can come first as well and takes the same weight. Weight 1 gives
  // -22937, weight -0.5 gives 11559, and no weight gives 0.
  EXPECT_EQ(costs(ClassifierKind::Mixed), (Costs{{"a", -22937}, {"b", -22937}, {"d", 11559}, {"e", 0}}));
  ASSERT_TRUE(engine.set(object, ResourceWeightProperty, 0.5f));
  ASSERT_TRUE(engine.set(object, AutomatonWeightProperty, 0.5f));
  // Both weights multiply the cost: -22937 times 0.25 is -5734.25 and 11559 times 0.25 is 2889.75,
  // each cut towards zero.
  EXPECT_EQ(costs(ClassifierKind::Mixed), (Costs{{"a", -5734}, {"b", -5734}, {"d", 2889}, {"e", 0}}));
  ASSERT_TRUE(engine.set(object, AutomatonWeightProperty, 1e30f));
  // A cost too large for its type becomes impossible instead of wrapping round to a cheap one.
  EXPECT_EQ(costs(ClassifierKind::Segments)["d"], CostImpossible);
  EXPECT_FALSE(grammar.createCostTable(ctx, ClassifierKind(TypeId::IdeographicMixedResource)));

  // Another grammar takes symbols and costs over.
  engine.reset(object, ResourceWeightProperty);
  engine.reset(object, AutomatonWeightProperty);
  host::Object outer = engine.create(RegexResource::typeId);
  auto& resource = *outer.as<RegexResource>();
  ASSERT_TRUE(resource.regexDefineFromResource(ctx, utf8Text(ctx, "inner"), &grammar, 0));
  ASSERT_TRUE(defineMain(resource, "x?{inner}+") && engine.compile(outer));
  // The longer words are left out by the limit of two symbols: "abc" and "xbc" are accepted too,
  // but have three.
  EXPECT_EQ(words(outer, 2), (Words{"bc", "d", "e", "dd", "de", "ed", "ee", "xd", "xe"}));
  CostTable* table = resource.createCostTable(ctx, ClassifierKind::Mixed);
  std::multiset<Cost> outerCosts;
  for (const Arc& arc : arcsOf(resource, 0, table)) outerCosts.insert(arc.cost);
  resource.freeCostTable(ctx, table);
  // The start has five arcs: a and b at -22937, d at 11559, and e and x without a weight.
  EXPECT_EQ(outerCosts, (std::multiset<Cost>{-22937, -22937, 0, 0, 11559}));

  host::Object empty = engine.create(RegexResource::typeId);
  // A grammar must be compiled before another can take it in.
  EXPECT_FALSE(resource.regexDefineFromResource(ctx, utf8Text(ctx, "inner"), empty.as<LabeledResource>(), 0));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
}

TEST_F(RegexGrammarTest, GivesEachFirstSymbolTheWeightThatHolds) {
  constexpr Cost Welcome = -22937, Unwelcome = 11559;  // weights 1 and -0.5
  // Costs are compared as a multiset because several symbols can share one. In the first row both
  // a and b can begin "a?b", so the weight shows twice, beside 0 for c.
  const struct {
    std::string_view main;
    f32 weight;
    std::multiset<Cost> costs;
  } cases[] = {
      {"{pair}|c", 0, {Welcome, Welcome, 0}},
      {"{pair}+|c", 0, {Welcome, 0, 0}},           // a repeated sequence: its first part alone
      {"{nested}|c", 0, {Unwelcome, Welcome, 0}},  // the innermost weight
      {"{rare}|c", 1, {Welcome, Welcome}},         // but the grammar's own replaces all
      {"{resource}|c", 0, {Unwelcome, Unwelcome, 0}},
  };
  Context& ctx = engine.ctx;
  // Compiled once and taken into each of the grammars below; its own weight is 0, so the -0.5
  // comes from the definition that takes it in.
  const host::Object inner = compiled("a|b");
  for (const auto& [main, weight, costs] : cases) {
    host::Object made = engine.create(RegexResource::typeId);
    auto& resource = *made.as<RegexResource>();
    ASSERT_TRUE(define(resource, "pair", "a?b", 1) && define(resource, "rare", "a", -0.5f) &&
                define(resource, "nested", "{rare}|b", 1) &&
                resource.regexDefineFromResource(ctx, utf8Text(ctx, "resource"), inner.as<LabeledResource>(), -0.5f) &&
                defineMain(resource, main, weight) && engine.compile(made));
    CostTable* table = resource.createCostTable(ctx, ClassifierKind::Mixed);
    std::multiset<Cost> found;
    for (const Arc& arc : arcsOf(resource, 0, table)) found.insert(arc.cost);
    resource.freeCostTable(ctx, table);
    EXPECT_EQ(found, costs) << main;
  }
}

TEST_F(RegexGrammarTest, KeepsSignsOutOfANegatedClass) {
  // The second alternative is longer than one symbol, so words of length one can only come from
  // the negated class. It covers the other symbols of the grammar, here b and the sign for \p{Lu},
  // but not the line break or the other signs.
  EXPECT_EQ(words(compiled("[^a]|b\n.%${#0}{#8}\\p{Lu}"), 1), (Words{"b", "\U000F0020"}));
}

TEST_F(RegexGrammarTest, TakesInALexicon) {
  ASSERT_TRUE(engine.registerType(describe<LexiconResource>(KindConcrete, TypeId::LinguisticResource)));
  host::Object lexicon = engine.create(LexiconResource::typeId);
  for (std::string_view word : {"do", "dog", "cat"}) {
    ASSERT_TRUE(lexicon.as<LexiconResource>()->addLexiconWord(engine.ctx, word));
  }
  ASSERT_TRUE(engine.compile(lexicon));
  const TextRef name = utf8Text(engine.ctx, "word");
  ASSERT_TRUE(grammar.regexDefineFromResource(engine.ctx, name, lexicon.as<LabeledResource>(), 0));
  // The definition must hold all it needs by now, as the lexicon is closed before the main
  // definition is even written.
  lexicon.close();
  ASSERT_TRUE(defineMain(grammar, "{word}(-{word})*s?") && engine.compile(object));
  // With at most five symbols "do-do" just fits, while "do-dog" has six.
  EXPECT_EQ(words(object, 5), (Words{"do", "dos", "dog", "dogs", "cat", "cats", "do-do"}));
}

TEST_F(RegexGrammarTest, LetsALexiconsWordsShareWhatFollowsThem) {
  ASSERT_TRUE(engine.registerType(describe<LexiconResource>(KindConcrete, TypeId::LinguisticResource)));
  host::Object lexicon = engine.create(LexiconResource::typeId);
  for (int i = 1000; i < 4000; i++) {
    ASSERT_TRUE(lexicon.as<LexiconResource>()->addLexiconWord(engine.ctx, std::to_string(i)));
  }
  ASSERT_TRUE(engine.compile(lexicon));
  ASSERT_TRUE(grammar.regexDefineFromResource(engine.ctx, utf8Text(engine.ctx, "w"), lexicon.as<LabeledResource>(), 0));
  // From each word's end to each of 2,048 symbols would be too many arcs.
  ASSERT_TRUE(defineMain(grammar, "{w}[\u4E00-\u55FF]?") && engine.compile(object));
  // Counted by position: the start, 3 first digits, 10 digits in each of the next three places,
  // and one state for each of the 2,048 symbols. Only the 10 last digits lead to the symbols,
  // which makes 20,480 arcs; separate ends for 3,000 words would need over six million.
  EXPECT_EQ(grammar.stateCount(engine.ctx, 0), 1u + 3 + 10 + 10 + 10 + 2048);
}

TEST_F(RegexGrammarTest, SurvivesFailingAllocations) {
  // Made outside the function below, so that no failing allocation can hit it.
  host::Object inner = compiled("in|out");
  // The function builds everything anew each time and returns false as soon as a step fails.
  // Handles are released on every way out.
  forEachFailingAllocation(engine, [&] {
    host::Object made = engine.create(RegexResource::typeId);
    if (!made) return false;
    auto& resource = *made.as<RegexResource>();
    const TextRef name = utf8Text(engine.ctx, "inner");
    std::string many = "{x}";
    for (int i = 10; i < 50; i++) many += "|" + std::to_string(i);
    // With length 0 only the empty word could be found, and every word of this grammar ends in at
    // least one symbol, so the set must be empty.
    return define(resource, "x", "a+|[^b]", 0.5f) && define(resource, "x", many) &&
           resource.regexDefineFromResource(engine.ctx, name, inner.as<LabeledResource>(), 1) &&
           defineMain(resource, "({x}|{inner})*a({x}|a)") && engine.compile(made) && words(made, 0).empty();
  });
}

TEST_F(RegexGrammarTest, SurvivesItsStoredForm) {
  // Also run on whatever still loads after the stored form was altered, so it compares no words.
  // It asks only that each target is an existing state and each label one of the alphabet's or
  // LabelNone; otherwise following an arc would read out of bounds.
  const auto use = [&](host::Object& loaded) {
    auto& resource = *loaded.as<RegexResource>();
    CostTable* table = resource.createCostTable(engine.ctx, ClassifierKind::Ink);
    resource.costTableFlag(engine.ctx, table);
    for (u32 state = 0; state < resource.stateCount(engine.ctx, 0); state++) {
      for (const Arc& arc : arcsOf(resource, state, table)) {
        EXPECT_LT(arc.target, resource.stateCount(engine.ctx, 0));
        EXPECT_TRUE(arc.label < resource.alphabet->labelCount(engine.ctx) || arc.label == LabelNone);
      }
    }
    resource.freeCostTable(engine.ctx, table);
  };
  ASSERT_TRUE(defineMain(grammar, "(ab|c)+d?", 0.25f) && engine.compile(object));
  // A setting other than the default makes the stored form carry a value that can get lost.
  ASSERT_TRUE(engine.set(object, UnitScaleBProperty, 0.75f));
  sweepStoredForm(engine, object, use);
  EXPECT_EQ(words(engine.load(*engine.save(object)), 3), words(object, 3));

  // More labels than a byte has.
  host::Object large = compiled("[\u4E00-\u4EFF]");
  EXPECT_EQ(words(engine.load(*engine.save(large))), words(large));
}

TEST_F(RegexGrammarTest, LetsGoOfWhatItHadWhenLoadedAgain) {
  host::Object other = compiled("xyz");
  const auto stored = engine.save(other);
  ASSERT_TRUE(defineMain(grammar, "ab") && engine.compile(object));
  // Calls the stored-form interface directly on the existing object, where engine.load would make
  // a new one. The first 16 bytes are skipped by the callers, and the version is passed as an
  // argument instead.
  const auto load = [&](std::span<const u8> bytes) {
    const auto& readers = statics<StreamReader>(engine.ctx);
    Owned<StreamReader> reader(engine.ctx, readers.openMemory(engine.ctx, bytes.data(), bytes.size()));
    return interfaceOf<Persistable>(engine.ctx, &grammar)->load(engine.ctx, &grammar, reader.get(), 514) != 0;
  };
  EXPECT_TRUE(load(std::span(*stored).subspan(16)));
  EXPECT_EQ(words(object), Words{"xyz"});
  // Cut off after 100 bytes, the load fails, and the grammar is then not ready: neither the new
  // content nor the former words remain usable.
  EXPECT_FALSE(load(std::span(*stored).subspan(16, 100)));
  EXPECT_FALSE(engine.isReady(object));
}

/// Streams of earlier versions, with the letters a and b and the words "ab" and "b".
class OldGrammarTest : public RegexGrammarTest {
 protected:
  /// The start leads to a and b, and a to b.
  static void addAutomaton(StoredBytes& bytes, u32 version) {
    // The count of letters has two bytes from version 264 on and one before.
    if (version >= 264) {
      bytes.add(u16(2));
    } else {
      bytes.add(u8(2));
    }
    bytes.add(3u, 3u);
    // The oldest layout is packed without gaps. From 262 on, the letters and the records after
    // them are aligned, and each record has more fields.
    if (version < 262) {
      bytes.add(u16('a'), u16('b'), u8(0), u8(0), u8(0), u8(0), 2u, u8(1), u8(0), u8(1), 3u);
    } else {
      bytes.align(2).add(u16('a'), u16('b')).align(4);
      bytes.add(0u, u8(255), u8(128), u8(0), u8(0), 2u, u8(0), u8(0), u8(0), u8(0), 3u, u8(1), u8(0), u8(1), u8(0));
      bytes.add(3u, u8(255), u8(128), u8(0), u8(0));
    }
    // The last three numbers are the targets: the start leads to states 1 and 2, and state 1 to
    // state 2. With a and b as labels this gives "ab" and "b".
    bytes.add(99u, 1u, 2u, 2u);
  }
  void expectWords(const StoredBytes& bytes) {
    const host::Object loaded = engine.load(bytes.bytes());
    ASSERT_TRUE(loaded) << std::hex << engine.lastError();
    EXPECT_EQ(words(loaded), (Words{"ab", "b"}));
    EXPECT_EQ(engine.get<f32>(loaded, ResourceWeightProperty), 0.5f);
    EXPECT_EQ(engine.get<f32>(loaded, UnitScaleAProperty), 0.5f);
    EXPECT_EQ(engine.get<u32>(loaded, MatchModeProperty), 0u);
    // Damaged streams may be refused or may load; those that load must stand a walk over words of
    // up to three symbols.
    sweepDamagedForm(engine, bytes.bytes(), [&](host::Object& survivor) { words(survivor, 3); });
  }
};

TEST_F(OldGrammarTest, ReadsOlderStreams) {
  // The versions cover each change of layout: 261 and 263 lie around the alignment, 263 and 264
  // around the wider count, and 259 and 266 are outside the range that has the extra number.
  for (const u16 version : {512, 266, 264, 263, 261, 259}) {
    SCOPED_TRACE(version);
    StoredBytes bytes(RegexResource::typeId, version);
    addOldBase(bytes);
    if (version >= 260 && version <= 265) bytes.add(1.0f);
    addAutomaton(bytes, version);
    expectWords(bytes);
  }
  // With the settings at the end, which the low bits of the first number announce.
  StoredBytes flagged(RegexResource::typeId, 263);
  // These are the bits of 1.0f with A0 in the lowest byte, so the value is still almost exactly 1.
  // It takes the place of the plain 1.0f, and no base is written in front because it follows at
  // the end.
  flagged.add(std::bit_cast<f32>(0x3F8000A0));
  addAutomaton(flagged, 263);
  addFlaggedBase(flagged);
  expectWords(flagged);
}

TEST_F(OldGrammarTest, ReadsANodeWithoutALabel) {
  StoredBytes old(RegexResource::typeId, 259);
  addOldBase(old);
  old.add(u8(1), 2u, 1u, u16('a'), u8(0), u8(255), u8(0), u8(1), 1u, 1u, 1u);
  host::Object loaded = engine.load(old.bytes());
  ASSERT_TRUE(loaded);
  // The missing label has to survive being written in the current form too, so the object is saved
  // and loaded once more before it is examined.
  loaded = engine.load(*engine.save(loaded));
  ASSERT_TRUE(loaded);
  // Here at() makes a state without arcs fail the test instead of reading past the end.
  EXPECT_EQ(arcsOf(*loaded.as<LabeledResource>(), 0).at(0).label, LabelNone);
}

}  // namespace
}  // namespace tavorine
