// A model that reads joined writing drawn in code, for tests that run ink through the segment classifier.
//
//   host::Object model = makeSmallSegmentModel(engine);     // a classifier resource of type 309
//   for (const auto& stroke : joinedText("nil lin")) input.stroke<f32>(stroke);
//
// It knows "i", "n" and "l". Each is a way up from the base line and back, so that a word is one stroke. Its network
// tells which example the ink is nearest to: a letter, a dot, or one of the wrong cuts, which have labels without text.
#pragma once

#include "classifiers/segment/segment_networks.h"
#include "classifiers/segment/stroke_tracer.h"
#include "support/small_ink_model.h"

namespace tavorine {

/// A stroke for each word; with `withDots` those of the letters "i" follow when the word is written.
inline DrawnInk joinedText(std::string_view text, f32 baseline = 300, bool withDots = false) {
  // In hundredths of the body's height, upwards.
  static const std::map<char, DrawnStroke> corners = {{'i', {{50, 100}, {100, 0}}},
                                                      {'n', {{5, 95}, {60, 105}, {115, 95}, {120, 0}}},
                                                      {'l', {{80, 120}, {85, 190}, {50, 210}, {20, 170}, {100, 0}}}};
  DrawnInk ink, dots;
  f32 x = 0;
  bool isInWord = false;
  for (const char letter : std::string(text) + ' ') {
    if (letter == ' ') {
      if (withDots) ink.insert(ink.end(), dots.begin(), dots.end());
      dots.clear();
      x += 300;
      isInWord = false;
      continue;
    }
    if (!std::exchange(isInWord, true)) ink.push_back({{x, baseline}});
    if (letter == 'i') dots.push_back({{x + 50, baseline - 150}});
    for (const auto [right, up] : corners.at(letter)) {
      const auto from = ink.back().back();
      for (f32 part = 0.125f; part <= 1; part += 0.125f) {
        ink.back().push_back({from.x + (x + right - from.x) * part, from.y + (baseline - up - from.y) * part});
      }
    }
    x = ink.back().back().x;
  }
  return ink;
}

namespace small_segment_model {

constexpr u8 LongestLetter = 3;
enum Class : u32 { LetterCount = 3, Dot = LetterCount, FirstWrongCut };

/// By class. A dot is among the wrong cuts too, since its own class takes no part in the softmax.
inline small_ink_model::Examples takeExamples(Context& ctx, const SegmentClassifierResource& resource) {
  constexpr std::string_view AllPairs = "inllnnilii";
  DrawnInk drawing = joinedText(AllPairs, 0);
  drawing.push_back({{0, 0}});
  WideSequenceList ink;
  InkTrace trace;
  SegmentFeatures features;
  if (!copyInk(ctx, drawing, ink) || !StrokeTracer().trace(ctx, ink, 0, 2, {}, trace) ||
      !features.init(ctx, resource, 0)) {
    return {};
  }
  const auto exampleOf = [&](std::span<const Point<f32>> points) {
    PointSequenceList whole;
    openPointSequence(ctx, whole);
    for (const auto [x, y] : points) appendSequencePoint(ctx, whole, i16(x), i16(y));
    features.measure(ctx, whole);
    std::vector<f32> example;
    for (const i16 value : features.vector(TrajectoryFeatures)) example.push_back(f32(value) / OneQ10);
    return example;
  };
  // Every letter has two positions.
  small_ink_model::Examples examples;
  for (i32 letter = 0; letter < i32(LetterCount); letter++)
    examples.push_back(exampleOf(trace.pointsOf(2 * letter, 2 * letter + 1)));
  examples.resize(FirstWrongCut + 1, exampleOf(trace.strokes.sequence(1)));
  for (i32 last = 0; last < trace.positionCount(); last++) {
    for (i32 first = std::max(last - LongestLetter + 1, 0); first <= last; first++) {
      if (first % 2 != 0 || last != first + 1) examples.push_back(exampleOf(trace.pointsOf(first, last)));
    }
  }
  return examples;
}

/// Each output is higher the nearer the ink is to its example; that of the dot is above 0 only close to it.
inline Owned<WeightBlob> nearestOf(Context& ctx, const small_ink_model::Examples& examples, u32 constantInput) {
  const auto weightOf = [&](u32 output, u32 input) {
    const std::vector<f32>& example = examples[output - 1];
    f32 square = 0;
    for (const f32 value : example) square += value * value;
    if (output - 1 == Dot) square *= 1.75f;
    return (2 * example[input] - (input == constantInput ? square : 0)) / 2;
  };
  const NetworkShape shape = {.networkTag = SegmentNetworks::IgnoresContext | 1,
                              .inputCount = u32(examples[0].size()),
                              .outputCount = u32(examples.size()) + 1};
  return small_ink_model::blobOf(ctx, {shape, weightOf, {}});
}

}  // namespace small_segment_model

/// All labels are plain letters of one shape; label N is ink without text.
inline bool fillSegmentClasses(Context& ctx, SegmentClassifierResource& resource, u8 longestLetter) {
  const u32 count = resource.labelCount(ctx);
  std::vector<i8> group(count + 3, 0), shape(count + 3, 0), none(count + 3, -1);
  group[count] = 1;
  const u32 groupValues[] = {u32(LabelCategory::Plain), u32(LabelCategory::Gap)}, codes[] = {0};
  const ShapeBand bands[] = {{0, 1, 0}};
  const u8 reliable[] = {1};
  resource.spanHighMax = longestLetter;
  return resource.labelSpanLow.assign(ctx, resource.outputCount, 1) &&
         resource.labelSpanHigh.assign(ctx, resource.outputCount, longestLetter) &&
         resource.compactModel.build(ctx, {groupValues, group, shape, none, codes, bands, reliable});
}

/// The engine must know the networks and the resource.
inline host::Object makeSmallSegmentModel(host::Engine& engine) {
  using namespace small_segment_model;
  Context& ctx = engine.context();
  host::Object object = engine.create(SegmentClassifierResource::typeId);
  SegmentClassifierResource& resource = *object.as<SegmentClassifierResource>();
  resource.featureFlags = 0x0012;  // short path, whole ink
  resource.featureSizeA = 12;
  resource.featureSizeB = 16;
  resource.featureSizeC = 8;
  resource.featureSizeD = small_ink_model::FractionBits;
  const small_ink_model::Examples examples = takeExamples(ctx, resource);
  resource.outputCount = u16(examples.size());
  resource.networksA[TrajectoryFeatures] =
      nearestOf(ctx, examples, small_ink_model::constantInputOf(resource, TrajectoryFeatures));
  // A piece is what is short.
  const auto pieceWeight = [](u32 output, u32 input) {
    return output != 2 ? 0 : input == 0 ? -7.0f : input == 5 ? -8.0f : 0;
  };
  resource.baseNetwork =
      small_ink_model::blobOf(ctx, {{.networkTag = 1, .inputCount = 16, .outputCount = 3}, pieceWeight, {}});
  resource.baseFactors[0] = resource.baseFactors[1] = resource.baseFactors[2] = 1;
  resource.scoreFactorA = resource.workingFactorA = 0.5f;
  resource.workingFactorB = -(resource.scoreFactorB = 10);
  std::ranges::copy(std::initializer_list<f32>{0.2f, 10, 1, 5, 1, -5}, resource.scoreParams);

  std::vector<host::AlphabetEntry> entries = {
      {.text = "i"}, {.text = "n"}, {.text = "l"}, {.reserved = true, .role = &HostAlphabet::reservedLabel2}};
  entries.resize(examples.size(), {.reserved = true});
  entries.push_back({.text = "\n"});
  resource.labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  return fillSegmentClasses(ctx, resource, LongestLetter) ? std::move(object) : host::Object();
}

}  // namespace tavorine
