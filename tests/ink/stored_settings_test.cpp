// The stored settings of all filters, segmenters and assemblers, in every version that was ever written.
#include "ink/ink_fixture.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Bytes = std::vector<u8>;

/// Floats are written as such, `u8` and `u32` by their type, and a nested object as its bytes.
template <class... Values>
Bytes stored(u32 typeId, u16 version, Values... values) {
  StoredBytes bytes(typeId, version);
  // With no values, as in stored(586, 256), the pack is empty and this goes unused. Otherwise the
  // fold below calls it from left to right, so the arguments stand in the order of the bytes.
  [[maybe_unused]] const auto add = [&]<class T>(const T& value) {
    if constexpr (std::is_same_v<T, Bytes>) {
      bytes.addAll(value);
    } else {
      // Literals such as .5 are f64 and become f32 here, while other types go in unchanged. A
      // plain 10 would be passed on as an int, so a single byte has to be given as u8(10) or as
      // one of the named constants.
      bytes.add(std::conditional_t<std::is_same_v<T, f64>, f32, T>(value));
    }
  };
  (add(values), ...);
  return bytes.bytes();
}

class StoredSettingsTest : public InkTest {
 protected:
  /// Whatever its numbers are, it gets through some writing.
  void use(host::Object& object) {
    // Each call works on its own copy of the prepared writing, so what one object does to the ink
    // is not seen by the next.
    ProcessedInk ink;
    ASSERT_TRUE(copyProcessedInk(ctx, processor->record(), ink));
    const auto feed = [&](auto& finder) {
      finder.reset(ctx);
      for (u32 stroke = 0; stroke < ink.strokeCount(); stroke++) finder.addStroke(ctx, &ink.ink, stroke);
    };
    if (object.isA(TypeId::LineSegmenter)) {
      feed(*object.as<ParamGraph680>());
      object.as<ParamGraph680>()->findLines(ctx, 100, 100);
    } else if (object.isA(TypeId::LineAssembler)) {
      feed(*object.as<ParamGraph682>());
      object.as<ParamGraph682>()->assembleLines(ctx, ink, 2, 0, 400);
    } else {
      object.as<InkFilter>()->apply(ctx, ink);
    }
    // What the calls above return is not looked at: with odd settings any outcome will do, as long
    // as the ink still holds together.
    expectConsistent(ink);
  }

  /// One line with metrics and a result for each stroke, and a character without a line.
  void prepareWriting() {
    ProcessedInk& ink = start();
    group(InkGroupClass::Line);
    processor->setGuideByGap(ctx, 0, -300, 900, 400);
    write(writtenRow(4, 0, 0, 2));
    group(InkGroupClass::Character);
    write(writtenRow(1, 0, 400, 2));
    run();
    // Four strokes in the row and one character make five results; result i covers points 0 to 7
    // of stroke i.
    ASSERT_TRUE(ink.segmentResults.resize(ctx, 5));
    for (u16 i = 0; i < 5; i++) {
      SegmentResult& result = ink.segmentResults[i];
      ASSERT_TRUE(result.ranges.append(ctx, {{0, i, 0}, {0, i, 7}}));
      measureResultBox(ink.ink, result);
      result.labels[1] = LabelNone;
      result.scores[0].score = result.classTops[0][0] = 1;
      result.classBottoms[0][0] = -1;
    }
    // The ends are exclusive: the results up to 3 go to segments[0] and result 4 alone to
    // segments[2]. These numbers have to follow if the strokes written above change.
    ink.segments[0].endResult = ink.segments[2].firstResult = 4;
    ink.segments[2].endResult = 5;
  }
};

