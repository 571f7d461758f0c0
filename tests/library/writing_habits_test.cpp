// People do not write as the models' teachers did. The shipped files read the samples all the same when a word is
// written late, the page lies askew, or the pen rests.
#include "habits.h"
#include "host/resting_pen.h"
#include "library_fixture.h"

namespace tavorine {
namespace {

class WritingHabitsTest : public LibraryTest {
 protected:
  static std::string file(const std::string& name) { return TAVORINE_SOURCE_DIR "/" + name; }
  host::Object recognizerWith(std::initializer_list<const char*> models) {
    host::Object made = engine.create(TypeId::FullRecognizer);
    for (const char* model : models) {
      host::Object resource = engine.loadFile(file("models/") + model);
      EXPECT_TRUE(engine.addResource(made, resource)) << model;
    }
    return made;
  }

  /// The ink, and behind it what is typed.
  std::string read(host::Object& recognizer, std::span<const Stroke> ink, std::string_view typed = {}) {
    constexpr f64 LeastStep = 0.5;
    if (!engine.clearInput(recognizer)) return "refused";
    for (const Stroke& stroke : ink) {
      if (!engine.input(recognizer).stroke<f32>(host::withoutRests<f32>(stroke, LeastStep))) return "refused";
    }
    if (!typed.empty() && !engine.input(recognizer).text(typed)) return "refused";
    if (!engine.run(recognizer)) return "failed";
    const std::vector<host::Candidate> texts = engine.candidates(recognizer);
    return texts.empty() ? "" : texts[0].text;
  }

  const LabelledInk sentence = {"No one will see them.", "", readInk(file("samples/sentence.txt"))};
  const LabelledInk page[3] = {sentence, sentence, sentence};
};

TEST_F(WritingHabitsTest, readsTheSamplesAsPeopleAlsoWriteThem) {
  host::Object recognizer = recognizerWith({"latin_words.res", "english.res"});
  for (const char* habit :
       {"late=1", "late=3", "rest=2000", "touched=1", "page=220", "tilt=-5", "heading=3", "page-late=3"}) {
    for (const LabelledInk& ink : writtenWith(habit, page))
      EXPECT_EQ(read(recognizer, ink.strokes), ink.label) << habit;
  }
  // The tap is read as a mark, but takes nothing with it.
  EXPECT_EQ(read(recognizer, writtenWith("tap=100", page)[0].strokes), sentence.label + ".");
  // A stroke of the third word was written first, and reaches into the place of the next.
  std::vector<Stroke> ink = sentence.strokes;
  std::rotate(ink.begin(), ink.begin() + 6, ink.begin() + 7);
  EXPECT_EQ(read(recognizer, ink), sentence.label);
}

/// Words that a grammar has begun are cheap while they are unfinished, and the fastest level follows few readings.
TEST_F(WritingHabitsTest, readsCompleteWordsBesideAGrammar) {
  host::Object recognizer = recognizerWith({"latin_words.res", "english_lines.res"}),
               address = engine.create(TypeId::Grammar);
  constexpr std::string_view pattern = "[a-z]+@[a-z]+\\.[a-z]+";
  const CallerText text = {pattern.data(), u32(pattern.size())};
  ASSERT_TRUE(api<GrammarBuilderApi>().grammarAddText(user, address.handle(), 0, 0, &text, 0) &&
              engine.compile(address) && engine.addResource(recognizer, address) &&
              engine.set(recognizer, SpeedQualityProperty, u8(0)));
  const LabelledInk turned = writtenWith("tilt=5", page)[0];
  EXPECT_EQ(read(recognizer, turned.strokes), turned.label);
}

TEST_F(WritingHabitsTest, givesTypedTextBack) {
  for (const char* model : {"latin_words.res", "latin.res"}) {
    host::Object recognizer = recognizerWith({model, "english.res"});
    for (const char* typed :
         {"tonight", "Middlesex", "12.5", "a.b@c.de", "well-known", "he said \"yes\" and left", "see page 42."}) {
      EXPECT_EQ(read(recognizer, {}, typed), typed) << model;
    }
    const LabelledInk typed = writtenWith("typed=0", page)[0];
    EXPECT_EQ(read(recognizer, typed.strokes, typed.label), sentence.label) << model;
  }
  host::Object recognizer = recognizerWith({"latin_words.res", "english.res"});
  EXPECT_EQ(read(recognizer, readInk(file("samples/hello.txt")), "\""), "hello\"");
}

}  // namespace
}  // namespace tavorine
