/*
 * Checks the blobs that hold a network's weights, in a fixed-point and in a packed float form.
 * Trained float networks are imported into blobs, which are then saved, loaded, copied or damaged,
 * and the networks made from them are evaluated and compared. Blocks in older layouts are put
 * together byte by byte to show that they still load. The last tests cover the alignment of copied
 * arrays, conversion between weight formats, and failing allocations.
 */
#include <numeric>

#include "core/object/making.h"
#include "engines/network_fixture.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

/// Stores a blob the way resources do: inside their own form.
struct BlobOwner final : Object {
  // The id under which the test engine creates owners and finds them again on loading.
  static constexpr u32 typeId = 9002;
  static constexpr u32 formatVersion = 1;
  Owned<WeightBlob> blob;

  bool init(Context&) { return true; }
  bool storedForm(FormReader& form) {
    // The loader returns the base type, so the stored block itself decides which kind of blob
    // comes back. A null result makes the owner's loading fail.
    blob = WeightBlob::loadWeightBlob(form.ctx, form.reader);
    return bool(blob);
  }
  // Writing and sizing use the blob unchecked, so an owner needs one before it is saved.
  bool storedForm(FormWriter& form) { return blob->saveBlob(form.ctx, form.writer); }
  bool storedForm(FormSizer& form) { return blob->addBlobSize(form.ctx, form.total); }
  static const InterfaceEntry interfaces[];
};
// The empty entry ends the table.
constinit const InterfaceEntry BlobOwner::interfaces[] = {{Persistable::interfaceId, &persistable<BlobOwner>}, {}};

struct BlobEngine : NetworkEngine {
  BlobEngine() : NetworkEngine{describe<BlobOwner>(KindConcrete, 3)} {}
};

/// Softmax outputs, also for networks from damaged weights.
std::vector<f32> outputsOf(Context& ctx, WeightBlob& blob) {
  Owned<NeuralNetwork> network = blob.createNetwork(ctx);
  // Without a network the result is empty. Two such results compare equal, so callers that need
  // real outputs must check the size as well.
  if (!network) return {};
  const NetworkShape& shape = network->shape();
  const std::vector<f32> inputs = inputsFor(shape);
  EXPECT_TRUE(network->setInputsF32(ctx, 0, inputs.data(), shape.inputCount));
  // The result is not checked, because damaged weights may make the evaluation fail.
  network->evaluateSoftmax(ctx);
  std::vector<f32> outputs;
  // Output 0 is left out, so a shape with six outputs gives five values.
  for (u32 i = 1; i < shape.outputCount; i++) outputs.push_back(network->getOutputF32(ctx, i));
  return outputs;
}

// Takes the bytes of a stored packed blob, reads them as a float network's payload and writes them
// out again. Both directions must agree to the byte, which ties the two formats together: a change
// to one needs the same change to the other.
TEST(WeightBlob, HasThePayloadThatAFloatNetworkReadsAndWrites) {
  BlobEngine engine;
  Context& ctx = engine.ctx;
  const NetworkShape shape = {.inputCount = 3, .hiddenCount = 4, .unitCount = 4, .memberCount = 4, .outputCount = 3};
  auto blob = create<PackedWeightBlob>(ctx);
  ASSERT_TRUE(blob->importFloatWeights(ctx, trainedNetwork(ctx, shape, 1).get()));
  host::Object owner = engine.create(BlobOwner::typeId);
  owner.as<BlobOwner>()->blob = std::move(blob);
  const auto stored = engine.save(owner);
  const std::vector<u8> payload(stored->begin() + 24, stored->end());  // behind the owner's and the block's header

  const auto& table = statics<FloatMlp>(ctx);
  // Begins with another shape than the blob's, so the sizes must come from the header that is
  // read, and the weights have to be read after it.
  const auto network = trainedNetwork(ctx, {.inputCount = 2, .outputCount = 2}, 1);
  const Owned<StreamReader> reader(ctx, statics<StreamReader>(ctx).openMemory(ctx, payload.data(), payload.size()));
  ASSERT_TRUE(table.readMlpHeader(ctx, network.get(), reader.get(), table.mlpFormatVersion(ctx)));
  ASSERT_TRUE(table.readMlpWeights(ctx, network.get(), reader.get()));
  // 22 + 84 + 8 + 8 = 122 bytes.
  EXPECT_EQ(table.mlpPayloadSize(ctx, network.get()), 22u + 4 * (3 * 3 + 4 * 3) + 4 * 2 + 2 * 4);

  std::vector<u8> written;
  // A sink that takes everything it is offered and says so by returning the full count.
  const auto keep = [](const void* bytes, u32 count, void* to) {
    std::copy_n(static_cast<const u8*>(bytes), count, std::back_inserter(*static_cast<std::vector<u8>*>(to)));
    return count;
  };
  const auto& writers = statics<StreamWriter>(ctx);
  const Owned<StreamWriter> writer(ctx, writers.openSink(ctx, keep, &written, 0));
  // The bytes are compared only after the flush, when the writer has handed over what it may still
  // hold.
  ASSERT_TRUE(table.writeMlpPayload(ctx, network.get(), writer.get()) && writers.flush(ctx, writer.get()));
  EXPECT_EQ(written, payload);
}

