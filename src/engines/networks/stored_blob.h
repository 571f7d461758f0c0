// A weight blob as a part of its owner's stored form.
#pragma once

#include "engines/networks/weight_blob.h"

namespace tavorine {

inline bool storedBlob(FormReader& form, Owned<WeightBlob>& blob) {
  blob = WeightBlob::loadWeightBlob(form.ctx, form.reader);
  return bool(blob);
}
inline bool storedBlob(FormWriter& form, Owned<WeightBlob>& blob) {
  return blob ? blob->saveBlob(form.ctx, form.writer) : form.ctx.fail(ErrorNotReady);
}
inline bool storedBlob(FormSizer& form, Owned<WeightBlob>& blob) {
  return blob ? blob->addBlobSize(form.ctx, form.total) : form.ctx.fail(ErrorNotReady);
}

}  // namespace tavorine
