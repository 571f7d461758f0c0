/*
 * Fills feature tables with one row for each example or pair, by loading an ink into a reader and
 * copying the vectors it gives. Examples are shared out among threads that each have a reader,
 * while pairs go through the first reader alone. Both load an ink again only when its index
 * changes.
 */
#include "train/letters/examples.h"

#include <algorithm>
#include <thread>

#include "train/distortion.h"
#include "train/letters/model_file.h"

namespace tavorine::train {

ExampleReader::ExampleReader() {
  for (u32 i = 0; i < ThreadCount; i++) readers_.push_back(std::make_unique<FeatureReader>());
}

void ExampleReader::read(std::span<const LabelledInk> inks, std::span<const Example> examples, f32 strength, u64 seed,
                         FeatureTable& out) {
  out.groups.resize(std::size(usedGroups));
  for (u32 i = 0; i < out.groups.size(); i++) out.groups[i].width = readers_[0]->vector(usedGroups[i]).size();
  out.resize(examples.size());
  const auto readShare = [&](u32 thread) {
    FeatureReader& reader = *readers_[thread];
    u32 loaded = u32(inks.size());
    for (size_t i = 0; i < examples.size(); i++) {
      const Example& example = examples[i];
      // An ink belongs to one thread, such as ink 6 to thread 2, so each row has a single writer
      // and needs no lock.
      if (example.ink % ThreadCount != thread) continue;
      if (example.ink != loaded) {
        std::vector<Stroke> strokes = inks[example.ink].strokes;
        // Seed and index alone fix the distortion, so examples of one ink agree within a call even
        // when they lie apart.
        Random random(seed << 32 | example.ink);
        if (strength > 0) distort(strokes, strength, random);
        reader.load(strokes);
        loaded = example.ink;
      }
      reader.readSegment(example.first, example.end);
      for (u32 j = 0; j < out.groups.size(); j++) {
        std::ranges::copy(reader.vector(usedGroups[j]), out.groups[j].row(i));
      }
      out.labels[i] = example.label;
    }
  };
  // The threads join when this vector is destroyed, so the table is complete on return.
  std::vector<std::jthread> threads;
  for (u32 thread = 0; thread < ThreadCount; thread++) threads.emplace_back(readShare, thread);
}

void ExampleReader::readPairs(std::span<const LabelledInk> inks, std::span<const StrokePair> pairs, FeatureTable& out) {
  FeatureReader& reader = *readers_[0];
  u32 loaded = u32(inks.size());
  for (size_t i = 0; i < pairs.size(); i++) {
    const StrokePair& pair = pairs[i];
    if (pair.ink != loaded) reader.load(inks[pair.ink].strokes);
    loaded = pair.ink;
    const std::span<const i16> vector = reader.pairVector(pair.a, pair.b);
    // The width is known only from the first vector; without pairs the table stays as it was.
    if (i == 0) {
      out.groups = {{.width = vector.size(), .values = {}}};
      out.resize(pairs.size());
    }
    std::ranges::copy(vector, out.groups[0].row(i));
    out.labels[i] = pair.belongTogether;
  }
}

}  // namespace tavorine::train