TEST(WeightBlob, SurvivesItsStoredForm) {
  BlobEngine engine;
  Context& ctx = engine.ctx;
  const NetworkShape shapes[] = {
      {.networkTag = 3, .inputCount = 4, .outputCount = 3},
      {.networkTag = 3, .inputCount = 3, .hiddenCount = 4, .unitCount = 4, .memberCount = 4, .outputCount = 3},
  };
  const i16 priors[] = {300, 700};
  const auto sweep = [&](Owned<WeightBlob> blob) {
    ASSERT_TRUE(blob);
    host::Object owner = engine.create(BlobOwner::typeId);
    // Taken before the blob moves into its owner, since the local pointer is empty afterwards.
    const std::vector<f32> outputs = outputsOf(ctx, *blob);
    owner.as<BlobOwner>()->blob = std::move(blob);
    const auto stored = engine.save(owner);
    {
      // The loaded blob must give exactly the same outputs, without a tolerance: storing may not
      // round anything.
      host::Object loaded = engine.load(*stored);
      EXPECT_EQ(outputsOf(ctx, *loaded.as<BlobOwner>()->blob), outputs);
    }
    // Here the stored bytes are damaged, so there is no expected output. Making and running both
    // kinds of network merely has to end without harm.
    sweepStoredForm(engine, owner, [&](host::Object& loaded) {
      WeightBlob& damaged = *loaded.as<BlobOwner>()->blob;
      outputsOf(ctx, damaged);
      damaged.createFloatNetwork(ctx);
    });
  };
  for (const NetworkShape& shape : shapes) {
    for (const u32 format : {0u, 1u}) {
      Owned<FloatMlp> trained = trainedNetwork(ctx, shape, 1);
      // The two format arguments differ in each run, first 0 and 1, then 1 and 0. Priors are
      // passed with the first pair and left out with the second.
      sweep(fixedBlob(ctx, *trained, format, 1 - format, std::span(priors).first(format ? 0 : 2)));
    }
    Owned<FloatMlp> trained = trainedNetwork(ctx, shape, 1);
    Owned<PackedWeightBlob> packed = create<PackedWeightBlob>(ctx);
    ASSERT_TRUE(packed->importFloatWeights(ctx, trained.get()));
    sweep(std::move(packed));
  }
}

