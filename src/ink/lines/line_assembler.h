// What the two assemblers share: a segmenter of their own, and the cut into text lines (text_line_cut.h).
//
// `Member` sets the prices. It has a class `Sums` that is made from (Member&, horizontal, unit) for one text line and
// has
//   void add(const LineSegment&, bool kept);    in sorted order; what is not kept stays out of the sums
//   f64 cost(bool isLoneMark) const;
// and it has `bool reserveSums(Context&, u32 segments)` and `static const f32* lineCostWithGuides()`.
#pragma once

#include <optional>

#include "core/object/making.h"
#include "core/object/stored_form.h"
#include "ink/lines/text_line_cut.h"
#include "ink/processor/processed_ink.h"

namespace tavorine {

template <class Member>
class LineAssembler : public ParamGraph682 {
 public:
  static constexpr u32 wrongBlockError = ErrorNone;

  void reset(Context& ctx) {
    if (segmenter_) segmenter_->reset(ctx);
  }
  void setStrokeClass(Context& ctx, InkGroupClass strokeClass) {
    if (segmenter_) segmenter_->setStrokeClass(ctx, strokeClass);
  }
  bool addStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
    if (!segmenter_) return ctx.fail(ErrorNotReady, this);
    return segmenter_->addStroke(ctx, ink, stroke);
  }

  bool assembleLines(Context& ctx, ProcessedInk& ink, u32 guideCount, f64 guideOrigin, f64 guideSpacing) {
    if (!segmenter_) return ctx.fail(ErrorNotReady, this);
    const f32* lineCost = guideCount ? Member::lineCostWithGuides() : nullptr;
    if (!cut_.findSegments(ctx, *segmenter_, ink, {guideCount, guideOrigin, guideSpacing}, lineCost) ||
        !self().reserveSums(ctx, u32(cut_.segments().size()))) {
      return false;
    }
    Price price{self(), ink, cut_.segments().data(), nullptr, cut_.horizontal(), cut_.unit()};
    return cut_.cut(ctx, price);
  }

  TextLine* firstTextLine(Context&) { return cut_.firstTextLine(); }
  u32 textLineCount(Context&) { return countLines(cut_.firstTextLine()); }
  ParamGraph680* segmenter(Context&) { return segmenter_.get(); }

 protected:
  /// The segmenter of a parameter block is taken over, unless it is refused.
  bool adoptSegmenter(Context& ctx, ParamGraph680* segmenter) {
    if (!ctx.isInstanceOf(segmenter, ParamGraph680::familyId)) return ctx.fail(ErrorArgumentMismatch, segmenter);
    segmenter_ = {ctx, segmenter};
    return true;
  }
  bool copySegmenter(Context& ctx, const LineAssembler& source) {
    if (!source.segmenter_) return ctx.fail(ErrorNotReady, &source);
    segmenter_ = createInnerObject(ctx, source.segmenter_.get(), this);
    return bool(segmenter_);
  }

  static constexpr Methods allMethods() {
    return {
        .object = objectMethods<Member>(),
        .reset = slot<&LineAssembler::reset>,
        .setStrokeClass = slot<&LineAssembler::setStrokeClass>,
        .addStroke = slot<&LineAssembler::addStroke>,
        .assembleLines = slot<&LineAssembler::assembleLines>,
        .textLineCount = slot<&LineAssembler::textLineCount>,
        .firstTextLine = slot<&LineAssembler::firstTextLine>,
        .segmenter = slot<&LineAssembler::segmenter>,
        .horizontalLineCost = &lineCost<true>,
        .verticalLineCost = &lineCost<false>,
    };
  }

  Owned<ParamGraph680> segmenter_;

 private:
  /// The price of a text line that grows by one segment at a time.
  struct Price {
    Member& assembler;
    const ProcessedInk& ink;
    const LineSegment* segments;
    const u8* mask;
    bool horizontal;
    f64 unit;
    u32 first = 0;
    std::optional<typename Member::Sums> sums = {};

    void begin(u32 segment) {
      first = segment;
      sums.emplace(assembler, horizontal, unit);
    }
    bool extend(u32 last, f64& cost) {
      add(last);
      cost = costUpTo(last);
      return true;
    }
    void add(u32 last) { sums->add(segments[last], segments[last].moments.n != 0 && !(mask && mask[last])); }
    f64 costUpTo(u32 last) const {
      return sums->cost(last == first && (isTagged(segments[last].first) || isTagged(segments[last].last)));
    }
    bool isTagged(u32 strokeOfGroup) const {
      const u32 stroke = strokeOfGroup + (assembler.segmenter_ ? assembler.segmenter_->firstStroke : 0);
      return stroke < ink.strokeTags.count() && ink.strokeTags[stroke] != NoStrokeTag;
    }
  };

  template <bool Horizontal>
  static f64 lineCost(Context& ctx, ParamGraph682* object, const ProcessedInk& ink, const LineSegment* all, u32 i,
                      u32 j, const u8* mask, f64 unit) {
    Price price{*static_cast<Member*>(object), ink, all, mask, Horizontal, unit};
    if (!price.assembler.reserveSums(ctx, j - i + 1)) return -1;
    price.begin(i);
    for (u32 segment = i; segment <= j; segment++) price.add(segment);
    return price.costUpTo(j);
  }

  Member& self() { return static_cast<Member&>(*this); }

  TextLineCut cut_;
};

}  // namespace tavorine
