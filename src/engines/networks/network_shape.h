// The layers of a multilayer perceptron: inputs, at most one hidden layer, and outputs, which may be sums over groups
// of raw outputs. Every count includes unit 0: the constant unit of the inputs and of the hidden layer; output 0 and
// raw output 0 carry nothing.
#pragma once

#include "engines/networks/unit_list.h"

namespace tavorine {

/// The outputs that an evaluation is about. The mask has a byte for each output from 1 on; without a mask all are
/// meant.
struct OutputSelection {
  u32 outputCount;
  const u8* mask = nullptr;
  u32 excluded = 0;

  bool has(u32 output) const { return (!mask || mask[output - 1]) & (output != excluded); }
  template <class Visit>
  void forEach(Visit visit) const {
    for (u32 output = 1; output < outputCount; output++) {
      if (has(output)) visit(output);
    }
  }
  /// `room` is for `outputCount` numbers.
  UnitList list(u32* room) const {
    if (!mask && excluded == 0) return {outputCount - 1};
    const OutputSelection selection = *this;
    u32 count = 0;
    for (u32 output = 1; output < selection.outputCount; output++) {
      room[count] = output;
      count += selection.has(output);
    }
    return {count, room};
  }
};

struct NetworkShape {
  u16 networkTag = 0;  ///< for the owner of the weights, who reads it from the network too
  u32 inputCount = 0;
  u32 hiddenCount = 0;  ///< 0: no hidden layer
  u32 unitCount = 0;    ///< raw outputs; 0: no groups
  u32 memberCount = 0;  ///< of all groups together
  u32 outputCount = 0;

  /// Small enough for sizes to be computed in 64 bits without a further thought.
  static constexpr u32 MaximumCount = 1 << 24;
  bool isSound() const {
    return inputCount - 1 < MaximumCount && hiddenCount <= MaximumCount && unitCount <= MaximumCount &&
           memberCount <= MaximumCount && outputCount - 1 < MaximumCount;
  }

  OutputSelection select(const u8* mask, u32 excluded = 0) const { return {outputCount, mask, excluded}; }

  /// Bytes that a stream needs for the matrices and groups, when each weight takes `weightSize`.
  u64 storedSize(u32 weightSize) const {
    u64 size = u64(inputCount) * (secondCount() - 1) * weightSize;
    if (hiddenCount) size += u64(hiddenCount) * (lastCount() - 1) * weightSize;
    if (unitCount) size += u64(outputCount - 1) * sizeof(u32) + u64(memberCount) * sizeof(u16);
    return size;
  }

  /// The layer that the last matrix leads to.
  u32 lastCount() const { return unitCount ? unitCount : outputCount; }
  /// The layer that the first matrix leads to.
  u32 secondCount() const { return hiddenCount ? hiddenCount : lastCount(); }
  bool hasLayersOf(const NetworkShape& other) const {
    return inputCount == other.inputCount && hiddenCount == other.hiddenCount && lastCount() == other.lastCount();
  }
};

}  // namespace tavorine
