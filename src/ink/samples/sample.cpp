/*
 * Records the calls of an ink input as a list of items and stores them together with the sample's
 * text. A guide is kept whole in its item, while a stroke's points go to `runs_` and the item
 * holds only the run's number, so the two lists must be filled and emptied together. Sizing and
 * saving go through the same `write`, which keeps them in step; `loadInkSample` reads the same
 * layout and also the older forms of the text. The tables at the end offer the input for three
 * coordinate types.
 */
#include "ink/samples/sample.h"

#include "core/labels/text_services.h"
#include "core/object/stored_fields.h"
#include "core/object/stored_form.h"
#include "core/unicode/utf8.h"
#include "families/classifier_resource.h"
#include "tavorine/ink_input.h"

namespace tavorine {

// ---- input ----

namespace {

using Item = InkSampleItem;

// `kind` and the union member must always be set as a pair, because `storedGuide` chooses the
// member by `kind` alone.
Item itemOfRun(u16 run) {
  return {.kind = Item::Stroke, .run = run};
}
// The overloads choose the kind from the guide's type, so the input templates need no case for
// each T.
Item itemOf(SampleGuideByKind<i16> guide) {
  return {.kind = Item::ByKindI16, .byKindI16 = guide};
}
Item itemOf(SampleGuideByKind<i32> guide) {
  return {.kind = Item::ByKindI32, .byKindI32 = guide};
}
Item itemOf(SampleGuideByKind<f32> guide) {
  return {.kind = Item::ByKindF32, .byKindF32 = guide};
}
Item itemOf(SampleGuideByGap<i16> guide) {
  return {.kind = Item::ByGapI16, .byGapI16 = guide};
}
Item itemOf(SampleGuideByGap<i32> guide) {
  return {.kind = Item::ByGapI32, .byGapI32 = guide};
}
Item itemOf(SampleGuideByGap<f32> guide) {
  return {.kind = Item::ByGapF32, .byGapF32 = guide};
}

}  // namespace

// With `keep` set the lists are emptied but their storage stays for the next sample; otherwise it
// is given back.
bool InkSample::resetInput(Context&, i32 keep) {
  text_.release();
  if (keep) {
    clearPointRunList(runs_);
    items_.clear();
  } else {
    runs_ = {};
    items_.release();
  }
  return true;
}

bool InkSample::reserveItem(Context& ctx) {
  // Testing for equality is enough: items are added one at a time, and loading refuses a larger
  // count.
  if (items_.count() == MostItems) return ctx.fail(ErrorCapacityExhausted, MostItems);
  return items_.reserve(ctx, items_.count() + 1);
}

bool InkSample::appendItem(Context& ctx, const Item& item) {
  return reserveItem(ctx) && items_.append(ctx, item);
}

template <class T>
bool InkSample::setGuideByGap(Context& ctx, T x, T top, T width, T gap) {
  return appendItem(ctx, itemOf(SampleGuideByGap<T>{x, top, width, gap}));
}

template <class T>
bool InkSample::setGuideByKind(Context& ctx, u32 kind, T baseline, T third, T height) {
  // The order differs from the parameters: the struct has `height` second and `third` last. `kind`
  // is kept in 16 bits.
  return appendItem(ctx, itemOf(SampleGuideByKind<T>{baseline, height, u16(kind), third}));
}

template <class T>
bool InkSample::addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
  // The point count is stored as a u16, so 65535 is the most a stroke can have. A count of 0 or
  // less passes, needs no buffers and records an empty stroke.
  if (count > i32(MostStrokePoints)) return ctx.fail(ErrorCapacityExhausted, u32(count));
  if (count > 0 && (!xs || !ys)) return ctx.fail(ErrorBadBuffer);
  // Room for the item comes first. If it were sought after the run was added, a failure would
  // leave a run that no item refers to.
  if (!reserveItem(ctx) || !appendRun<T>(ctx, runs_, xs, xStride, ys, yStride, count)) return false;
  // Each run belongs to one stroke item, so there are at most `MostItems` runs and the number fits
  // into 16 bits.
  items_.appendReserved(itemOfRun(u16(runs_.count() - 1)));
  return true;
}

// ---- the text ----

