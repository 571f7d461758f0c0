// The lattice holds every way of putting the pieces of the ink together into characters. A node is a run of pieces; a
// hypothesis is a node at the position where it ends, with links to what may come before and after it.
#pragma once

#include "core/ink/ink_sequences.h"
#include "families/search_records.h"
#include "tavorine/host_types.h"

namespace tavorine {

struct CandidateModel;
struct HypothesisModel;
struct InkSegment;

/// A run of points of one stroke of the processed ink.
struct Piece {
  u32 stroke, first, end;
  friend bool operator==(const Piece&, const Piece&) = default;
};

inline std::span<const Point<f32>> pointsOfPiece(const WideSequenceList& ink, const Piece& piece) {
  return ink.sequence(piece.stroke).subspan(piece.first, piece.end - piece.first);
}
inline Box boxOfPiece(const WideSequenceList& ink, const Piece& piece) {
  return boundsOfPointsF32(pointsOfPiece(ink, piece));
}

/// The pieces of one segment, the smallest unit that the lattice deals in.
struct PieceList {
  std::span<const Piece> items;
  u8 delayed = 0;  ///< written later than its place says, like the dot of an i
};

/// The segments of several nodes in a row.
struct SegmentPath {
  const PieceList* lists;
  u32 count;
};

struct LatticeAttachment {
  HostAlphabet* labelSource;
  u8 separatorMode;      ///< 1: line breaks come out as such and gaps are tested by geometry; 0: as spaces, no test
  u8 noDelayedReach;     ///< delayed strokes stay where they were written
  Object* inkProcessor;  ///< read through its ProcessedInkView
  HypothesisModel* hypothesisModel;
  CandidateModel* candidateModel;
};

enum class NodeKind : u32 { Ink, Item };  ///< Item: typed text, a box or a separator

inline constexpr i32 StartPosition = -1;       ///< where every path begins
inline constexpr u16 StartHypothesis = 65535;  ///< the start as a predecessor
/// The node of a hypothesis that a view makes up. Asked about, it is an item without a box.
inline constexpr u32 NoNode = 0xFFFFFFFF;
inline constexpr u16 NoGroup = 65535;
inline constexpr InkMark NoInkMark = InkMark(0xFFFFFFFF);

/// What a pre-check says about a step.
enum Precheck : i8 {
  PrecheckOpen = -1,  ///< no opinion: the model applies its own cost
  PrecheckRefused = 0,
  PrecheckAccepted = 1,
  PrecheckOpenAtItem = 2,  ///< the same for a step from or to an item on the same line
};

using HypothesisVisitor = void (*)(Context&, void* user, i32 position, u16 hypothesis, i32 word, u8 unmarked, Label);

struct HypothesisLattice : Object {
  using Self = HypothesisLattice;
  struct Methods {
    ObjectMethods object;
    i32 (*attach)(Context&, Self*, const LatticeAttachment& attachment);                    // 2
    i32 (*clear)(Context&, Self*);                                                          // 3
    u32 (*positionCount)(Context&, Self*);                                                  // 4
    u8 (*spanLimitAt)(Context&, Self*, i32 position);                                       // 5
    u8 (*spanClassesAt)(Context&, Self*, i32 position);                                     // 6
    u16 (*hypothesisCount)(Context&, Self*, i32 position);                                  // 7
    u16 (*predecessorCount)(Context&, Self*, i32 position, u32 hypothesis);                 // 8
    u16 (*predecessorAt)(Context&, Self*, i32 position, u32 hypothesis, u16 index);         // 9
    u16 (*successorCount)(Context&, Self*, i32 position, u32 hypothesis, u8 span);          // 10
    u16 (*successorAt)(Context&, Self*, i32 position, u32 hypothesis, u8 span, u16 index);  // 11
    u32 (*nodeCount)(Context&, Self*);                                                      // 12
    u32 (*nodeOf)(Context&, Self*, i32 position, u32 hypothesis);                           // 13
    u8 (*spanOf)(Context&, Self*, i32 position, u32 hypothesis);                            // 14
    u16 (*nodeGroup)(Context&, Self*, u32 node);                                            // 15
    u16 (*nodeSecondGroup)(Context&, Self*, u32 node);                                      // 16
    NodeKind (*nodeKind)(Context&, Self*, u32 node);                                        // 17
    std::span<const Piece> (*nodePieces)(Context&, Self*, u32 node);                        // 18
    void (*nodeBox)(Context&, Self*, u32 node, u8* noBox, Box* box);                        // 19
    u8 (*nodeFlags)(Context&, Self*, u32 node);                                             // 20
    u32 (*nodeItem)(Context&, Self*, u32 node);                                             // 21
    i32 (*startKeyOf)(Context&, Self*, i32 position, u32 hypothesis);                       // 22
    i32 (*endKeyOf)(Context&, Self*, i32 position, u32 hypothesis);                         // 23
    u32 (*packLabelKey)(Context&, Self*, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out,
                        u32 capacity);                                                                         // 24
    i32 (*groupLabelKind)(Context&, Self*, i32 position, i32 hypothesis, InkMark* mark, f32* weight);          // 25
    i32 (*positionOfKey)(Context&, Self*, i32 key);                                                            // 26
    i32 (*startsAtStrokeStart)(Context&, Self*, i32 position, u32 hypothesis);                                 // 27
    u8 (*isAlternative)(Context&, Self*, i32 position, u32 hypothesis);                                        // 28
    u8 (*directSeparatorCosts)(Context&, Self*);                                                               // 29
    u8 (*separatorMarkAt)(Context&, Self*, i32 position);                                                      // 30
    i8 (*precheckStep0)(Context&, Self*, PathStep& step);                                                      // 31
    i8 (*precheckStep4)(Context&, Self*, PathStep& step);                                                      // 32
    i8 (*precheckStep1)(Context&, Self*, PathStep& step);                                                      // 33
    i8 (*precheckStep2)(Context&, Self*, PathStep& step);                                                      // 34
    i8 (*precheckStep3)(Context&, Self*, PathStep& step);                                                      // 35
    void (*inkPointsBetween)(Context&, Self*, i32 startKey, i32 endKey, u8 beforeInk, CallerItemBuffer* out);  // 36
    i32 (*boxBetween)(Context&, Self*, i32 startKey, i32 endKey, Box* box);                                    // 37
    i32 (*separatorLabelsBefore)(Context&, Self*, Label* labels, i32 end, i32 previousPosition, u16 previousHypothesis,
                                 Label previousLabel, i32 position, u16 hypothesis, Label label,
                                 MarkerKind kind);             // 38
    void (*setEndOption)(Context&, Self*, const u8* hideEnd);  // 39
    void (*stepGeometry)(Context&, Self*, const PathStep& step, u8* noBox, Box* previous,
                         const InkSegment** previousSegment, Box* current, const InkSegment** segment);  // 40
    i32 (*nodeEndPoints)(Context&, Self*, u32 node, CallerItemBuffer* out);                              // 41
    void (*setHypothesisMark)(Context&, Self*, i32 word, i32 position, u16 hypothesis, Label label);     // 42
    void (*forEachHypothesis)(Context&, Self*, i32 word, i32 first, i32 last, HypothesisVisitor visit,
                              void* user);  // 43
  };

