// Which labels a run is about. "Wanted" are those that the user's filter lets through: they may be listed as
// candidates. "Allowed" are those among them that the decoder has a use for: only they get a step cost.
#pragma once

#include "candidate_models/ink/special_labels.h"
#include "core/array.h"

namespace tavorine {

struct RecognitionDecoder;

/// A byte for each label, or for each class of the networks.
struct LabelMasks {
  Array<u8> allowed, wanted;

  /// Nothing is set.
  bool init(Context& ctx, u32 count) { return allowed.assign(ctx, count, 0) && wanted.assign(ctx, count, 0); }
  /// In both masks; `LabelNone` is passed over.
  void admit(Label label) {
    if (label != LabelNone) allowed[label] = wanted[label] = 1;
  }
};

/// What narrows the labels.
struct LabelChoice {
  RecognitionDecoder* decoder = nullptr;
  Array<u8> filterBits;  ///< a bit for each label, the lowest first; empty: no filter
};

/// Calls `visit` with each form that a letter takes by its place in a word. False: the alphabet could not tell.
template <class Visit>
bool forEachPositionalForm(Context& ctx, const HostAlphabet& alphabet, Label label, Visit visit) {
  Label forms[4];
  if (!alphabet.ligatureParts(ctx, label, forms)) return false;
  for (Label form : forms) {
    if (form != LabelNone) visit(form);
  }
  return true;
}

/// With `markLabelsOn` the decoder cannot do without the ink symbols for gaps. False: no memory.
bool buildLabelMasks(Context&, const HostAlphabet&, const SpecialLabels&, const LabelChoice&, bool markLabelsOn,
                     LabelMasks&);

}  // namespace tavorine
