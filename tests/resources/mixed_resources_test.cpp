// The resources of the two mixed classifiers and of the ideographic ink classifier. What classifiers do with damaged
// ones is tested beside these.
#include "core/labels/text_services.h"
#include "engines/network_fixture.h"
#include "resources/alphabetic_mixed_resource.h"
#include "resources/ideographic_mixed_resource.h"
#include "resources/level_settings_probe.h"
#include "support/fixed_output_model.h"
#include "support/stored_bytes.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

using Bytes = std::vector<u8>;
using Numbers = std::vector<i32>;

// Fixture for streams laid down byte by byte. The add functions append to the caller's bytes, so
// the order of calls is the order of the parts in the stream, and an alignment depends on what was
// added before it.
struct MixedResources : testing::Test {
  /// What a function writes to a stream.
  Bytes written(const std::function<bool(FormWriter&)>& write) {
    Bytes bytes;
    // The lambda captures nothing and gets the vector back through the user pointer handed to
    // openSink. Returning the count reports the whole piece as taken.
    const auto sink = [](const void* first, u32 count, void* user) {
      std::copy_n(static_cast<const u8*>(first), count, std::back_inserter(*static_cast<Bytes*>(user)));
      return count;
    };
    const auto& writers = statics<StreamWriter>(ctx);
    // The sink keeps the address of the vector, so the vector is declared before the writer and
    // outlives it.
    Owned<StreamWriter> writer(ctx, writers.openSink(ctx, sink, &bytes, 0));
    FormWriter form(ctx, writer.get(), 512);
    // The flush comes before the bytes are returned, because the writer may still hold some back.
    // A failed write skips it and fails the test.
    EXPECT_TRUE(write(form) && writers.flush(ctx, writer.get()));
    return bytes;
  }
  // Appends a network made from classCount zeros, in its own saved form. The caller decides on the
  // padding by version: the alphabetic stream pads from 269 to 517, the ideographic one up to 519
  // and the ink one up to 518.
  void addNetwork(StoredBytes& bytes, bool isPadded, u32 classCount) {
    if (isPadded) bytes.align(4);
    bytes.addAll(written(
        [&](FormWriter& form) { return blobWithSums(ctx, std::vector<f32>(classCount))->saveBlob(ctx, form.writer); }));
  }

  /// The labels x, y, z, as code units up to version 514.
  void addBase(StoredBytes& bytes, u16 version) {
    // From 515 on a made resource with the same three labels writes this part, so its layout is
    // not repeated here by hand.
    if (version >= 515) {
      host::Object made = FixedOutputModel{{"x", "y", "z"}}.make<ClassifierResource513>(engine);
      // Two bytes in, as after its version.
      const Bytes base = written(
          [&](FormWriter& form) { return form.number(u16(512)) && made.as<ClassifierResource>()->storedForm(form); });
      // The leading 512 stays among the copied bytes. Versions 512 to 514 have 275 in the same
      // place.
      bytes.addAll(base);
      return;
    }
    if (version >= 512) bytes.add(u16(275));
    if (version >= 275) bytes.fill(60).add(0xFFFFFFFF, 1u, 2u);
    // The label count takes one byte up to version 269. Later it takes two, and padding follows
    // before the code units.
    if (version <= 269) {
      bytes.add(u8(3));
    } else {
      bytes.add(u16(3)).align(2);
    }
    bytes.add(u16('x'), u16('y'), u16('z'));
    if (version >= 272) bytes.fill(3).align(2).fill(12);
  }
  /// Only y has the second shape.
  static void addShapes(StoredBytes& bytes, u16 version) {
    if (version >= 516) bytes.add(u16(511));
    // After the shape count of 2 and two words come six bytes, 0 1 0 0 0 0, whose second place is
    // y. The six bytes of 0xFF after them are -1 when read as signed.
    bytes.add(u8(1)).align(4).add(0u).fill(6).add(u8(2)).align(4).add(0u, 1u).add(u8(0), u8(1)).fill(4).fill(6, 0xFF);
    if (version >= 274) bytes.fill(4 * 6);
  }
  // Joins the texts of the labels in label order, with a sign before the two special ones. These
  // add no text of their own in the tests below, so "z?-xy" means five labels: z is 0, the
  // reserved one 1, the dash 2, x 3 and y 4.
  std::string lettersOf(const ClassifierResource& resource) {
    std::string letters;
    for (Label label = 0; label < resource.labelCount(ctx); label++) {
      OwnedText text(ctx);
      EXPECT_TRUE(resource.labelSet->textOfLabel(ctx, label, text));
      const char* role = label == resource.labelSet->dashClass        ? "-"
                         : label == resource.labelSet->reservedLabel1 ? "?"
                                                                      : "";
      letters += role + std::string(std::string_view(text));
    }
    return letters;
  }