  static constexpr u32 familyId = TypeId::HypothesisLattice;

  /// The range view has this table without being of this family's type.
  static bool isMember(Context& ctx, const Object* object) {
    return ctx.isInstanceOf(object, familyId) || ctx.isInstanceOf(object, TypeId::LatticeRangeView);
  }

  const Methods& methods() const { return methodsOf(*this); }

  bool attach(Context& ctx, const LatticeAttachment& attachment) {
    return methods().attach(ctx, this, attachment) != 0;
  }
  bool clear(Context& ctx) { return methods().clear(ctx, this) != 0; }
  /// 0 until built.
  u32 positionCount(Context& ctx) { return methods().positionCount(ctx, this); }
  /// 1 + the largest span there.
  u8 spanLimitAt(Context& ctx, i32 position) { return methods().spanLimitAt(ctx, this, position); }
  /// The number of span classes, at most position + 1; -1 asks for the number itself.
  u8 spanClassesAt(Context& ctx, i32 position) { return methods().spanClassesAt(ctx, this, position); }
  u16 hypothesisCount(Context& ctx, i32 position) { return methods().hypothesisCount(ctx, this, position); }
  u16 predecessorCount(Context& ctx, i32 position, u32 hypothesis) {
    return methods().predecessorCount(ctx, this, position, hypothesis);
  }
  u16 predecessorAt(Context& ctx, i32 position, u32 hypothesis, u16 index) {
    return methods().predecessorAt(ctx, this, position, hypothesis, index);
  }
  /// Those at position + 1 + span; position -1 is the start.
  u16 successorCount(Context& ctx, i32 position, u32 hypothesis, u8 span) {
    return methods().successorCount(ctx, this, position, hypothesis, span);
  }
  u16 successorAt(Context& ctx, i32 position, u32 hypothesis, u8 span, u16 index) {
    return methods().successorAt(ctx, this, position, hypothesis, span, index);
  }
  u32 nodeCount(Context& ctx) { return methods().nodeCount(ctx, this); }
  u32 nodeOf(Context& ctx, i32 position, u32 hypothesis) { return methods().nodeOf(ctx, this, position, hypothesis); }
  u8 spanOf(Context& ctx, i32 position, u32 hypothesis) { return methods().spanOf(ctx, this, position, hypothesis); }
  /// The index of its ink segment.
  u16 nodeGroup(Context& ctx, u32 node) { return methods().nodeGroup(ctx, this, node); }
  /// That of the second one of a merged node.
  u16 nodeSecondGroup(Context& ctx, u32 node) { return methods().nodeSecondGroup(ctx, this, node); }
  NodeKind nodeKind(Context& ctx, u32 node) { return methods().nodeKind(ctx, this, node); }
  /// Borrowed.
  std::span<const Piece> nodePieces(Context& ctx, u32 node) { return methods().nodePieces(ctx, this, node); }
  void nodeBox(Context& ctx, u32 node, u8* noBox, Box* box) { methods().nodeBox(ctx, this, node, noBox, box); }
  /// 1: right to left.
  u8 nodeFlags(Context& ctx, u32 node) { return methods().nodeFlags(ctx, this, node); }
  /// The index of its AlternativeList.
  u32 nodeItem(Context& ctx, u32 node) { return methods().nodeItem(ctx, this, node); }
  i32 startKeyOf(Context& ctx, i32 position, u32 hypothesis) {
    return methods().startKeyOf(ctx, this, position, hypothesis);
  }
  i32 endKeyOf(Context& ctx, i32 position, u32 hypothesis) {
    return methods().endKeyOf(ctx, this, position, hypothesis);
  }
  u32 packLabelKey(Context& ctx, i32 position, i32 hypothesis, u8 skipCount, SegmentEntry* out, u32 capacity) {
    return methods().packLabelKey(ctx, this, position, hypothesis, skipCount, out, capacity);
  }
  bool groupLabelKind(Context& ctx, i32 position, i32 hypothesis, InkMark* mark, f32* weight) {
    return methods().groupLabelKind(ctx, this, position, hypothesis, mark, weight) != 0;
  }
  i32 positionOfKey(Context& ctx, i32 key) { return methods().positionOfKey(ctx, this, key); }
  bool startsAtStrokeStart(Context& ctx, i32 position, u32 hypothesis) {
    return methods().startsAtStrokeStart(ctx, this, position, hypothesis) != 0;
  }
  u8 isAlternative(Context& ctx, i32 position, u32 hypothesis) {
    return methods().isAlternative(ctx, this, position, hypothesis);
  }
  /// Separator steps take the lattice's own probabilities as they are.
  u8 directSeparatorCosts(Context& ctx) { return methods().directSeparatorCosts(ctx, this); }
  /// A soft break lies before it.
  u8 separatorMarkAt(Context& ctx, i32 position) { return methods().separatorMarkAt(ctx, this, position); }
  /// One for each StepKind; the answer is a Precheck.
  i8 precheckStep0(Context& ctx, PathStep& step) { return methods().precheckStep0(ctx, this, step); }
  i8 precheckStep4(Context& ctx, PathStep& step) { return methods().precheckStep4(ctx, this, step); }
  i8 precheckStep1(Context& ctx, PathStep& step) { return methods().precheckStep1(ctx, this, step); }
  i8 precheckStep2(Context& ctx, PathStep& step) { return methods().precheckStep2(ctx, this, step); }
  i8 precheckStep3(Context& ctx, PathStep& step) { return methods().precheckStep3(ctx, this, step); }
  /// The one for the step's kind.
  i8 precheckStep(Context& ctx, PathStep& step) {
    switch (step.kind) {
      case StepKind::Join:
        return precheckStep0(ctx, step);
      case StepKind::LineBreak:
        return precheckStep1(ctx, step);
      case StepKind::Space:
        return precheckStep2(ctx, step);
      case StepKind::NoBreakSpace:
        return precheckStep3(ctx, step);
      case StepKind::Gap:
        return precheckStep4(ctx, step);
      default:
        return PrecheckOpen;
    }
  }
  void inkPointsBetween(Context& ctx, i32 startKey, i32 endKey, u8 beforeInk, CallerItemBuffer* out) {
    methods().inkPointsBetween(ctx, this, startKey, endKey, beforeInk, out);
  }
  bool boxBetween(Context& ctx, i32 startKey, i32 endKey, Box* box) {
    return methods().boxBetween(ctx, this, startKey, endKey, box) != 0;
  }
  /// Writes backwards from `end`, never below 0, and gives the new first index.
  i32 separatorLabelsBefore(Context& ctx, Label* labels, i32 end, i32 previousPosition, u16 previousHypothesis,
                            Label previousLabel, i32 position, u16 hypothesis, Label label, MarkerKind kind) {
    return methods().separatorLabelsBefore(ctx, this, labels, end, previousPosition, previousHypothesis, previousLabel,
                                           position, hypothesis, label, kind);
  }
  void setEndOption(Context& ctx, const u8* hideEnd) { methods().setEndOption(ctx, this, hideEnd); }
  void stepGeometry(Context& ctx, const PathStep& step, u8* noBox, Box* previous, const InkSegment** previousSegment,
                    Box* current, const InkSegment** segment) {
    methods().stepGeometry(ctx, this, step, noBox, previous, previousSegment, current, segment);
  }
  bool nodeEndPoints(Context& ctx, u32 node, CallerItemBuffer* out) {
    return methods().nodeEndPoints(ctx, this, node, out) != 0;
  }
  /// The previous result's word and label on this ink.
  void setHypothesisMark(Context& ctx, i32 word, i32 position, u16 hypothesis, Label label) {
    methods().setHypothesisMark(ctx, this, word, position, hypothesis, label);
  }
  void forEachHypothesis(Context& ctx, i32 word, i32 first, i32 last, HypothesisVisitor visit, void* user) {
    methods().forEachHypothesis(ctx, this, word, first, last, visit, user);
  }
};
static_assert(sizeof(HypothesisLattice::Methods) == 44 * sizeof(void*));

}  // namespace tavorine
