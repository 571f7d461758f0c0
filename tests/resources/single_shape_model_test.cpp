/*
 * Loads, saves and remaps the compact model with one shape for each label, through a small owner
 * class that supplies the label count. Streams are put together by hand, with the label groups
 * that came with version 768 or without them. The tests then check the tables derived on loading:
 * the entries for three virtual labels behind the real ones, and the slots that stand for pairs of
 * group and shape.
 */
#include "resources/single_shape_model.h"

#include <gtest/gtest.h>

#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Entries = std::vector<i8>;

/// Stores a model of three labels after its version, as its owners do.
struct SingleShapeOwner final : Object {
  static constexpr u32 typeId = 0x9002;
  static constexpr u32 formatVersion = 1;
  CompactModel768 model;

  bool init(Context&) { return true; }
  template <class Form>
  bool storedForm(Form& form) {
    // The version comes first because a reading form fills it in, and the model needs it to know
    // the layout that follows.
    u16 version = CompactModel768::formatVersion;
    return form.number(version) && model.storedForm(form, 3, version);
  }
  static const InterfaceEntry interfaces[];
};
constinit const InterfaceEntry SingleShapeOwner::interfaces[] = {
    {Persistable::interfaceId, &persistable<SingleShapeOwner>}, {}};

template <class T>
std::vector<T> all(const Array<T>& array) {
  return {array.begin(), array.end()};
}

class SingleShapeModelTest : public testing::Test {
 protected:
  // By default labels 0 and 1 have shape 0 and label 2 has shape 1. width is the last float of the
  // second band.
  static std::vector<u8> body(u16 version, const Entries& shapes = {0, 0, 1}, f32 width = 0.3f) {
    StoredBytes bytes(SingleShapeOwner::typeId, 1);
    bytes.add(version);
    if (version >= 768) bytes.add(u8(3)).align(4).add(4u, 2u, 5u).addAll(Entries{1, 0, -1});
    bytes.add(u8(2)).align(4).addAll(shapes);
    if (version >= 271) bytes.align(4);
    return bytes.add(ShapeBand{0, 1, 1}, ShapeBand{0.1f, 0.3f, width}).bytes();
  }
  static CompactModel768& modelOf(const host::Object& owner) { return owner.as<SingleShapeOwner>()->model; }

  TestEngine engine{describe<SingleShapeOwner>(KindConcrete, 3)};
};

TEST_F(SingleShapeModelTest, DerivesVirtualLabelsAndSlots) {
  host::Object owner = engine.load(body(768));
  ASSERT_TRUE(owner);
  CompactModel768& model = modelOf(owner);
  EXPECT_EQ(all(model.labelGroup), (Entries{1, 0, -1, -1, 2, 2}));
  EXPECT_EQ(all(model.labelPrimaryShape), (Entries{0, 0, 1, -1, 1, 1}));
  // A slot is a pair of group and shape: 0 is (1, 0), 1 is (0, 0), 2 is (0, 1) and 3 is (2, 1).
  // Label 2 has group -1 and so no slot here, while reading 2 goes by shape with group 0 and gives
  // it slot 2.
  EXPECT_EQ(all(model.labelSlots[0]), (Entries{0, 1, -1, -1, 3, 3}));
  EXPECT_EQ(all(model.labelSlots[1]), Entries(6, -1));
  EXPECT_EQ(all(model.labelSlots[2]), (Entries{1, 1, 2, -1, 2, 2}));
  EXPECT_EQ(all(model.labelSlots[3]), all(model.labelSlots[2]));
  EXPECT_EQ(all(model.slotGroupValue), (std::vector<u32>{2, 0, 0, 5})) << "group 0 is neutral whatever its value";
  EXPECT_EQ(engine.save(owner), body(768));
  u32 size = 0;
  FormSizer sizer(engine.ctx, &size, 0);
  EXPECT_TRUE(model.storedForm(sizer, 3, CompactModel768::formatVersion));
  // Group values take 12 bytes, a group and a shape for each label 6, and the two bands 24, which
  // makes 56 with the fixed 14.
  EXPECT_EQ(size, 14u + 4 * 3 + 2 * 3 + 12 * 2);
  EXPECT_EQ(model.memorySize(), 4u * 3 + 12 * 2 + 5 * 4 + 4 * 3 + 12);
  sweepStoredForm(engine, owner, [](host::Object& loaded) {
    for (Label label = 0; label < 6; label++) {
      // The shape is an index into the bands. The count is cast to a signed number so that -1, for
      // no shape, passes.
      ASSERT_LT(classOfLabel(&modelOf(loaded), label, 0).shape, i32(modelOf(loaded).shapeBands.count()));
    }
  });

  // Labels 0, 1 and 2 move to 3, 0 and 1, and the new label 2 has no predecessor. The virtual
  // labels move up to 4, 5 and 6.
  ASSERT_TRUE(model.remapLabels(engine.ctx, 4, std::vector<Label>{3, 0, 1}));
  EXPECT_EQ(all(model.labelSlots[3]), (Entries{1, 2, 0, 1, -1, 2, 2}));
  EXPECT_EQ(all(model.labelSlots[1]), Entries(7, -1));
  EXPECT_EQ(all(model.labelSecondaryShape), Entries(7, -1));
}

TEST_F(SingleShapeModelTest, ReadsOlderBodiesAndRefusesUnknownShapes) {
  for (const u16 version : {270, 271, 767}) {
    host::Object owner = engine.load(body(version, {0, 0, 1}, 0.4f));
    ASSERT_TRUE(owner) << version;
    // Without groups the slot follows from the shape alone, and the virtual labels have none.
    EXPECT_EQ(all(modelOf(owner).labelSlots[0]), (Entries{0, 0, 1, -1, -1, -1}));
    EXPECT_EQ(all(modelOf(owner).labelSlots[2]), all(modelOf(owner).labelSlots[0]));
    EXPECT_EQ(modelOf(owner).shapeBands[1].reserved, 0.4f);
  }
  EXPECT_FALSE(engine.load(body(768, {0, 0, 2})));
}

}  // namespace
}  // namespace tavorine
