/*
 * Checks a model that gives each label a group and up to two shapes, and reduces the pairs of
 * group and shape in use to numbered slots. A label has four readings: its group with the primary
 * shape, its group with the secondary one, and the neutral group value 0 with each of the two. The
 * fixture supplies one small source, which tests build directly or pass through ModelOwner, since
 * a model leaves its version and label count to the object that stores it. Slots can differ
 * between a built and a loaded model, so newOwner returns a loaded one.
 */
#include "resources/compact_model.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

/// Stores a model the way its owners do: version and number of labels first.
struct ModelOwner final : Object {
  static constexpr u32 typeId = 0x9001;
  static constexpr u32 formatVersion = 1;
  u16 labelCount = 0;
  CompactModel512 model;

  bool init(Context&) { return true; }
  template <class Form>
  bool storedForm(Form& form) {
    // The model's version is kept apart from the owner's, so a current owner can hold an older
    // model. When reading, both numbers are replaced before the model's body is handled.
    u16 version = CompactModel512::formatVersion;
    return form.number(version) && form.number(labelCount) && model.storedForm(form, labelCount, version);
  }
  static const InterfaceEntry interfaces[];
};
constinit const InterfaceEntry ModelOwner::interfaces[] = {{Persistable::interfaceId, &persistable<ModelOwner>}, {}};

template <class T>
std::vector<T> all(const Array<T>& array) {
  return {array.begin(), array.end()};
}

class CompactModelTest : public testing::Test {
 protected:
  /// Three labels and the virtual ones: "a" and "," are small, "A" may also look small, the gap has no shape.
  const std::vector<u32> groupValues = {4, 0, 6};
  // Entries 0 to 2 are the real labels, 3 to 5 the virtual ones behind them. An index of -1 means
  // none: the gap, entry 3, has group 2 but no shape.
  const std::vector<i8> groups = {1, 0, 1, 2, -1, -1}, primary = {0, 0, 1, -1, 0, -1},
                        secondary = {-1, -1, 0, -1, -1, -1};
  const std::vector<u32> shapeCodes = {0, 1};
  const std::vector<ShapeBand> bands = {{0, 1, 0}, {0, 2, 0}};
  const std::vector<u8> reliable = {1, 1};
  CompactModel512::Source source() const {
    return {groupValues, groups, primary, secondary, shapeCodes, bands, reliable};
  }
  /// As a stream has it.
  host::Object newOwner() {
    host::Object object = engine.create(ModelOwner::typeId);
    auto* owner = object.as<ModelOwner>();
    // Must be set before saving: the owner passes it to the model, whose label arrays hold this
    // many entries plus three.
    owner->labelCount = 3;
    EXPECT_TRUE(owner->model.build(engine.ctx, source()));
    return engine.load(engine.save(object).value());
  }

  TestEngine engine{describe<ModelOwner>(KindConcrete, 3)};
};

TEST_F(CompactModelTest, NumbersSlotsByFirstUse) {
  host::Object owner = newOwner();
  const CompactModel512& model = owner.as<ModelOwner>()->model;
  // Slots are handed out label by label. Label 0 makes slot 0 from value 0 and shape 0, label 1
  // makes slot 1 from value 4, and label 2 makes slot 2 from shape 1.
  EXPECT_EQ(all(model.labelSlots[0]), (std::vector<i8>{0, 1, 2, -1, -1, -1}));
  // With its secondary shape label 2 is value 0 and shape 0, the same pair as label 0, and shares
  // slot 0.
  EXPECT_EQ(all(model.labelSlots[1]), (std::vector<i8>{-1, -1, 0, -1, -1, -1}));
  // Label 1 loses its value 4 here and falls into slot 0 as well. Label 4 has a shape but no
  // group, so only a neutral reading gives it a slot.
  EXPECT_EQ(all(model.labelSlots[2]), (std::vector<i8>{0, 0, 2, -1, 0, -1}));
  EXPECT_EQ(all(model.labelSlots[3]), (std::vector<i8>{-1, -1, 0, -1, -1, -1}));
  EXPECT_EQ(model.slotCount, 3);
  EXPECT_EQ(all(model.slotGroupValue), (std::vector<u32>{0, 4, 0}));
  EXPECT_EQ(all(model.slotShape), (std::vector<u8>{0, 0, 1}));

  const LabelClass comma = classOfLabel(&model, 1, 0), gap = classOfLabel(&model, 3, 0);
  EXPECT_TRUE(comma.shape == 0 && comma.category == 4);
  EXPECT_EQ(gap.shape, -1);
}