TEST_F(StoredSettingsTest, EveryVersionLoadsAndDamageDoesNoHarm) {
  prepareWriting();
  constexpr u8 off = 0, on = 1, two = 2, five = 5;
  // Stands in for limits that an old form lacks: 586 and 587 before version 258 are saved with
  // -steep and steep.
  constexpr f64 steep = SlopeOfRightAngle;
  // Version 265 passes two more bytes, 264 and 259 none. As spread(264) is saved as spreadNow, a
  // missing pair counts as on, off; the case with off, on shows that a stored pair is kept.
  const auto spread = [](u16 version, auto... passes) {
    return stored(608, version, 7u, 8., 3., 4., passes..., off, on, .1, .2, .3, .4, .5, .6);
  };
  // Cuts off the 16 bytes that precede the values. Old forms of 641 and 609 hold the nested
  // settings without them, so the outer version has to tell the layout: 258 of 609 goes with
  // spreadOld, 259 with spread(259).
  const auto body = [](const Bytes& bytes) { return Bytes(bytes.begin() + 16, bytes.end()); };
  // Nothing of spreadOld is carried over: its 7, 8, 3 and 4 are saved as the 200, 10, 2 and 9 of
  // spreadUsual.
  const Bytes spreadNow = spread(265, on, off), spreadOld = stored(608, 258, 7u, 8., 3., 4.);
  const Bytes spreadUsual = stored(608, 265, 200u, 10., 2., 9., on, off, on, off, .4, .5, .01, 18., .05, 17.);
  const Bytes fit = stored(681, 256, 7u, 8., on, on, off, 1., 2., 3., 4., 5., 6., 7., 8., 9., 10., 11., 12., 13.);
  // The last byte is off because older versions, which lack it, are saved with on. A value that
  // was read can thus be told from one that was filled in.
  const Bytes fitter = stored(587, 259, 1., 90., .5, -.2, .3, two, five, off);

  // An old form with what it is saved as; a present one is saved as it is.
  const std::vector<std::vector<Bytes>> cases = {
      {stored(586, 258, 1., 90., off, -.2, .3, two, five, off)},
      {stored(586, 257, 1., 90., off), stored(586, 258, 1., 90., off, -steep, steep, u8(10), u8(10), on)},
      {stored(586, 256), stored(586, 258, 0., 100., on, -steep, steep, u8(10), u8(10), on)},
      {fitter},
      {stored(587, 258, 1., 90., .5, -.2, .3, two, five), stored(587, 259, 1., 90., .5, -.2, .3, two, five, on)},
      {stored(587, 257, 1., 90., .5), stored(587, 259, 1., 90., .5, -steep, steep, off, on, on)},
      {stored(587, 256, 1., 90.), stored(587, 259, 1., 90., 0., -steep, steep, off, on, on)},
      {stored(588, 256, -.2, .3)},
      {stored(589, 256, on, two, .4, .7, -.2, .3, .1)},
      {stored(590, 257, .2, .3, .6, 1., .4, .5, two, five, 2.)},
      {stored(590, 256, .2, .3, .6, 1., .4, .5), stored(590, 257, .2, .3, .6, 1., .4, .5, u8(10), u8(20), 1.5)},
      {stored(667, 256, .2, .3, .6, 1., .4, .5, two, five, 2., 1., .7, 3.)},
      {stored(612, 257, 1., 90., five, .5, off)},
      {stored(612, 256, 1., 90.), stored(612, 257, 1., 90., on, 1., on)},
      {stored(671, 257, 1., 90., five, .5, off)},
      {stored(671, 256, 1., 90., five, .5), stored(671, 257, 1., 90., five, .5, on)},
      {stored(613, 258, .1, .2, .05, .3, .4, .5, .6, .002)},
      {stored(613, 257, .1, .2, .3, .4, 16.), stored(613, 258, .1, .2, 0., .3, .4, -1., -1., .0016)},
      {stored(613, 256, .1, 16.), stored(613, 258, .1, .1, 0., -1., -1., -1., -1., .0016)},
      {stored(614, 256)},
      {stored(672, 256)},
      {stored(641, 265, fit, fitter)},
      {stored(641, 256, body(spread(259)), fitter), stored(641, 265, spreadNow, fitter)},
      {spread(265, off, on)},
      {spread(264), spreadNow},
      {spreadOld, spreadUsual},
      {fit},
      {stored(609, 265, fit, 2., 3., 4.)},
      {stored(609, 259, body(spread(259)), 2., 3., 4.), stored(609, 265, spreadNow, 2., 3., 4.)},
      {stored(609, 258, body(spreadOld)), stored(609, 265, spreadUsual, 1., .97, 11.)},
      {stored(683, 257, spreadNow, 1., 2., 3., 4., 5., 6., 7., 8., 9., 10.)},
      {stored(683, 256, fit, 1., 2., 3., 4., 6., 7., 8., 9., 10.),
       stored(683, 257, fit, 1., 2., 3., 4., 4., 6., 7., 8., 9., 10.)},
  };
  for (const std::vector<Bytes>& forms : cases) {
    // The difference of addresses is the index of the case, which works only while forms is a
    // reference into the vector.
    SCOPED_TRACE("case " + std::to_string(&forms - cases.data()));
    host::Object loaded = engine.load(forms.front());
    ASSERT_TRUE(loaded);
    host::Object copy = engine.adopt(createInnerObject(ctx, loaded.get(), nullptr).give());
    // The copy is saved rather than the loaded object, so a setting lost in loading or in copying
    // shows up here. With a single form, front and back are the same.
    EXPECT_EQ(engine.save(copy), forms.back());
    if (forms.size() == 1) {
      sweepStoredForm(engine, loaded, [&](host::Object& object) { use(object); });
    } else {
      sweepDamagedForm(engine, forms.front());
    }
  }
  // Both nested objects load on their own in the cases above, so it is their type that has to be
  // refused: a fitter in the place of the segmenter, and 588 in the place of the fitter.
  EXPECT_FALSE(engine.load(stored(609, 265, fitter, 2., 3., 4.))) << "no segmenter";
  EXPECT_FALSE(engine.load(stored(641, 265, fit, stored(588, 256, -.2, .3)))) << "no fitter";
}

