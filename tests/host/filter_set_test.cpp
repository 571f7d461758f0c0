#include <gtest/gtest.h>

#include "support/alphabets.h"
#include "support/stored_form_sweep.h"

namespace tavorine {

namespace {

struct FilterSets : testing::Test {
  TestEngine engine;
  Context& ctx = engine.ctx;
  const HostFilterSet::Statics& family = statics<HostFilterSet>(ctx);

  TextCursor cursor(std::string_view text, u32 codec = HostString::Utf8) {
    return wholeTextCursor(
        {reinterpret_cast<const u8*>(text.data()), u32(text.size()), statics<HostString>(ctx).codec(ctx, codec)});
  }
  bool mark(const host::Object& object, std::string_view text, bool marked = true) {
    auto* set = object.as<HostFilterSet>();
    const TextCursor at = cursor(text);
    return (marked ? methodsOf(*set).mark : methodsOf(*set).unmark)(ctx, set, &at) != 0;
  }
  bool isMarked(const host::Object& object, std::string_view text) {
    const auto* set = object.as<HostFilterSet>();
    const TextCursor at = cursor(text);
    return methodsOf(*set).isMarked(ctx, set, &at) != 0;
  }
  void setAll(const host::Object& object, bool marked) {
    auto* set = object.as<HostFilterSet>();
    EXPECT_TRUE((marked ? methodsOf(*set).markAll : methodsOf(*set).unmarkAll)(ctx, set));
  }

  host::Object convert(u32 typeId, const host::Object& source) {
    return engine.adopt(newObjectWith<HostFilterSet>(ctx, typeId, source.as<HostFilterSet>()).give());
  }
};

}  // namespace

TEST_F(FilterSets, KeepMarksThroughEditsConversionsAndStorage) {
  const host::Object set = engine.create(HostFilterSet::editableId);
  EXPECT_TRUE(isMarked(set, "a")) << "a new set allows everything";
  EXPECT_TRUE(mark(set, "b", false) && mark(set, "é", false) && mark(set, "ab", false) && mark(set, "é"));
  // Half a surrogate pair is no text.
  const TextCursor half = cursor({"\x3D\xD8", 2}, HostString::Utf16);
  EXPECT_TRUE(methodsOf(*set.as<HostFilterSet>()).unmark(ctx, set.as<HostFilterSet>(), &half));

  const host::Object compact = convert(HostFilterSet::compactId, set);
  host::Object stored = convert(HostFilterSet::compactId, compact);
  const host::Object loaded = engine.load(*engine.save(stored));
  const host::Object again = convert(HostFilterSet::editableId, loaded);
  for (const host::Object* copy : {&set, &compact, &loaded, &again}) {
    EXPECT_FALSE(isMarked(*copy, "b") || isMarked(*copy, "ab"));
    EXPECT_TRUE(isMarked(*copy, "a") && isMarked(*copy, "é") && isMarked(*copy, ""));
  }
  EXPECT_TRUE(mark(again, "b") && isMarked(again, "b"));

  setAll(set, false);
  EXPECT_TRUE(mark(set, "b"));
  EXPECT_TRUE(isMarked(set, "b") && !isMarked(set, "a"));
  setAll(set, true);
  EXPECT_TRUE(isMarked(set, "a"));
}

TEST_F(FilterSets, JudgeAndMaskAlphabets) {
  const host::Object set = engine.create(HostFilterSet::editableId);
  const auto verdict = [&](std::initializer_list<std::string_view> texts) {
    const host::Object alphabet = makeAlphabet(engine, texts);
    return family.verdict(ctx, set.as<HostFilterSet>(), alphabet.as<HostAlphabet>());
  };
  setAll(set, false);
  EXPECT_TRUE(mark(set, "b") && mark(set, " ") && mark(set, "i"));
  EXPECT_TRUE(verdict({"a", "b"}));
  EXPECT_FALSE(verdict({"a", " "})) << "separators are no letters";
  EXPECT_TRUE(verdict({"", " "}));
  EXPECT_TRUE(family.verdict(ctx, set.as<HostFilterSet>(), nullptr));

  const host::Object alphabet = makeAlphabet(engine, {"a", "b", "", " ", "e", "f", "g", "h", "i", "j"});
  const u8 allowed[] = {0b00001010, 0b01};
  for (u32 mode = 0; mode < 6; mode++) {
    u8 mask[] = {0b01100110, 0b11, 0x5A};
    const auto expected = [&](u8 old, u8 a) {
      const u8 results[] = {a, u8(old & a), u8(old ^ a), u8(old & ~a), u8(a & ~old), old};
      return results[mode];
    };
    const u8 first = expected(mask[0], allowed[0]), second = expected(mask[1], allowed[1]);
    EXPECT_TRUE(family.fillMask(ctx, set.as<HostFilterSet>(), alphabet.as<HostAlphabet>(), mode, mask));
    EXPECT_EQ(mask[0], first) << "mode " << mode;
    EXPECT_EQ(mask[1], second) << "mode " << mode;
    EXPECT_EQ(mask[2], 0x5A) << "behind the labels";
  }
}

TEST_F(FilterSets, SurviveFailingAllocationsAndDamagedStoredForms) {
  forEachFailingAllocation(engine, [&] {
    const host::Object set = engine.create(HostFilterSet::editableId);
    if (!set || !mark(set, "a", false) || !mark(set, "bc", false)) return false;
    const host::Object compact = convert(HostFilterSet::compactId, set);
    return compact && !isMarked(compact, "bc");
  });

  const host::Object set = engine.create(HostFilterSet::editableId);
  EXPECT_TRUE(mark(set, "bc", false) && mark(set, "a", false) && mark(set, "é", false));
  host::Object compact = convert(HostFilterSet::compactId, set);
  sweepStoredForm(engine, compact, [&](host::Object& loaded) { isMarked(loaded, "a"); });
}

}  // namespace tavorine
