/*
 * Runs a recognition pipeline between a scripted recognizer and a scripted decoder and checks its
 * settings, its order of calls and its results. Both parts write the name of each call into one
 * shared log, so a test can compare the order across them, and either can be told to fail at a
 * named call. A test attaches the parts, runs the pipeline and takes the log, which empties it for
 * the next comparison. If the recognizer says that its class is Task, the pipeline drives it
 * through a task runner and can also reset its input.
 */
#include "families/recognition_pipeline.h"

#include <gtest/gtest.h>

#include "core/task_runner.h"
#include "results/iterable_result.h"
#include "support/scripted_recognizer.h"
#include "support/test_engine.h"
#include "tavorine/ink_input.h"

namespace tavorine {
namespace {

using Calls = std::vector<std::string>;

/// Reads `steps` pieces of input and writes down what it is asked to do.
class StepRecognizer : public ScriptedRecognizer {
 public:
  // Replaces single entries of the table that the base class has set up. The lambdas capture
  // nothing, as plain function pointers must, and find their object through of(self).
  StepRecognizer(const host::Object& resource, Calls& log) : ScriptedRecognizer(resource), calls(log) {
    operations.configureStepping = [](Context&, CharacterRecognizer* self) { of(self).note("configure"); };
    operations.prepareRecognition = [](Context&, CharacterRecognizer* self) { return of(self).note("read"); };
    // The last step is found by equality, so step must be 0 when a run starts. It moves on even
    // when the call is told to fail.
    operations.classifyInk = [](Context&, CharacterRecognizer* self, i32, i32, u8* done) {
      *done = ++of(self).step == of(self).steps;
      return of(self).note("classify");
    };
    operations.getProgress = [](Context&, CharacterRecognizer* self) { return of(self).step; };
    operations.getProgressScale = [](Context&, CharacterRecognizer* self) { return of(self).steps; };
    operations.propertyChanged = [](Context&, CharacterRecognizer* self, u32 id) { of(self).changed = id; };
  }
  static StepRecognizer& of(CharacterRecognizer* self) { return *static_cast<StepRecognizer*>(self); }
  // The call is logged before it fails, so a failing call is the last entry of the log. An empty
  // name in failing lets every call succeed.
  i32 note(const char* call) {
    calls.emplace_back(call);
    return call != failing;
  }

  Calls& calls;
  std::string failing;
  i32 steps = 1, step = 0;
  // The last setting this part was told of, or 0 if none since the test cleared it.
  u32 changed = 0;
};

class StepDecoder final : public RecognitionDecoder {
 public:
  // All decoders share one static table, and the log and the failing name are found through
  // of(self).
  explicit StepDecoder(Calls& log) : RecognitionDecoder{}, calls(log) { methodTable = &table.object; }
  static StepDecoder& of(RecognitionDecoder* self) { return *static_cast<StepDecoder*>(self); }
  i32 note(const char* call) {
    calls.emplace_back(call);
    return call != failing;
  }

