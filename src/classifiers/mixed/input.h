// MixedInput: ink and typed text in the order in which they came, as a list of items and a list of segments. A segment
// is one character: a group of strokes that the host has marked as one, such as what is written into a box, or a typed
// one. Items tell what lies between them.
//
//   input      box  (break)  box  "a b"
//   items       1     -2      1    -1  -3  -1
//   segments    0             1     2       3
#pragma once

#include <string_view>

#include "classifiers/common/stroke_input.h"
#include "classifiers/common/writing_guide.h"
#include "tavorine/host_types.h"
#include "tavorine/source_range.h"

namespace tavorine {

/// Those below `TypedCharacter` are separators. Other numbers may come from the host and mean nothing.
enum class InputItem : i32 {
  LineBreak = -5,
  NoBreakSpace,
  Space,
  RequiredBreak,
  TypedCharacter,
  StrokeGroup = 1,
  OptionalBreak = 3,
};
constexpr bool isSeparator(InputItem item) {
  return item < InputItem::TypedCharacter;
}

struct InputSegment {
  i32 firstItem;               ///< the one that opened it; -1: a stroke came before any item
  u32 firstStroke, endStroke;  ///< the same when it has none
  /// A place in the input is the number of a stroke or a text, and that of a point or, from 1, of a character.
  SourcePosition start, end;
  WritingGuide guide;
  u32 firstByte, byteCount;  ///< of its text

  i32 strokeCount() const { return i32(endStroke - firstStroke); }
  bool isTyped() const { return byteCount > 0; }
  bool isEmpty() const { return !isTyped() && firstStroke == endStroke; }
};

class MixedInput {
 public:
  /// What `closeGroup` takes.
  enum Kind : u32 { Opening, Character, RequiredBreak, OptionalBreak };

  const WideSequenceList& strokes() const { return strokes_; }
  /// With one at the end that may still wait for its first stroke.
  i32 segmentCount() const { return i32(segments_.count()); }
  /// Without it.
  i32 completeCount() const { return segmentCount() - endsWithEmptySegment(); }
  const InputSegment& segment(i32 position) const { return segments_[u32(position)]; }
  std::string_view textOf(const InputSegment& typed) const { return {&text_[typed.firstByte], typed.byteCount}; }

  /// What comes right before a segment. Where nothing does, it follows without a break.
  InputItem itemBefore(i32 position) const;
  /// Those between the openings of two segments. -1 and the count of segments are the ends of the input.
  std::span<const InputItem> itemsBetween(i32 earlier, i32 later) const;

  // What fails below changes nothing.

  /// A new guide also applies to a group that has been opened but not written in.
  void setGuideByGap(f32 top, f32 gap);
  bool setGuideByKind(Context&, u32 kind, f32 baseline, f32 height);
  /// To the last segment, which may have so many; after typed text to a new one.
  bool addStroke(Context&, const HostStroke&, i32 strokeLimit);
  bool closeGroup(Context&, u32 kind);
  /// UTF-8. The alphabet tells which characters are separators.
  bool addText(Context&, std::string_view text, const HostAlphabet&);

  /// The guide stays.
  void clear(bool keepStorage);

 private:
  bool endsWithEmptySegment() const { return !segments_.empty() && segments_.last().isEmpty(); }
  bool endsWith(InputItem item) const { return !items_.empty() && items_.last() == item; }
  bool reserve(Context&, u32 moreSegments);
  void dropEmptySegment();
  void openStrokeGroup(i32 firstItem);
  void guideEmptySegment();
  void addSeparator(InputItem);

  WideSequenceList strokes_;
  Array<InputItem> items_;
  Array<InputSegment> segments_;
  Array<char> text_;  ///< kept as it is, since labels change with the alphabet
  u32 serial_ = 0;    ///< of the next stroke or text
  bool followsText_ = false;
  WritingGuide guide_;
};

}  // namespace tavorine
