// What a user writes reaches whoever works for the recognizer: once, in order, and again from the start when something
// changed.
#include <gtest/gtest.h>

#include <sstream>

#include "support/test_engine.h"

namespace tavorine {

namespace {

/// What all listeners were told, one word for each call.
std::string heard;

// Empties the record, so that a caller sees just what was told since the last call.
std::string takeHeard() {
  return std::exchange(heard, {});
}

// Writes the name, a comma before each value, and a space: note("dpi", 100) gives "dpi,100 ". The
// unary plus makes small integer types print as numbers, not characters. The result is true so
// that listener methods can return it directly.
template <class... Values>
bool note(const char* call, Values... values) {
  std::ostringstream line;
  line << call;
  ((line << ',' << +values), ...);
  heard += line.str() + ' ';
  return true;
}

/// Takes ink through the one interface `id`, with coordinates of type T.
template <class T, u32 id, bool shortForm>
class Listener final : public SharedObject {
 public:
  // Derived from the interface, so that each listener type gets its own id. The sum must stay
  // clear of 0x8001 and 0x8002, which the other classes in this engine use.
  static constexpr u32 typeId = 0x8000 + id;
  bool init(Context&) { return true; }

  bool reset(Context&, i32 keep) { return note("reset", keep); }
  bool flags(Context&, u32 flags) { return note("flags", flags); }
  // Only the low four bits are recorded, so 0x02000001 appears as 1.
  bool begin(Context&, u32 kind) { return note("begin", kind & 15); }
  bool end(Context&, u32 kind) { return note("end", kind & 15); }
  bool text(Context&, const void* text, u32 length) {
    return note(std::string(static_cast<const char*>(text), length).c_str());
  }
  bool resolution(Context&, T value) { return note("dpi", value); }
  bool gap(Context&, T x, T top, T width, T gap) { return note("gap", x, top, width, gap); }
  bool lines(Context&, u32 count, T a, T b, T c, T d, T e) { return note("lines", count, a, b, c, d, e); }
  // Strides are in bytes: the x of point i lies at xs + i * xStride, whatever is stored in
  // between. The points are recorded before the answer is given, so a refused stroke is heard too.
  bool stroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
    note("stroke");
    for (i32 i = 0; i < count; i++) {
      const T x = *reinterpret_cast<const T*>(static_cast<const u8*>(xs) + i * xStride);
      const T y = *reinterpret_cast<const T*>(static_cast<const u8*>(ys) + i * yStride);
      note("", x, y);
    }
    return !refuseStrokes;
  }
  // The tag comes first and the stroke follows in its usual form, as in "tag,77 stroke ,5,6 ".
  bool tagged(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count, u32 tag) {
    return note("tag", tag) && stroke(ctx, xs, xStride, ys, yStride, count);
  }
  bool alternatives(Context&, const Alternative* texts, u32 count, T x, T y, T width, T height) {
    for (u32 i = 0; i < count; i++) note(std::string(texts[i].text, texts[i].length).c_str(), texts[i].score);
    return note("box", x, y, width, height);
  }
  bool mode(Context&, u32 flags) { return note("mode", flags); }
  bool section(Context&) { return note("section"); }

