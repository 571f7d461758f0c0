// `InkSample`: a recorded piece of handwriting. It keeps the strokes and the guides between them in the order in which
// they came, and the text that the ink is known to show. Samples are stored in an `InkArchive`.
#pragma once

#include <string_view>

#include "core/object/class_kit.h"
#include "ink/samples/point_runs.h"
#include "tavorine/samples.h"

namespace tavorine {

template <class T>
struct SampleGuideByKind {
  T baseline, height;
  u16 kind;
  T third;
};
template <class T>
struct SampleGuideByGap {
  T x, top, width, gap;
};

/// One call of the input. Guides keep the type of their coordinates.
struct InkSampleItem {
  /// A stream may hold other kinds; they carry nothing.
  enum Kind : u8 { Stroke = 1, ByKindI16, ByGapI16, ByKindI32, ByGapI32, ByKindF32, ByGapF32 };
  Kind kind;
  union {
    u16 run;
    SampleGuideByKind<i16> byKindI16;
    SampleGuideByGap<i16> byGapI16;
    SampleGuideByKind<i32> byKindI32;
    SampleGuideByGap<i32> byGapI32;
    SampleGuideByKind<f32> byKindF32;
    SampleGuideByGap<f32> byGapF32;
  };
};

class InkSample final : public Object {
 public:
  static constexpr u32 typeId = TypeId::InkSample;
  static constexpr u32 formatVersion = 259;
  /// Counts are stored in 16 bits. Input beyond them is refused.
  static constexpr u32 MostItems = 65530, MostStrokePoints = 65535, MostTextBytes = 65535;

  bool init(Context&) { return true; }

  const PointRunList& runs() const { return runs_; }
  std::span<const InkSampleItem> items() const { return items_; }
  std::string_view text() const { return {text_.data(), text_.count()}; }

  // ---- input, through the short tables for i16, i32 and f32: an operation that fails changes nothing ----

  /// The text goes too.
  bool resetInput(Context&, i32 keep);
  template <class T>
  bool setGuideByGap(Context&, T x, T top, T width, T gap);
  template <class T>
  bool setGuideByKind(Context&, u32 kind, T baseline, T third, T height);
  template <class T>
  bool addStroke(Context&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);

  // ---- the static table ----

  /// In UTF-8.
  bool setSampleText(Context&, const char* text, u32 length);
  bool sampleHasItems(Context&) const { return !items_.empty(); }
  /// Whether a classifier resource has a label for every character of the text.
  bool textFitsAlphabet(Context&, const Object* resource) const;
  /// Before version 259 the text was stored as indices into `labels`, a list of code points. After a failure the sample
  /// has the items that were read whole, and no text.
  bool loadInkSample(Context&, StreamReader*, u32 storedVersion, u32 recordSize, std::span<const u16> labels);
  /// 0 when it is too large to be stored.
  u32 inkSampleSize(Context&) const;
  bool saveInkSample(Context&, StreamWriter*) const;

  using Statics = InkSampleFunctions;
  static const Statics statics;
  static const InterfaceEntry interfaces[];

 private:
  bool reserveItem(Context&);
  bool appendItem(Context&, const InkSampleItem&);
  template <class Form>
  bool write(Form&) const;

  PointRunList runs_;
  Array<InkSampleItem, GrowBySteps<10>> items_;
  Array<char> text_;
};

}  // namespace tavorine
