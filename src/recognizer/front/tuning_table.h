// TuningTable: lets a bundle read words of which the ink lacks letters. When the pipeline's tolerance is set, it wraps
// a front's three models in the views that allow for that. Its rows limit how many positions a letter may take, its
// columns how many letters a step may skip.
#pragma once

#include "core/object/stored_form.h"
#include "recognizer/front/tuning_applier.h"

namespace tavorine {

class TuningTable final : public Object {
 public:
  static constexpr u32 typeId = TypeId::TuningTable;
  static constexpr u32 wrongBlockError = ErrorNone;
  struct Parameters {
    u8 rowCount, columnCount;
    u8 scaleBySetting;  ///< costs follow the pipeline's threshold for unreadable ink
    f32** valueRows;    ///< taken over with its rows; all come from the host's allocator
  };

  bool init(Context&) { return true; }
  bool init(Context&, const Parameters&);

  bool applyTuning(Context&, const TuningBlock&);
  /// The values as costs, row by row, as the last application made them.
  std::span<const Cost> costRows() const { return costs_; }

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form) {
    return form.number(rowCount_) && form.number(columnCount_) && form.number(scaleBySetting_) &&
           form.array(values_, u32(rowCount_) * columnCount_);
  }
  bool finishLoading(Context&, bool complete) {
    if (!complete) renew(*this);
    return complete;
  }

  static const InterfaceEntry interfaces[];

 private:
  bool computeCosts(Context&, const RecognitionPipeline&);

  u8 rowCount_ = 0, columnCount_ = 0, scaleBySetting_ = 0;
  Array<f32> values_;  ///< row by row
  Array<Cost> costs_;
};

}  // namespace tavorine
