/*
 * Builds a row of child classifiers and steps them one after the other, so that their positions
 * join into a single run. The bound resources and the mode choose one resource, and addChild makes
 * each child from it with the same pipeline, flags and label filter; without a mode there is no
 * resource and no child. configureStepping leaves the step size in the pipeline's settleLag, which
 * classifyInk then reads. After each step noteUnits updates unitOfPosition_, whose length is the
 * number of positions available so far and thereby the base of the next child. A reset drops mode,
 * children and positions, but keeps resources, filter and flags.
 */
#include "classifiers/composite/composite.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "resources/alphabetic_ink_resource.h"
#include "resources/ideographic_ink_resource.h"
#include "resources/ideographic_mixed_resource.h"
#include "resources/label_filter_resource.h"
#include "resources/segment_resource.h"
#include "tavorine/ink_input.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

// Used where the pipeline's own setting is negative.
constexpr i32 UsualStepSize = 20, UsualWordSpan = 20;

/// The longest character that a resource for ink knows, in positions.
i32 longestSegmentOf(Context& ctx, ClassifierResource* resource) {
  if (ctx.isInstanceOf(resource, TypeId::IdeographicInkResource)) {
    return static_cast<ClassifierResource517*>(resource)->spanHighMax;
  }
  if (ctx.isInstanceOf(resource, TypeId::SegmentClassifierResource)) {
    return static_cast<SegmentClassifierResource*>(resource)->spanHighMax;
  }
  if (ctx.isInstanceOf(resource, TypeId::AlphabeticInkResource)) {
    return static_cast<ClassifierResource514*>(resource)->spanHighMax;
  }
  // Other resources count as one position long, so that spans derived from this are never zero.
  return 1;
}

/// Whether a resource reads ideographs, and leaves it to the language where words end.
bool hasLooseWords(Context& ctx, ClassifierResource* resource) {
  if (ctx.isInstanceOf(resource, TypeId::IdeographicInkResource)) {
    return !static_cast<ClassifierResource517*>(resource)->costTermMode;
  }
  if (ctx.isInstanceOf(resource, TypeId::IdeographicMixedResource)) {
    return !static_cast<ClassifierResource516*>(resource)->penaltyMode;
  }
  return false;
}

}  // namespace

// ---- resources and mode ----

bool CompositeRecognizer::bindResources(Context& ctx, ClassifierResource* first, ClassifierResource* second,
                                        ClassifierResource* third) {
  // Sorted into a local set first: when a resource is refused, the earlier binding and the
  // children made from it stay as they were.
  BoundResources sorted;
  for (ClassifierResource* resource : {first, second, third}) {
    if (resource && !sorted.put(ctx, resource)) return false;
  }
  // The children read from a resource that may end once it is not bound.
  if (sorted != bound_ && !children_.empty()) resetClassifierInput(ctx, 1);
  bound_ = sorted;
  return true;
}

// Null as long as no mode is set, which callers take as not being ready.
ClassifierResource* CompositeRecognizer::chosenResource() const {
  return mode_ == Mode::Mixed ? bound_.mixed : mode_ == Mode::Ink ? bound_.forInk() : nullptr;
}

// Answers only if each child reports the chosen resource as its own; a single one that differs
// makes the call fail.
ClassifierResource* CompositeRecognizer::getClassifierResource(Context& ctx) {
  ClassifierResource* resource = chosenResource();
  if (!resource) return nullptr;
  for (const Child& child : children_) {
    if (child.recognizer->getClassifierResource(ctx) != resource) return ctx.fail(ErrorNotImplemented, resource);
  }
  return resource;
}