  bool refuseStrokes = false;
  static const InterfaceEntry interfaces[];
};

// Picks the table by its form. The short one has room for reset, gap guide and stroke alone, so
// flags, groups, texts and tags cannot reach a brief listener. Designated initializers must keep
// the order in which the table declares its members.
template <class L, class T, bool shortForm>
constexpr auto listenerTable() {
  if constexpr (shortForm) {
    return ShortInkInput<T>{
        .resetInput = slot<&L::reset>, .setGuideByGap = slot<&L::gap>, .addStroke = slot<&L::stroke>};
  } else {
    return InkInput<T>{.resetInput = slot<&L::reset>,
                       .setInputValue = slot<&L::flags>,
                       .beginInkGroup = slot<&L::begin>,
                       .endInkGroup = slot<&L::end>,
                       .addTypedText = slot<&L::text>,
                       .setInputCoordinate = slot<&L::resolution>,
                       .setGuideByGap = slot<&L::gap>,
                       .setGuideRecord = slot<&L::lines>,
                       .addStroke = slot<&L::stroke>,
                       .addStrokeTagged = slot<&L::tagged>,
                       .addTextAlternatives = slot<&L::alternatives>};
  }
}
template <class L, class T, bool shortForm>
constexpr auto inkTable = listenerTable<L, T, shortForm>();
template <class L>
constexpr RecognitionModeInterface modeTable = {.setRecognitionMode = slot<&L::mode>, .endSection = slot<&L::section>};

// Offers ink under the one given id, plus the mode interface. The empty entry ends the list, which
// carries no count.
template <class T, u32 id, bool shortForm>
constinit const InterfaceEntry Listener<T, id, shortForm>::interfaces[] = {
    {id, &inkTable<Listener, T, shortForm>}, {RecognitionModeInterface::interfaceId, &modeTable<Listener>}, {}};

using FloatListener = Listener<f32, InkInputFullThree, false>;
using OtherListener = Listener<f32, InkInputFull, false>;
using IntListener = Listener<i32, InkInputFullI32, false>;
using ShortIntListener = Listener<i16, InkInputFullI16, false>;
using BriefListener = Listener<f32, InkInputShort, true>;
using BriefShortListener = Listener<i16, InkInputShortI16, true>;

/// Takes whole numbers only, of either width.
class IntegerListener final : public SharedObject {
 public:
  static constexpr u32 typeId = 0x8002;
  bool init(Context&) { return true; }
  template <class T>
  bool stroke(Context&, const void*, i32, const void*, i32, i32) {
    return note(sizeof(T) == 4 ? "wide" : "narrow");
  }
  static const InterfaceEntry interfaces[];
};
// Names addStroke and nothing else, so a delivery to this listener must cope with absent reset,
// flag and tag entries.
template <class T>
constexpr InkInput<T> integerTable = {.addStroke = slot<&IntegerListener::stroke<T>>};
constinit const InterfaceEntry IntegerListener::interfaces[] = {
    {InkInputFullI32, &integerTable<i32>}, {InkInputFullI16, &integerTable<i16>}, {}};

/// Does with its root what a recognizer does in a run, and no more.
class ScriptedRecognizer final : public HostRecognizerRoot {
 public:
  static constexpr u32 typeId = 0x8001;
  bool init(Context&) { return true; }

  // Follows the order a run needs: look at the state, choose the target, start it, deliver.
  // Progress is asked last, so a cancelled run has already told the listener its input.
  bool run(Context& ctx, Progress progress, void* user) {
    const auto& root = tavorine::statics<HostRecognizerRoot>(ctx);
    u32 newInput, hasRun;
    if (!root.inputState(ctx, this, &newInput, &hasRun)) return false;
    // A run may be skipped only if there was one before, nothing was written since, and the target
    // is still the same. Without the last check a new worker would never get the older input.
    if (hasRun && !newInput && target == worker) return note("nothing");
    if (target != worker && !root.setTarget(ctx, this, worker)) return false;
    if (!root.setFlag(ctx, this, 1) || !root.startTarget(ctx, this) || !root.deliver(ctx, this)) return false;
    return !progress || progress(1, 2, user) || ctx.fail(ErrorCancelled);
  }
  bool resetInput(Context&, i32 keep) { return note("recognizer", keep); }
  bool getSetting(Context&, u32* value) { return *value = setting_, true; }
  // A null value puts the setting back to 0.
  bool setSetting(Context&, const u32* value) { return setting_ = value ? *value : 0, true; }

  // Whom the next run serves, as a bare pointer without a mark. The root's own target says who was
  // served last, and run() compares the two.
  Object* worker = nullptr;
  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  u32 setting_ = 0;
};
// Puts its own resetInput into the root's table, which is how "recognizer,1" gets into the record
// when input is to start over.
constinit const ScriptedRecognizer::Methods ScriptedRecognizer::table = {
    .object = objectMethods<ScriptedRecognizer>(), .unused = {}, .resetInput = slot<&ScriptedRecognizer::resetInput>};
constexpr SingleRunInterface scriptedRun = {.run = slot<&ScriptedRecognizer::run>};
constinit const InterfaceEntry ScriptedRecognizer::interfaces[] = {{SingleRunInterface::interfaceId, &scriptedRun}, {}};
constinit const PropertyRecord ScriptedRecognizer::properties[] = {
    property<&ScriptedRecognizer::getSetting, &ScriptedRecognizer::setSetting>(7), {}};

struct Delivery : testing::Test {
  TestEngine engine{describe<ScriptedRecognizer>(KindConcrete, HostRecognizerRoot::typeId),
                    describe<FloatListener>(KindConcrete, 4),
                    describe<OtherListener>(KindConcrete, 4),
                    describe<IntListener>(KindConcrete, 4),
                    describe<ShortIntListener>(KindConcrete, 4),
                    describe<BriefListener>(KindConcrete, 4),
                    describe<BriefShortListener>(KindConcrete, 4),
                    describe<IntegerListener>(KindConcrete, 4)};
  host::Object recognizer = engine.create(ScriptedRecognizer::typeId);
  host::Object listener = engine.create(FloatListener::typeId);

