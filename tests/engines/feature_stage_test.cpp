/*
 * Runs the quick and the thorough feature stage side by side through the FeatureStage table. A
 * Stage wraps one object: compute turns an ink into rows of seven numbers, features copies them
 * out, and bestDistance measures the last accepted ink against templates. The order of calls
 * therefore matters in the tests, since an accepted ink replaces the features of the one before.
 */
#include "engines/drawn_ink.h"
#include "engines/features/quick_feature_stage.h"
#include "engines/features/thorough_feature_stage.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

/// A stage as its users see it: an object with an interface.
struct Stage {
  Stage(Context& context, u32 typeId)
      : ctx(context), object(newObject(ctx, typeId)), table(interfaceOf<FeatureStage>(ctx, object.get())) {}
  bool compute(const Strokes& strokes) {
    const PointSequenceList ink = inkOf(ctx, strokes);
    // Not zero at first, so a stage that declines an ink has to write the 0 itself for the tests
    // to see it.
    u8 computed = 7;
    EXPECT_TRUE(table->computeFeatures(ctx, object.get(), &ink, &computed));
    return computed != 0;
  }
  std::vector<i16> features() {
    std::vector<i16> features(table->featureCount(ctx, object.get()));
    table->copyFeatures(ctx, object.get(), features.data());
    return features;
  }
  u32 bestDistance(std::vector<std::vector<i16>> templates) {
    std::vector<u16*> vectors;
    for (auto& vector : templates) vectors.push_back(reinterpret_cast<u16*>(vector.data()));
    return u32(table->bestDistance(ctx, object.get(), {0, 0, i32(vectors.size()), vectors.data(), 0}));
  }
  Context& ctx;
  // Has to stand before `table`: members are initialised in the order of their declaration, and
  // the table is looked up on the object.
  Owned<Object> object;
  const FeatureStage* table;
};

struct FeatureStages : testing::Test {
  TestEngine engine{describe<FeatureStageA>(KindConcrete, 3), describe<FeatureStageB>(KindConcrete, 3)};
  Stage quick{engine.ctx, 548}, thorough{engine.ctx, 549};
};

const Strokes bar = {{{0, 0}, {200, 0}}};

TEST_F(FeatureStages, FindTheNearestTemplate) {
  for (Stage* stage : {&quick, &thorough}) {
    EXPECT_TRUE(stage->compute(bar));
    const auto barFeatures = stage->features();
    EXPECT_TRUE(stage->compute({{{0, 0}, {100, 20}, {200, 0}}}));
    const auto bentBar = stage->features();
    EXPECT_TRUE(stage->compute(circle));
    const auto circleFeatures = stage->features();
    // The circle is both the current ink and a template. The thorough stage then finds a distance
    // of 0, while the quick one still reports 30 * 112 + 112 = 3472.
    EXPECT_EQ(stage->bestDistance({barFeatures, circleFeatures}), stage == &quick ? 30u * 112 + 112 : 0u);

    EXPECT_TRUE(stage->compute(bar));
    EXPECT_LT(stage->bestDistance({bentBar}), stage->bestDistance({circleFeatures}));
    EXPECT_EQ(stage->bestDistance({circleFeatures, bentBar}), stage->bestDistance({bentBar}));
    const std::vector<i16> farthest(barFeatures.size(), -32768);
    stage->bestDistance({farthest});
  }
  EXPECT_EQ(quick.bestDistance({}), 65535u);
  EXPECT_EQ(thorough.bestDistance({}), 0x80000000u);
  EXPECT_EQ(quick.table->distance, nullptr);
}

TEST_F(FeatureStages, MakeOneRowOfEachPoint) {
  quick.compute(bar);
  const auto quickRows = quick.features();
  ASSERT_EQ(quickRows.size(), 210u);
  EXPECT_EQ(std::vector<i16>(quickRows.begin(), quickRows.begin() + 7),
            (std::vector<i16>{127, -128, -2, 127, 0, 127, 0}));
  // Thirty rows of seven make the 210 features. The second column runs from -128 in the first row
  // to 122 in this last one.
  EXPECT_EQ(quickRows[29 * 7 + 1], 122);

  thorough.compute(bar);
  auto rows = thorough.features();
  ASSERT_EQ(rows.size(), 700u);
  EXPECT_EQ(std::vector<i16>(rows.begin(), rows.begin() + 7), (std::vector<i16>{12288, 0, 12288, 8192, 0, 8192, 0}));
  // Row 50 of the rows 0 to 99 has covered 50 / 99 of the 24576 that this column spans, about
  // 12412.
  EXPECT_NEAR(rows[50 * 7 + 1], 24576 * 50 / 99, 2);
  EXPECT_EQ(rows[50 * 7], -12288);

  // A dot stands still.
  thorough.compute({{{9, 9}}});
  rows = thorough.features();
  for (size_t i = 0; i < 700; i++) EXPECT_EQ(rows[i], i % 7 == 0 ? 12288 : 0);
}

TEST_F(FeatureStages, DeclineOrTakeAnyInk) {
  quick.compute(bar);
  const auto before = quick.features();
  EXPECT_FALSE(quick.compute(Strokes(10, bar[0])));
  // Ten strokes are one too many for the quick stage, and declining them must leave the earlier
  // features in place.
  EXPECT_EQ(quick.features(), before);
  EXPECT_TRUE(quick.compute(Strokes(9, bar[0])));

  std::mt19937 random(5);
  u64 checksum = 0;
  for (const i32 extent : {1, 3, 40, 500, 32767}) {
    for (int round = 0; round < 20; round++) {
      const Strokes strokes = scribble(random, extent);
      for (Stage* stage : {&quick, &thorough}) {
        // Copied before compute can overwrite it, so that the distance added to the checksum is
        // the one between two different inks.
        const auto last = stage->features();
        if (!stage->compute(strokes)) continue;
        checksum = mixed(checksum, stage->features()) + stage->bestDistance({last});
      }
    }
  }
  EXPECT_EQ(checksum, 17809874745762169600u);
}

TEST_F(FeatureStages, SurviveWithoutMemory) {
  const PointSequenceList ink = inkOf(engine.ctx, circle);
  for (const u32 typeId : {TypeId::QuickFeatureStage, TypeId::ThoroughFeatureStage}) {
    forEachFailingAllocation(engine, [&] {
      const Owned<Object> stage = newObject(engine.ctx, typeId);
      u8 computed;
      return stage && interfaceOf<FeatureStage>(engine.ctx, stage.get())
                          ->computeFeatures(engine.ctx, stage.get(), &ink, &computed);
    });
  }
}

}  // namespace
}  // namespace tavorine
