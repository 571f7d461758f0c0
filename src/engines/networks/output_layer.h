// The outputs of a network before any output function: each is a row of the last matrix, or the sum of a group of raw
// outputs, which are rows of that matrix.
#pragma once

#include <algorithm>
#include <span>
#include <type_traits>

#include "engines/networks/block_layout.h"
#include "engines/networks/network_shape.h"

namespace tavorine {

/// Output k sums the raw outputs members[ends[k - 2]] to members[ends[k - 1] - 1]; the first group begins at 0.
struct OutputGroups {
  u32* ends = nullptr;
  u16* members = nullptr;

  void arrange(BlockLayout& layout, const NetworkShape& shape) {
    if (shape.unitCount == 0) return;
    layout.place(ends, shape.outputCount - 1);
    layout.place(members, shape.memberCount);
  }
  std::span<const u16> membersOf(size_t output) const {
    const u32 begin = output == 1 ? 0 : ends[output - 2];
    return {members + begin, ends[output - 1] - begin};
  }

  /// Refuses groups that do not fit the shape.
  bool assign(const NetworkShape& shape, std::span<const u32> newEnds, std::span<const u16> newMembers) {
    if (newEnds.size() != shape.outputCount - 1 || newMembers.size() != shape.memberCount ||
        !areSound(shape, newEnds, newMembers)) {
      return false;
    }
    std::copy(newEnds.begin(), newEnds.end(), ends);
    std::copy(newMembers.begin(), newMembers.end(), members);
    return true;
  }

  template <class Form>
  bool storedForm(Form& form, const NetworkShape& shape) {
    if (shape.unitCount == 0) return true;
    const std::span allEnds(ends, shape.outputCount - 1);
    const std::span allMembers(members, shape.memberCount);
    if (!form.values(allEnds) || !form.values(allMembers)) return false;
    return !Form::reading || areSound(shape, allEnds, allMembers) || form.ctx.fail(ErrorBadFormat, this);
  }

 private:
  static bool areSound(const NetworkShape& shape, std::span<const u32> ends, std::span<const u16> members) {
    u32 begin = 0;
    for (u32 end : ends) {
      if (end < begin || end > members.size()) return false;
      begin = end;
    }
    return std::all_of(members.begin(), members.begin() + begin,
                       [&](u16 unit) { return unit != 0 && unit < shape.unitCount; });
  }
};

/// Both matrices of a network and its groups. A network without a hidden layer has only the first matrix.
template <class Matrix>
struct LayerWeights {
  Matrix first, second;
  OutputGroups groups;
};

template <class Matrix>
class OutputLayer {
 public:
  using Input = typename Matrix::Input;
  using Sum = typename Matrix::Sum;

  void connect(const NetworkShape& shape, const LayerWeights<Matrix>& weights) {
    matrix_ = shape.hiddenCount ? weights.second : weights.first;
    groups_ = weights.groups;
    outputCount_ = shape.outputCount;
    unitCount_ = shape.unitCount;
  }
  void arrange(BlockLayout& layout) {
    layout.place(listedOutputs_, outputCount_);
    if (unitCount_ == 0) return;
    layout.place(unitSums_, unitCount_);
    layout.place(isNeeded_, unitCount_);
    layout.place(listedUnits_, unitCount_);
  }

  /// The list holds until the next one is made, by this or by `sumOutputs`.
  UnitList list(OutputSelection selection) { return selection.list(listedOutputs_); }

  /// Stores the sums of the selected outputs, which it lists, and leaves the others alone. Each raw output is computed
  /// at most once.
  UnitList sumOutputs(const Input* input, const u8* mask, Sum* sums) {
    const UnitList outputs = list({outputCount_, mask});
    if (unitCount_ == 0) {
      matrix_.sumUnits(input, outputs, sums);
      return outputs;
    }
    if (mask) {
      std::memset(isNeeded_, 0, unitCount_);
      outputs.forEach([&](size_t output) {
        for (u16 unit : groups_.membersOf(output)) isNeeded_[unit] = 1;
      });
    }
    const OutputSelection needed = {unitCount_, mask ? isNeeded_ + 1 : nullptr};
    matrix_.sumUnits(input, needed.list(listedUnits_), unitSums_);
    outputs.forEach([&](size_t output) {
      Total total = 0;
      for (u16 unit : groups_.membersOf(output)) total += Total(unitSums_[unit]);
      sums[output] = Sum(total);
    });
    return outputs;
  }

  Sum sumOutput(const Input* input, u32 output) const {
    if (unitCount_ == 0) return matrix_.sumUnit(input, output);
    Total total = 0;
    for (u16 unit : groups_.membersOf(output)) total += Total(matrix_.sumUnit(input, unit));
    return Sum(total);
  }

 private:
  /// Integer sums wrap.
  using Total = std::conditional_t<std::is_integral_v<Sum>, u32, Sum>;

  Matrix matrix_;
  OutputGroups groups_;
  u32 outputCount_ = 0, unitCount_ = 0;
  Sum* unitSums_ = nullptr;
  u8* isNeeded_ = nullptr;
  u32 *listedOutputs_ = nullptr, *listedUnits_ = nullptr;
};

}  // namespace tavorine