  Delivery() {
    // The record is shared by the whole program, so words left by an earlier test or by creating
    // the objects are dropped first.
    takeHeard();
    workWith(listener);
  }
  // Takes no mark: the worker has to outlive the runs that use it, or be replaced before the next
  // one.
  void workWith(host::Object& worker) { recognizer.as<ScriptedRecognizer>()->worker = worker.get(); }
  // T is the type in which the points are handed over, independent of what the listener takes.
  // Without a tag the listener hears a plain stroke.
  template <class T>
  bool write(std::initializer_list<host::Point<T>> points, std::optional<u32> tag = {}) {
    return engine.input(recognizer).stroke(std::span<const host::Point<T>>(points), tag);
  }
  // Returns what was heard even if the run failed, and leaves the record empty for the next step.
  std::string run(bool expected = true) {
    EXPECT_EQ(engine.run(recognizer), expected);
    return takeHeard();
  }
};

}  // namespace

TEST_F(Delivery, EverythingOnceAndInOrder) {
  host::Input input = engine.input(recognizer);
  const Alternative texts[] = {{"cat", 3, 0.5f}, {"cut", 3, 0.25f}};
  EXPECT_TRUE(input.modeFlags(0x20) && input.inputFlags(3) && input.resolution(100) && input.guideByGap(1, 2, 3, 4));
  EXPECT_TRUE(input.guideByKind(1, 2, 3, 4)) << "the listener has no use for it";
  EXPECT_TRUE(input.guideLines(2, 3, 4, 5) && input.beginGroup(0x02000001));
  EXPECT_TRUE(write<f32>({{1, 2}, {3.5, 4}}) && write<f32>({{5, 6}}, 77));
  EXPECT_TRUE(input.endGroup(0x02000001) && input.text("typed") && input.alternatives(texts, 1, 2, 3, 4));
  EXPECT_TRUE(input.endSection());
  // The words follow the order of the calls, after the resets. guideLines() fills the count and
  // three values and leaves the last two at 0, and guideByKind() leaves no word.
  EXPECT_EQ(run(),
            "recognizer,1 reset,1 mode,32 flags,3 dpi,100 gap,1,2,3,4 lines,2,3,4,5,0,0 begin,1 stroke ,1,2 ,3.5,4 "
            "tag,77 stroke ,5,6 end,1 typed cat,0.5 cut,0.25 box,1,2,3,4 section ");
  EXPECT_EQ(run(), "nothing ");
  // Only the new text is told, without a reset, but the mode flags are repeated in front of it.
  EXPECT_TRUE(input.text("more"));
  EXPECT_EQ(run(), "mode,32 more ");
}

TEST_F(Delivery, AgainFromTheStartAfterAChange) {
  EXPECT_TRUE(write<f32>({{1, 2}}));
  // Compare the first run with the later ones: the recognizer's own reset is heard only after
  // something changed.
  EXPECT_EQ(run(), "reset,1 mode,0 stroke ,1,2 ");
  const std::string again = "recognizer,1 reset,1 mode,0 stroke ,1,2 ";

  // The setting was 0, so 5 is a real change and the stroke already delivered is told again.
  EXPECT_TRUE(engine.set<u32>(recognizer, 7, 5));
  EXPECT_EQ(run(), again);
  EXPECT_TRUE(engine.restart(recognizer));
  EXPECT_EQ(run(), again);
  EXPECT_TRUE(engine.input(recognizer).modeFlags(0));
  EXPECT_EQ(run(), "nothing ") << "these are the flags it had";

  listener.as<FloatListener>()->refuseStrokes = true;
  EXPECT_TRUE(write<f32>({{3, 4}}));
  // The run stops at the refused stroke and fails. Because the listener may have half of the
  // input, the next run begins again and repeats both strokes, not just the refused one.
  EXPECT_EQ(run(false), "mode,0 stroke ,3,4 ");
  listener.as<FloatListener>()->refuseStrokes = false;
  EXPECT_EQ(run(), again + "stroke ,3,4 ");
  EXPECT_TRUE(engine.restart(recognizer));
  // By the time of the cancellation the strokes have been delivered, yet the run does not count as
  // done: the next one tells everything again.
  EXPECT_FALSE(engine.run(recognizer, [](i32, i32) { return false; })) << "cancelled";
  takeHeard();
  EXPECT_EQ(run(), again + "stroke ,3,4 ");

  EXPECT_TRUE(engine.clearInput(recognizer, false));
  // The false given to clearInput() reaches the recognizer as 0, while the listener's reset still
  // gets 1. The strokes are gone.
  EXPECT_EQ(run(), "recognizer,0 reset,1 mode,0 ");
}