  Calls& calls;
  std::string failing;
  u32 changed = 0;
  static const Methods table;
};

/// The class of recognizers that a task runner can drive and that take input.
struct Task final : Object {
  static constexpr u32 typeId = 0x9031;
  static const InterfaceEntry interfaces[];
};
constexpr WeightedTask stepTask = {
    .weight = [](Context&, Object*) { return 1.0f; },
    .begin = [](Context&, Object*, TaskRunner*) { return 1; },
    .run = [](Context& ctx, Object* self, TaskRunner* runner, void* argument) -> i32 {
      // The cast holds because only a StepRecognizer is ever given the class Task in these tests.
      auto& recognizer = *static_cast<StepRecognizer*>(self);
      auto& params = *static_cast<RunParams*>(argument);
      // Goes through the recognizer's own operation, so steps and log entries come out as they do
      // without a runner.
      if (!recognizer.CharacterRecognizer::classifyInk(ctx, params.limit, params.offset, params.done)) return 0;
      runner->setTaskProgress(ctx, self, f32(recognizer.step) / f32(recognizer.steps));
      return 1;
    },
};
// Only resetInput is filled in. The other entries stay null, so nothing else of this interface may
// be called on the recognizer.
constexpr InkInput<f32> stepInput = {
    .resetInput = [](Context&, Object* self, i32) { return static_cast<StepRecognizer*>(self)->note("forget"); }};
// The empty entry ends the list.
constinit const InterfaceEntry Task::interfaces[] = {
    {WeightedTask::interfaceId, &stepTask}, {InkInputFull, &stepInput}, {}};

// Built at compile time by a lambda that is called at once. Methods not named here stay null.
constinit const RecognitionDecoder::Methods StepDecoder::table = [] {
  RecognitionDecoder::Methods methods{};
  methods.object.getClass = [](Context&, const Object*) -> Class* { return nullptr; };
  methods.prepare = [](Context&, RecognitionDecoder* self) { return of(self).note("prepare"); };
  methods.reset = [](Context&, RecognitionDecoder* self, i32 keep) { of(self).note(keep ? "reset" : "empty"); };
  methods.run = [](Context&, RecognitionDecoder* self) { return of(self).note("decode"); };
  methods.buildResult = [](Context&, RecognitionDecoder* self, LabelHelper627*, u8, u8) {
    return of(self).note("build");
  };
  methods.settingChanged = [](Context&, RecognitionDecoder* self, u32 id) { return i32(of(self).changed = id); };
  return methods;
}();

class RecognitionPipelineTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(pipeline.init(ctx));
    calls.clear();
  }
  // Left to each test, because some settings can be changed only while no part is attached and
  // some checks need a pipeline without parts.
  void attach() {
    pipeline->attachPipelineRecognizer(&recognizer);
    pipeline->attachPipelineConsumer(&decoder);
  }
  Calls take() { return std::exchange(calls, {}); }
  /// Runs with a callback that goes on while `wanted` is not 0.
  bool run(i32 wanted) {
    // A step left over from an earlier run would never equal steps again, and the run would not
    // end.
    recognizer.step = 0;
    // Counts down first and then compares: with 2 wanted, two calls give 1 and 0 and go on, and a
    // third would give -1 and cancel. With 0 the first call cancels.
    const auto count = [](i32, i32, void* left) -> i32 { return --*static_cast<i32*>(left) >= 0; };
    return pipeline->runPipeline(ctx, count, &wanted);
  }

  // A type comes after the one it names as its base.
  TestEngine engine{describe<ResourceBase>(KindAbstract, 4),
                    describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                    describe<ScriptedResource>(KindConcrete, TypeId::ClassifierResource),
                    describe<TaskRunner>(KindConcrete, 3),
                    describe<LabelHelper627>(KindConcrete, 3),
                    describe<IterableResult>(KindConcrete, 4),
                    describe<Task>(KindConcrete, 3)};
  Context& ctx = engine.ctx;
  host::Object resource = makeScriptedResource(engine, {"a"});
  Calls calls;
  StepRecognizer recognizer{resource, calls};
  StepDecoder decoder{calls};
  // Declared last and so destroyed first, while the recognizer and the decoder it points to still
  // exist.
  LightPart<RecognitionPipeline> pipeline;
};

// ---- settings ----

constexpr i64 Unset = -1;

// One row for each setting, with all that HasSettings needs to check it.
struct Setting {
  u32 id, size;
  // Wider than the settings themselves, so that Unset, which is -1, differs from every value of 32
  // bits, even 0xFFFFFFFF.
  i64 byDefault;
  std::vector<std::pair<u32, u32>> values;  ///< what is set and what is read back
  // 65538 is 65536 + 2, so a value cut to 16 bits before the check would pass as 2.
  std::vector<u32> refused;
  // The ids that the parts are told on a change, or 0 if they hear nothing. They can differ from
  // the setting's own id.
  u32 toRecognizer = 0, toDecoder = 0;
  // BeforeReading allows a change while the recognizer has no positions yet, and Detached only
  // while no part is attached.
  enum { Always, BeforeReading, Detached } when = Always;  ///< it can be changed
};