/// A block as older versions wrote it.
class OldBlock {
 public:
  // Tag, version and size make a header of 8 bytes. The size stays 0 until load() knows it.
  OldBlock(u16 tag, u16 version) { add(tag).add(version).add(u32(0)); }
  template <class T>
  OldBlock& add(T value) {
    // Appends the value as it lies in memory, with no gap before it; padding is added by align()
    // and row() alone.
    const auto* from = reinterpret_cast<const u8*>(&value);
    bytes_.insert(bytes_.end(), from, from + sizeof value);
    return *this;
  }
  // Fills up to a multiple of four bytes. The filler is not zero, so a reader that takes padding
  // for data gets wrong numbers.
  OldBlock& align() {
    while (bytes_.size() % 4) bytes_.push_back(0xEE);
    return *this;
  }
  template <class T>
  OldBlock& row(std::initializer_list<i32> values, u32 padding = 0) {
    for (const i32 value : values) add(T(value));
    // The padding counts elements, not bytes: two behind a pair of i16 make a row of 8 bytes.
    for (; padding != 0; padding--) add(T(-86));
    return *this;
  }
  Owned<WeightBlob> load(TestEngine& engine) {
    // The stored size leaves out the 8 bytes of the header and is patched in at offset 4, behind
    // tag and version.
    const u32 size = u32(bytes_.size()) - 8;
    std::memcpy(&bytes_[4], &size, sizeof size);
    Owned<StreamReader> reader(engine.ctx,
                               statics<StreamReader>(engine.ctx).openMemory(engine.ctx, bytes_.data(), bytes_.size()));
    return WeightBlob::loadWeightBlob(engine.ctx, reader.get());
  }

 private:
  std::vector<u8> bytes_;
};

TEST(WeightBlob, ReadsOldVersions) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  // Two inputs, no hidden layer, two outputs with the weights {512, 100} and {-512, 200}.
  const auto fixedHeader = [](u16 version, i32 flags, bool groups) {
    OldBlock block(0xFEA0, version);
    // A negative value means that the layout has no flag byte at all, as in version 256.
    if (flags >= 0) block.add(u8(flags));
    block.add(u16(9)).add(u32(2)).add(u32(0));
    // These two counts are present in versions 261 and 262.
    if (groups) block.add(u32(0)).add(u32(0));
    return block.add(u32(3)).add(i16(10));
  };
  const auto weights = [&](Owned<WeightBlob> blob) {
    std::vector<f32> all;
    Owned<NeuralNetwork> network = blob ? blob->createFloatNetwork(ctx) : Owned<NeuralNetwork>();
    // A failed load, a missing network or a wrong tag ends in an empty list, which differs from
    // the expected weights.
    if (!network || network->shape().networkTag != 9) return all;
    const FloatMatrix& matrix = static_cast<FloatMlp*>(network.get())->weights().first;
    // Unit 0 is skipped, as the blocks hold rows for units 1 and 2 only. The factor 1024 turns 0.5
    // back into the stored 512.
    for (u32 unit = 1; unit < 3; unit++) {
      for (u32 i = 0; i < 2; i++) all.push_back(matrix.weight(unit, i) * 1024);
    }
    return all;
  };
  const std::vector<f32> expected = {512, 100, -512, 200};
  const auto plain = [](OldBlock block) { return block.row<i16>({512, 100, -512, 200}); };
  // Versions 256 and 257 carry two more numbers behind the weights. They must not disturb the
  // result; version 258 comes without them.
  EXPECT_EQ(weights(plain(fixedHeader(256, -1, false)).row<i16>({5, 6}).load(engine)), expected);
  EXPECT_EQ(weights(plain(fixedHeader(257, 0, false)).row<i16>({5, 6}).load(engine)), expected);
  EXPECT_EQ(weights(plain(fixedHeader(258, 0, false)).load(engine)), expected);
  EXPECT_EQ(weights(plain(fixedHeader(262, 0, true)).load(engine)), expected);
  for (const u16 version : {u16(259), u16(260), u16(261)}) {
    OldBlock wide = fixedHeader(version, 0, version == 261);
    // In versions 259 to 261 the weights begin on a multiple of four bytes and rows are padded to
    // four elements.
    wide.align().row<i16>({512, 100}, 2).row<i16>({-512, 200}, 2);
    EXPECT_EQ(weights(wide.load(engine)), expected);
    OldBlock scaled = fixedHeader(version, 1 << 4, version == 261);
    // Each unit's bytes are multiplied by its scale from the last row, whose first entry belongs
    // to unit 0. Unit 1 has 64 x 8 = 512 and 12 x 8 = 96, as 25 / 2 is cut to 12, so 100 comes
    // back as 96. Unit 2 has -128 x 4 = -512 and 50 x 4 = 200.
    scaled.align().row<i8>({128 / 2, 25 / 2}, 2).row<i8>({-128, 50}, 2).row<u8>({1, 8, 4}, 1);
    EXPECT_EQ(weights(scaled.load(engine)), (std::vector<f32>{512, 96, -512, 200}));
  }

  OldBlock packed(0xFEA3, 256);
  // Packed blocks hold the weights as floats, so 100 / 1024 comes back as exactly 100.
  packed.add(u16(9)).add(u32(2)).add(u32(0)).add(u32(3)).add(0.5f).add(100 / 1024.0f).add(-0.5f).add(200 / 1024.0f);
  EXPECT_EQ(weights(packed.load(engine)), expected);

  EXPECT_FALSE(plain(fixedHeader(262, 2 << 4, true)).load(engine)) << "an unknown weight format";
  // A tag that belongs to no known blob is refused, and the error is that of a bad format.
  EXPECT_FALSE(OldBlock(0xFEA1, 256).load(engine));
  EXPECT_EQ(engine.lastError(), u32(ErrorBadFormat));
}

