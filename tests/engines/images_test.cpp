/*
 * Checks four parts that turn ink into pictures and numbers: a rasterizer that draws strokes, a
 * tracer that turns a picture into outlines, an extractor of features for a few strokes, and a
 * stage that finds marks with a small network and scores a node by the marks near it. The Images
 * fixture registers their types with the engine and wraps the first three as functions on strokes
 * and text pictures. Marks adds a scripted ink source, a lattice of one node and a network whose
 * answers are known beforehand; its tests change the source and run the stage again.
 */
#include "core/ink/geometry.h"
#include "engines/drawn_ink.h"
#include "engines/images/image_ink_tracer.h"
#include "engines/images/ink_rasterizer.h"
#include "engines/images/raster_feature_stage.h"
#include "engines/network_fixture.h"
#include "families/hypothesis_lattice.h"

namespace tavorine {
namespace {

/// Rows of '#' and '.'.
using Picture = std::vector<std::string>;

/// Stands for the ink processor.
struct ScriptedInk final : Object {
  static constexpr u32 typeId = TypeId::InkProcessor;
  bool init(Context&) { return true; }
  u32 segmentCount(Context&) { return u32(segments.size()); }
  const InkSegment* segment(Context&, u32 i) { return &segments.at(i); }
  // Answers ~0u rather than 0 while there are no segments from before.
  u32 previousSegmentCount(Context&) { return previous.empty() ? ~0u : u32(previous.size()); }
  const InkSegment* previousSegment(Context&, u32 i) { return &previous.at(i); }
  const WideSequenceList* ink(Context&) { return &strokes; }
  const LineMetrics* lineMetrics(Context&, u32) { return &line; }

  WideSequenceList strokes;
  std::vector<InkSegment> segments, previous;
  LineMetrics line{.baseline = 100, .height = 50};

  static constexpr ProcessedInkView::Methods view = {.segmentCount = slot<&ScriptedInk::segmentCount>,
                                                     .segment = slot<&ScriptedInk::segment>,
                                                     .previousSegmentCount = slot<&ScriptedInk::previousSegmentCount>,
                                                     .previousSegment = slot<&ScriptedInk::previousSegment>,
                                                     .ink = slot<&ScriptedInk::ink>,
                                                     .lineMetrics = slot<&ScriptedInk::lineMetrics>};
  static constexpr InterfaceEntry interfaces[] = {{TypeId::ProcessedInkView, &view}, {}};
};

/// A lattice of one node.
struct ScriptedNode : HypothesisLattice {
  ScriptedNode() { methodTable = &table.object; }
  u16 groupOf(Context&, u32) { return segment; }
  std::span<const Piece> piecesOf(Context&, u32) { return pieces; }
  u16 segment = 0;
  std::vector<Piece> pieces;
  static constexpr Methods table = {.nodeGroup = slot<&ScriptedNode::groupOf>,
                                    .nodePieces = slot<&ScriptedNode::piecesOf>};
};

struct Images : testing::Test {
  /// The last column lies outside the picture.
  Picture draw(const WideStrokes& strokes, i32 width, i32 height, u32 pen,
               const std::function<void(InkRasterizer&)>& prepare = {}) {
    // A row takes one byte more than the picture is wide. Filled with 7, which is neither ink nor
    // background, that byte reveals a write past the right side, and the same filling elsewhere
    // reveals pixels that were not cleared.
    std::vector<u8> image(size_t((width + 1) * height), 7);
    WideSequenceList ink;
    auto rasterizer = create<InkRasterizer>(
        ctx, InkRasterizer::Parameters{&ink, image.data(), u32(width + 1), width, height, '#', pen});
    // Filled after the rasterizer was made, which holds a pointer to the list and reads the ink
    // when it runs.
    ink = wideInkOf(ctx, strokes);
    if (prepare) prepare(*rasterizer);
    EXPECT_TRUE(interfaceOf<SingleRunInterface>(ctx, rasterizer.get())->run(ctx, rasterizer.get(), nullptr, nullptr));
    std::ranges::replace(image, 255, '.');
    Picture rows;
    for (auto row = image.begin(); row != image.end(); row += width + 1) {
      rows.emplace_back(row, row + width);
      EXPECT_EQ(row[width], 7);
    }
    return rows;
  }
  WideStrokes trace(const Picture& rows) {
    const std::string image = std::accumulate(rows.begin(), rows.end(), std::string());
    WideSequenceList ink;
    auto tracer =
        create<ImageInkTracer>(ctx, ImageInkTracer::Parameters{&ink, reinterpret_cast<const u8*>(image.data()),
                                                               u32(rows[0].size()), u32(rows.size()), '#'});
    // The second run has to replace the outlines of the first; if it added to them, the counts in
    // the tests would double.
    for (int run = 0; run < 2; run++) EXPECT_TRUE(tracer->traceImage(ctx));
    WideStrokes strokes;
    for (u32 i = 0; i < ink.count(); i++) strokes.emplace_back(ink.sequence(i).begin(), ink.sequence(i).end());
    return strokes;
  }
  /// With a scale of 50, from (0, 70).
  std::vector<f32> featuresOf(BitmapFeatureExtractor& extractor, const WideStrokes& strokes, f32 scale = 50) {
    const WideSequenceList ink = wideInkOf(ctx, strokes);
    extractor.setStrokeRange(ctx, &ink, 0, ink.count(), scale, 0, 70);
    EXPECT_TRUE(extractor.runBitmapFeatures(ctx));
    std::vector<f32> features(extractor.bitmapFeatureCount(ctx), 7);
    extractor.copyBitmapFeatures(ctx, features.data());
    return features;
  }
  Owned<BitmapFeatureExtractor> newExtractor(u8 modes, u8 extended, u8 strokes = 3) {
    return create<BitmapFeatureExtractor>(
        ctx, BitmapFeatureExtractor::Parameters{128, 128, modes, modes, extended, strokes});
  }