// Some values are rounded when set. SpeedQualityProperty keeps the nearest multiple of 17, so 8
// becomes 0, 9 becomes 17 and 100 becomes 102. PrecisionStepProperty does the same with 51, where
// 25 gives 0 and 26 gives 51. Tolerance50Property goes in steps of 50 up to 150: 24 gives 0, 25
// gives 50 and 200 gives 150. Some flags turn any other number into 1, while others keep it, as 9
// shows.
const Setting settings[] = {
    {InkModeProperty, 4, 0, {{1, 1}, {2, 2}}, {3}, InkModeProperty, SpeedQualityProperty, Setting::BeforeReading},
    {AltPathProperty, 1, 0, {{7, 1}}, {}, AltPathProperty, SpeedQualityProperty},
    {SpeedQualityProperty, 1, 68, {{100, 102}, {8, 0}, {9, 17}, {255, 255}}, {}, 0, 0, Setting::Detached},
    {PrecisionStepProperty, 1, 102, {{25, 0}, {26, 51}, {255, 255}}, {}, 0, 0, Setting::Detached},
    {CandidateCountAProperty,
     4,
     2,
     {{1, 1}, {20, 20}},
     {0, 21, 65538},
     CandidateCountAProperty,
     CandidateCountAProperty},
    {CandidateCountBProperty,
     4,
     2,
     {{1, 1}, {20, 20}},
     {0, 21, 65538},
     CandidateCountBProperty,
     CandidateCountBProperty},
    {CandidateCountCProperty,
     4,
     2,
     {{1, 1}, {20, 20}},
     {0, 21, 65538},
     CandidateCountCProperty,
     CandidateCountCProperty},
    {PipelineFlag4Property, 1, 0, {{9, 9}}, {}, PipelineFlag4Property, PipelineFlag4Property},
    {PipelineFlag8Property, 1, 0, {{9, 9}}, {}, PipelineFlag8Property, PipelineFlag8Property},
    {PipelineFlag5Property, 1, 0, {{9, 9}}, {}, PipelineFlag5Property, PipelineFlag5Property},
    {StrokeGapThresholdProperty, 1, 255, {{9, 9}}, {}, StrokeGapThresholdProperty, StrokeGapThresholdProperty},
    {Tolerance50Property, 1, 0, {{25, 50}, {24, 0}, {200, 150}}, {}, Tolerance50Property, Tolerance50Property},
    {OptionalModeAProperty, 4, Unset, {{0, 0}, {2, 2}}, {3, 0xFFFFFFFF}},
    {OptionalModeBProperty, 4, Unset, {{0, 0}, {1, 1}}, {2, 0xFFFFFFFF}},
    {Flag4InvertedProperty, 1, 0, {{3, 1}}, {}, Flag4InvertedProperty, SpeedQualityProperty},
    {LevelProperty, 4, 5, {{1, 1}, {7, 7}}, {0, 8}, 0, 0, Setting::BeforeReading},
    {Option65Property, 1, 0, {{9, 9}}, {}, Option65Property, Option65Property},
    {Option66Property, 1, 0, {{9, 9}}, {}, Option66Property, Option66Property},
    {Option67Property, 1, 0, {{9, 9}}, {}},
    {Option68Property, 1, 0, {{9, 9}}, {}, Option68Property, Option68Property},
    {Option69Property, 1, 0, {{9, 9}}, {}},
    {Option6aProperty, 1, 0, {{9, 9}}, {}},
};

