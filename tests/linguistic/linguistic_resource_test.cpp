/*
 * Checks the settings that linguistic resources share, the alphabet built from letter codes, and a
 * language resource that holds a single value. The first two tests use a regex resource, through
 * which the shared settings and labels are reached. Refused changes are followed by reads which
 * show that the old value is still there.
 */
#include "linguistic/grammar_fixture.h"
#include "linguistic/language_resource.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

constexpr f32 NotANumber = std::numeric_limits<f32>::quiet_NaN();

using LinguisticResourceTest = GrammarTest;

TEST_F(LinguisticResourceTest, HasSettings) {
  host::Object object = engine.create(RegexResource::typeId);
  const auto refuses = [&](u32 id, auto value) {
    return !engine.set(object, id, value) && engine.lastError() == ErrorInvalidArgument;
  };
  for (const u32 id : {UnitScaleAProperty, UnitScaleBProperty}) {
    EXPECT_EQ(engine.get<f32>(object, id), id == UnitScaleAProperty ? 0.0f : 1.0f);
    EXPECT_TRUE(engine.set(object, id, 0.5f));
    EXPECT_EQ(engine.get<f32>(object, id), 0.5f);
    // The range is 0 to 1. NotANumber is tried by itself because it compares false with both
    // limits and so slips through a check that only looks for values outside.
    EXPECT_TRUE(refuses(id, -0.1f) && refuses(id, 1.1f) && refuses(id, NotANumber));
    EXPECT_EQ(engine.get<f32>(object, id), 0.5f);
  }
  EXPECT_TRUE(engine.set(object, MatchModeProperty, 2u));
  EXPECT_TRUE(engine.set(object, CaseModeProperty, 1u));
  EXPECT_TRUE(refuses(MatchModeProperty, 3u) && refuses(CaseModeProperty, 2u));
  EXPECT_EQ(engine.get<u32>(object, MatchModeProperty), 2u);
  EXPECT_EQ(engine.get<u8>(object, ExactMatchProperty), 0);
  // The exact match flag is another view of the match mode: any value but 0 gives mode 0, and 0
  // gives mode 1. Mode 2 also reads as not exact.
  for (const u8 exact : {1, 0, 2, 3, 255}) {
    EXPECT_TRUE(engine.set(object, ExactMatchProperty, exact));
    EXPECT_EQ(engine.get<u32>(object, MatchModeProperty), exact ? 0u : 1u);
  }
  EXPECT_EQ(engine.get<u32>(object, CaseModeProperty), 1u);

  const u32 weight = ResourceWeightProperty;
  EXPECT_TRUE(engine.set(object, weight, 2.0f));
  EXPECT_TRUE(refuses(weight, 0.0f) && refuses(weight, NotANumber));
  // As long as this is held, the object is in use and the weight cannot be reset.
  const Used<Object> used(engine.ctx, object.get());
  EXPECT_FALSE(engine.reset(object, weight));
  EXPECT_EQ(engine.lastError(), ErrorObjectInUse);
  EXPECT_EQ(engine.get<f32>(object, weight), 2.0f);
}

TEST_F(LinguisticResourceTest, ListsItsLabels) {
  host::Object object = engine.create(RegexResource::typeId);
  auto& resource = *object.as<LinguisticResource>();
  std::vector<Label> labels;
  const auto visit = [](Context&, Label label, void* user) -> i32 {
    auto& list = *static_cast<std::vector<Label>*>(user);
    list.push_back(label);
    // False at the fourth label ends the visit, so labels 0 to 3 arrive and the fifth does not.
    return list.size() < 4;
  };
  LabeledResource& listed = resource;
  EXPECT_FALSE(listed.forEachLabel(engine.ctx, visit, &labels));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);

  // A code that comes again keeps its place, and so does the one that stands for no text.
  const u16 codes[] = {'a', 0x1A, 'a', 0x4E00, 'b'};
  // Labels are places in the list: 0x1A is 1, the second 'a' is 2 and U+4E00 is 3. Labels 1 and 2
  // are hidden but still counted.
  ASSERT_TRUE(resource.buildResourceAlphabet(engine.ctx, codes));
  EXPECT_EQ(labelOfUtf8(engine.ctx, *resource.alphabet, "\u4E00"), 3);
  EXPECT_TRUE(resource.alphabet->isHiddenLabel(engine.ctx, 1) && resource.alphabet->isHiddenLabel(engine.ctx, 2));
  EXPECT_FALSE(listed.forEachLabel(engine.ctx, visit, &labels)) << "was stopped";
  EXPECT_EQ(labels, (std::vector<Label>{0, 1, 2, 3}));
  // A lone surrogate is no character; the refused build leaves the five labels of the earlier one.
  const u16 surrogate[] = {0xD800};
  EXPECT_FALSE(resource.buildResourceAlphabet(engine.ctx, surrogate));
  EXPECT_EQ(resource.alphabet->labelCount(engine.ctx), 5u);
}

TEST_F(LinguisticResourceTest, NamesALanguage) {
  ASSERT_TRUE(engine.registerType(describe<SimpleResource317>(KindConcrete, TypeId::PropertyResource)));
  EXPECT_FALSE(engine.create(TypeId::Language, "x", 1));
  EXPECT_EQ(engine.lastError(), ErrorBadInitArguments);
  host::Object language = engine.create(TypeId::Language, nullptr, 0);
  ASSERT_TRUE(language);
  language.as<SimpleResource317>()->value = 7;
  sweepStoredForm(engine, language);
  EXPECT_EQ(engine.load(*engine.save(language)).as<SimpleResource317>()->value, 7);
}

}  // namespace
}  // namespace tavorine