TEST_F(StoredSettingsTest, BlocksHaveExactlyTheirSizeAndAnglesInDegrees) {
  const struct {
    u32 typeId, size, error;
  } cases[] = {{586, 24, ErrorNone},
               {612, 20, ErrorNone},
               {671, 20, ErrorNone},
               {672, 4, ErrorNone},
               {608, 44, ErrorNone},
               {681, 64, ErrorNone},
               {587, 28, ErrorInvalidArgument},
               {588, 8, ErrorInvalidArgument},
               {589, 24, ErrorInvalidArgument},
               {590, 32, ErrorInvalidArgument},
               {667, 44, ErrorInvalidArgument},
               {613, 32, ErrorInvalidArgument},
               {614, 4, ErrorInvalidArgument},
               {537, sizeof(InkProcessorParams), ErrorBadInitArguments}};
  // Shared by all rows, so it has to hold at least c.size + 1 bytes, which is 65 for type 681.
  alignas(8) const u8 zeros[128] = {};
  for (const auto& c : cases) {
    // Six rows expect a refusal that sets no error, so a code left by the row before must not
    // linger.
    engine.clearError();
    EXPECT_FALSE(engine.create(c.typeId, zeros, c.size - 1) || engine.create(c.typeId, zeros, c.size + 1)) << c.typeId;
    EXPECT_EQ(engine.lastError(), c.error) << c.typeId;
    EXPECT_TRUE(engine.create(c.typeId, zeros, c.size)) << c.typeId;
  }
  const f32 angles[] = {-20, 20};
  // The block is in degrees and the stored form in radians: 20 * pi / 180 is about 0.349066. The
  // bytes are compared, so the literal has to round to the very same f32.
  host::Object slant = engine.create(InkFilter588::typeId, angles, sizeof angles);
  EXPECT_EQ(engine.save(slant), stored(588, 256, -0.34906584, 0.34906584));
}

}  // namespace
}  // namespace tavorine