  // The three resources under test name ClassifierResource as their parent, and the two network
  // types are there because the streams carry networks inside them.
  TestEngine engine{NetworkEngine::family(TypeId::NeuralNetwork),
                    NetworkEngine::family(TypeId::WeightBlob),
                    describe<FloatMlp>(KindConcrete, TypeId::NeuralNetwork),
                    describe<PackedWeightBlob>(KindConcrete, TypeId::WeightBlob),
                    describe<ResourceBase>(KindAbstract, 4),
                    describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                    describe<ClassifierResource513>(KindConcrete, TypeId::ClassifierResource),
                    describe<ClassifierResource517>(KindConcrete, TypeId::ClassifierResource),
                    describe<ClassifierResource516>(KindConcrete, TypeId::ClassifierResource)};
  // Refers into the engine, so it has to be declared after it: members are initialised in the
  // order of their declaration.
  Context& ctx = engine.ctx;
};

// ---- streams of every version, written by hand ----

TEST_F(MixedResources, ReadsAlphabeticStreams) {
  // firstOutput is the place of a code unit in the list x, y, z. The default 2 means z, and 3
  // points past the end.
  const auto stored = [&](u16 version, u16 firstOutput = 2) {
    StoredBytes bytes(ClassifierResource513::typeId, version);
    addBase(bytes, version);
    // The closing 6 is what the test expects back as classifierLimitB.
    bytes.add(u16(0), u16(9), u16(2), u16(2), u16(10)).add(u16(1), u16(8), u16(2), u16(1), u16(5), u16(6));
    // Without this byte, before version 517, the option is expected to be 1, so the 2 shows that
    // the byte is really read.
    if (version >= 517) bytes.add(u8(2));
    bytes.add(u8(1));
    for (u32 set = 0; set < 2; set++) addNetwork(bytes, version >= 269 && version <= 517, 5);
    // Three outputs: z, junk, the bars. Their places follow, with one between that means nothing.
    for (const u16 number :
         version >= 515 ? std::vector<u16>{3} : std::vector<u16>{3, firstOutput, 0xFFFF, 0xFFFF, 1, 0, 2}) {
      // Before version 513 a number is a single byte, which turns 0xFFFF into 0xFF.
      version >= 513 ? bytes.add(number) : bytes.add(u8(number));
    }
    addShapes(bytes, version);
    // The 1000 is the scale, which is 8192 where the stream has none. The last five numbers
    // describe one group: its count, its bounds 0 and 2, and its labels 0 and 2.
    if (version >= 514) bytes.add(u8(1), u8(1), u16(1000)).add(u16(1), u16(0), u16(2), u16(0), u16(2));
    if (version >= 276) bytes.add(u8(0));
    // One pair of floats for each label. The slope is the second of a pair, so y has 2. Older
    // streams have no pairs, and the slope is then 0.575.
    if (version >= 512) bytes.add(u16(256)).align(4).add(0.f, 1.f, 0.f, 2.f, 0.f, 3.f);
    return bytes.bytes();
  };
  // Each condition on the version in the builders above changes its answer between two neighbours
  // in this list, so a new condition needs its version added here.
  for (const u16 version : {268, 269, 272, 274, 275, 276, 512, 513, 514, 515, 516, 517, 518}) {
    SCOPED_TRACE(version);
    host::Object loaded = engine.load(stored(version));
    ASSERT_TRUE(loaded) << std::hex << engine.lastError();
    // The first round checks the stream written by hand, the second what the loaded resource has
    // saved itself. The expectations stay those of the first version, because a conversion made on
    // loading must survive the saving.
    for (u32 round = 0; round < 2; round++) {
      const auto& resource = *loaded.as<ClassifierResource513>();
      // Streams below 515 have their labels renumbered on loading: y is stored in place 1 but
      // becomes 4, behind z, the two special labels and x. The shape and the slope checked below
      // have to move with it.
      const Label y = version < 515 ? 4 : 1;
      EXPECT_EQ(lettersOf(resource), version < 515 ? "z?-xy" : "xyz");
      EXPECT_TRUE(resource.classifierLimitB == 6 && resource.classifierOption == (version < 517 ? 1 : 2));
      EXPECT_EQ(resource.networksB[RunFeatures]->shape().outputCount, 4u);
      EXPECT_EQ(classOfLabel(&resource.compactModel, y, 0).shape, 1);
      // Label 2 of the group is expected as 2 in version 514 as well, where the letters are
      // renumbered.
      EXPECT_TRUE(version < 514 ? resource.scale == 8192 : resource.scale == 1000 && resource.labelGroup(0)[1] == 2);
      EXPECT_EQ(resource.calibration.cell(y, 0).slope, version < 512 ? 0.575f : 2);
      // The assignment replaces the object that the reference above points into, so it must stay
      // the last step of the round.
      ASSERT_TRUE(loaded = engine.load(engine.save(loaded).value())) << "in today's form";
    }
  }
  EXPECT_TRUE(!engine.load(stored(267)) && engine.lastError() == ErrorBadFormat);
  EXPECT_FALSE(engine.load(stored(514, 3))) << "there is no fourth code unit";
  // The bytes are built outside the lambda, so that the failing allocations are those of the load
  // alone. Version 514 is the newest one that lists its outputs by code unit, so the load also has
  // to renumber.
  const Bytes old = stored(514);
  forEachFailingAllocation(engine, [&] { return bool(engine.load(old)); });
}