TEST_F(RecognitionPipelineTest, HasSettings) {
  const auto* list = static_cast<const PipelineProperties*>(pipeline->query(PipelineProperties::queryId));
  // The two more are the groups of numbers, which have a test of their own below.
  EXPECT_EQ(list->count(ctx, pipeline.get()), std::size(settings) + 2);
  for (const Setting& setting : settings) {
    SCOPED_TRACE(testing::Message() << std::hex << setting.id);
    pipeline->attachPipelineRecognizer(nullptr);
    pipeline->attachPipelineConsumer(nullptr);
    const PropertyRecord* record;
    void* target;
    ASSERT_TRUE(findPipelineProperty(setting.id, *pipeline, &record, &target));
    ASSERT_EQ(record->size, setting.size);
    const auto value = [&]() -> i64 {
      // Starts at 0 because a setting of one byte fills only part of the variable.
      u32 read = 0;
      return record->get(ctx, target, &read) ? read : Unset;
    };
    const auto set = [&](u32 wanted) {
      // Cleared before each change, so that only what this call reports is seen.
      recognizer.changed = decoder.changed = 0;
      return record->set(ctx, target, &wanted) != 0;
    };
    EXPECT_EQ(value(), setting.byDefault);
    // Settings that need a pipeline without parts are tried without them, and so their rows expect
    // no reports.
    if (setting.when != Setting::Detached) attach();
    for (const auto& [wanted, kept] : setting.values) {
      EXPECT_TRUE(set(wanted));
      EXPECT_EQ(value(), kept);
      EXPECT_EQ(recognizer.changed, setting.toRecognizer);
      EXPECT_EQ(decoder.changed, setting.toDecoder);
      // Setting the same value again succeeds but is not reported. What counts is the kept value:
      // 100 is rounded to 102 both times.
      EXPECT_TRUE(set(wanted));
      EXPECT_EQ(recognizer.changed + decoder.changed, 0u) << "nothing changed";
    }
    const i64 last = value();
    for (const u32 wrong : setting.refused) {
      EXPECT_FALSE(set(wrong));
      EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
      EXPECT_EQ(value(), last);
    }
    attach();
    // One position stands for input that has been read. From here on only the settings marked
    // Always may still change.
    recognizer.positions.resize(1);
    EXPECT_EQ(set(setting.values[0].first), setting.when == Setting::Always);
    if (setting.when != Setting::Always) {
      // The two refusals differ: an attached part gives ErrorNotReady, and input already read
      // gives ErrorInvalidOperation.
      EXPECT_EQ(engine.lastError(), setting.when == Setting::Detached ? ErrorNotReady : ErrorInvalidOperation);
    }
    // The input and the parts must go before the default is restored, as that is a change like any
    // other and would be refused.
    recognizer.positions.clear();
    pipeline->attachPipelineRecognizer(nullptr);
    pipeline->attachPipelineConsumer(nullptr);
    // Null instead of a value restores the default.
    EXPECT_TRUE(record->set(ctx, target, nullptr));
    EXPECT_EQ(value(), setting.byDefault);
  }
}

TEST_F(RecognitionPipelineTest, HasGroupsOfNumbers) {
  const std::vector<std::pair<u32, std::vector<i32>>> groups = {{SteppingSettingProperty, {-1, -1, -1, -1}},
                                                                {ListSettingProperty, {0, 0, -1, -1, -1}}};
  for (const auto& [id, byDefault] : groups) {
    const PropertyRecord* record;
    void* target;
    ASSERT_TRUE(findPipelineProperty(id, *pipeline, &record, &target));
    ASSERT_EQ(record->size, byDefault.size() * sizeof(i32));
    std::vector<i32> read(byDefault.size()), numbers = {1, -2, 3, 4, 5};
    // The shorter group takes only the first four numbers.
    numbers.resize(byDefault.size());
    EXPECT_TRUE(record->get(ctx, target, read.data()));
    EXPECT_EQ(read, byDefault);
    EXPECT_TRUE(record->set(ctx, target, numbers.data()));
    attach();
    // Even going back to the default is refused while parts are attached, and the numbers set
    // before must survive the attempt.
    EXPECT_FALSE(record->set(ctx, target, nullptr));
    EXPECT_EQ(engine.lastError(), ErrorNotReady);
    pipeline->attachPipelineRecognizer(nullptr);
    pipeline->attachPipelineConsumer(nullptr);
    EXPECT_TRUE(record->get(ctx, target, read.data()));
    EXPECT_EQ(read, numbers);
  }
}

// ---- runs ----

TEST_F(RecognitionPipelineTest, RunsItsPartsInTurn) {
  EXPECT_FALSE(run(0)) << "without parts";
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  attach();
  // With two steps each classify is followed by its own decode, while the calls before them come
  // once for each run.
  recognizer.steps = 2;
  EXPECT_TRUE(run(2));
  EXPECT_EQ(take(), (Calls{"configure", "prepare", "read", "classify", "decode", "classify", "decode"}));

  // The host is asked after a step, so the first classify and its decode still happen.
  EXPECT_FALSE(run(0)) << "cancelled at the first callback";
  EXPECT_EQ(engine.lastError(), ErrorCancelled);
  EXPECT_EQ(pipeline->runState, RecognitionPipeline::Cancelled);
  EXPECT_EQ(take(), (Calls{"configure", "prepare", "read", "classify", "decode"}));

  recognizer.operations.getProgress = nullptr;
  EXPECT_TRUE(run(0)) << "it tells no progress, so nobody is asked";
  EXPECT_EQ(pipeline->runState, RecognitionPipeline::Finished);

  for (const char* failing : {"prepare", "read", "classify", "decode"}) {
    // Both parts get the name, but only one of them has a call of that name. Nothing may be called
    // after it.
    recognizer.failing = decoder.failing = failing;
    take();
    EXPECT_FALSE(run(9));
    EXPECT_EQ(take().back(), failing);
  }
}

