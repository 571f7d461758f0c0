/*
 * Checks a view that shows a compiled lexicon with its labels translated into those of another
 * alphabet. The tests compile a few words, lay a view over the lexicon and compare what the view
 * answers with what the lexicon holds. The lexicon must be compiled before the view is made. From
 * then on both are tied together: the view keeps the lexicon alive, and the two share one weight.
 */
#include "linguistic/symbol_set.h"

#include "families/labels.h"
#include "linguistic/lexicon_fixture.h"
#include "support/alphabets.h"

namespace tavorine {
namespace {

class SymbolSetTest : public LexiconTest {
 protected:
  // The abstract type is registered first because the concrete one names it as its base.
  void SetUp() override {
    LexiconTest::SetUp();
    ASSERT_TRUE(engine.registerType(describe<SymbolSetResource>(KindAbstract, TypeId::LabeledResource)));
    ASSERT_TRUE(engine.registerType(describe<SymbolSet>(KindConcrete, TypeId::SymbolSetResource)));
  }
  // The block lives only as long as this call, so it can serve the creation and nothing later.
  host::Object view(const host::Object& alphabet, const host::Object& resource) {
    const SymbolSet::Parameters block = {static_cast<HostAlphabet*>(alphabet.get()), resource.as<LabeledResource>()};
    return engine.create(SymbolSet::typeId, &block, sizeof block);
  }
  std::vector<Label> labels(const host::Object& object) {
    std::vector<Label> found;
    const auto visit = [](Context&, Label label, void* user) -> i32 {
      static_cast<std::vector<Label>*>(user)->push_back(label);
      return 1;
    };
    EXPECT_TRUE(object.as<LabeledResource>()->forEachLabel(engine.ctx, visit, &found));
    return found;
  }
};

// Each symbol stands between "a" and "b", so all of them leave the state behind the first "a" and
// can be compared as one list of arcs.
TEST_F(SymbolSetTest, TranslatesLabels) {
  // A label is the index in this list: "b" is 1, "a" is 2, and "c", which is not in it, has none.
  // The control and private characters below get fixed labels although the list lacks them.
  const host::Object alphabet = makeAlphabet(engine, {"z", "b", "a", "e\u0301"});
  const std::pair<std::string, Label> symbols[] = {{"a", 2},
                                                   {"b", 1},
                                                   {"c", LabelNone},
                                                   {"e\u0301", 3},
                                                   {std::string(1, '\0'), LabelSilent},
                                                   {"\u00A0", LabelNoBreakSpace},
                                                   {" ", LabelSpace},
                                                   {"\n", LabelLineBreak},
                                                   {"\U000F0000", LabelEncloseBegin},
                                                   {"\U000F0006", LabelBreakF0006},
                                                   {"\U000F0007", LabelBreakF0007},
                                                   {"\U000F0010", LabelPrivate0},
                                                   {"\U000F0018", LabelPrivate8},
                                                   {"\U000F0005", LabelAnyClass},
                                                   {"\U000F0020", LabelUpperClass},
                                                   {"\U000F0026", LabelLatinDigitClass}};
  // "ab" comes first so that the lexicon meets "a" and "b" in the order of the table, and its
  // labels line up with the expected ones.
  std::vector<std::string> words = {"ab"};
  std::vector<Label> expected;
  for (const auto& [text, label] : symbols) {
    words.push_back("a" + text + "b");
    expected.push_back(label);
  }
  host::Object lexicon = compiledLexicon(words);
  host::Object object = view(alphabet, lexicon);
  ASSERT_TRUE(object);
  EXPECT_EQ(labels(object), expected);
  auto& resource = *object.as<LabeledResource>();
  EXPECT_EQ(resource.resourceAlphabet(engine.ctx), alphabet.get());
  // State 1 is the one reached by "a".
  const auto arcs = arcsOf(resource, 1);
  ASSERT_EQ(arcs.size(), expected.size());
  for (size_t i = 0; i < arcs.size(); i++) {
    EXPECT_EQ(arcs[i].label, expected[i]);
    // A state tells the label that leads to it, and this must be translated just like the arc's.
    EXPECT_EQ(resource.stateLabel(engine.ctx, arcs[i].target), expected[i]);
  }
  EXPECT_EQ(resource.stateLabel(engine.ctx, 0), LabelNone);

  // All else is the lexicon's, which stays as it is and alive.
  EXPECT_EQ(engine.get<u32>(object, WordCountProperty), words.size());
  // The view holds the lexicon, so it cannot be opened for changes. Closing the handle below only
  // gives up the test's own hold.
  EXPECT_FALSE(engine.reopen(lexicon));
  lexicon.close();
  EXPECT_EQ(labels(object), expected);
  EXPECT_FALSE(engine.save(object));
}

// With the lexicon's own alphabet nothing is translated: the four symbols keep the labels 0 to 3,
// and the space among them does not become a special label.
TEST_F(SymbolSetTest, LeavesItsOwnAlphabetAlone) {
  const std::vector<std::string> words = {"a b", "c"};
  host::Object lexicon = compiledLexicon(words);
  const SymbolSet::Parameters block = {lexicon.as<LexiconResource>()->alphabet.get(), lexicon.as<LabeledResource>()};
  const host::Object object = engine.create(SymbolSet::typeId, &block, sizeof block);
  EXPECT_EQ(labels(object), (std::vector<Label>{0, 1, 2, 3}));
  EXPECT_EQ(this->words(*object.as<LabeledResource>(), 3), listed(lexicon));

  // A block size of 1 is too short for the parameters and must be refused.
  EXPECT_FALSE(engine.create(SymbolSet::typeId, &block, 1));
  const host::Object alphabet = makeAlphabet(engine, {"a"});
  EXPECT_FALSE(view(alphabet, engine.create(LexiconResource::typeId))) << "without labels";
  forEachFailingAllocation(engine, [&] { return bool(view(alphabet, lexicon)); });
}

TEST_F(SymbolSetTest, LeavesTheWeightFreeUntilItIsUsed) {
  const host::Object alphabet = makeAlphabet(engine, {"a"});
  host::Object lexicon = compiledLexicon(Words{"a"});
  // The views form a chain, with outer lying over second. Closing first must leave the lexicon
  // usable for the others.
  host::Object first = view(alphabet, lexicon), second = view(alphabet, lexicon), outer = view(alphabet, second);
  first.close();
  for (const host::Object* held : {&lexicon, &second, &outer}) {
    // Both calls reach the same weight, so the later 3 replaces the 2, as the last line of the
    // loop reads from the lexicon. Setting works again in each pass because the use ended with the
    // pass before.
    EXPECT_TRUE(engine.set(lexicon, ResourceWeightProperty, 2.0f) && engine.set(outer, ResourceWeightProperty, 3.0f));
    const Used<Object> byRecognizer(engine.ctx, held->get());
    // Using any one of the three locks the weight for all, whichever of them is asked to change
    // it.
    EXPECT_FALSE(engine.reset(lexicon, ResourceWeightProperty) || engine.reset(outer, ResourceWeightProperty));
    EXPECT_EQ(engine.lastError(), ErrorObjectInUse);
    EXPECT_EQ(engine.get<f32>(lexicon, ResourceWeightProperty), 3.0f);
  }
}

}  // namespace
}  // namespace tavorine