TEST_F(MixedResources, ReadsIdeographicStreams) {
  // boundsCount is the number of low and high pairs in the direction bounds. The call with -1
  // tests that a negative count is refused.
  const auto stored = [&](u16 version, i16 boundsCount = 1) {
    StoredBytes bytes(ClassifierResource516::typeId, version);
    addBase(bytes, version);
    // The closing 3 comes back as classifierLimitD.
    bytes.add(u16(0), u16(9), u16(2), u16(2), u16(10))
        .add(u16(0x4000), u16(8), u16(2), u16(1), u16(1), u16(1), u16(2), u16(3));
    if (version >= 519) bytes.add(u8(2));
    // From 513 the point bounds are a flag, a count, a low and a high number. Older streams have
    // two bytes here, and the bounds are then expected to be absent.
    version >= 513 ? bytes.add(u8(1), i16(1), i16(-5), i16(5)) : bytes.add(u8(1), u8(1));
    bytes.add(u8(0), u8(0)).add(u8(1), boundsCount, i16(-7), i16(7));
    // Two class lists, each written as its size and then its labels: one label, 0, and then two
    // labels, 1 and 2. That is why the second list is expected to have 2 in its second place.
    bytes.add(u8(1), u8(1)).add(u16(2), u16(1), u16(0), u16(2), u16(1), u16(2));
    for (u32 set = 0; set < 3; set++) addNetwork(bytes, version < 520, 5);
    bytes.add(u16(2));
    if (version < 515) bytes.add(u16(0xFFFF), u16(2), u16(0));  // junk and z
    if (version >= 517) bytes.add(u8(1));
    addShapes(bytes, version);
    if (version >= 514) bytes.add(u8(0));
    if (version >= 512) bytes.add(u16(256)).align(4).add(1.f, 2.f, 3.f);
    // The version is tested in the loop condition, so older streams get no words at all. Each word
    // holds its own index, which lets the test tell from a value where it was read.
    for (u32 i = 0; version >= 518 && i < 48; i++) bytes.add(i);
    return bytes.bytes();
  };
  for (const u16 version : {260, 274, 511, 512, 513, 514, 515, 516, 517, 518, 519, 520}) {
    SCOPED_TRACE(version);
    host::Object loaded = engine.load(stored(version));
    ASSERT_TRUE(loaded) << std::hex << engine.lastError();
    for (u32 round = 0; round < 2; round++) {
      const auto& resource = *loaded.as<ClassifierResource516>();
      // Below 515 the order becomes the reserved label, z, x, y, so y is 3. There is no dash class
      // as in the alphabetic resource.
      const Label y = version < 515 ? 3 : 1;
      EXPECT_EQ(lettersOf(resource), version < 515 ? "?zxy" : "xyz");
      EXPECT_TRUE(resource.classifierLimitD == 3 && resource.classifierOption == (version < 519 ? 1 : 2));
      EXPECT_TRUE(resource.pointFeatureBounds.present == (version >= 513) &&
                  resource.directionFeatureBounds.low[0] == -7);
      EXPECT_EQ(resource.classLists[1].labels[1], 2);
      const auto outputsOf = [](const auto& networks) { return networks[DirectionGridFeatures]->shape().outputCount; };
      // The three sets are stored with identical networks, yet different output counts are
      // expected, so the counts after loading are not simply those of the stored blobs.
      EXPECT_TRUE(outputsOf(resource.networksPre) == 6 && outputsOf(resource.networksA) == 3 &&
                  outputsOf(resource.networksB) == 3);
      EXPECT_EQ(resource.penaltyMode, version >= 517);
      EXPECT_EQ(classOfLabel(&resource.compactModel, y, 0).shape, 1);
      EXPECT_EQ(resource.calibration.cell(y, 0).slope, version < 512 ? 0.575f : 2);
      // The 48 words split into three runs of 16: word 4 is option 4, word 17 is limit 1 (16 + 1)
      // and word 47 is tuning 15 (32 + 15). Streams before 518 fall back to built-in numbers.
      EXPECT_EQ((Numbers{i32(resource.levelOptions[4]), resource.levelLimit[1], resource.levelTuning[15]}),
                (version < 518 ? Numbers{0x200, 45, 500} : Numbers{4, 17, 47}));
      ASSERT_TRUE(loaded = engine.load(engine.save(loaded).value())) << "in today's form";
    }
  }
  EXPECT_TRUE(!engine.load(stored(520, -1)) && engine.lastError() == ErrorBadFormat);
}

