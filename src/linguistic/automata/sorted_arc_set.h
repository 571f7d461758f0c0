// SortedArcSet: the arcs of an automaton, sorted by source, label and target. Whoever has many appends them as they
// come and sorts once; everything that searches needs them sorted.
#pragma once

#include <algorithm>

#include "core/array.h"
#include "linguistic/embeddable.h"

namespace tavorine {

/// An arc's label: the symbol's label in the low half and, for the first symbols of a weighted part of a grammar, its
/// level as a signed byte above it.
struct ArcTriple {
  i32 from;
  u32 label;
  i32 to;
  friend auto operator<=>(const ArcTriple&, const ArcTriple&) = default;
  /// Both leave one state with one label.
  bool competesWith(const ArcTriple& other) const { return from == other.from && label == other.label; }

  static constexpr u32 LevelShift = 16;
  static constexpr i8 NoLevel = -128;
  static constexpr u32 levelBits(i8 level) { return level == NoLevel ? 0 : u32(u8(level)) << LevelShift; }
};

class SortedArcSet final : public Embeddable {
 public:
  static constexpr u32 typeId = TypeId::SortedArcSet;
  using Self = SortedArcSet;

  bool init(Context&) { return true; }
  bool assign(Context& ctx, const SortedArcSet& source) { return arcs_.assign(ctx, source.arcs_.all()); }

  u32 count() const { return arcs_.count(); }
  const ArcTriple& operator[](u32 i) const { return arcs_[i]; }
  const ArcTriple* begin() const { return arcs_.begin(); }
  const ArcTriple* end() const { return arcs_.end(); }
  std::span<ArcTriple> all() { return arcs_; }

  /// `position` is where the arc is or belongs.
  bool find(const ArcTriple&, u32& position) const;
  /// The arcs that leave a state.
  std::span<const ArcTriple> from(i32 state) const;

  /// `keepsDeterministic`, when given, tells whether the arc was known or competes with no other.
  bool insert(Context&, const ArcTriple&, u8* keepsDeterministic = nullptr);
  bool append(Context& ctx, ArcTriple arc) { return arcs_.append(ctx, arc); }
  void sortUnique();

  struct Statics {
    i32 (*arcSetReserve)(Context&, Self*, u32 count);
    i32 (*arcSetFind)(Context&, const Self*, i32 from, u32 label, i32 to, u32* position);
    i32 (*arcSetInsert)(Context&, Self*, i32 from, u32 label, i32 to);
    i32 (*arcSetInsertChecked)(Context&, Self*, i32 from, u32 label, i32 to, u8* keepsDeterministic);
    i32 (*arcSetAppend)(Context&, Self*, i32 from, u32 label, i32 to);
    i32 (*arcSetFindRecord)(Context&, const Self*, const ArcTriple*, u32* position);
    i32 (*arcSetInsertRecord)(Context&, Self*, const ArcTriple*);
    i32 (*arcSetInsertRecordChecked)(Context&, Self*, const ArcTriple*, u8* keepsDeterministic);
    i32 (*arcSetAppendRecord)(Context&, Self*, const ArcTriple*);
    i32 (*arcSetLowerBound)(Context&, const Self*, i32 from, u32 label, u32* position);
    void (*arcSetSortRange)(Context&, Self*, i32 first, i32 last);  ///< both included
    void (*arcSetSortUnique)(Context&, Self*);
  };
  static const Statics statics;

 private:
  Array<ArcTriple> arcs_;
};

}  // namespace tavorine
