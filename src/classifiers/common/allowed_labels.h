// Which labels a classifier may give when the host's user has attached a filter.
#pragma once

#include "resources/label_filter_resource.h"

namespace tavorine {

class AllowedLabels {
 public:
  LabelFilterResource* filter() const { return filter_; }
  /// Null: no filter.
  void setFilter(LabelFilterResource* filter) {
    if (filter != filter_) forget();
    filter_ = filter;
  }

  /// A filter that allows a ligature of lam and alef shall allow both letters, since it may be written as two.
  void allowLigatureParts() { allowsLigatureParts_ = true; }

  /// Asks the filter, which may have been edited, about all labels of an alphabet.
  bool update(Context&, const HostAlphabet&);
  bool updateIfForgotten(Context& ctx, const HostAlphabet& alphabet) {
    return labelCount_ == alphabet.labelCount(ctx) || update(ctx, alphabet);
  }
  /// The alphabet is another one now. That it has grown is noticed without this.
  void forget() { labelCount_ = 0; }

  /// Only after `update`.
  bool has(Label label) const { return !filter_ || (bits_[label / 8] >> label % 8 & 1) != 0; }

  /// Updates if needed. N + 1 and N + 2 stand for the apostrophe and the quotation mark.
  bool isLabelAllowed(Context&, const HostAlphabet&, Label label, Label apostrophe, Label quote);

 private:
  void addLigatureParts(Context&, const HostAlphabet&);

  bool allowsLigatureParts_ = false;
  LabelFilterResource* filter_ = nullptr;
  Array<u8> bits_;      ///< one for each label, lowest first
  u32 labelCount_ = 0;  ///< that the filter was asked about
};

}  // namespace tavorine