TEST_F(MixedResources, ReadsIdeographicInkStreams) {
  // member is the single label of the group, counted in the stored order x, y, z.
  const auto stored = [&](u16 version, u16 member = 1) {
    StoredBytes bytes(ClassifierResource517::typeId, version);
    addBase(bytes, version);
    bytes.add(u16(0), u16(9), u16(2), u16(2), u16(10));
    bytes.add(u16(0x4000), u16(8), u16(2), u16(1), u16(1), u16(1), u16(2), u16(3));
    if (version >= 518) bytes.add(u8(2));
    version >= 513 ? bytes.add(u8(1), i16(1), i16(-5), i16(5)) : bytes.add(u8(1), u8(1));
    // The three filler bytes stand where the other bounds would be. One class list follows, with
    // two labels, 0 and 1.
    bytes.fill(3).add(u8(1)).add(u16(1), u16(2), u16(0), u16(1));
    for (u32 set = 0; set < 2; set++) addNetwork(bytes, version < 519, 5);
    bytes.add(u16(2));
    if (version < 515) bytes.add(u16(0xFFFF), u16(2), u16(0));  // junk and z
    // The second and the fourth of these bytes are the spans checked below, 1 and 4.
    bytes.add(u8(2), u8(1), u8(3), u8(4));
    // The 7 becomes costTermSlope, which is 10 for older streams. The numbers from 768 on add a
    // version and one group of value 0 to the shape model.
    if (version >= 516) bytes.add(u8(1), 0.5f, 7.f).add(u16(768), u8(1)).align(4).add(0u).fill(3);
    bytes.add(u8(2)).align(4).add(u8(0), u8(1), u8(0));  // only y has the second shape
    if (version >= 271) bytes.align(4);
    // Two bands of three floats, one for each shape. Version 270 puts them right after the three
    // shape bytes, without padding.
    bytes.add(0.f, 1.f, 1.f, 0.f, 2.f, 3.f);
    // One group that reaches from 0 to 1, its label, then a flag and eight tuning numbers. Version
    // 277 adds the ninth.
    if (version >= 276) bytes.add(u16(1), u16(0), u16(1), member).add(u8(1), 1.f, 2.f, 3.f, 4.f, 5.f, 6.f, 7.f, 8.f);
    if (version >= 277) bytes.add(9.f);
    if (version >= 514) bytes.add(u8(0));
    if (version >= 512) bytes.add(u16(256)).align(4).add(1.f, 2.f, 3.f);
    for (u32 i = 0; version >= 517 && i < 48; i++) bytes.add(i);
    return bytes.bytes();
  };
  for (const u16 version : {270, 275, 276, 277, 512, 513, 514, 515, 516, 517, 518, 519}) {
    SCOPED_TRACE(version);
    host::Object loaded = engine.load(stored(version));
    ASSERT_TRUE(loaded) << std::hex << engine.lastError();
    for (u32 round = 0; round < 2; round++) {
      const auto& resource = *loaded.as<ClassifierResource517>();
      const Label y = version < 515 ? 3 : 1;
      EXPECT_EQ(lettersOf(resource), version < 515 ? "?zxy" : "xyz");
      EXPECT_TRUE(resource.classifierOption == (version < 518 ? 1 : 2) &&
                  resource.pointFeatureBounds.present == (version >= 513));
      EXPECT_TRUE(resource.spanLowMin == 1 && resource.spanHighMax == 4);
      EXPECT_EQ(resource.costTermSlope, version < 516 ? 10 : 7);
      EXPECT_EQ(classOfLabel(&resource.compactModel, y, 0).shape, 1);
      // Unlike the group in the alphabetic stream, this one is renumbered: the stored 1 must come
      // back as 3 below version 515.
      EXPECT_TRUE(version < 276 ? resource.groupCount() == 0 : resource.labelGroup(0)[0] == y);
      using Tuning = std::array<f32, 9>;
      // bit_cast compiles only if the tuning has exactly the size of nine floats, so a field added
      // there has to be added here too. Version 276 stores eight numbers, and the ninth is then 0.
      EXPECT_EQ(std::bit_cast<Tuning>(resource.tuning),
                (version < 276 ? Tuning{2, 2, 1, 1, 2, 5, 1, 0.1f, 0}
                               : Tuning{1, 2, 3, 4, 5, 6, 7, 8, version < 277 ? 0.f : 9}));
      EXPECT_EQ(resource.calibration.cell(y, 0).slope, version < 512 ? 0.575f : 2);
      EXPECT_EQ(resource.levelTuning[15], version < 517 ? 500 : 47);
      ASSERT_TRUE(loaded = engine.load(engine.save(loaded).value())) << "in today's form";
    }
    // Made after the rounds, because it keeps a reference to the resource and each round replaces
    // that. The same two numbers are expected for all versions, whether the level words come from
    // the stream or are built in.
    LevelSettingsProbe probe(ctx, *loaded.as<ClassifierResource>());
    EXPECT_TRUE(probe.apply(9, 2, true).back() == 100 && probe.pipeline.pipelineTuningWord == 90);
  }
  // Version 514 renumbers the group's label and 519 takes it as it is, so both ways have to check
  // the range.
  EXPECT_FALSE(engine.load(stored(514, 3)) || engine.load(stored(519, 3))) << "a group with a label that there is not";
  const Bytes old = stored(514);
  forEachFailingAllocation(engine, [&] { return bool(engine.load(old)); });
}

