// How Arabic letters join: which form of its letter a label is, and what it costs when two neighbours do not fit.
#pragma once

#include "core/maths/numbers.h"
#include "tavorine/host_types.h"

namespace tavorine {

/// A label whose letter has forms of its own for the places in a word. Labels of other scripts have none of the bits.
class JoiningForms {
 public:
  enum Form : u8 { None = 0, Joins = 1, Isolated = 2, Initial = 4, Medial = 8, Final = 16 };
  static constexpr Cost Penalty = 40960;

  constexpr JoiningForms(u8 forms = None) : forms_(forms) {}

  /// False only without memory.
  static bool of(Context& ctx, const HostAlphabet& alphabet, Label label, JoiningForms& out) {
    Label forms[4];
    if (!alphabet.ligatureParts(ctx, label, forms)) return false;
    out = None;
    if (forms[0] == LabelNone) return true;
    out.forms_ = Joins;
    for (u32 i = 0; i < 4; i++) {
      if (forms[i] == label) out.forms_ |= u8(Isolated << i);
    }
    return true;
  }

  constexpr bool reachesForward() const { return has(Joins) && !has(Isolated | Final); }
  constexpr bool reachesBack() const { return has(Joins) && !has(Isolated | Initial); }

  /// Of a label that follows this one in the same word.
  constexpr Cost penaltyInWord(JoiningForms next) const {
    const bool fits = has(Initial | Medial) && next.has(Medial | Final);
    return fits ? 0 : penaltyApart(next);
  }
  /// Of a label that begins a word after this one.
  constexpr Cost penaltyApart(JoiningForms next) const { return reachesForward() || next.reachesBack() ? Penalty : 0; }

 private:
  constexpr bool has(u8 any) const { return (forms_ & any) != 0; }
  u8 forms_;
};

}  // namespace tavorine