TEST(WeightBlob, ArraysAreCopiedWhereverTheirBlocksLie) {
  // The block of 64 bytes begins 16 behind a boundary, so its arrays start 16 bytes in, at from +
  // 32. The target begins on a boundary, so there they start at once. A plain copy would leave the
  // data 16 bytes off.
  alignas(32) u8 from[16 + 64] = {}, to[64] = {};
  std::iota(from + 32, from + 64, u8{1});  // the first boundary in a block that begins at 16
  BlockLayout::copy({from + 16, 64}, to);
  EXPECT_TRUE(std::equal(to, to + 32, from + 32));
}

TEST(WeightBlob, CopiesAndKeepsToItsOutputs) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  const NetworkShape shape = {.inputCount = 5, .hiddenCount = 4, .outputCount = 6};
  Owned<FloatMlp> trained = trainedNetwork(ctx, shape, 1);
  Owned<WeightMatrixSet> fixed = fixedBlob(ctx, *trained, 1, 1);
  Owned<PackedWeightBlob> packed = create<PackedWeightBlob>(ctx);
  EXPECT_FALSE(packed->createNetwork(ctx)) << "no weights yet";
  ASSERT_TRUE(packed->importFloatWeights(ctx, trained.get()));
  for (WeightBlob* blob : {static_cast<WeightBlob*>(fixed.get()), static_cast<WeightBlob*>(packed.get())}) {
    const std::vector<f32> outputs = outputsOf(ctx, *blob);
    ASSERT_EQ(outputs.size(), 5u);
    // Lowering the count hides outputs but keeps their weights: setting it back to 6 must bring
    // the first outputs back unchanged.
    blob->setOutputCount(ctx, 4);
    const auto expectFewer = [&](WeightBlob& fewer) {
      Owned<NeuralNetwork> network = fewer.createNetwork(ctx);
      ASSERT_EQ(network->shape().outputCount, 4u);
      const std::vector<f32> inputs = inputsFor(shape);
      ASSERT_TRUE(network->setInputsF32(ctx, 0, inputs.data(), shape.inputCount) && network->evaluateLogistic(ctx));
      Owned<NeuralNetwork> floats = fewer.createFloatNetwork(ctx);
      ASSERT_TRUE(floats->setInputsF32(ctx, 0, inputs.data(), shape.inputCount) && floats->evaluateLogistic(ctx));
      // Fixed-point weights are rounded, so the two networks agree only roughly.
      for (u32 i = 1; i < 4; i++) EXPECT_NEAR(network->getOutputF32(ctx, i), floats->getOutputF32(ctx, i), 0.12);
    };
    expectFewer(*blob);
    // Copied while the count is 4, so this also shows that a copy takes over the lowered count.
    Owned<Object> copy(ctx, ctx.queries->createInnerObject(ctx, blob, nullptr, 0));
    ASSERT_TRUE(copy);
    expectFewer(static_cast<WeightBlob&>(*copy));
    blob->setOutputCount(ctx, 6);
    EXPECT_EQ(outputsOf(ctx, *blob), outputs);
    std::vector<Owned<WeightBlob>> copies;  // all alive, so that they lie in different places
    for (u32 i = 0; i < 8; i++) {
      EXPECT_EQ(outputsOf(ctx, *copies.emplace_back(createInnerObject(ctx, blob, nullptr))), outputs);
    }
    // One more than the weights provide. The setter accepts it, and making a network fails
    // instead.
    blob->setOutputCount(ctx, 7);
    EXPECT_FALSE(blob->createNetwork(ctx));
    EXPECT_FALSE(blob->createFloatNetwork(ctx));
    blob->setOutputCount(ctx, 6);

    // Five hidden units against the blob's four: a blob that already has weights takes no others
    // of a different shape.
    Owned<FloatMlp> other = trainedNetwork(ctx, {.inputCount = 5, .hiddenCount = 5, .outputCount = 6}, 1);
    EXPECT_FALSE(blob->importFloatWeights(ctx, other.get()));
    EXPECT_EQ(engine.lastError(), u32(ErrorArgumentMismatch));
  }
}