TEST_F(MixedResources, RefusesClustersThatDoNotFit) {
  // Puts the clusters and a first network with classCount sums into a resource that is otherwise
  // well formed. The misfit must get through saving, since value() needs a result, so it is the
  // load that has to refuse it.
  const auto loads = [&](std::vector<std::vector<Label>> clusters, u32 classCount, u32 inputCount = 1) {
    host::Object made =
        FixedOutputModel{.labels = {"a", "b"}, .outputs = {{1, 1}}, .clusters = clusters}.make<ClassifierResource516>(
            engine);
    made.as<ClassifierResource516>()->hasPreSet = 1;
    made.as<ClassifierResource516>()->networksPre[0] = blobWithSums(ctx, std::vector<f32>(classCount), inputCount);
    return bool(engine.load(engine.save(made).value()));
  };
  // The largest input count that is accepted. The next line differs from it by a single input.
  EXPECT_TRUE(loads({{0}, {1}}, 2, 49));
  EXPECT_FALSE(loads({{0}, {1}}, 2, 50)) << "more inputs than features";
  EXPECT_FALSE(loads({{0}, {2}}, 2)) << "no such label";
  EXPECT_FALSE(loads({{0}, {1}}, 1)) << "a cluster without an output";
  // The network has three sums to match the three clusters, which leaves the two labels as the
  // only misfit.
  EXPECT_FALSE(loads({{0}, {1}, {1}}, 3)) << "more clusters than labels";
  EXPECT_FALSE(loads({}, 0)) << "a network without a class";
}

