// The inputs that the fuzzer starts from, besides the stored forms that other tests sweep. Here they are only run.
#include <gtest/gtest.h>

#include <random>

#include "component.h"
#include "host/archive_stream.h"
#include "ink/samples/archive.h"
#include "stock.h"
#include "support/stored_form_sweep.h"

// C linkage carries no parameter types, so the linker would not notice if this differed from the
// definition.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size);

namespace tavorine::fuzz {
namespace {

/// What goes wrong ends the program.
void tryAndKeep(const Bytes& input) {
  // Kept before it is run, because an input that ends the program never gets to the next line.
  keepAsSeed(input);
  LLVMFuzzerTestOneInput(input.data(), input.size());
}

TEST(FuzzSeeds, StoredResources) {
  for (const Bytes& stored : stock().classifiers) tryAndKeep(stored);
  for (const Bytes& stored : stock().others) tryAndKeep(stored);
}

TEST(FuzzSeeds, StoredPartsThatNoOtherTestSweeps) {
  TestEngine engine{TavorineHWR};
  host::Object bundle = engine.load(stock().classifiers[2]), reading = makeRecognitionFilter(engine, bundle);
  tryAndKeep(engine.save(reading).value());
}

TEST(FuzzSeeds, InkArchives) {
  TestEngine engine{TavorineHWR};
  Context& ctx = engine.ctx;
  Owned<InkSample> sample = create<InkSample>(ctx);
  // x and y lie interleaved, each 4 bytes from the next of its kind, so the stroke goes from (1,
  // 2) to (300, -4).
  const i16 numbers[] = {1, 2, 300, -4};
  const auto& input = *interfaceOf<ShortInkInput<i16>>(ctx, sample.get(), InkInputShortI16);
  ASSERT_TRUE(sample->setSampleText(ctx, "lo", 2) && input.setGuideByGap(ctx, sample.get(), 1, 2, 3, 4) &&
              input.addStroke(ctx, sample.get(), numbers, 4, numbers + 1, 4, 2));
  for (const u8 isOld : {0, 1}) {
    host::MemoryArchive stream;
    Owned<InkArchive> archive = create<InkArchive>(ctx, 0u, &stream, isOld);
    const u16 labels[] = {'l', 'o'};
    ASSERT_TRUE((!isOld || archive->addArchiveLabels(ctx, labels, 2)) && archive->addArchivedSample(ctx, sample.get()));
    // Destroyed before the bytes are taken, so that whatever the archive writes on its way out is
    // in them.
    archive.reset();
    tryAndKeep(stream.bytes());
  }
}

TEST(FuzzSeeds, Grammars) {
  for (const std::string_view text : {
           "#\nl(o|v)+ ?[l-v]*",
           "#000002@\n+lo\n+vol o\nd=[0-9]\nd={d}|x\n({words}[ -]?)+{d}?\n?lo vol o7",
           "#110102@\n\\p{Lu}\\p{Lower}*.%$[^a-c\\]]{#1}\\.\n?Lo.",
           "#00~000B\nn=[lov]+\n{n}(@{n})?(\\.{n})*|ö|لا|\U000F000C\n?l@o.v",
       }) {
    tryAndKeep({text.begin(), text.end()});
  }
}

TEST(FuzzSeeds, Sessions) {
  std::mt19937 random(1);
  for (u8 classifier = 0; classifier < stock().classifiers.size(); classifier++) {
    for (const u8 recognizer : {0, 1}) {
      // The first bytes stand in the order in which Session::play draws them: recognizer,
      // classifier, wanted bits. 0x87 is 128 + 7, which asks for settings and the first three
      // other resources, and leaves guide and ink on, since their bits switch them off.
      constexpr u8 WithSettingsAndSpelling = 0x87;
      Bytes choices = {recognizer, classifier};
      if (recognizer == 0) choices.push_back(WithSettingsAndSpelling);
      // Small numbers mean the usual, and get further.
      while (choices.size() < 300) choices.push_back(u8(random() % (random() % 2 ? 256 : 4)));
      // Classifier 0 runs with recognizer 0, classifier 1 with recognizer 1, and classifier 2 is
      // only kept; then the pattern repeats.
      classifier % 3 == recognizer ? tryAndKeep(choices) : keepAsSeed(choices);  // to run all would take long
    }
  }
}

}  // namespace
}  // namespace tavorine::fuzz
