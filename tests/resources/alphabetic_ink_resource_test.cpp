/*
 * Covers a classifier resource made of an alphabet, several small networks, label spans, groups
 * and a calibration, as it is filled, saved, loaded and read from older stream versions. The
 * helper fill builds a resource whose sizes agree with each other, and tests save it or spoil
 * single parts to see that loading refuses what does not fit. Older streams are put together by
 * hand, and their code units must come out as an alphabet, with the tables for each letter moved
 * into the same new order. The last tests check fixed answers and the settings that are filled in
 * by level.
 */
#include "resources/alphabetic_ink_resource.h"

#include <string>

#include "core/labels/text_services.h"
#include "engines/features/quick_feature_stage.h"
#include "engines/network_fixture.h"
#include "resources/level_settings_probe.h"
#include "support/alphabets.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

constexpr i8 None = -1;

struct ClassifierResource514Test : testing::Test {
  // Trains a small float network and returns its fixed-point blob; the trained network itself is
  // freed on return. A hidden count of 0 gives a network without a hidden layer.
  Owned<WeightBlob> network(u32 inputs, u32 hidden, u32 outputs) {
    const NetworkShape shape = {.networkTag = 1, .inputCount = inputs, .hiddenCount = hidden, .outputCount = outputs};
    Owned<FloatMlp> trained = trainedNetwork(engine.ctx, shape, 1);
    return {engine.ctx, fixedBlob(engine.ctx, *trained, 1, 1).give()};
  }

  /// All parts that a resource can have, each as small as possible.
  void fill(ClassifierResource514& resource) {
    Context& ctx = engine.ctx;
    const host::AlphabetEntry entries[] = {
        {.text = "a"}, {.text = "b"}, {.reserved = true, .role = &HostAlphabet::reservedLabel1}};
    resource.labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
    resource.featureFlags = 0x2002;
    resource.featureSizeA = 2;
    resource.featureSizeB = 1;
    resource.featureSizeC = 3;
    resource.featureSizeD = 10;
    resource.classifierFlags = 0x1001;
    resource.classifierParamA = 4;
    resource.classifierParamB = 2;
    resource.classifierParamC = 1;
    resource.classifierLimitA = resource.classifierLimitB = 1;
    resource.hasSecondSet = 1;
    resource.outputCount = 3;
    for (u32 i = 0; i < 4; i++) {
      // The sizes hang together: networksB take as many inputs as networksA have hidden values,
      // here 2, and both give 4 outputs, one more than outputCount.
      resource.networksA[i] = network(2, 2, 4);
      resource.networksB[i] = network(2, 0, 4);
    }
    resource.maskedFeatureSet = 1;
    resource.maskedNetwork = network(2, 0, 3);
    resource.optionalNetwork = network(1, 0, 2);
    // The least low is 1 and the greatest high is 6, which is what spanLowMin and spanHighMax must
    // be after loading.
    const u8 low[] = {1, 2, 3}, high[] = {4, 6, 5};
    const u32 neutral[] = {0}, shapeCode[] = {0};
    const i8 group[] = {0, 0, 0, None, None, None};
    const ShapeBand band[] = {{0, 1, 0}};
    const u8 reliable[] = {1};
    // There is one offset more than there are groups: {0, 2} describes a single group with the
    // members 0 and 1.
    const u16 offsets[] = {0, 2}, members[] = {0, 1};
    ASSERT_TRUE(resource.labelSpanLow.assign(ctx, low) && resource.labelSpanHigh.assign(ctx, high) &&
                resource.compactModel.build(ctx, {neutral, group, group, group, shapeCode, band, reliable}) &&
                resource.groupOffsets.assign(ctx, offsets) && resource.groupMembers.assign(ctx, members) &&
                resource.calibration.create(ctx, 3, 4));
    resource.calibration.setCell(2, 3, {0.5f, 2});
    resource.hasScale = 1;
    resource.scale = 4096;
    resource.limitCount = 5;
  }

  TestEngine engine{NetworkEngine::family(TypeId::NeuralNetwork),
                    NetworkEngine::family(TypeId::WeightBlob),
                    describe<FixedPointMlp>(KindConcrete, TypeId::NeuralNetwork),
                    describe<FloatMlp>(KindConcrete, TypeId::NeuralNetwork),
                    describe<WeightMatrixSet>(KindConcrete, TypeId::WeightBlob),
                    describe<PackedWeightBlob>(KindConcrete, TypeId::WeightBlob),
                    describe<ResourceBase>(KindAbstract, 4),
                    describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                    describe<ClassifierResource514>(KindConcrete, TypeId::ClassifierResource),
                    describe<KeyedObjectTable>(KindConcrete, 4)};
  host::Object object = engine.create(ClassifierResource514::typeId);
  // Refers into object, so it is good just as long as object holds this resource. The engine, the
  // object and this reference have to be declared in this order.
  ClassifierResource514& resource = *object.as<ClassifierResource514>();
};

