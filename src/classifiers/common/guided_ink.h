// The ink of a classifier that reads nothing but ink. Its strokes come in groups, which the host opens and closes; each
// remembers the guide that it was written on.
#pragma once

#include "classifiers/common/stroke_input.h"
#include "classifiers/common/writing_guide.h"
#include "tavorine/source_range.h"

namespace tavorine {

class GuidedInk {
 public:
  /// How a group begins: with the input, as a word or character of its own, after a break, or after one that may be
  /// left out. Other kinds are kept as they are.
  enum Kind : u32 { Opening, Word, Break, WeakBreak };
  struct Group {
    u32 kind;
    u32 endStroke;  ///< its strokes lie between the end of the group before and this
    WritingGuide guide;
  };

  const WideSequenceList& strokes() const { return strokes_; }
  i32 strokeCount() const { return i32(strokes_.count()); }
  std::span<const Group> groups() const { return groups_; }
  u32 groupIndexOf(i32 stroke) const { return groupOfStroke_[u32(stroke)]; }
  const Group& groupOf(i32 stroke) const { return groups_[groupIndexOf(stroke)]; }

  /// Whether the groups part two runs of strokes, each given by its first and its last stroke.
  enum class Parting { None, Between, Inside };
  Parting partingOf(i32 previousFirst, i32 previousLast, i32 first, i32 last) const;

  // A stroke's first and last point, as results name them.
  SourcePosition startOf(i32 stroke) const;
  SourcePosition endOf(i32 stroke) const;

  /// A new guide also applies to a group that has been opened but not written in.
  void setGuideByGap(f32 top, f32 gap);
  bool setGuideByKind(Context&, u32 kind, f32 baseline, f32 height);

  /// On failure nothing changes.
  bool addStroke(Context&, const HostStroke&);

  /// Ends the present group and opens another one of the given kind. A group without strokes makes way for it.
  bool closeGroup(Context&, u32 kind, i32 classifiedCount);

  void clear();    ///< keeps the storage
  void release();  ///< the guide stays in both cases

 private:
  bool lastGroupIsOpen() const;
  void guideOpenGroup();

  WideSequenceList strokes_;
  Array<Group> groups_;
  Array<u32> groupOfStroke_;
  WritingGuide guide_;
};

}  // namespace tavorine