  NetworkEngine engine{describe<InkRasterizer>(KindConcrete, 3), describe<ImageInkTracer>(KindConcrete, 3),
                       describe<BitmapFeatureExtractor>(KindConcrete, 3), describe<RasterFeatureStage>(KindConcrete, 3),
                       describe<ScriptedInk>(KindConcrete, 3)};
  Context& ctx = engine.ctx;
};

void expectNear(const std::vector<f32>& values, const std::vector<f64>& expected) {
  ASSERT_EQ(values.size(), expected.size());
  for (size_t i = 0; i < values.size(); i++) EXPECT_NEAR(values[i], expected[i], 1e-4) << "at " << i;
}

// ---- drawing ----

TEST_F(Images, PixelsAreInkedFromALeftEdgeToBeforeARightEdge) {
  const Picture bar = {".........", ".........", "..#####..", "..#####..", "........."};
  // The pen reaches from 2 to 8 in x. In both inked rows the left edge lies in pixel 2, which is
  // drawn, and the right edge in pixel 7, which is not.
  EXPECT_EQ(draw({{{3, 3}, {7, 3}}}, 9, 5, 2), bar);
  // The transform takes x to 2 * x + 1 and y to 5 * y + 3, so the ends land on (3, 3) and (7, 3)
  // as above. The pen width is in pixels and is not scaled, and setPenWidth replaces the 9 given
  // at creation.
  EXPECT_EQ(draw({{{1, 0}, {3, 0}}}, 9, 5, 9,
                 [&](InkRasterizer& rasterizer) {
                   rasterizer.setPenWidth(ctx, 2);
                   rasterizer.setRasterTransform(ctx, 2, 5, 1, 3);
                 }),
            bar);
  // Nine corners on a radius of 2: (5.5, 3.5), (5.03, 4.79), (3.85, 5.47), (2.5, 5.23), (1.62, 4.18) and their mirror.
  const Picture disc = {".......", "..##...", ".####..", ".####..", ".####..", "..##...", "......."};
  EXPECT_EQ(draw({{{3.5f, 3.5f}}}, 7, 7, 4), disc);
  EXPECT_EQ(draw({{{3.5f, 3.5f}, {3.5009f, 3.4991f}}}, 7, 7, 4), disc);
  // The smallest disc is a hexagon and does not reach down by its whole radius.
  EXPECT_EQ(draw({{{1, 0.54f}}}, 2, 2, 1), (Picture{"#.", ".."}));
  // Where the pen turns straight back it leaves a round end.
  EXPECT_EQ(draw({{{0, 0.5}, {3.5, 0.5}, {0, 0.5}}}, 9, 1, 8), Picture{"#######.."});
  EXPECT_EQ(draw({}, 2, 1, 4), Picture{".."});
  EXPECT_EQ(draw({{{-1e12f, 1}, {1e12f, 1}}, {{2, -1e12f}, {2, 1e12f}}}, 5, 3, 2),
            (Picture{"#####", "#####", ".##.."}));
}

TEST_F(Images, PenCoversWhatIsWithinItsRadius) {
  Numbers numbers(3);
  u64 checksum = 0;
  for (u32 pen = 1; pen <= 24; pen++) {
    WideStrokes strokes(2);
    for (auto& stroke : strokes) {
      // Braces evaluate x before y, which the checksum below needs; as arguments of a function
      // call the two draws could come in either order.
      for (u32 i = 1 + numbers.below(5); i > 0; i--) stroke.push_back({20 + numbers.real(30), 15 + numbers.real(25)});
    }
    const Picture picture = draw(strokes, 40, 30, pen);
    for (u32 y = 0; y < 30; y++) {
      for (u32 x = 0; x < 40; x++) {
        f64 least = 1e9;
        for (const auto& s : strokes) {
          for (size_t i = 0; i < s.size(); i++) {
            // The first point is paired with itself, so a stroke of one point is measured as a
            // dot.
            const Point<f32> p = s[i ? i - 1 : 0];
            least = std::min(least, pointSegmentDistanceSq(x + 1, y + 0.5, p.x, p.y, s[i].x, s[i].y));
          }
        }
        // What counts is whether the outline reaches the pixel's right edge.
        const f64 outside = std::sqrt(least) - pen / 2.0;
        // Pixels whose right edge lies within 0.55 of the outline may go either way, as the round
        // pen is drawn with corners. Anything farther in or out has to be right.
        ASSERT_TRUE(picture[y][x] == '#' ? outside < 0.55 : outside > -0.55) << pen << ": " << x << ", " << y;
        checksum = mixed(checksum, std::array{i16(picture[y][x])});
      }
    }
  }
  EXPECT_EQ(checksum, 6891914662371560124u);  // the same on every processor
}

TEST_F(Images, UnsoundInkAndPensStayInThePicture) {
  for (const WideStrokes& strokes : unsoundInks()) {
    for (const f64 pen : {3.0, 0.0, -1.0, std::nan("")}) {
      draw(strokes, 9, 9, 1, [&](InkRasterizer& rasterizer) { rasterizer.setPenWidth(ctx, pen); });
    }
  }
  EXPECT_EQ(draw({{{0, 0}, {5, 5}, {0, 0}}}, 2, 1, ~0u), Picture{"##"});
  WideSequenceList ink;
  u8 image[4];
  EXPECT_FALSE(create<InkRasterizer>(ctx, InkRasterizer::Parameters{&ink, image, 1, 2, 2, 0, 1}));
  // Read as unsigned numbers, sizes of -2 are still below a row length of ~0u, so comparing these
  // two alone would let them through.
  EXPECT_FALSE(create<InkRasterizer>(ctx, InkRasterizer::Parameters{&ink, image, ~0u, -2, -2, 0, 1}));
}

// ---- tracing ----

TEST_F(Images, OutlinesRunThroughTheMiddlesOfEdges) {
  EXPECT_EQ(trace({"..", ".."}), WideStrokes{});
  // Outlines are placed relative to the corner of the inked area: the pixel lies at (3, 2), yet
  // its outline begins at 0. The first point is repeated at the end to close it.
  EXPECT_EQ(trace({".....", ".....", "...#."}), (WideStrokes{{{0, .5}, {.5, 0}, {1, .5}, {.5, 1}, {0, .5}}}));
  EXPECT_EQ(trace({"##"}), (WideStrokes{{{.5, 1}, {0, .5}, {.5, 0}, {1.5, 0}, {2, .5}, {1.5, 1}, {.5, 1}}}));
  const WideStrokes ring = trace({"###", "#.#", "###"});
  ASSERT_EQ(ring.size(), 2u);
  EXPECT_EQ(ring[0].size(), 13u);
  EXPECT_EQ(ring[1], (WideStrokes::value_type{{2, 1.5}, {1.5, 1}, {1, 1.5}, {1.5, 2}, {2, 1.5}}));
  // The tip that points right is the one place where the outline cuts through a pixel.
  EXPECT_EQ(trace({"#.", ".#", "#."})[0], (WideStrokes::value_type{{.5, 1},
                                                                   {0, .5},
                                                                   {.5, 0},
                                                                   {1, .5},
                                                                   {2, 1.5},
                                                                   {1.5, 1.5},
                                                                   {1, 2.5},
                                                                   {.5, 3},
                                                                   {0, 2.5},
                                                                   {.5, 2},
                                                                   {1, 1.5},
                                                                   {.5, 1}}));
}

TEST_F(Images, EverySmallPictureHasEachOfItsEdgesTracedOnce) {
  // Pictures with an empty last row are all tried. Once the last row has ink, the step grows to
  // between 2 and 8 and leaves some out.
  for (u32 bits = 0; bits < 1 << 12; bits += 1 + (bits >> 9)) {
    const auto isSet = [&](i32 x, i32 y) { return x >= 0 && x < 3 && y >= 0 && y < 4 && (bits >> (3 * y + x) & 1); };
    Picture rows(4, "...");
    size_t edges = 0;
    // Starting at -1 lets the places outside compare themselves with the first column and row, so
    // an edge is counted once, from its left or upper side. A lone pixel gets two edges from
    // itself, one from the place on its left and one from the place above.
    for (i32 y = -1; y < 4; y++) {
      for (i32 x = -1; x < 3; x++) {
        if (isSet(x, y)) rows[size_t(y)][size_t(x)] = '#';
        edges += size_t(isSet(x, y) != isSet(x + 1, y)) + size_t(isSet(x, y) != isSet(x, y + 1));
        // A tip to the right gives two points for its three edges.
        edges -= isSet(x, y) && isSet(x - 1, y - 1) && isSet(x - 1, y + 1) && !isSet(x, y - 1) && !isSet(x, y + 1) &&
                 !isSet(x + 1, y - 1) && !isSet(x + 1, y) && !isSet(x + 1, y + 1);
      }
    }
    size_t points = 0;
    for (const auto& stroke : trace(rows)) {
      ASSERT_EQ(stroke.front(), stroke.back()) << bits;
      points += stroke.size() - 1;
    }
    ASSERT_EQ(points, edges) << bits;
  }
}

TEST_F(Images, DrawnRingIsTracedAsTwoClosedCircles) {
  WideStrokes ring(1);
  for (const auto [x, y] : circle[0]) ring[0].push_back({12 + f32(x) / 5, 12 + f32(y) / 5});
  const WideStrokes outlines = trace(draw(ring, 64, 64, 6));
  ASSERT_EQ(outlines.size(), 2u);
  const Box box = boundsOfPointsF32(outlines[0]);
  for (size_t i = 0; i < 2; i++) {
    EXPECT_EQ(outlines[i].front(), outlines[i].back());
    // Outlines start at 0 in both directions, so half the largest coordinate is the centre. A pen
    // of 6 along a radius of 20 puts the edges at 20 + 3 and 20 - 3.
    for (const auto [x, y] : outlines[i]) EXPECT_NEAR(std::hypot(x - box.maxX / 2, y - box.maxY / 2), i ? 17 : 23, 1.2);
  }

  u8 image[64 * 64];
  const WideSequenceList source = wideInkOf(ctx, ring);
  WideSequenceList drawn, traced;
  forEachFailingAllocation(engine, [&] {
    auto rasterizer = create<InkRasterizer>(ctx, InkRasterizer::Parameters{&drawn, image, 64, 64, 64, 0, 6});
    if (!rasterizer) return false;
    auto tracer = create<ImageInkTracer>(ctx, ImageInkTracer::Parameters{&traced, image, 64, 64, 0});
    return tracer && insertWideSequence(ctx, drawn, 0, source.sequence(0)) && rasterizer->renderInk(ctx) &&
           tracer->traceImage(ctx);
  });
}

// ---- features of a group of strokes ----

/// A hook of length 70, and inside it a stroke of 20 upwards that fills half of the 128 rows and one of the 96 columns.
const WideStrokes hook = {{{10, 20}, {40, 20}, {40, 60}}, {{20, 50}, {20, 30}}};

TEST_F(Images, BitmapFeaturesOfAHook) {
  // The mean height weighs lengths: 30 at y 20, then 40 and 20 around y 40, make 3000 / 90 = 33.3,
  // which lies 36.7 above 70 and gives -0.18 over four scales of 50. The width of 31 pixels gives
  // 31 / 100 - 1 = -0.69, the path of 90 gives 90 / 200 - 1 = -0.55. Of this path 20 lead up, 40
  // down and 30 to the right, hence 2/9, 4/9 and 3/9.
  expectNear(featuresOf(*newExtractor(0, 0), hook),
             {1, -0.25, (3000 / 90.0 - 70) / 200, -0.69, -0.59, -0.55, 97 / 192.0 - 1, -0.25, 1, 2 / 9.0, 4 / 9.0, 0,
              3 / 9.0, 0.1, 0.1, 0.1});
  // In this mode the mean height is that of the points, whatever the lengths between them: (20 +
  // 20 + 60 + 50 + 30) / 5 = 36, and (36 - 70) / 200 = -0.17. The extended layout has 30 features
  // instead of 16.
  expectNear(featuresOf(*newExtractor(1, 1), hook),
             {1,     -0.25, -0.17, -0.69, -0.59, -0.55, 97 / 192.0 - 1, -0.25, 2 / 9.0, 4 / 9.0, 0,  3 / 9.0,
              0.2,   0.1,   0.1,  //
              -1,    1,     -1,   //
              -0.25, -0.69, -0.59, -0.65, -0.2,  -0.99, -0.79,          -0.9,  0,       -1,      -1, -1});
  expectNear(featuresOf(*newExtractor(0, 0), {{{300, 30}}}),
             {1, -0.2, -0.2, -0.99, -0.99, -1, -0.5, -0.5, 0.5, 0, 0, 0, 0, 1, 0, 0});
  // Dots leave no pixels.
  expectNear(featuresOf(*newExtractor(0, 0), {{{0, 30}}, {}, {{10, 50}}}),
             {1, -0.2, -0.15, -0.89, -0.79, -1, -1, -1, 1.5, 0, 0, 0, 0, 0.05, 0.1, 0.2});
}

TEST_F(Images, BitmapForgetsOldPicturesAndBearsUnsoundInk) {
  auto extractor = newExtractor(0, 1, 4);
  const std::vector<f32> first = featuresOf(*extractor, hook);
  EXPECT_TRUE(first.size() == 35 && first.back() == 0);
  featuresOf(*extractor, {{{0, 0}, {30, 40}}});
  // Stamps repeat after 255 runs. The diagonal was run 2 and the hook comes back as run 257, so
  // pixels left from the diagonal would pass for current ones unless they are cleared in between.
  for (int run = 0; run < 254; run++) featuresOf(*extractor, {{{0, 0}, {1, 0}}});
  EXPECT_EQ(featuresOf(*extractor, hook), first);  // with the stamp that the diagonal had

  for (const WideStrokes& strokes : unsoundInks()) {
    for (const f32 scale : {50.0f, 0.0f}) {
      // A NaN fails here as well, since both comparisons are false for it.
      for (const f32 value : featuresOf(*extractor, strokes, scale)) ASSERT_TRUE(value >= -1 && value <= 1);
    }
  }
  EXPECT_FALSE(newExtractor(0, 1, 2));
}

// ---- marks near a node ----

/// The network rejects groups of two strokes. For one it gives 1/8 to the reject class, 3/8 and 4/8 to the others.
struct Marks : Images {
  Marks() {
    auto network = trainedNetwork(ctx, {.inputCount = 16, .outputCount = 4}, 0);
    const FloatMatrix& weights = network->weights().first;
    // Class 1, the reject class, gets -10 plus 20 times input 8, which is half the number of
    // strokes: 0 for one stroke and 10 for two. Against ln 3 and ln 4 a single stroke then gives
    // the ratio 1 : 3 : 4, while e^10 outweighs both others for two strokes.
    weights.weight(1, 0) = -10;
    weights.weight(1, 8) = 20;
    weights.weight(2, 0) = std::log(3.0f);
    weights.weight(3, 0) = std::log(4.0f);
    // Has to follow the changes above, because the stage gets its network from the blob and not
    // from this one.
    EXPECT_TRUE(blob->importFloatWeights(ctx, network.get()));
    node.pieces = {{0, 0, 2}};
  }
  static InkSegment segmentOf(u32 first, u32 last, i32 identical = -1, i32 prefix = -1) {
    return {
        .lineIndex = 0, .firstStroke = first, .lastStroke = last, .identicalSegment = identical, .prefixValue = prefix};
  }
  /// Upright strokes at these places.
  void write(std::vector<f32> places, std::vector<InkSegment> segments) {
    WideStrokes strokes;
    for (const f32 x : places) strokes.push_back({{x, 60}, {x, 80}});
    source->strokes = wideInkOf(ctx, strokes);
    // The segments written last become the previous ones, so the `identical` and `prefix` of new
    // segments refer to what the call before this one wrote.
    source->previous = std::exchange(source->segments, segments);
  }
  bool start() {
    // A new stage knows no marks yet. To have marks carried over, a test must call runRasterStage
    // on the stage it has.
    stage = create<RasterFeatureStage>(ctx, parameters);
    return stage && stage->attachSource(ctx, source.get(), &node) && stage->runRasterStage(ctx);
  }
  std::vector<f32> scores() {
    std::vector<f32> values(stage->groupClassCount(ctx), 7);
    EXPECT_TRUE(stage->scoreHypothesis(ctx, 0, values.data()));
    return values;
  }
  /// Whether a mark is known on this stroke, when only a node's own strokes count.
  bool isMarked(u16 segment, u32 stroke) {
    node.segment = segment;
    node.pieces = {{stroke, 0, 2}};
    return scores()[1] > -0.01f;
  }

