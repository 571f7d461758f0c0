// People do not write as the models' teachers did. The shipped files read the samples all the same when a word is
// written late, the page lies askew, or the pen rests.
#include "habits.h"
#include "host/resting_pen.h"
#include "library_fixture.h"

namespace tavorine {
namespace {

class WritingHabitsTest : public LibraryTest {
 protected:
  std::string read(const LabelledInk& ink) {
    constexpr f64 LeastStep = 0.5;
    if (!engine.clearInput(recognizer)) return "refused";
    for (const Stroke& stroke : ink.strokes) {
      if (!engine.input(recognizer).stroke<f32>(host::withoutRests<f32>(stroke, LeastStep))) return "refused";
    }
    if (ink.strokes.empty() && !engine.input(recognizer).text(ink.label)) return "refused";
    if (!engine.run(recognizer)) return "failed";
    const std::vector<host::Candidate> texts = engine.candidates(recognizer);
    return texts.empty() ? "" : texts[0].text;
  }

  host::Object words = engine.loadFile(TAVORINE_SOURCE_DIR "/models/latin_words.res"),
               english = engine.loadFile(TAVORINE_SOURCE_DIR "/models/english.res"),
               recognizer = engine.create(TypeId::FullRecognizer);
};

TEST_F(WritingHabitsTest, readsTheSamplesAsPeopleAlsoWriteThem) {
  ASSERT_TRUE(engine.addResource(recognizer, words) && engine.addResource(recognizer, english));
  const LabelledInk sentence = {"No one will see them.", "", readInk(TAVORINE_SOURCE_DIR "/samples/sentence.txt")};
  const LabelledInk page[] = {sentence, sentence, sentence};
  for (const char* habit :
       {"late=1", "late=3", "rest=400", "touched=1", "page=220", "tilt=-5", "heading=3", "page-late=3", "typed=0"}) {
    for (const LabelledInk& ink : writtenWith(habit, page)) EXPECT_EQ(read(ink), ink.label) << habit;
  }
  // The tap is read as a mark, but takes nothing with it.
  EXPECT_EQ(read(writtenWith("tap=100", page)[0]), sentence.label + ".");
  for (const char* typed : {"tonight", "12.5", "a.b@c.de", "well-known"}) EXPECT_EQ(read({typed, "", {}}), typed);
}

}  // namespace
}  // namespace tavorine
