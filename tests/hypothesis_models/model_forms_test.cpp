// The order and the versions of the models' stored fields. Every field holds its own place in the stream as its value.
#include <gtest/gtest.h>

#include "hypothesis_models/key_point_model.h"
#include "hypothesis_models/recutting_model.h"
#include "hypothesis_models/slice_model.h"
#include "hypothesis_models/special_label_model.h"
#include "hypothesis_models/stroke_pair_model.h"
#include "hypothesis_models/turning_point_model.h"
#include "ideographic_classes.h"

namespace tavorine {
namespace {

/// Fields: f float, b byte, h two bytes, i four, T a step table, - one that this version lacks. Without a number: x a
/// float that is dropped, 0 and 1 these bytes, C the class model, c the same without its number of labels, and D and d
/// the ideographic one.
template <class Model>
StoredBytes stream(u16 version, std::string_view layout) {
  // Walks the layout once and appends bytes in that order. Characters without a meaning, such as
  // the spaces, add nothing and merely group the fields.
  StoredBytes bytes(Model::typeId, version);
  u8 place = 0;
  for (const char field : layout) {
    // A dash takes a number but writes nothing, so later fields keep the values they have in the
    // newest version and one set of expected parameters fits several versions. An x does not
    // advance the count and repeats the number before it.
    if (std::strchr("fbhiT-", field)) place++;
    if (field == 'f' || field == 'x') bytes.add(f32(place));
    if (field == 'b') bytes.add(place);
    if (field == 'h') bytes.add(u16(place));
    if (field == 'i') bytes.add(u32(place));
    // A table is 36 floats: 0, the place, then 34 more. The place sits in the second cell, which
    // matches the {{0, n}} in the expected parameters.
    if (field == 'T') bytes.add(0.0f, f32(place)).fill(34 * sizeof(f32));
    if (field == '0' || field == '1') bytes.add(u8(field - '0'));
    if (field == 'C' || field == 'c') bytes.add(u16(512));
    if (field == 'D' || field == 'd') bytes.add(u16(768));
    // Only the capital letters write the number of labels, so C and c differ by just these two
    // bytes.
    if (field == 'C' || field == 'D') bytes.add(u16(SceneLabelCount));
    if (field == 'C' || field == 'c') addSceneClasses(bytes);
    if (field == 'D' || field == 'd') {
      // Mirrors the model that strokeStatsModelWith builds: the 1 and the 2 match its single u32
      // and its two bands, and the filled stretches match its zeros, one for each label. The calls
      // to align have to stay where they are, or what follows moves to another offset.
      bytes.add(u8(1)).align(4).add(0u).fill(SceneLabelCount).add(u8(2)).align(4).fill(SceneLabelCount);
      bytes.align(4).addAll(ideographicBands);
    }
  }
  return bytes;
}

template <class Model>
void check(u16 version, std::string_view layout, const typename Model::Parameters& expected) {
  // Both sides come from separate sources, the bytes from the layout and the model from the
  // parameters, so a swapped pair of fields shows up as a wrong number.
  checkLoadsAs(stream<Model>(version, layout), modelWith<Model>(expected));
}

TEST(ModelForms, KeyPointModel) {
  // The 0 and the nullptr hold the place of the class model and its inputs. They stand in the
  // middle of the parameters although the stream has the class model last, so the numbers run on
  // from 32 to 33 across them.
  const KeyPointModel::Parameters p = {{1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16,
                                        17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32},
                                       0,
                                       nullptr,
                                       {33, 34, 35, 36, 37, 38, 39, 40, 41, {{0, 42}}, 43, 44}};
  const std::string fields = std::string(21, 'f') + "b ff bbbbbbb f  ff b ffffff T f b";
  check<KeyPointModel>(264, fields + "C", p);
  check<KeyPointModel>(263, fields + "c", p);
}

TEST(ModelForms, TurningPointModel) {
  // The first three numbers are passed over: a grid needs four cells.
  HypothesisModel580::Parameters p = {{4, 5, 6, 7, 8, 9, 10, 11},
                                      0,
                                      nullptr,
                                      {12, 13, 14, 15, 16, 17, 18, 19, 20, {{0, 21}}, 22, 23},
                                      24,
                                      25,
                                      26,
                                      27,
                                      28,
                                      29};
  check<HypothesisModel580>(264, "--- hh ffffff C ff b ffffff T f b ff iiii", p);
  check<HypothesisModel580>(263, "--- hh ffffff c ff b ffffff T f b ff iiii", p);
  // Version 262 ends before the last two floats and four integers, so these are the values that
  // loading has to supply: factors of 1 leave a gap unit unscaled, and three of the caps are
  // CostImpossible.
  p.gapUnitFactor = p.firstCentreFactor = 1;
  p.innerGapCap = p.joinCostCap = p.breakCostCap = CostImpossible;
  p.innerGapLimit = 20480;
  check<HypothesisModel580>(262, "--- hh ffffff c ff b ffffff T f b", p);

  LatticeScene scene;
  scene.know<HypothesisModel580>();
  // Loads through the engine alone, without the help of check(). This success is the control for
  // the two refusals that follow.
  EXPECT_TRUE(scene.engine.load(stream<HypothesisModel580>(264, "--- hh ffffff C ff b ffffff T f b ff iiii").bytes()));
  // With one dash fewer each number moves down by one, so the first two-byte field holds 3 instead
  // of 4, too few for a grid.
  EXPECT_FALSE(scene.engine.load(stream<HypothesisModel580>(264, "-- hh ffffff C ff b ffffff T f b ff iiii").bytes()));
  EXPECT_FALSE(scene.engine.load(stream<HypothesisModel580>(262, "--- hh ffffff c ff b ffffff T f b").bytes()))
      << "nothing tells the number of labels";
}

TEST(ModelForms, SliceModel) {
  const HypothesisModel582::Parameters p = {0, nullptr, 1, 2, 3, 4, 5, {{0, 6}}, 7};
  check<HypothesisModel582>(264, "C fffff T f", p);
  check<HypothesisModel582>(263, "c fffff T f", p);
}

TEST(ModelForms, RecuttingModel) {
  // The last pair, 12 and 13, is the cut limit: it comes last in the parameters but is stored
  // right after the cutting settings. That is why the numbers jump from 11 to 14 at the class
  // model.
  HypothesisModel663::Parameters p = {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11},
                                      0,
                                      nullptr,
                                      14,
                                      15,
                                      16,
                                      17,
                                      18,
                                      19,
                                      20,
                                      21,
                                      22,
                                      23,
                                      24,
                                      {{0, 25}},
                                      26,
                                      27,
                                      28,
                                      29,
                                      30,
                                      31,
                                      32,
                                      33,
                                      {12, 13}};
  check<HypothesisModel663>(261, "ffff b ffffff bf 1 C ffb ff f i fff f T fbff iiii", p);
  // From here on the versions go backwards and p keeps each change, so the order of the checks
  // matters: a default that came in for one version also holds for the older ones below it.
  p.lineChangeCost = 0;
  check<HypothesisModel663>(260, "ffff b ffffff bf 1 C ffb ff f - fff f T fbff iiii", p);
  p.cutLimit = {6, 3.53f};
  check<HypothesisModel663>(259, "ffff b ffffff -- 1 C ffb ff f - fff f T fbff iiii", p);
  p.cutting.lastSplitOnly = 0;
  check<HypothesisModel663>(258, "ffff - ffffff -- 1 C ffb ff f - fff f T fbff iiii", p);
  // Version 257 lacks just the byte 1 before the class model, which carries no parameter, so p
  // stays as it was.
  check<HypothesisModel663>(257, "ffff - ffffff -- C ffb ff f - fff f T fbff iiii", p);
  p.consistencyWeight = 1, p.consistencyOffset = 0.5f, p.advanceThreshold = 0.4f;
  // The two x floats are read and thrown away. The two dashes after them skip the numbers 17 and
  // 18, whose fields take the defaults 1 and 0.5 set above.
  check<HypothesisModel663>(256, "ffff - ffffff -- C ffb xx-- f - fff - T fbff iiii", p);