  Owned<PackedWeightBlob> blob = create<PackedWeightBlob>(ctx);
  Owned<ScriptedInk> source = create<ScriptedInk>(ctx);
  ScriptedNode node;
  RasterFeatureStage::Parameters parameters = {.blob = blob.get(),
                                               .leftOffset = 0.4f,
                                               .leftVariance = 0.25f,
                                               .rightVariance = 2,
                                               .maxGroupStrokes = 2,
                                               .rejectClass = 1,
                                               .acceptThreshold = -1,
                                               .coverageMode = 2};
  // Declared last and so destroyed first, while the source and the node attached to it still
  // exist.
  Owned<RasterFeatureStage> stage;
};

TEST_F(Marks, FadeWithTheirDistanceFromTheNode) {
  // Distances are in line heights of 50. To the left the first 0.4 are free: 45 / 50 - 0.4 = 0.5,
  // and its square over 2 * 0.25 gives exp(-0.5). To the right 100 / 50 = 2, and its square over 2
  // * 2 gives exp(-1). At 330 this curve would still yield about 0.005, but a mark so far away
  // counts for nothing.
  for (const auto& [x, weight] :
       std::map<f32, f64>{{90, 1}, {80, 1}, {100, 1}, {55, std::exp(-0.5)}, {200, std::exp(-1)}, {330, 0}, {-1e6, 0}}) {
    write({100, x}, {segmentOf(0, 1)});
    ASSERT_TRUE(start());
    expectNear(scores(), {weight * 0.75 - 1, x == 330 ? -1 : weight - 1});
  }
  write({100, 200, 90, 55}, {segmentOf(0, 3)});
  parameters.keepRejectClass = 1;
  ASSERT_TRUE(start());
  // Probabilities are divided by the best one and lowered by 1: 1/8, 3/8 and 4/8 over 4/8 become
  // 0.25, 0.75 and 1. The mark at 90 has full weight, and the farther ones do not lower it.
  expectNear(scores(), {-0.75, -0.25, 0});
}

TEST_F(Marks, AreChosenByThresholdAndCoverage) {
  write({100, 90, 200}, {segmentOf(0, 2)});
  node.pieces = {{0, 0, 2}, {2, 1, 1}};
  const struct {
    f32 threshold;
    u32 coverage;
    f64 score;
  } cases[] = {{0.87f, 2, 0}, {0.88f, 2, -1}, {-1, 1, 0}, {-1, 0, std::exp(-1) - 1}};
  for (const auto& expected : cases) {
    parameters.acceptThreshold = expected.threshold;
    parameters.coverageMode = expected.coverage;
    ASSERT_TRUE(start());
    EXPECT_NEAR(scores()[1], expected.score, 1e-4);
  }
}

TEST_F(Marks, AreMeasuredFromTheLineAndTheStrokesBefore) {
  const auto input = [&](u32 i) { return stage->groupNetwork(ctx)->getInputF32(ctx, i); };
  write({100, 120, 160}, {segmentOf(0, 2)});
  ASSERT_TRUE(start());
  // Heights count from the baseline at 100 in units of four line heights. The network still holds
  // the inputs of the last group tried, the stroke at 160, whose place is taken relative to the
  // stroke before it at 120.
  expectNear({input(1), input(13)}, {(60 - 100) / 200.0, (160 - 120) / 200.0});

  // Without a line the segment's box stands in for it, but nodes get no score.
  source->segments[0].lineIndex = -1;
  parameters.xReferenceMode = 1;
  ASSERT_TRUE(start());
  // The box reaches from y 60 to 80: its bottom replaces the baseline, and four times its height
  // of 20 replaces the divisor. In this mode x is measured from 100 instead of 120.
  expectNear({input(1), input(13)}, {(60 - 80) / 80.0, (160 - 100) / 80.0});
  f32 out[2];
  EXPECT_FALSE(stage->scoreHypothesis(ctx, 0, out));
}

TEST_F(Marks, AreCarriedOverWhereTheInkStayed) {
  parameters.coverageMode = RasterFeatureStage::OwnStrokes;
  write({0, 10, 20, 30, 40, 50}, {segmentOf(0, 3), segmentOf(4, 5)});
  ASSERT_TRUE(start());
  // From now on nothing is a mark, so that whatever is known was carried over.
  const FloatMatrix& weights = static_cast<FloatMlp*>(stage->groupNetwork(ctx))->weights().first;
  // A single stroke now gets 10 + 20 * 0.5 = 20 for the reject class. The change is made in the
  // stage's own network, so it holds until start makes a new stage.
  weights.weight(1, 0) = 10;

  // The first segment keeps three of its strokes and grows; a new one comes before the second.
  write({0, 10, 20, 30, 35, 37, 38, 40, 50}, {segmentOf(0, 4, -1, 3), segmentOf(5, 6), segmentOf(7, 8, 1)});
  ASSERT_TRUE(stage->runRasterStage(ctx));
  // Strokes 7 and 8 are the old strokes 4 and 5, so the mark found on 8 has moved along with its
  // segment.
  EXPECT_TRUE(isMarked(0, 1) && isMarked(2, 8));
  EXPECT_FALSE(isMarked(0, 2) || isMarked(0, 3) || isMarked(1, 6) || isMarked(2, 7));

  // Only groups that reach beyond the strokes that stayed are tried again.
  weights.weight(1, 0) = -10;
  write({0, 10, 20, 30, 35, 36}, {segmentOf(0, 5, -1, 4)});
  ASSERT_TRUE(stage->runRasterStage(ctx));
  EXPECT_TRUE(isMarked(0, 1) && !isMarked(0, 2) && isMarked(0, 3) && isMarked(0, 5));

  // A run that failed leaves nothing to build on.
  write({0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 95, 99}, {segmentOf(0, 11)});
  // One allocation fails and the next run has memory again. The ink written after it claims to
  // equal a segment that the failed run never finished, so the stage has to work it out anew
  // instead of copying.
  engine.failAllocation(1);
  ASSERT_FALSE(stage->runRasterStage(ctx));
  write({0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 95, 99}, {segmentOf(0, 11, 0)});
  ASSERT_TRUE(stage->runRasterStage(ctx));
  EXPECT_TRUE(isMarked(0, 11));
}

TEST_F(Marks, NeedAFittingNetworkAndMemory) {
  write({100, 90, 80}, {segmentOf(0, 2)});
  forEachFailingAllocation(engine, [&] {
    const bool started = start();
    stage.reset();
    return started;
  });
  ASSERT_TRUE(start());
  // The blob offers no view of processed ink. After refusing it the stage does not fall back on
  // the source it had, so the run fails too.
  EXPECT_FALSE(stage->attachSource(ctx, blob.get(), &node));
  EXPECT_FALSE(stage->runRasterStage(ctx));
  // With four outputs the usable classes are 1 to 3: both 0 and 4 are refused, while 3 is accepted
  // below.
  for (const u16 rejectClass : {0, 4}) {
    parameters.rejectClass = rejectClass;
    EXPECT_FALSE(create<RasterFeatureStage>(ctx, parameters));
  }
  parameters.rejectClass = 3;
  parameters.maxGroupStrokes = 3;
  EXPECT_TRUE(start());
  parameters.extendedLayout = 1;  // 30 features for 16 inputs
  EXPECT_FALSE(create<RasterFeatureStage>(ctx, parameters));
}

}  // namespace
}  // namespace tavorine