TEST_F(ClassifierResource514Test, SurvivesItsStoredForm) {
  fill(resource);
  const auto stored = engine.save(object);
  ASSERT_TRUE(stored) << std::hex << engine.lastError();
  {
    host::Object loaded = engine.load(*stored);
    ASSERT_TRUE(loaded) << std::hex << engine.lastError();
    auto& copy = *loaded.as<ClassifierResource514>();
    EXPECT_EQ(copy.labelCount(engine.ctx), 3u);
    EXPECT_EQ(interfaceOf<LabelList>(engine.ctx, &copy)->getLabelCount(engine.ctx, &copy), 2u);
    EXPECT_TRUE(copy.spanLowMin == 1 && copy.spanHighMax == 6 && copy.scale == 4096 && copy.limitCount == 5);
    EXPECT_EQ(copy.calibration.cell(2, 3).slope, 2.0f);
    EXPECT_EQ(copy.groupCount(), 1u);
    EXPECT_EQ(copy.networksB[3]->shape().outputCount, 4u);
    EXPECT_GT(engine.get<u32>(loaded, MemoryFootprintProperty), sizeof copy);
  }
  sweepStoredForm(engine, object, [&](host::Object& loaded) {
    // What a classifier does with it.
    auto& damaged = *loaded.as<ClassifierResource514>();
    ASSERT_LE(damaged.outputCount, damaged.labelCount(engine.ctx));
    for (u32 i = 0; i < 4; i++) {
      if (!damaged.networksA[i]) continue;
      Owned<NeuralNetwork> first = damaged.networksA[i]->createNetwork(engine.ctx);
      if (!first || !damaged.networksB[i]) continue;
      // The second network works on the hidden values of the first, so the first must live longer.
      // Declared in this order, the second is destroyed before it.
      Owned<NeuralNetwork> second = damaged.networksB[i]->createNetwork(engine.ctx, first->hiddenBuffer(engine.ctx));
      if (second) second->evaluateLinear(engine.ctx);
    }
    for (Label label : damaged.groupMembers) ASSERT_LT(label, damaged.labelCount(engine.ctx));
  });
}

TEST_F(ClassifierResource514Test, LoadsAgainInPlace) {
  fill(resource);
  const auto stored = *engine.save(object);
  // Calls load on the same object and not through engine.load, so parts from an earlier load are
  // still there and have to be replaced. The skip moves past the first 16 bytes, which are not
  // part of what this direct call reads.
  const auto load = [&](std::span<const u8> bytes) {
    const Owned<StreamReader> reader(
        engine.ctx, statics<StreamReader>(engine.ctx).openMemory(engine.ctx, bytes.data(), bytes.size()));
    return reader->stream->skip(engine.ctx, 16) &&
           interfaceOf<Persistable>(engine.ctx, &resource)->load(engine.ctx, &resource, reader.get(), 519) != 0;
  };
  EXPECT_TRUE(load(stored) && load(stored));
  EXPECT_EQ(engine.save(object), stored);
  // One byte short is enough to fail, and the failed load must leave the parts empty instead of
  // mixing old with new. The object stays usable: the last load succeeds.
  EXPECT_FALSE(load(std::span(stored).first(stored.size() - 1)));
  EXPECT_TRUE(!resource.labelSet && !resource.networksA[0] && resource.labelSpanLow.empty());
  EXPECT_TRUE(load(stored));
}

