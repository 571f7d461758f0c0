/*
 * Keeps what is known about each segment in rows by position and span. Costs and probabilities
 * share a window of recent positions, while ranks and confidences stay for all, so the questions
 * about the former test holdsCosts and the others isRead. Positions become visible only when close
 * raises the count.
 */
#include "classifiers/common/score_table.h"

namespace tavorine {

// ---- writing ----

bool ScoreTable::arrange(const Layout& layout) {
  if (layout == layout_) return false;
  forget();
  layout_ = layout;
  return true;
}

bool ScoreTable::open(Context& ctx, i32 end) {
  const auto [spanCount, window, labelCount, columnCount, hasProbabilities] = layout_;
  // The selection is dropped because the row it looks at may be taken over by a new position.
  selected_ = {};
  isRead_.arrange(spanCount);
  costs_.arrange(spanCount, labelCount, window);
  probabilities_.arrange(spanCount, hasProbabilities ? labelCount : 0, window);
  ranked_.arrange(spanCount, RankCount);
  confidences_.arrange(spanCount, columnCount * RankCount);
  if (!isRead_.reserve(ctx, end) || !costs_.reserve(ctx, end) || !probabilities_.reserve(ctx, end) ||
      !ranked_.reserve(ctx, end) || !confidences_.reserve(ctx, end)) {
    return false;
  }
  // The window is measured from here, not from the closed count, because opened rows may already
  // be overwritten. With a window of 4 and 10 positions opened, costs are held from position 6 on.
  openedCount_ = std::max(openedCount_, end);
  return true;
}

ScoreTable::Rows ScoreTable::fill(i32 position, i32 span) {
  isRead_.at(position, span) = true;
  const Rows rows = {costs_.row(position, span), probabilities_.row(position, span), ranked_.row(position, span),
                     confidences_.row(position, span)};
  // Every row is reset, since a row of the window may still hold the values of an older position.
  std::ranges::fill(rows.costs, CostImpossible);
  std::ranges::fill(rows.probabilities, 0.0f);
  std::ranges::fill(rows.ranked, LabelNone);
  std::ranges::fill(rows.confidences, 0.0f);
  return rows;
}

void ScoreTable::forget() {
  // Old read marks may stay behind: with a count of 0 they are out of reach, and fill or giveUp
  // sets them anew.
  positionCount_ = openedCount_ = 0;
  selected_ = {};
}

void ScoreTable::release() {
  // The assignment below wipes the layout too, so it is saved and put back.
  const Layout layout = layout_;
  *this = {};
  layout_ = layout;
}

// ---- questions ----

void ScoreTable::select(i32 position, i32 span) {
  selected_ = holdsCosts(position, span) ? costs_.row(position, span) : std::span<Cost>();
}

Cost ScoreTable::cost(i32 position, i32 span, Label label) const {
  return label < layout_.labelCount && holdsCosts(position, span) ? costs_.row(position, span)[label] : CostImpossible;
}

f32 ScoreTable::probability(i32 position, i32 span, Label label) const {
  if (!layout_.hasProbabilities || label >= layout_.labelCount || !holdsCosts(position, span)) return 0;
  return probabilities_.row(position, span)[label];
}

Label ScoreTable::rankedLabel(i32 position, i32 span, u32 rank) const {
  return rank < RankCount && isRead(position, span) ? ranked_.row(position, span)[rank] : LabelNone;
}

f32 ScoreTable::confidence(i32 position, i32 span, Label label, u32 column) const {
  // Unused ranks hold LabelNone, so searching for it would find one of them.
  if (label == LabelNone || column >= layout_.columnCount || !isRead(position, span)) return 0;
  const std::span<const Label> ranked = ranked_.row(position, span);
  const size_t rank = size_t(std::ranges::find(ranked, label) - ranked.begin());
  // A label that is not ranked gives a rank of RankCount and so 0.
  return rank < RankCount ? confidences_.row(position, span)[column * RankCount + rank] : 0;
}

}  // namespace tavorine
