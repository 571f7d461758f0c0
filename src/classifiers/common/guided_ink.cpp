/*
 * Stores strokes in groups and tells how runs of strokes lie across them. `addStroke` extends the
 * last group, and `closeGroup` starts another with the present guide. Strokes, group ends and the
 * group index of each stroke must change together, because the questions look up one through the
 * other.
 */
#include "classifiers/common/guided_ink.h"

#include "core/maths/numbers.h"

namespace tavorine {

// ---- questions ----

GuidedInk::Parting GuidedInk::partingOf(i32 previousFirst, i32 previousLast, i32 first, i32 last) const {
  // With strokes 0 and 1 in one group and 2 and 3 in the next, the runs 0 to 1 and 2 to 3 are
  // parted between them. For the runs 0 to 0 and 1 to 2 the border falls inside the second.
  const u32 before = groupIndexOf(previousFirst), after = groupIndexOf(last);
  if (before == after) return Parting::None;
  return groupIndexOf(previousLast) == before && groupIndexOf(first) == after ? Parting::Between : Parting::Inside;
}

SourcePosition GuidedInk::startOf(i32 stroke) const {
  return {0, clampTo<u16>(stroke), 0};
}

SourcePosition GuidedInk::endOf(i32 stroke) const {
  // A stroke out of range counts as having no points.
  const i64 points = stroke >= 0 && stroke < strokeCount() ? i64(strokes_.sequence(u32(stroke)).size()) : 0;
  return {0, clampTo<u16>(stroke), clampTo<u16>(points - 1)};
}

// ---- guides ----

/// Whether the last group is one that was opened on purpose and has no stroke yet.
bool GuidedInk::lastGroupIsOpen() const {
  if (groups_.empty() || groups_.last().kind != Word) return false;
  // A group stores only its end, so it begins where the one before ends, or at 0.
  const u32 begin = groups_.count() == 1 ? 0 : groups_[groups_.count() - 2].endStroke;
  return groups_.last().endStroke == begin;
}

void GuidedInk::guideOpenGroup() {
  if (lastGroupIsOpen()) groups_.last().guide = guide_;
}

void GuidedInk::setGuideByGap(f32 top, f32 gap) {
  guide_.setByGap(top, gap);
  guideOpenGroup();
}

bool GuidedInk::setGuideByKind(Context& ctx, u32 kind, f32 baseline, f32 height) {
  if (!guide_.setByKind(ctx, kind, baseline, height)) return false;
  guideOpenGroup();
  return true;
}

// ---- strokes and groups ----

bool GuidedInk::addStroke(Context& ctx, const HostStroke& stroke) {
  // Everything that can fail comes first; the appends below use reserved room, so a failure cannot
  // leave a stroke without its group.
  if (!groups_.reserve(ctx, u64(groups_.count()) + 1) || !groupOfStroke_.reserve(ctx, strokes_.count() + 1u) ||
      !appendHostStroke(ctx, strokes_, stroke)) {
    return false;
  }
  if (groups_.empty()) groups_.appendReserved({Opening, 0, guide_});
  groups_.last().endStroke = strokes_.count();
  groupOfStroke_.appendReserved(groups_.count() - 1);
  return true;
}

bool GuidedInk::closeGroup(Context& ctx, u32 kind, i32 classifiedCount) {
  // An opening group is made by the first stroke, so asking for one does nothing while there are
  // no groups, and fails later.
  if (kind == Opening) return groups_.empty() || ctx.fail(ErrorNotReady, groups_.count());
  if (kind <= WeakBreak && groups_.empty() && classifiedCount > 0) return ctx.fail(ErrorNotReady, u32(classifiedCount));
  // Two requests for a word in a row thus leave one empty group, not two.
  if (lastGroupIsOpen()) groups_.truncate(groups_.count() - 1);

  Group* last = groups_.empty() ? nullptr : &groups_.last();
  if (kind == WeakBreak && (!last || last->kind == Break || last->kind == WeakBreak)) return true;
  if (kind == Break && last && last->kind == WeakBreak) {
    last->kind = Break;
    return true;
  }
  // The new group ends at the present stroke count, which makes it empty until a stroke is added.
  return groups_.append(ctx, {kind, strokes_.count(), guide_});
}

void GuidedInk::clear() {
  clearWideSequenceList(strokes_);
  groups_.clear();
  groupOfStroke_.clear();
}

void GuidedInk::release() {
  strokes_ = {};
  groups_.release();
  groupOfStroke_.release();
}

}  // namespace tavorine