// ---- what they answer ----

TEST_F(MixedResources, HandOutTheirParts) {
  // Place 2 alone is filled in each set, so a method that looks in another place cannot return the
  // expected pointer.
  const FixedOutputModel model = {
      .labels = {"a"}, .outputs = {{}, {}, {1}}, .stages = {{}, {}, {1}}, .clusters = {{0}}, .clusterOutputs = {1}};
  const auto factsOf = [&](ClassifierResource& resource) {
    u32 version[2];
    resource.getVersionRecord(ctx, version);
    return Numbers{i32(version[1]), i32(resource.classifierIndex(ctx)), i32(resource.getResourceKind(ctx)),
                   resource.memberConstant(ctx), resource.modelSettingA(ctx)};
  };
  const host::Object first = model.make<ClassifierResource513>(engine),
                     second = model.make<ClassifierResource516>(engine);
  auto& letters = *first.as<ClassifierResource513>();
  EXPECT_EQ(factsOf(letters), (Numbers{23, 0, 311, -1, 0}));
  // getModelAt gives the first network in line: networksA here, but networksPre in the ideographic
  // resource below, where networksA is reached through subModelBlobA.
  EXPECT_EQ(letters.methods().getModelAt(ctx, &letters, 0, 2), letters.networksA[2].get());
  EXPECT_EQ(letters.methods().subModelBlobC(ctx, &letters, 0, 2), letters.networksB[2].get());
  // An index without a network gives null.
  EXPECT_FALSE(letters.methods().getModelAt(ctx, &letters, 0, 4));

  auto& signs = *second.as<ClassifierResource516>();
  EXPECT_EQ(factsOf(signs), (Numbers{7, 3, 311, -1, 1}));
  EXPECT_EQ(signs.methods().getModelAt(ctx, &signs, 0, 2), signs.networksPre[2].get());
  EXPECT_EQ(signs.methods().subModelBlobA(ctx, &signs, 0, 2), signs.networksA[2].get());
  EXPECT_EQ(signs.methods().subModelBlobC(ctx, &signs, 0, 2), signs.networksB[2].get());
  EXPECT_EQ(signs.methods().subModelNormalization(ctx, &signs, 0, 3), &signs.shapeFeatureBounds);
  EXPECT_FALSE(signs.methods().subModelNormalization(ctx, &signs, 0, 1));
}

