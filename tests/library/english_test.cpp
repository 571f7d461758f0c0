// What the shipped English files make of real ink, beside the shipped bundle. The ink of both samples leaves it open
// what they say. All numbers hold for x86-64 and 32-bit ARM, and change when the files are made anew.
#include "component.h"
#include "families/labeled_resource.h"
#include "labelled_ink.h"
#include "library_fixture.h"
#include "recognizer/resource_list.h"

namespace tavorine {
namespace {

class EnglishTest : public LibraryTest {
 protected:
  host::Object shipped(const std::string& file) { return engine.loadFile(TAVORINE_SOURCE_DIR "/models/" + file); }
  std::string read(host::Object& english, const std::string& sample) {
    host::Object reader = engine.create(TypeId::FullRecognizer);
    EXPECT_TRUE(engine.addResource(reader, bundle) && engine.addResource(reader, english));
    for (const Stroke& stroke : readInk(TAVORINE_SOURCE_DIR "/samples/" + sample + ".txt")) {
      EXPECT_TRUE(engine.input(reader).stroke<f32>(stroke));
    }
    EXPECT_TRUE(engine.run(reader));
    return engine.candidates(reader).at(0).text;
  }

  host::Object bundle = shipped("latin_words.res");
  host::Object forWords = shipped("english.res"), forLines = shipped("english_lines.res");
};

TEST_F(EnglishTest, wordsTellWhatFollows) {
  EXPECT_EQ(read(forLines, "question"), "Is that a house on the island?");
  EXPECT_EQ(read(forWords, "question"), "Is that a house on the is land?");

  Context& ctx = engine.ctx;
  auto& lexicon =
      *static_cast<LabeledResource*>(asResourceList(ctx, forLines.get())->firstOfFamily(ctx, TypeId::Lexicon));
  CostTable* costs = lexicon.createCostTable(ctx, ClassifierKind::Ink);
  u64 checksum = 0;
  for (u32 state = 0; state < lexicon.stateCount(ctx); state++) {
    const u8 previous = u8(state % lexicon.classCount(ctx));
    checksum = (checksum ^ u32(lexicon.wordCostAfterClass(ctx, costs, previous, state))) * 0x100000001B3;
  }
  lexicon.freeCostTable(ctx, costs);
  EXPECT_EQ(checksum, 16479930229397182411u);
}

TEST_F(EnglishTest, numbersKeepTheirMarks) {
  EXPECT_EQ(read(forWords, "date"), "05/03/94");
  EXPECT_EQ(read(forLines, "date"), "05/03/94");
}

}  // namespace
}  // namespace tavorine