// The first successful call settles the mode until the next reset. Asking for Mixed later while in
// Ink succeeds but changes nothing, whereas asking for Ink while in Mixed fails, since a mixed
// classifier already stands for both kinds of input.
bool CompositeRecognizer::setInputMode(Context& ctx, u32 flags) {
  const Mode wanted = bound_.mixed && prefersMixedResource(flags) ? Mode::Mixed : Mode::Ink;
  if (wanted == Mode::Ink && !bound_.forInk()) return ctx.fail(ErrorNoTarget);
  if (wanted == Mode::Ink && mode_ == Mode::Mixed) return ctx.fail(ErrorInvalidOperation, flags);
  if (mode_ == Mode::None) mode_ = wanted;
  return true;
}

// The flags are kept before the children are told, because addChild hands them to children made
// later. The first child that refuses ends the round, and those after it are not told.
bool CompositeRecognizer::setRecognizerFlags(Context& ctx, u32 flags) {
  flags_ = flags;
  return std::ranges::all_of(children_, [&](Child& child) { return child.recognizer->setRecognizerFlags(ctx, flags); });
}

bool CompositeRecognizer::setLabelFilter(Context& ctx, LabelFilterResource* filter) {
  filter_ = filter;  // the old one may end
  return std::ranges::all_of(children_, [&](Child& child) { return child.recognizer->setLabelFilter(ctx, filter); });
}

// The last child decides if there is one, and a child without this operation allows everything.
// Before there are children the filter is asked directly with the label's text: without a filter
// or a mode all labels pass, while a label out of range or without text is refused.
bool CompositeRecognizer::isLabelAllowed(Context& ctx, Label label) {
  if (!children_.empty()) {
    CharacterRecognizer& last = *children_.last().recognizer;
    return !last.has(&Methods::isLabelAllowed) || last.isLabelAllowed(ctx, label);
  }
  const ClassifierResource* resource = chosenResource();
  if (!filter_ || !resource) return true;
  OwnedText text(ctx);
  if (label >= resource->labelCount(ctx) || !resource->labelSet->textOfLabel(ctx, label, text)) return false;
  const TextCursor cursor = wholeTextCursor(utf8Text(ctx, text));
  return filter_->isTextAllowed(ctx, &cursor);
}

// ---- children ----

Class* CompositeRecognizer::childClass(Context& ctx, bool forText) {
  ClassifierResource* resource = chosenResource();
  if (mode_ == Mode::Ink && forText) return ctx.classOf(TypeId::TypedTextClassifier);
  if (resource == bound_.segments) return resource->getClassifierClass(ctx);
  // The flag follows the resource only on this path; the returns for typed text and for a segment
  // resource leave it as it was.
  isIdeographic_ = hasLooseWords(ctx, resource);
  if (mode_ == Mode::Mixed) {
    return ctx.classOf(ctx.isInstanceOf(resource, TypeId::IdeographicMixedResource)
                           ? TypeId::IdeographicMixedClassifier
                           : TypeId::AlphabeticMixedClassifier);
  }
  return ctx.classOf(ctx.isInstanceOf(resource, TypeId::AlphabeticInkResource) ? TypeId::AlphabeticInkClassifier
                                                                               : TypeId::IdeographicInkClassifier);
}

CompositeRecognizer::Child* CompositeRecognizer::addChild(Context& ctx, bool forText) {
  if (!chosenResource()) return ctx.fail(ErrorNotReady, this);
  Owned<CharacterRecognizer> made(
      ctx, static_cast<CharacterRecognizer*>(ctx.types->newObject(ctx, childClass(ctx, forText))));
  if (!made) return nullptr;
  made->pipeline = pipeline;
  if (!made->attachClassifierResource(ctx, chosenResource()) || !made->setLabelFilter(ctx, filter_) ||
      !made->setRecognizerFlags(ctx, flags_)) {
    return nullptr;
  }
  // Not every child has this input interface, or the setter in it; those that lack it are used
  // without the word.
  const auto* input = interfaceOf<InkInput<f32>>(ctx, made.get(), InkInputFullToo);
  if (input && input->setInputValue && !input->setInputValue(ctx, made.get(), childWord_)) return nullptr;
  // The unit that is about to be added has the index unitCount_, so it becomes the child's first.
  Child child = {.recognizer = std::move(made),
                 .firstUnit = unitCount_,
                 .isTyped = mode_ == Mode::Ink && forText,
                 .isFreeText = groupKind_ == u32(InkGroupClass::Text),
                 .startsNewPart = wantsNewPart_};
  return children_.append(ctx, std::move(child)) ? &children_.last() : nullptr;
}