TEST_F(RecognitionPipelineTest, LetsATaskRunnerReportProgress) {
  // With this class the pipeline finds the WeightedTask interface and leaves the steps to a task
  // runner.
  recognizer.operations.object.getClass = [](Context& context, const Object*) { return context.classOf(Task::typeId); };
  attach();
  recognizer.steps = 3;
  std::vector<i32> percent;
  const auto note = [](i32 done, i32, void* list) -> i32 {
    static_cast<std::vector<i32>*>(list)->push_back(done);
    return 1;
  };
  EXPECT_TRUE(pipeline->runPipeline(ctx, note, &percent));
  // Three steps give 1/3, 2/3 and 1, reported as rounded percentages.
  EXPECT_EQ(percent, (std::vector{33, 67, 100}));
  EXPECT_EQ(std::ranges::count(take(), "decode"), 3);

  // The first callback lets the run go on and the second cancels it, so step stops at 2 of 3.
  EXPECT_FALSE(run(1));
  EXPECT_EQ(engine.lastError(), ErrorCancelled);
  EXPECT_EQ(pipeline->runState, RecognitionPipeline::Cancelled);
  EXPECT_EQ(recognizer.step, 2) << "the step during which the host cancels is finished";
}

TEST_F(RecognitionPipelineTest, TellsWhetherItsInputIsEmpty) {
  // Without parts there is nothing to reset, and that counts as success.
  EXPECT_TRUE(pipeline->resetPipelineInput(ctx, 1));
  // The class also brings the input interface, through which the recognizer is told to forget.
  recognizer.operations.object.getClass = [](Context& context, const Object*) { return context.classOf(Task::typeId); };
  attach();
  for (const char* failing : {"", "forget"}) {
    recognizer.failing = failing;
    // The answer is the recognizer's, but the decoder is reset even when the recognizer fails.
    EXPECT_EQ(pipeline->resetPipelineInput(ctx, 1), recognizer.failing.empty());
    EXPECT_EQ(take(), (Calls{"forget", "reset"}));
  }
}

// ---- results ----

TEST_F(RecognitionPipelineTest, KeepsTheLastResult) {
  attach();
  const auto expectNothing = [&] {
    EXPECT_FALSE(pipeline->getPipelineResult(ctx, 0));
    EXPECT_EQ(engine.lastError(), ErrorNotReady);
  };
  expectNothing();
  ASSERT_TRUE(run(9));
  take();
  IterableResult* first = pipeline->getPipelineResult(ctx, 0);
  ASSERT_TRUE(first);
  EXPECT_EQ(pipeline->getPipelineResult(ctx, 0), first);
  // The second request gives the same object without a second build.
  EXPECT_EQ(take(), Calls{"build"});

  // Keeps the first result alive when the pipeline replaces it, so that its detached flag can
  // still be read.
  const Used held(ctx, first);
  IterableResult* other = pipeline->getPipelineResult(ctx, 1);
  ASSERT_TRUE(other && other != first);
  EXPECT_EQ(other->kind, 1);
  EXPECT_TRUE(first->detached) << "its recognizer may go on";
  EXPECT_FALSE(other->detached);

  EXPECT_FALSE(run(0));
  expectNothing();  // what a cancelled run leaves is no result
  // The one still alive is the first, held by the test. The pipeline has let go of the other.
  EXPECT_EQ(engine.liveObjects(IterableResult::typeId), 1u);
  ASSERT_TRUE(run(9));
  EXPECT_TRUE(pipeline->getPipelineResult(ctx, 1));
  take();
  pipeline->resetPipelineInput(ctx, 0);
  // The recognizer does not have the class Task in this test, so only the decoder is called, and
  // with keep at 0 it logs "empty".
  EXPECT_EQ(take(), Calls{"empty"});
  expectNothing();

  ASSERT_TRUE(run(9));
  decoder.failing = "build";
  EXPECT_FALSE(pipeline->getPipelineResult(ctx, 0));
  decoder.failing.clear();
  forEachFailingAllocation(engine, [&] {
    const bool made = pipeline->getPipelineResult(ctx, 0);
    // Without this the next round would get the kept result and allocate nothing.
    pipeline->letResultGo(ctx);
    pipeline->resultCurrent = 0;
    return made;
  });
}

}  // namespace
}  // namespace tavorine
