/*
 * Turns a block of a stream into a blob, and a blob into a network that reads another network's
 * layer. The tag in the block's header chooses the class, whose own `loadBlob` reads the contents
 * before the block is closed. An unknown tag reports an error and makes no blob.
 */
#include "engines/networks/weight_blob.h"

#include "engines/networks/packed_weight_blob.h"
#include "engines/networks/weight_matrix_set.h"

namespace tavorine {

namespace {

Owned<WeightBlob> newBlob(Context& ctx, u16 tag) {
  switch (tag) {
    case WeightMatrixSet::blockTag:
      return create<WeightMatrixSet>(ctx);
    case PackedWeightBlob::blockTag:
      return create<PackedWeightBlob>(ctx);
    default:
      return {ctx, ctx.fail(ErrorBadFormat, tag)};
  }
}

}  // namespace

Owned<WeightBlob> WeightBlob::loadWeightBlob(Context& ctx, StreamReader* reader) {
  const auto& blocks = tavorine::statics<StreamReader>(ctx);
  u16 tag, version;
  if (!blocks.readBlockHeader(ctx, reader, &tag, &version)) return {};
  Owned<WeightBlob> blob = newBlob(ctx, tag);
  const bool complete = blob && blob->loadBlob(ctx, reader, version);
  // `endBlock` stands first so that the block is closed even after its contents failed or its tag
  // was unknown; behind `!complete`, `||` would skip it.
  if (!blocks.endBlock(ctx, reader) || !complete) return {};
  return blob;
}

Owned<NeuralNetwork> WeightBlob::createOnLayer(Context& ctx, const NeuralNetwork& other, void* layer, u32 count,
                                               bool asFloat) {
  if (shape_.inputCount > count) return {ctx, ctx.fail(ErrorBadFormat, this)};
  Owned<NeuralNetwork> network = asFloat ? createFloatNetwork(ctx, layer) : createNetwork(ctx, layer);
  // Equal method tables mean the same class, and so the same number type in the shared layer: i16
  // and f32 values must not be mixed.
  if (network && network->methodTable != other.methodTable) return {ctx, ctx.fail(ErrorBadFormat, this)};
  return network;
}

constinit const WeightBlob::Statics WeightBlob::statics = {
    .loadWeightBlob = [](Context& ctx, WeightBlob** blob, StreamReader* reader) -> i32 {
      *blob = WeightBlob::loadWeightBlob(ctx, reader).give();
      return *blob != nullptr;
    },
};

}  // namespace tavorine