bool CompositeRecognizer::resetClassifierInput(Context& ctx, i32 keepBuffers) {
  if (pipeline && pipeline->consumer) pipeline->consumer->reset(ctx, keepBuffers);
  mode_ = Mode::None;
  children_.clear();
  groups_.clear();
  unitOfPosition_.clear();
  enabledLabels_.clear();
  if (!keepBuffers) {
    children_.release();
    groups_.release();
    unitOfPosition_.release();
    enabledLabels_.release();
  }
  unitCount_ = currentChild_ = steppedChildren_ = groupKind_ = 0;
  wantsNewPart_ = false;
  forgetAnswers();
  return true;
}

// A selection of -1 matches no segment, and costs without a key match no question, so the next
// ones are worked out anew.
void CompositeRecognizer::forgetAnswers() {
  selectedPosition_ = selectedSpan_ = -1;
  joinCost_ = breakCost_ = contextCost_ = {};
}

// ---- steps ----

void CompositeRecognizer::configureStepping(Context& ctx) {
  const auto setting = [this](SteppingWord word, i32 usual) {
    return pipeline->steppingSetting[word] < 0 ? usual : pipeline->steppingSetting[word];
  };
  if (mode_ != Mode::None) pipeline->settleLag = setting(StepSettleLag, UsualStepSize);
  if (mode_ == Mode::Mixed) {
    pipeline->segmentSpan = 1;
    pipeline->wordSpan = 0;
  } else if (mode_ == Mode::Ink) {
    constexpr i32 LongestSpan = 255;
    const i32 span = longestSegmentOf(ctx, chosenResource()), wanted = pipeline->steppingSetting[StepSegmentSpan];
    pipeline->wordSpan = bound_.segments ? setting(StepWordSpan, UsualWordSpan) : 2 * span;
    if (ctx.isInstanceOf(chosenResource(), TypeId::IdeographicInkResource)) {
      // Ideographic ink needs a step longer than its longest character: a span of 18 raises the
      // usual 20 to 22, a span of 10 leaves it at 20.
      pipeline->settleLag = std::max(pipeline->settleLag, span + 4);
    }
    pipeline->segmentSpan = wanted >= 1 && wanted <= LongestSpan ? wanted : std::max(span, 1);
  }
  // Must come last, as it overrides all of the above. A lag of 0 makes classifyInk pass a limit of
  // -1.
  if (flags_ & NoStepping) pipeline->settleLag = 0;
}

bool CompositeRecognizer::getInkVerticalExtent(Context& ctx, i32* top, i32* bottom) {
  *top = *bottom = 0;
  for (const Child& child : children_) {
    i32 ownTop, ownBottom;
    if (!child.recognizer->getInkVerticalExtent(ctx, &ownTop, &ownBottom)) return false;
    // The first child's values are taken over, not merged with the initial zeros, which would
    // stretch the extent to 0. Children at 100 to 180 and 90 to 170 give 90 to 180.
    const bool isFirst = &child == children_.begin();
    *top = isFirst ? ownTop : std::min(*top, ownTop);
    *bottom = isFirst ? ownBottom : std::max(*bottom, ownBottom);
  }
  return true;
}