TEST_F(Delivery, EachTargetGetsWhatIsNewToIt) {
  host::Object other = engine.create(OtherListener::typeId);
  EXPECT_TRUE(write<f32>({{1, 1}}));
  EXPECT_EQ(run(), "reset,1 mode,0 stroke ,1,1 ");
  workWith(other);
  EXPECT_TRUE(write<f32>({{2, 2}}));
  // A target seen for the first time gets the older stroke as well as the new one.
  EXPECT_EQ(run(), "reset,1 mode,0 stroke ,1,1 stroke ,2,2 ");
  workWith(listener);
  // The place reached is kept per target: back at the first listener, which has had 1,1, only 2,2
  // is told, and there is no reset.
  EXPECT_EQ(run(), "mode,0 stroke ,2,2 ");

  // A recorder keeps all it is given and can tell it to others.
  host::Object recorder = engine.create(HostInputRecorderId);
  workWith(recorder);
  EXPECT_TRUE(engine.input(recognizer).endSection() && write<i16>({{3, 3}}, 9));
  // The recorder takes the input silently, so nothing is heard until it is replayed.
  EXPECT_EQ(run(), "");
  const auto& recording = methodsOf<HostInputRecorder>(*recorder.as<HostInputRecorder>());
  EXPECT_TRUE(recording.replay(engine.ctx, recorder.as<HostInputRecorder>(), other.get(), 0, 0));
  // The replay gives the input in its old order, without reset or mode. The stroke written with
  // 16-bit integers arrives as floats.
  EXPECT_EQ(takeHeard(), "stroke ,1,1 stroke ,2,2 section tag,9 stroke ,3,3 ");

  // The recognizer forgets a target that ends.
  recorder.close();
  EXPECT_EQ(recognizer.as<ScriptedRecognizer>()->target, nullptr);
  // The worker pointer is not cleared along with the recorder and must not be used again. With
  // worker and target both null, run() skips setTarget, and the new stroke keeps it from stopping
  // at "nothing", so the missing target is reported.
  recognizer.as<ScriptedRecognizer>()->worker = nullptr;
  EXPECT_TRUE(write<f32>({{4, 4}}));
  run(false);
  EXPECT_EQ(engine.lastError(), ErrorNoTarget);
}

TEST_F(Delivery, CoordinatesTakeTheTypeOfTheTarget) {
  EXPECT_TRUE(write<f32>({{-1.75f, 3e9f}}, 5) && write<i32>({{16777217, -70000}}) && write<i16>({{-32768, 32767}}));
  // Going to integers, fractions are cut and values too large or small end at the limits: -1.75
  // gives -1, 3e9 gives 2147483647 or 32767, and -70000 gives -32768 in 16 bits. The brief
  // listeners lose the tag but not its stroke.
  const struct {
    u32 listener;
    const char* strokes;
  } cases[] = {
      {FloatListener::typeId, "tag,5 stroke ,-1.75,3e+09 stroke ,1.67772e+07,-70000 stroke ,-32768,32767 "},
      {IntListener::typeId, "tag,5 stroke ,-1,2147483647 stroke ,16777217,-70000 stroke ,-32768,32767 "},
      {ShortIntListener::typeId, "tag,5 stroke ,-1,32767 stroke ,32767,-32768 stroke ,-32768,32767 "},
      {BriefListener::typeId, "stroke ,-1.75,3e+09 stroke ,1.67772e+07,-70000 stroke ,-32768,32767 "},
      {BriefShortListener::typeId, "stroke ,-1,32767 stroke ,32767,-32768 stroke ,-32768,32767 "},
  };
  // The strokes are written once. The recognizer keeps them, so each fresh target is given all
  // three.
  for (const auto& [id, strokes] : cases) {
    host::Object target = engine.create(id);
    workWith(target);
    EXPECT_EQ(run(), std::string("reset,1 mode,0 ") + strokes);
  }
  host::Object integers = engine.create(IntegerListener::typeId);
  workWith(integers);
  // Float ink goes to the 32-bit table, and the other two strokes go to the table of their own
  // width.
  EXPECT_EQ(run(), "wide wide narrow ");

  // A short table leaves out what it has no room for, but a text that nobody can read is a failure.
  host::Object brief = engine.create(BriefListener::typeId);
  workWith(brief);
  EXPECT_TRUE(engine.clearInput(recognizer) && engine.input(recognizer).beginGroup(1));
  // The strokes are cleared, and the group start is dropped without failing the run.
  EXPECT_EQ(run(), "recognizer,1 reset,1 mode,0 ");
  EXPECT_TRUE(engine.input(recognizer).text("typed"));
  run(false);
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
}