bool InkSample::setSampleText(Context& ctx, const char* text, u32 length) {
  if (length > MostTextBytes) return ctx.fail(ErrorCapacityExhausted, length);
  if (length != 0 && !ctx.isReadable(text, length)) return ctx.fail(ErrorBadBuffer, text);
  Array<char> copy;
  // The copy is complete before the old text is replaced, so a failed allocation leaves the old
  // text in place.
  if (!copy.assign(ctx, std::span(text, length))) return false;
  text_ = std::move(copy);
  return true;
}

bool InkSample::textFitsAlphabet(Context& ctx, const Object* resource) const {
  if (!ctx.isInstanceOf(resource, ClassifierResource::typeId)) return ctx.fail(ErrorArgumentMismatch, resource);
  // An empty text fits any classifier resource, even one without a label set.
  if (text_.empty()) return true;
  const HostAlphabet* alphabet = static_cast<const ClassifierResource*>(resource)->labelSet.get();
  const TextRef all = utf8Text(ctx, text());
  TextCursor cursor;
  if (!alphabet || !tavorine::statics<HostTextIterator>(ctx).startCursor(ctx, &all, &cursor)) return false;
  // Goes by grapheme clusters, not code points: a letter with a combining accent is looked up as
  // one character. The first cluster without a label decides, and that false comes without a call
  // of `ctx.fail`, unlike the one for a wrong object.
  while (advanceGraphemeCluster(ctx, cursor) != 0) {
    if (alphabet->labelOfText(ctx, cursor) == LabelNone) return false;
  }
  return true;
}

// ---- stored form: the number of items, each with its kind, then the text behind its length ----

namespace {

/// Nothing for an item that is no guide.
template <class Form, class AnyItem>
bool storedGuide(Form& form, AnyItem& item) {
  // The same code serves sizing, writing and reading, so the order of the fields here is the
  // stored format and cannot change without a new version.
  const auto byKind = [&](auto& guide) {
    return storedNumbers(form, guide.baseline, guide.height, guide.kind, guide.third);
  };
  const auto byGap = [&](auto& guide) { return storedNumbers(form, guide.x, guide.top, guide.width, guide.gap); };
  // clang-format off
  switch (item.kind) {
    case Item::ByKindI16: return byKind(item.byKindI16);
    case Item::ByKindI32: return byKind(item.byKindI32);
    case Item::ByKindF32: return byKind(item.byKindF32);
    case Item::ByGapI16: return byGap(item.byGapI16);
    case Item::ByGapI32: return byGap(item.byGapI32);
    case Item::ByGapF32: return byGap(item.byGapF32);
    // Other kinds count as done, so a loaded item of such a kind is kept and its kind is written
    // back on saving.
    default: return true;
  }
  // clang-format on
}

template <class Form>
bool writeStroke(Form& form, std::span<const Point<i32>> points) {
  // The points go out as one flat row x, y, x, y, which needs `Point<i32>` to be two i32 without
  // padding. This is not the compact form of point_runs.h, so the points come back unchanged.
  return form.number(u16(points.size())) &&
         form.values(std::span(reinterpret_cast<const i32*>(points.data()), 2 * points.size()));
}

/// Appends one run, or none.
bool readStroke(FormReader& form, PointRunList& runs) {
  const u32 before = runs.points.count();
  u16 count;
  if (!form.number(count) || !reservePointRunList(form.ctx, runs, u64(before) + count, runs.count() + 1)) return false;
  // The values land in the reserved room behind the last point. The count grows only after that,
  // so a failed read leaves the list as it was.
  if (!form.values(std::span(reinterpret_cast<i32*>(runs.points.end()), 2u * count))) return false;
  runs.points.resizeForOverwriteReserved(before + count);
  runs.ends.appendReserved(before + count);
  return true;
}

/// A positive length counts indices of one byte. From version 257 on a negative one counts those of two.
bool readIndexedText(FormReader& form, i16 length, std::span<const u16> labels, Array<char>& text) {
  // The length is signed here: a stored 65533 arrives as -3 and means three indices of two bytes
  // from version 257 on, but no text before that.
  const i32 count = length >= 0 ? length : form.version >= 257 ? -length : 0;
  for (i32 i = 0; i < count; i++) {
    u16 index;
    if (!(length < 0 ? form.number(index) : form.numberAs<u8>(index))) return false;
    u8 bytes[MaxUtf8Length];
    const u32 size = index < labels.size() ? encodeUtf8(labels[index], bytes) : 0;
    // An index past the end of `labels` gives size 0 and fails. The limit is on UTF-8 bytes, so
    // with characters of three bytes it is reached after 21845 of them.
    if (size == 0 || text.count() + size > InkSample::MostTextBytes) return form.ctx.fail(ErrorBadFormat, index);
    if (!text.appendAll(form.ctx, {reinterpret_cast<const char*>(bytes), size})) return false;
  }
  return true;
}

}  // namespace