TEST_F(ClassifierResource514Test, HoldsItsExamplesByAMark) {
  fill(resource);
  KeyedObjectTable::Parameters parameters = {1, FeatureStageA::FeatureCount, 0};
  host::Object table = engine.create(KeyedObjectTable::typeId, &parameters, sizeof parameters);
  resource.methods().setKeyedTable(engine.ctx, &resource, table.as<KeyedObjectTable>());
  const std::vector<u16> vector(parameters.vectorLength);
  EXPECT_TRUE(table.as<KeyedObjectTable>()->addKeyVector(engine.ctx, "a", vector.data()));
  // The resource holds the table by itself now, so closing the handle leaves one alive. Loading
  // brings a table of its own, hence two, and setting null frees the last one.
  table.close();
  ASSERT_EQ(engine.liveObjects(KeyedObjectTable::typeId), 1u);
  const auto stored = engine.save(object);
  ASSERT_TRUE(stored);
  {
    host::Object loaded = engine.load(*stored);
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(loaded.as<ClassifierResource514>()->examples(engine.ctx));
    EXPECT_EQ(engine.liveObjects(KeyedObjectTable::typeId), 2u);
  }
  resource.methods().setKeyedTable(engine.ctx, &resource, nullptr);
  EXPECT_EQ(engine.liveObjects(KeyedObjectTable::typeId), 0u);

  // Whatever else a stream has attached is kept, and read by nobody.
  host::Object other = engine.create(ClassifierResource514::typeId);
  fill(*other.as<ClassifierResource514>());
  // Put in directly and not by setKeyedTable, so that examples meets an attached object that is no
  // table.
  resource.attachedObject = Used<SharedObject>(engine.ctx, other.as<SharedObject>());
  const auto withOther = engine.save(object);
  ASSERT_TRUE(withOther);
  host::Object loaded = engine.load(*withOther);
  ASSERT_TRUE(loaded);
  const auto& copy = *loaded.as<ClassifierResource514>();
  EXPECT_TRUE(copy.attachedObject && !copy.examples(engine.ctx));
}

TEST_F(ClassifierResource514Test, RefusesPartsThatDoNotFit) {
  using Break = void (*)(ClassifierResource514Test&);
  // Each entry spoils one thing. Saving still succeeds, so what is tested is the check made on
  // loading. For example, group member 3 is refused because the labels end at 2.
  const Break breaks[] = {
      [](auto& t) { t.resource.networksA[0] = t.network(40, 2, 4); },
      [](auto& t) { t.resource.networksA[2] = t.network(2, 2, 3); },
      [](auto& t) { t.resource.networksB[1] = t.network(3, 0, 4); },
      [](auto& t) { t.resource.maskedNetwork = t.network(3, 0, 3); },
      [](auto& t) { t.resource.groupMembers[1] = 3; },
      [](auto& t) { t.resource.featureSizeC = 0; },
      [](auto& t) { t.resource.classifierOption = 0; },
      [](auto& t) {
        // The sizes are right here, with 2 inputs and 4 outputs; it is the kind of blob that does
        // not fit in networksB.
        Owned<FloatMlp> trained = trainedNetwork(t.engine.ctx, {.networkTag = 1, .inputCount = 2, .outputCount = 4}, 1);
        Owned<PackedWeightBlob> packed = create<PackedWeightBlob>(t.engine.ctx);
        packed->importFloatWeights(t.engine.ctx, trained.get());
        t.resource.networksB[0] = Owned<WeightBlob>(t.engine.ctx, packed.give());
      },
  };
  for (const Break& spoil : breaks) {
    renew(resource);
    fill(resource);
    spoil(*this);
    const auto stored = engine.save(object);
    ASSERT_TRUE(stored);
    EXPECT_FALSE(engine.load(*stored)) << &spoil - breaks;
  }
}

// ---- older streams: code units instead of an alphabet ----

/// Three entries, which the outputs take in another order; output 1 is the dash class.
StoredBytes& addCodeUnits(StoredBytes& bytes) {
  return bytes.add(u16(3)).align(2).add(u16('x'), u16('y'), u16('z'));
}

std::string lettersOf(Context& ctx, const HostAlphabet& alphabet) {
  std::string letters;
  for (u32 label = 0; label < alphabet.labelCount(ctx); label++) {
    OwnedText text(ctx);
    EXPECT_TRUE(alphabet.textOfLabel(ctx, Label(label), text));
    letters += text.length == 0 ? "?" : std::string(std::string_view(text));
  }
  return letters;
}