TEST_F(Delivery, WhatIsNoInputIsRefused) {
  // An empty stroke is refused here, although the ink objects in the last test accept one.
  EXPECT_FALSE(write<f32>({}));
  EXPECT_FALSE(write<f32>({{1, std::numeric_limits<f32>::quiet_NaN()}}));
  EXPECT_FALSE(engine.input(recognizer).resolution(std::numeric_limits<f32>::infinity()));
  EXPECT_FALSE(engine.input(listener).text("typed")) << "it is no recognizer";
  EXPECT_FALSE(engine.run(listener));
  EXPECT_FALSE(engine.restart(listener));
  // The refused calls left nothing behind: the first run tells just its usual opening.
  EXPECT_EQ(run(), "reset,1 mode,0 ");
}

TEST_F(Delivery, FailingAllocations) {
  forEachFailingAllocation(engine, [&] {
    // Built anew in each attempt, because input left in the fixture's recognizer by a failed
    // attempt would pile up.
    host::Object own = engine.create(ScriptedRecognizer::typeId);
    host::Object worker = engine.create(HostInputRecorderId);
    if (!own || !worker) return false;
    own.as<ScriptedRecognizer>()->worker = worker.get();
    return engine.input(own).text("typed") && engine.run(own);
  });
}

TEST_F(Delivery, InkObjectsAreFilledReadAndHandedOver) {
  Context& ctx = engine.ctx;
  // The last parameter has no name and is not read; its type alone chooses T for the arrays and
  // the interface.
  const auto check = [&]<class T>(u32 typeId, u32 inputId, T) {
    Owned<Object> ink = newObject(ctx, typeId);
    const auto* input = interfaceOf<ShortInkInput<T>>(ctx, ink.get(), inputId);
    const auto* reader = interfaceOf<HostInkReader>(ctx, ink.get());
    ASSERT_TRUE(input && reader);
    const T xs[] = {1, 2, 3}, ys[] = {-4, -5, -6};
    // The reader hands out floats for both kinds of ink.
    f32 read[2] = {};
    EXPECT_TRUE(input->addStroke(ctx, ink.get(), xs, sizeof(T), ys, sizeof(T), 3));
    // Zero points with null arrays make a stroke of their own, which is why two strokes are
    // counted below. The negative count that follows is refused and adds none.
    EXPECT_TRUE(input->addStroke(ctx, ink.get(), nullptr, 0, nullptr, 0, 0));
    EXPECT_FALSE(input->addStroke(ctx, ink.get(), xs, sizeof(T), ys, sizeof(T), -1));
    EXPECT_EQ(reader->strokeCount(ctx, ink.get()), 2);
    EXPECT_EQ(reader->pointCount(ctx, ink.get(), 0), 3);
    EXPECT_EQ(reader->pointCount(ctx, ink.get(), 1), 0);
    EXPECT_TRUE(reader->readX(ctx, ink.get(), 0, 1, 2, read) && read[0] == 2 && read[1] == 3);
    EXPECT_TRUE(reader->readY(ctx, ink.get(), 0, 1, 2, read) && read[0] == -5 && read[1] == -6);
    // Reads of two points from a stroke of three: 2 + 2 runs past the end, and INT32_MAX + 2 would
    // overflow if the range were checked by a 32-bit signed sum.
    for (const i32 first : {-1, 2, INT32_MAX}) EXPECT_FALSE(reader->readX(ctx, ink.get(), 0, first, 2, read));
    // Stroke 2 does not exist, which is an error even if no points are asked for.
    EXPECT_FALSE(reader->readX(ctx, ink.get(), 2, 0, 0, read));
    EXPECT_EQ(engine.lastError(), ErrorIndexOutOfRange);

    const auto& store = statics<HostInkStore>(ctx);
    EXPECT_EQ(store.store(ctx, listener.get(), 1, 1), 0u) << "that is no ink";
    const u32 handle = store.store(ctx, ink.get(), 7, 1);
    // The handle now stands for the object, so ink gives up its mark here; otherwise the object
    // would be released again after closeHandle().
    EXPECT_EQ(ctx.handles->objectOf(ctx, handle), ink.give());
    ctx.handles->closeHandle(ctx, handle);
  };
  check(HostFloatInkId, InkInputShort, f32{});
  check(HostInt16InkId, InkInputShortI16, i16{});
}

}  // namespace tavorine