// The 16-bit casts lose nothing, as input and loading both keep to the limits of the class.
template <class Form>
bool InkSample::write(Form& form) const {
  const auto writeItem = [&](const Item& item) {
    return form.number(item.kind) &&
           (item.kind == Item::Stroke ? writeStroke(form, runs_.sequence(item.run)) : storedGuide(form, item));
  };
  return form.number(u16(items_.count())) && std::ranges::all_of(items_, writeItem) &&
         form.number(u16(text_.count())) && form.values(text_.all());
}

u32 InkSample::inkSampleSize(Context& ctx) const {
  u32 size = 0;
  // The sizer adds up into `size` without a stream. A failure discards the partial sum.
  FormSizer form(ctx, &size, formatVersion);
  return write(form) ? size : 0;
}

bool InkSample::saveInkSample(Context& ctx, StreamWriter* writer) const {
  FormWriter form(ctx, writer, formatVersion);
  return write(form);
}

bool InkSample::loadInkSample(Context& ctx, StreamReader* reader, u32 storedVersion, u32, std::span<const u16> labels) {
  resetInput(ctx, 1);
  FormReader form(ctx, reader, storedVersion);
  u16 count, length;
  if (!form.number(count)) return false;
  // Each item takes at least its kind, so a count the stream cannot hold is refused before memory
  // is reserved for it.
  if (count > MostItems || !form.canHold(count, sizeof(Item::Kind))) return ctx.fail(ErrorBadFormat, count);
  if (!items_.reserve(ctx, count)) return false;
  while (items_.count() < count) {
    // The number that the next run will get, so it must be taken before `readStroke` appends. For
    // a guide, its fields take over this place in the union.
    Item item = {.run = u16(runs_.count())};
    if (!form.number(item.kind)) return false;
    if (!(item.kind == Item::Stroke ? readStroke(form, runs_) : storedGuide(form, item))) return false;
    items_.appendReserved(item);
  }
  Array<char> text;
  if (!form.number(length)) return false;
  // From version 259 on `length` counts bytes of UTF-8; before that the same 16 bits are a signed
  // count of indices.
  if (!(storedVersion >= 259 ? form.array(text, length) : readIndexedText(form, i16(length), labels, text)))
    return false;
  text_ = std::move(text);
  return true;
}

// ---- tables ----

namespace {

// Naming the members here also instantiates their templates, whose bodies are in this file, for
// the types used below.
template <class T>
constexpr ShortInkInput<T> sampleInput = {
    .resetInput = slot<&InkSample::resetInput>,
    .setGuideByGap = slot<&InkSample::setGuideByGap<T>>,
    .setGuideByKind = slot<&InkSample::setGuideByKind<T>>,
    .addStroke = slot<&InkSample::addStroke<T>>,
};

}  // namespace

// The empty entry marks the end, since the header declares the array without a length.
constinit const InterfaceEntry InkSample::interfaces[] = {{InkInputShort, &sampleInput<f32>},
                                                          {InkInputShortI32, &sampleInput<i32>},
                                                          {InkInputShortI16, &sampleInput<i16>},
                                                          {}};

// `write` puts no version into the stream. A caller has to keep the one from `inkSampleVersion`
// with the data and hand it back as `storedVersion`.
constinit const InkSample::Statics InkSample::statics = {
    .setSampleText = slot<&InkSample::setSampleText>,
    .sampleHasItems = slot<&InkSample::sampleHasItems>,
    .textFitsAlphabet = slot<&InkSample::textFitsAlphabet>,
    .loadInkSample = slot<&InkSample::loadInkSample>,
    .inkSampleVersion = [](Context&) { return formatVersion; },
    .inkSampleSize = slot<&InkSample::inkSampleSize>,
    .saveInkSample = slot<&InkSample::saveInkSample>,
};

}  // namespace tavorine