TEST_F(ClassifierResource514Test, UpgradesOlderAlphabets) {
  constexpr u16 Nothing = 0xFFFF;
  // The argument is the index of the code unit for output 1. Outputs 0 and 2 take z and x, as the
  // units are x = 0, y = 1 and z = 2.
  const auto stored = [&](u16 secondOutput) {
    StoredBytes bytes(ClassifierResource514::typeId, 515);
    bytes.add(u16(275)).fill(60).add(0xFFFFFFFF, 1u, 2u);
    addCodeUnits(bytes).fill(3).align(2).fill(2 * 3 * 2);
    bytes.add(u16(0), 0u).fill(4 * 2).fill(6 * 2).add(u8(1), u8(0));               // neither features nor networks
    bytes.add(u16(3), u16(2), secondOutput, u16(0));                               // z, a class, x
    bytes.add(Nothing, Nothing, u16(1), Nothing, Nothing);                         // special outputs
    bytes.add(u8(1), u8(2), u8(3), u8(4), u8(5), u8(6));                           // spans of x, y, z
    bytes.add(-1.0f, Nothing, u8(0), u16(0), u16(0));                              // defaults, no optional network
    bytes.add(u8(1)).align(4).add(0u).fill(6, 0).add(u8(2)).align(4).add(0u, 1u);  // one group, two shapes
    bytes.add(u8(0), u8(1), u8(0), None, None, None).fill(6, 0xFF).fill(4 * 6);
    bytes.add(u8(0), u8(0), u16(0), u8(0), u16(256)).align(4);  // the calibration has no rows
    return bytes.bytes();
  };
  host::Object loaded = engine.load(stored(Nothing));
  ASSERT_TRUE(loaded) << std::hex << engine.lastError();
  auto& old = *loaded.as<ClassifierResource514>();
  // Outputs come first in their own order, z, the class and x, and y follows as the letter that no
  // output took.
  EXPECT_EQ(lettersOf(engine.ctx, *old.labelSet), "z?xy");
  EXPECT_EQ(old.labelSet->dashClass, 1);
  EXPECT_EQ(old.labelSet->reservedLabel1, LabelNone);
  // The -1.0f and 0xFFFF in the stream stand for values that were not set, and are replaced by
  // 1e-6 and 3.
  EXPECT_TRUE(old.probabilityFloor == 1e-6f && old.limitCount == 3 && old.outputCount == 3);
  // The stream has the lows 1, 2, 3 and the highs 4, 5, 6 for x, y, z. They move with the labels:
  // z has 3 to 6, x has 1 to 4 and y has 2 to 5. The class has no letter and gets 1 to 0, an empty
  // span.
  const u8 low[] = {3, 1, 1, 2}, high[] = {6, 0, 4, 5};
  EXPECT_TRUE(std::ranges::equal(old.labelSpanLow, low) && std::ranges::equal(old.labelSpanHigh, high));
  // As the second code unit y had shape 1, and it must keep that shape as label 3.
  EXPECT_EQ(classOfLabel(&old.compactModel, 3, 0).shape, 1) << "y";
  EXPECT_TRUE(engine.save(loaded) && engine.load(*engine.save(loaded)));

  EXPECT_FALSE(engine.load(stored(3))) << "there is no fourth code unit";
  EXPECT_FALSE(engine.load(stored(2))) << "z stands for two outputs";
  forEachFailingAllocation(engine, [&] { return bool(engine.load(stored(Nothing))); });
}

TEST_F(ClassifierResource514Test, ReadsTheOldestForm) {
  std::vector<u8> blob;
  const auto write = [](const void* bytes, u32 count, void* user) {
    const u8* first = static_cast<const u8*>(bytes);
    static_cast<std::vector<u8>*>(user)->insert(static_cast<std::vector<u8>*>(user)->end(), first, first + count);
    return count;
  };
  {
    Owned<StreamWriter> writer(engine.ctx, statics<StreamWriter>(engine.ctx).openSink(engine.ctx, write, &blob, 0));
    ASSERT_TRUE(network(18, 0, 3)->saveBlob(engine.ctx, writer.get()));
  }
  const auto stored = [&](u16 version) {
    StoredBytes bytes(ClassifierResource514::typeId, version);
    // Up to version 269 the count is one byte and the letters follow without padding; later it has
    // two bytes.
    if (version <= 269) {
      bytes.add(u8(3), u16('x'), u16('y'), u16('z'));
    } else {
      addCodeUnits(bytes);
    }
    if (version >= 272) bytes.fill(3).align(2).fill(2 * 3 * 2);
    bytes.add(u16(0)).fill(4 * 2).fill(6 * 2).add(u8(1));
    bytes.add(u8(1), u8(1), u8(0xFF), u8(0xFF), u8(0), u8(0xFF), u8(0xFF));  // one output, y
    bytes.fill(6, 2);
    if (version >= 269) bytes.align(4);
    bytes.addAll(std::span<const u8>(blob)).add(0.5f, u16(4), u8(0));
    bytes.add(u8(1)).align(4).add(0u).fill(6, 0).add(u8(1)).align(4).add(0u).fill(6, 0).fill(6, 0xFF);
    return bytes.bytes();
  };
  // The versions stand on both sides of each change: 268 has no padding before the network, 269
  // has it, 271 has the two-byte count and 272 the extra table. Version 267 is refused.
  for (const u16 version : {268, 269, 271, 272}) {
    host::Object loaded = engine.load(stored(version));
    ASSERT_TRUE(loaded) << version << ", error " << std::hex << engine.lastError();
    auto& old = *loaded.as<ClassifierResource514>();
    // The single output is y, which becomes label 0; x and z follow in the order of the code
    // units.
    EXPECT_EQ(lettersOf(engine.ctx, *old.labelSet), "yxz");
    EXPECT_TRUE(old.maskedNetwork && old.limitCount == 4);
  }
  EXPECT_FALSE(engine.load(stored(267)));
  EXPECT_EQ(engine.lastError(), ErrorBadFormat);
}

