// The lines that the host's user was given to write on.
#pragma once

#include "tavorine/context.h"

namespace tavorine {

struct WritingGuide {
  u8 isGiven = 0;
  f32 baseline = 0, height = 0;

  /// Lines of a form: the letters' body takes the last quarter of the gap.
  void setByGap(f32 top, f32 gap) { *this = {1, top + 0.75f * gap, 0.25f * gap}; }
  /// There is one kind only. On failure the guide stays.
  bool setByKind(Context& ctx, u32 kind, f32 newBaseline, f32 newHeight) {
    if (kind != 1) return ctx.fail(ErrorInvalidOperation, kind);
    *this = {1, newBaseline, newHeight};
    return true;
  }
};

}  // namespace tavorine