  LatticeScene scene;
  scene.know<HypothesisModel663>();
  // A 0 in place of the 1 before the class model ends the stream there. Such a model loads and
  // saves to the same bytes, but it cannot be attached to a scene.
  const std::vector<u8> cuttingOnly = stream<HypothesisModel663>(261, "ffff b ffffff bf 0").bytes();
  host::Object loaded = scene.engine.load(cuttingOnly);
  EXPECT_EQ(scene.engine.save(loaded), cuttingOnly);
  // give() hands the object over to the scene, so saving it has to come first.
  scene.model = {scene.ctx, static_cast<HypothesisModel*>(loaded.give())};
  EXPECT_FALSE(scene.attach());
}

TEST(ModelForms, SpecialLabelModel) {
  check<SpecialLabelModel>(264, "C b f b ff b f T f", {0, nullptr, 1, 2, 3, 4, 5, 6, 7, {{0, 8}}, 9});
  // The old form has two floats, 1 and 2, yet four parameters are expected to be set, so loading
  // derives or supplies the others.
  check<SpecialLabelModel>(263, "c ff", {.verticalWeight = 2, .geometryOn = 1, .positionWeight = 1, .sizeWeight = 2});
}

TEST(ModelForms, StrokePairModel) {
  // The literal 0 byte in the layout goes with the first nullptr, so it takes no number and the
  // count runs from 2 straight to 3.
  HypothesisModel579::Parameters p = {1, 2,  nullptr, 3,  4,  5,  6,  7,         0,  nullptr, 8,
                                      9, 10, 11,      12, 13, 14, 15, {{0, 16}}, 17, 18};
  check<HypothesisModel579>(265, "ih 0 bbhbi C fff b ffff T ff", p);
  // Versions before 265 lack field 11, and loading them has to switch step costs on.
  p.useStepCosts = 1;
  check<HypothesisModel579>(264, "ih 0 bbhbi C fff - ffff T ff", p);
  check<HypothesisModel579>(263, "ih 0 bbhbi c fff - ffff T ff", p);
}

TEST(ModelForms, StrokeStatsModel) {
  // The 0 and the nullptr are replaced by the helper, which builds a new class model on each call,
  // so the same maker can serve both checks.
  const MakeModel expected =
      strokeStatsModelWith({1, 2, 3, 4, 0, nullptr, 5, 6, 7, 8, 9, 10, 11, 12, 13, {{0, 14}}, 15});
  checkLoadsAs(stream<StrokeStatsModel>(264, "f b ff D fffffff b f T f"), expected);
  checkLoadsAs(stream<StrokeStatsModel>(263, "f b ff d fffffff b f T f"), expected);
}

}  // namespace
}  // namespace tavorine