/// The numbers: options, no pruning, span, settle lag, word span, the list's lag, extra window, beam.
TEST_F(MixedResources, FillUnsetSettings) {
  const Numbers one = {1};
  const host::Object letters = FixedOutputModel{{"a"}, {one, one, one, one}}.make<ClassifierResource513>(engine);
  LevelSettingsProbe probe(ctx, *letters.as<ClassifierResource>());
  // The probe sets the numbers after the first to -1 beforehand, so a -1 in a row is a setting
  // that the resource left alone. The first number is what remains of the level options, all of
  // which were switched on before.
  EXPECT_EQ(probe.apply(6, 1, false), (Numbers{0x300, 0, -1, 40, 40, 40, -1, 150}));
  EXPECT_EQ(probe.apply(13, 3, false), (Numbers{0, 0, -1, 16, 16, 16, -1, 200}));
  EXPECT_EQ(probe.apply(14, 4, false), (Numbers{0, 1, -1, 12, 12, 12, -1, 300}));
  // The alternative levels give a word span of 0, while the settle lag and the list's lag still
  // agree at 20.
  EXPECT_EQ(probe.apply(2, 0, true), (Numbers{0x100, 1, -1, 20, 0, 20, -1, 150}));

  const host::Object signs = FixedOutputModel{{"a"}, {one, {}, one, one, one}}.make<ClassifierResource516>(engine);
  LevelSettingsProbe other(ctx, *signs.as<ClassifierResource>());
  // Adds the tuning word as a ninth number. The probe does not reset it between calls, but each
  // row expects a different value, so one left over from the row before would show.
  const auto apply = [&](u8 speed, bool alternative) {
    Numbers numbers = other.apply(speed, 2, alternative);
    numbers.push_back(other.pipeline.pipelineTuningWord);
    return numbers;
  };
  EXPECT_EQ(apply(3, false), (Numbers{0x300, 0, -1, 20, 20, 20, -1, 50, 34}));
  EXPECT_EQ(apply(8, false), (Numbers{0x200, 0, -1, 20, 20, 20, -1, 50, 49}));
  EXPECT_EQ(apply(14, false), (Numbers{0, 0, -1, 20, 20, 20, -1, 200, 150}));
  EXPECT_EQ(apply(15, false), (Numbers{0, 1, -1, 20, 20, 20, -1, 200, 500}));
  EXPECT_EQ(apply(1, true), (Numbers{0x200, 1, -1, 20, 0, 20, -1, 200, 1000}));
  EXPECT_EQ(apply(9, true)[0], 0);
  // The probe refers to the same resource, so the added network counts from the next call on. No
  // option stays on now even at speed 0, while speeds 1 and 3 kept some above.
  signs.as<ClassifierResource516>()->networksA[RasterFeatures] = blobWithSums(ctx, {0});
  EXPECT_TRUE(apply(0, false)[0] == 0 && apply(0, true)[0] == 0) << "the levels are not made for these networks";
}

}  // namespace
}  // namespace tavorine