// Children before the current one are done and are not prepared again. The lam-alef labels are
// looked up here because they depend on the label set of the chosen resource.
bool CompositeRecognizer::prepareRecognition(Context& ctx) {
  const ClassifierResource* resource = chosenResource();
  splitsLamAlef_ = mode_ == Mode::Mixed && ctx.isInstanceOf(resource, TypeId::AlphabeticMixedResource);
  if (splitsLamAlef_) lamAlef_ = LamAlefLabels::of(ctx, resource->labelSet.get());
  return std::ranges::all_of(children_.all().subspan(currentChild_),
                             [&](Child& child) { return child.recognizer->prepareRecognition(ctx); });
}

/// One step of the current child, up to the next multiple of the step size.
bool CompositeRecognizer::classifyInk(Context& ctx, i32, i32, u8* done) {
  *done = 1;
  if (children_.empty()) return true;
  forgetAnswers();  // positions may be scored anew
  // The answers of other children may depend on more than what they are remembered by, so none may be left unasked.
  const auto isAlphabeticInk = [&](const Child& each) {
    return ctx.isInstanceOf(each.recognizer.get(), TypeId::AlphabeticInkClassifier);
  };
  leastStepCost = std::ranges::all_of(children_, isAlphabeticInk) ? 0 : CostLowest;
  const i32 available = i32(unitOfPosition_.count()), stepSize = pipeline->settleLag;
  Child& child = children_[currentChild_];
  // True only at a child's first step. All children before it are done by then, so the positions
  // available are exactly those in front of it. Later steps must keep this base, even when the
  // last child gets more input.
  if (currentChild_ == steppedChildren_) {
    child.base = available;
    steppedChildren_++;
  }
  // The multiple is counted over all children, then made local to this one. With a step of 20, 45
  // positions available and a base of 30, the limit is 45 + 20 - 5 - 30 = 30, which is position 60
  // overall. From an exact multiple it goes a full step on.
  const i32 limit = stepSize <= 0 ? -1 : clampTo<i32>(i64(available) + stepSize - available % stepSize - child.base);

  const u16 pipelineFlags = pipeline->flags;
  // The flag is set for this child alone, unless it holds free text. The pipeline is shared, so
  // its flags are put back before a failure can return.
  pipeline->flags =
      u16((pipelineFlags & ~RecognitionPipeline::AltPath) | (child.isFreeText ? 0 : RecognitionPipeline::AltPath));
  const bool stepped = child.recognizer->classifyInk(ctx, limit, child.base, done);
  pipeline->flags = pipelineFlags;
  if (!stepped || !noteUnits(ctx, child)) return false;

  // The last child stays the current one: more input may come for it.
  if (*done && currentChild_ + 1 < children_.count()) {
    // Clearing `done` makes the caller come again, and that call steps the next child.
    currentChild_++;
    *done = 0;
  }
  return true;
}

// Brings unitOfPosition_ up to date with a child that has just been stepped. Its new length is the
// child's base plus its position count.
bool CompositeRecognizer::noteUnits(Context& ctx, const Child& child) {
  const u32 base = u32(child.base), end = base + u32(child.recognizer->getPositionCount(ctx));
  // Typed text stays as it was read; ink may have been cut otherwise.
  const u32 first = child.isTyped ? unitOfPosition_.count() : base;
  if (!unitOfPosition_.resize(ctx, end)) return false;
  for (u32 position = first; position < end; position++) {
    const i32 local = i32(position - base);
    ResultItem range{};
    CallerItemBuffer buffer = {&range, 1};
    // Keys 2 * local and 2 * local + 1 are the start and the end of one position, so the range
    // covers just that position.
    child.recognizer->getInputRange(ctx, 2 * local, 2 * local + 1, 0, &buffer);
    // The child counts its input from 0, hence firstUnit. The maximum keeps the entries from
    // falling within a child: with firstUnit 3 and local ends 1, 0, 2 they are 4, 4, 5. The first
    // position has none before it in this child and looks at no other.
    unitOfPosition_[position] =
        std::max(child.firstUnit + range.end.input, local > 0 ? unitOfPosition_[position - 1] : 0);
  }
  return true;
}

}  // namespace tavorine