// ---- what it answers ----

TEST_F(ClassifierResource514Test, DescribesItself) {
  Context& ctx = engine.ctx;
  u32 version[2];
  resource.getVersionRecord(ctx, version);
  EXPECT_TRUE(version[0] == 0x01000000 && version[1] == 27);
  EXPECT_EQ(resource.classifierIndex(ctx), ClassifierIndex::AlphabeticInk);
  EXPECT_EQ(resource.getResourceKind(ctx), ClassifierKind::Ink);
  EXPECT_TRUE(resource.memberConstant(ctx) == -1 && resource.listLength(ctx) == 5);
  EXPECT_TRUE(resource.grammarLabel(ctx) == LabelNone && resource.getMemberMode(ctx) == 2);
  EXPECT_EQ(resource.getEmbeddedModel(ctx), &resource.compactModel);
  ClassifierOptionRecord options{};
  EXPECT_TRUE(resource.fillClassifierOptions(ctx, options));
  EXPECT_EQ(options.classifierIndex, ClassifierIndex::AlphabeticInk);

  EXPECT_FALSE(engine.create(ClassifierResource514::typeId, "x", 1));
  EXPECT_EQ(engine.lastError(), ErrorBadInitArguments);
  EXPECT_FALSE(engine.save(object)) << "has no alphabet";
}

TEST_F(ClassifierResource514Test, FillsUnsetSettings) {
  fill(resource);
  LevelSettingsProbe probe(engine.ctx, resource);
  RecognitionPipeline& pipeline = probe.pipeline;
  // The first argument takes bits away from the options, from 0x302 at 0 over 0x300 and 0x100 to
  // none at 15. The second sets the three equal values: 60 for 0, 20 for 2 and 10 for 5.
  EXPECT_EQ(probe.apply(0, 0, false), (std::vector<i32>{0x302, 0, -1, 60, 60, 60, -1, 8}));
  EXPECT_EQ(probe.apply(4, 2, false), (std::vector<i32>{0x300, 0, -1, 20, 20, 20, -1, 100}));
  EXPECT_EQ(probe.apply(12, 5, false), (std::vector<i32>{0x100, 0, -1, 10, 10, 10, -1, 200}));
  EXPECT_EQ(probe.apply(15, 5, false), (std::vector<i32>{0, 1, -1, 10, 10, 10, -1, 450}));
  // One entry for each speed from 0 to 4. The alternative has no bits left from 3 on, where the
  // plain settings still have 0x300 at 4.
  constexpr i32 alternativeOptions[] = {0x302, 0x300, 0x100, 0, 0};
  for (u8 speed = 0; speed < 5; speed++) {
    EXPECT_EQ(probe.apply(speed, 2, true), (std::vector<i32>{alternativeOptions[speed], 1, -1, 20, 0, 20, -1, 200}));
  }

  // What is set stays, and a missing network spares none of the others.
  resource.networksA[1].reset();
  pipeline.steppingSetting[StepOptions] = 5;
  pipeline.listSetting[ListSettleLag] = 6;
  pipeline.steppingSetting[StepSettleLag] = -1;
  pipeline.speedQuality = 0;
  EXPECT_TRUE(resource.applyLevelDefaults(engine.ctx, pipeline));
  // The options keep their 5, and the settle lag of -1 is not filled while networksA[1] is gone,
  // yet the call succeeds.
  EXPECT_TRUE(probe.recognizer.flags == 4 && pipeline.steppingSetting[StepOptions] == 5 &&
              pipeline.steppingSetting[StepSettleLag] == -1);
}

}  // namespace
}  // namespace tavorine