// The matrix is laid out in one format and filled from bytes in the other, so loading has to
// convert. Units share one scale per row in the byte format, which can cost small weights their
// precision.
TEST(FixedMatrix, ReadsTheOtherFormat) {
  NetworkEngine engine;
  Context& ctx = engine.ctx;
  const auto read = [&](FixedMatrix::Format format, FixedMatrix::Format stored, std::span<const u8> bytes) {
    Array<u8, GrowExactly> block;
    FixedMatrix matrix;
    EXPECT_TRUE(BlockLayout::allocate(ctx, block, [&](BlockLayout& layout) { matrix.arrange(layout, format, 3, 3); }));
    Owned<StreamReader> reader(ctx, statics<StreamReader>(ctx).openMemory(ctx, bytes.data(), bytes.size()));
    FormReader form(ctx, reader.get(), 262);
    EXPECT_TRUE(matrix.storedForm(form, stored, 3, 10));
    i16 input[16]{};
    std::vector<i32> weights;
    // With a single input at 1 the sums are the weights of that input, so the list runs input by
    // input, with units 1 and 2 side by side. The input goes back to 0 before the next one is
    // tried.
    for (i16& one : std::span(input).first(3)) {
      i32 sums[3];
      one = 1;
      matrix.sumUnits(input, {2}, sums);
      one = 0;
      weights.insert(weights.end(), sums + 1, sums + 3);
    }
    return weights;
  };
  // 1270 does not fit a byte, so unit 1 needs the scale 10: 1270 becomes 127 and -33 becomes -3,
  // which reads back as -30. Unit 2 keeps the scale 1 and its weight 1 exactly.
  const i16 words[] = {1270, -33, 0, 0, 0, 1};
  // The same matrix as scaled bytes: two rows of three, 0xFD being -3, then the scales of units 0,
  // 1 and 2.
  const u8 bytes[] = {127, 0xFD, 0, 0, 0, 1, 1, 10, 1};
  const std::vector<i32> expected = {1270, 0, -30, 0, 0, 1};
  EXPECT_EQ(read(FixedMatrix::ScaledBytes, FixedMatrix::SixteenBits, {reinterpret_cast<const u8*>(words), 12}),
            expected);
  EXPECT_EQ(read(FixedMatrix::SixteenBits, FixedMatrix::ScaledBytes, bytes), expected);
}

TEST(WeightBlob, LeavesNothingWithoutMemory) {
  NetworkEngine engine;
  forEachFailingAllocation(engine, [&] {
    Context& ctx = engine.ctx;
    Owned<FloatMlp> trained = trainedNetwork(ctx, smallShapes[2], 1);
    // Each step that gets no memory ends the round with false, before its result is used.
    if (!trained) return false;
    Owned<WeightMatrixSet> fixed = fixedBlob(ctx, *trained);
    Owned<PackedWeightBlob> packed = create<PackedWeightBlob>(ctx);
    if (!fixed || !packed || !packed->importFloatWeights(ctx, trained.get())) return false;
    return fixed->createNetwork(ctx) && fixed->createFloatNetwork(ctx) && packed->createNetwork(ctx);
  });
}

}  // namespace
}  // namespace tavorine