TEST_F(CompactModelTest, NeutralReadingsNeedNoNeutralGroup) {
  host::Object owner = newOwner();
  CompactModel512& model = owner.as<ModelOwner>()->model;
  const std::vector<u32> values = {4, 5, 6};
  CompactModel512::Source without = source();
  without.groupValues = values;
  ASSERT_TRUE(model.build(engine.ctx, without));
  // Neutral readings and group 0 share their slots here. Label 0 makes slot 0 as (5, shape 0) and
  // slot 1 as (0, shape 0); label 1, which is of group 0, then lands in slot 1, whose value stays
  // 0 instead of 4.
  EXPECT_EQ(all(model.labelSlots[2]), (std::vector<i8>{1, 1, 3, -1, 1, -1})) << "in a built model they take group 0";
  EXPECT_EQ(all(model.slotGroupValue), (std::vector<u32>{5, 0, 5, 0}));
  const host::Object loaded = engine.load(engine.save(owner).value());
  const CompactModel512& copy = loaded.as<ModelOwner>()->model;
  // After loading, the neutral readings have a group of their own: label 1 gets slot 2 with value
  // 4, and four slots become five.
  EXPECT_EQ(all(copy.labelSlots[0]), (std::vector<i8>{0, 2, 3, -1, -1, -1}));
  EXPECT_EQ(all(copy.labelSlots[2]), (std::vector<i8>{1, 1, 4, -1, 1, -1}));
  EXPECT_EQ(all(copy.slotGroupValue), (std::vector<u32>{5, 0, 4, 5, 0}));

  // The neutral readings would take an eighth row.
  const std::vector<u32> seven = {1, 2, 3, 4, 5, 6, 7};
  without.groupValues = seven;
  ASSERT_TRUE(model.build(engine.ctx, without));
  EXPECT_FALSE(engine.load(engine.save(owner).value()));
  // Three group values allow the indexes 0 to 2, so the 3 is refused. The failed build must also
  // clear the label groups of the build before it.
  const std::vector<i8> outside = {1, 0, 3, 2, -1, -1};
  without = source();
  without.labelGroup = outside;
  EXPECT_FALSE(model.build(engine.ctx, without));
  EXPECT_EQ(model.labelGroup.count(), 0u);
}

TEST_F(CompactModelTest, HasUpTo127Slots) {
  for (const u32 count : {127, 128}) {
    // Each label is another pair of two groups and 64 shapes.
    std::vector<i8> group(count + 3, -1), shape(count + 3, -1), none(count + 3, -1);
    // Labels 0 to 63 take group 0, the rest group 1. Group 0 has the value 0, so neutral readings
    // find pairs that exist already and there are as many slots as labels.
    for (u32 label = 0; label < count; label++)
      std::tie(group[label], shape[label]) = std::pair(label / 64, label % 64);
    const std::vector<u32> values = {0, 1}, codes(64);
    CompactModel512 model;
    EXPECT_EQ(
        model.build(engine.ctx, {values, group, shape, none, codes, std::vector<ShapeBand>(64), std::vector<u8>(64)}),
        count == 127);
    EXPECT_EQ(model.slotCount, count == 127 ? 127 : 0);
  }
}

