// The stored weights of a perceptron, which make ready networks. A blob lies in a stream as a block of its own, and the
// block's tag tells the kind.
#pragma once

#include "core/object/class_kit.h"
#include "core/object/stored_form.h"
#include "engines/networks/float_mlp.h"
#include "engines/networks/neural_network.h"

namespace tavorine {

class WeightBlob : public Object {
 public:
  static constexpr u32 typeId = TypeId::WeightBlob;

  struct Methods {
    ObjectMethods object;
    i32 (*loadBlob)(Context&, WeightBlob*, StreamReader*, u32 version);
    u32 (*blobVersion)(Context&, const WeightBlob*);
    i32 (*addBlobSize)(Context&, WeightBlob*, u32 version, u32* total);
    i32 (*saveBlob)(Context&, WeightBlob*, StreamWriter*);
    u32 (*blobMemorySize)(Context&, const WeightBlob*);
    void (*setOutputCount)(Context&, WeightBlob*, i32 count);
    NeuralNetwork* (*createNetwork)(Context&, WeightBlob*, void* input);
    NeuralNetwork* (*createFloatNetwork)(Context&, WeightBlob*, void* input);
    i32 (*importFloatWeights)(Context&, WeightBlob*, FloatMlp*);
  };
  static_assert(offsetof(Methods, importFloatWeights) == 10 * sizeof(void*));

  struct Statics {
    i32 (*loadWeightBlob)(Context&, WeightBlob** blob, StreamReader*);
  };
  static const Statics statics;

  /// The next block of the stream. Empty after any failure.
  static Owned<WeightBlob> loadWeightBlob(Context&, StreamReader*);

  const NetworkShape& shape() const { return shape_; }

  /// Reads what lies inside the block; `loadWeightBlob` deals with the block itself.
  bool loadBlob(Context& ctx, StreamReader* reader, u32 version) {
    return methods().loadBlob(ctx, this, reader, version) != 0;
  }
  u32 blobVersion(Context& ctx) const { return methods().blobVersion(ctx, this); }
  /// With the block's header.
  bool addBlobSize(Context& ctx, u32* total) { return methods().addBlobSize(ctx, this, blobVersion(ctx), total) != 0; }
  /// Writes the whole block.
  bool saveBlob(Context& ctx, StreamWriter* writer) { return methods().saveBlob(ctx, this, writer) != 0; }
  u32 blobMemorySize(Context& ctx) const { return methods().blobMemorySize(ctx, this); }
  /// With output 0. Fewer outputs than stored are fine; with more the blob makes no network.
  void setOutputCount(Context&, i32 count) { shape_.outputCount = u32(count); }
  /// The network reads the blob's weights in place, so the blob must outlive it. An input buffer holds i16 or f32
  /// values as the kind of network wants them, up to `FixedMatrix::paddedCount`; null: the network makes its own.
  Owned<NeuralNetwork> createNetwork(Context& ctx, void* input = nullptr) {
    return {ctx, methods().createNetwork(ctx, this, input)};
  }
  /// A network that reads a layer of another one in place. Refused when that is of the other type or too short, which
  /// damaged weights can bring about. `asFloat` makes it as `createFloatNetwork` does.
  Owned<NeuralNetwork> createOnInputsOf(Context& ctx, NeuralNetwork& other, bool asFloat = false) {
    return createOnLayer(ctx, other, other.inputBuffer(ctx), other.shape().inputCount, asFloat);
  }
  Owned<NeuralNetwork> createOnHiddenOf(Context& ctx, NeuralNetwork& other, bool asFloat = false) {
    return createOnLayer(ctx, other, other.hiddenBuffer(ctx), other.shape().hiddenCount, asFloat);
  }
  /// A `FloatMlp` from either kind of blob.
  Owned<NeuralNetwork> createFloatNetwork(Context& ctx, void* input = nullptr) {
    return {ctx, methods().createFloatNetwork(ctx, this, input)};
  }
  /// Takes over the weights of a network with the same layers, as a trainer has it.
  bool importFloatWeights(Context& ctx, FloatMlp* network) {
    return methods().importFloatWeights(ctx, this, network) != 0;
  }

 protected:
  /// Whether the weights cover the outputs; reports when not.
  bool checkOutputs(Context& ctx) const {
    return shape_.outputCount - 1 < storedOutputCount_ || ctx.fail(ErrorNotReady, this);
  }

  NetworkShape shape_;
  u32 storedOutputCount_ = 0;  ///< for which the weights were laid out; 0: no weights yet

 private:
  const Methods& methods() const { return methodsOf(*this); }
  Owned<NeuralNetwork> createOnLayer(Context&, const NeuralNetwork& other, void* layer, u32 count, bool asFloat);
};

/// What both kinds do alike. A kind brings `blockTag`, `formatVersion`, `storedForm`, and `arrange`, which places the
/// arrays of its weights by the present shape.
template <class Blob, class Weights>
class WeightBlobOf : public WeightBlob {
 public:
  bool init(Context&) { return true; }
  bool init(Context& ctx, const Blob& source) {
    if (source.storedOutputCount_ == 0) return true;
    weights_ = source.weights_;
    shape_ = source.shape_;
    shape_.outputCount = source.storedOutputCount_;
    if (!allocate(ctx)) return false;
    BlockLayout::copy(source.block_, block_);
    shape_.outputCount = source.shape_.outputCount;
    return true;
  }

  /// A failure leaves the blob empty.
  bool loadBlob(Context& ctx, StreamReader* reader, u32 version) {
    clear();
    FormReader form(ctx, reader, version);
    if (self().storedForm(form)) return true;
    clear();
    return false;
  }
  u32 blobVersion(Context&) const { return Blob::formatVersion; }
  bool addBlobSize(Context& ctx, u32, u32* total) {
    FormSizer form(ctx, total, Blob::formatVersion);
    return checkOutputs(ctx) && form.add(BlockHeaderSize) && self().storedForm(form);
  }
  bool saveBlob(Context& ctx, StreamWriter* writer) {
    const auto& blocks = tavorine::statics<StreamWriter>(ctx);
    u32 size = 0;
    if (!addBlobSize(ctx, Blob::formatVersion, &size) ||
        !blocks.beginBlock(ctx, writer, Blob::blockTag, Blob::formatVersion, size - BlockHeaderSize)) {
      return false;
    }
    FormWriter form(ctx, writer, Blob::formatVersion);
    const bool written = self().storedForm(form);
    return blocks.endBlock(ctx, writer) && written;
  }

 protected:
  static constexpr u32 BlockHeaderSize = 8;

  bool allocate(Context& ctx) {
    if (!BlockLayout::allocate(ctx, block_, [this](BlockLayout& layout) { self().arrange(layout); })) return false;
    storedOutputCount_ = shape_.outputCount;
    return true;
  }
  /// For a shape that was just read, before memory is taken for it. No weight takes less than `weightSize` bytes.
  bool allocateForLoading(FormReader& form, u32 weightSize) {
    if (!shape_.isSound() || shape_.storedSize(weightSize) > form.reader->stream->bytesLeft(form.ctx)) {
      return form.ctx.fail(ErrorBadFormat, this);
    }
    return allocate(form.ctx);
  }

  Weights weights_;
  Array<u8, GrowExactly> block_;

 private:
  Blob& self() { return static_cast<Blob&>(*this); }
  void clear() {
    shape_ = {};
    storedOutputCount_ = 0;
    weights_ = {};
    block_.release();
  }
};

}  // namespace tavorine
