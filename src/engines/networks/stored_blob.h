// A weight blob as a part of its owner's stored form.
#pragma once

#include "engines/networks/weight_blob.h"

namespace tavorine {

// Replaces whatever the owner held; an empty result counts as failure.
inline bool storedBlob(FormReader& form, Owned<WeightBlob>& blob) {
  blob = WeightBlob::loadWeightBlob(form.ctx, form.reader);
  return bool(blob);
}
// A missing blob is reported as an error here and in the sizer, not skipped.
inline bool storedBlob(FormWriter& form, WeightBlob* blob) {
  return blob ? blob->saveBlob(form.ctx, form.writer) : form.ctx.fail(ErrorNotReady);
}
inline bool storedBlob(FormSizer& form, WeightBlob* blob) {
  return blob ? blob->addBlobSize(form.ctx, form.total) : form.ctx.fail(ErrorNotReady);
}
// Lets an owner pass the same member whether it reads, writes or sizes.
template <class Form>
requires(!Form::reading) bool storedBlob(Form& form, Owned<WeightBlob>& blob) {
  return storedBlob(form, blob.get());
}

}  // namespace tavorine