TEST_F(CompactModelTest, TellsASizeThatIsEnoughAnywhere) {
  host::Object owner = newOwner();
  for (u32 before = 0; before < 4; before++) {
    u32 total = before;
    FormSizer form(engine.ctx, &total, 0);
    ASSERT_TRUE(owner.as<ModelOwner>()->model.storedForm(form, 3, CompactModel512::formatVersion));
    // The result is 21 + 12 + 34 + 29 = 96 bytes from each of the four starting offsets, so the
    // size may not depend on where the model begins.
    EXPECT_EQ(total - before, 7 * 3 + 4 * 3 + 17 * 2 + 29u);
  }
}

TEST_F(CompactModelTest, SurvivesItsStoredForm) {
  host::Object owner = newOwner();
  sweepStoredForm(engine, owner, [](host::Object& loaded) {
    const auto* owner = loaded.as<ModelOwner>();
    for (u32 label = 0; label < owner->labelCount + 3u; label++) {
      for (u32 reading = 0; reading < 4; reading++) {
        // Compared as signed numbers because -1, for no shape, must pass. A changed stream that
        // still loads may not yield a shape past the bands.
        ASSERT_LT(classOfLabel(&owner->model, Label(label), reading).shape, i32(owner->model.shapeBands.count()));
      }
    }
  });
}

TEST_F(CompactModelTest, ReadsOlderBodies) {
  const auto body = [&](u16 version) {
    StoredBytes bytes(ModelOwner::typeId, 1);
    bytes.add(version, u16(3)).add(u8(3)).align(4).addAll(groupValues).addAll(groups);
    bytes.add(u8(2)).align(4).add(11u, 30u).addAll(primary).addAll(secondary);
    // From 274 on 24 more bytes follow. The checks below expect equal results with and without
    // them, so this filler must not reach the model.
    if (version >= 274) bytes.fill(4 * 6, 0x7F);
    return bytes.bytes();
  };
  host::Object reference = newOwner();
  for (const u16 version : {273, 274, 511}) {
    host::Object loaded = engine.load(body(version));
    ASSERT_TRUE(loaded) << version;
    const CompactModel512& model = loaded.as<ModelOwner>()->model;
    for (u32 i = 0; i < 4; i++) {
      EXPECT_EQ(all(model.labelSlots[i]), all(reference.as<ModelOwner>()->model.labelSlots[i]));
    }
    // The body has shape codes but no usable bands, so bands and reliability have to follow from
    // the codes: 11 gives a bottom of -0.25 and a height of 0.5.
    EXPECT_EQ(model.shapeBands[0].bottom, -0.25f);
    EXPECT_EQ(model.shapeBands[0].height, 0.5f);
    EXPECT_EQ(model.shapeBands[1].height, 0.0f) << "code 30 has no band of its own";
    EXPECT_EQ(all(model.sizeReliable), (std::vector<u8>{0, 1}));
  }
}

TEST_F(CompactModelTest, FollowsItsAlphabet) {
  forEachFailingAllocation(engine, [&] {
    CompactModel512 model;
    if (!model.build(engine.ctx, source())) return false;
    // Label 0 goes to 4, 1 to 0 and 2 to 1. With five labels the highest place is 4, so a 5 is
    // refused.
    const std::vector<Label> map = {4, 0, 1}, outside = {5, 0, 1};
    EXPECT_FALSE(model.remapLabels(engine.ctx, 5, outside));
    const bool remapped = model.remapLabels(engine.ctx, 5, map);
    // The new labels 2 and 3 have no source and get index 0, while the virtual entries move from 3
    // to 5 up to 5 to 7. If the remap fails, the old arrays must still be in place.
    EXPECT_EQ(all(model.labelPrimaryShape), remapped ? (std::vector<i8>{0, 1, 0, 0, 0, -1, 0, -1}) : primary);
    EXPECT_EQ(all(model.labelGroup), remapped ? (std::vector<i8>{0, 1, 0, 0, 1, 2, -1, -1}) : groups);
    EXPECT_EQ(model.labelSlots[3].count(), remapped ? 8u : 6u);
    return remapped;
  });
}

}  // namespace
}  // namespace tavorine
