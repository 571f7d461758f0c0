/*
 * Tests what a host alphabet knows about its labels: their texts, case partners, Arabic joining
 * forms, accent rings, upper limit and stored form. A label is the position of its text, so make()
 * or a loop of addSymbol() fixes the numbers that the expectations use. The helpers read through
 * the fixture's alphabet pointer and turn label arrays back into texts with spaces between, so "a
 * A A" can be checked slot by slot. The later tests convert between the growable and the compact
 * type, load stored forms, and repeat the work while allocations fail.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "support/alphabets.h"
#include "support/stored_form_sweep.h"

namespace tavorine {

namespace {

// Stands for LabelNone in the expected strings, so that an empty slot keeps its place. An alphabet
// with "-" as a text would make the two look alike.
constexpr const char* None = "-";

struct Alphabets : testing::Test {
  TestEngine engine;
  Context& ctx = engine.ctx;
  host::Object object;
  // Owns nothing: the host object that holds the alphabet must stay open while the helpers below
  // are used.
  HostAlphabet* alphabet = nullptr;

  void make(std::initializer_list<std::string_view> texts) {
    object = makeAlphabet(engine, texts);
    alphabet = object.as<HostAlphabet>();
    ASSERT_TRUE(alphabet);
  }

  // Hands over a pointer and a byte count, so the text has to stay alive until the cursor has been
  // used.
  TextCursor cursor(std::string_view text, u32 codec = HostString::Utf8) {
    return wholeTextCursor(
        {reinterpret_cast<const u8*>(text.data()), u32(text.size()), statics<HostString>(ctx).codec(ctx, codec)});
  }
  Label label(std::string_view text) { return alphabet->labelOfText(ctx, cursor(text)); }

  // LabelNone is printed without asking the alphabet. Otherwise the buffer holds memory of the
  // environment, which goes back through freeMemory once its bytes are copied.
  std::string text(Label label) {
    if (label == LabelNone) return None;
    TextBuffer buffer{};
    EXPECT_TRUE(alphabet->textOfLabel(ctx, label, buffer));
    const std::string result(reinterpret_cast<const char*>(buffer.data), buffer.length);
    ctx.environment->freeMemory(ctx, buffer.data);
    return result;
  }
  /// The texts of some labels, with a space between them.
  std::string texts(std::span<const Label> labels) {
    std::string all;
    for (Label label : labels) {
      if (!all.empty()) all += ' ';
      all += text(label);
    }
    return all;
  }
  // Prints three slots: the small letter, its capital, and a further capital that may lack the
  // accent. The set picks the place in the word: 0 inside, 1 at the start, 2 at the end.
  std::string cases(std::string_view of, u32 set = 0) {
    Label variants[3];
    EXPECT_TRUE(alphabet->labelPairOf(ctx, label(of), set, variants));
    return texts(variants);
  }
  // Prints four slots in the order isolated, initial, medial, final.
  std::string forms(std::string_view of) {
    Label forms[4];
    EXPECT_TRUE(alphabet->ligatureParts(ctx, label(of), forms));
    return texts(forms);
  }

  // give() passes the new object's mark on to the returned host::Object, so nothing is left to
  // release here.
  host::Object convert(u32 typeId, const HostAlphabet* source) {
    return engine.adopt(newObjectWith<HostAlphabet>(ctx, typeId, source, 0u).give());
  }
};

}  // namespace

TEST_F(Alphabets, NumberTextsAndNoteTheSeparators) {
  // The empty text takes label 2 like any other, and the lone byte FF, which is not valid UTF-8,
  // still gets label 5.
  make({"a", " ", "", "\n", "\u00A0", "\xFF"});
  EXPECT_EQ(alphabet->labelCount(ctx), 6u);
  EXPECT_EQ(alphabet->spaceLabel, 1);
  EXPECT_EQ(alphabet->lineBreakLabel, 3);
  EXPECT_EQ(alphabet->markLabel, 4);
  EXPECT_EQ(alphabet->addSymbol(ctx, cursor("a")), 0);
  EXPECT_EQ(label("\xFF"), 5);
  EXPECT_EQ(text(2), "");

  // Label 2 has the empty text, yet a search for the empty text does not lead to it.
  EXPECT_EQ(label(""), LabelNone);
  EXPECT_EQ(alphabet->addSymbol(ctx, cursor("")), LabelNone);
  EXPECT_EQ(alphabet->addSymbol(ctx, cursor(std::string(0xFFFF, 'x'))), LabelNone) << "has no stored form";
  // Label 2 is the empty text and label 6 is one past the last. Both behave like LabelNone, and
  // their ring consists of themselves.
  for (const Label hidden : {Label(2), Label(6), LabelNone}) {
    EXPECT_TRUE(alphabet->isHiddenLabel(ctx, hidden));
    EXPECT_FALSE(alphabet->countsAsText(ctx, hidden) || alphabet->labelTest(ctx, hidden));
    EXPECT_EQ(alphabet->nextInRing(ctx, hidden), hidden);
  }

  // A cursor stands for its current character, in whatever codec.
  const TextCursor surrogates = cursor({"a\0=\xD8", 4}, HostString::Utf16);
  // The four bytes are the letter a and half of a surrogate pair, 61 00 3D D8. Taken whole they
  // match no label; with position 2 the cursor stands for the a.
  EXPECT_EQ(alphabet->labelOfText(ctx, surrogates), LabelNone);
  TextCursor first = surrogates;
  first.position = 2;
  EXPECT_EQ(alphabet->labelOfText(ctx, first), 0);
}

TEST_F(Alphabets, EndAtTheHighestLabel) {
  object = engine.create(HostAlphabet::growableId);
  alphabet = object.as<HostAlphabet>();
  // Starts from an empty alphabet, so the label returned must equal the number of texts added
  // before it.
  for (u32 i = 0; i < MaximumLabelCount; i++) ASSERT_EQ(alphabet->addSymbol(ctx, cursor(std::to_string(i))), i);
  EXPECT_EQ(alphabet->addSymbol(ctx, cursor("x")), LabelNone);
  EXPECT_EQ(engine.lastError(), ErrorCapacityExhausted);
  EXPECT_EQ(alphabet->addReservedLabel(ctx), LabelNone);
  // The refused additions must leave the earlier texts findable under their old numbers.
  for (u32 i = 0; i < MaximumLabelCount; i++) ASSERT_EQ(label(std::to_string(i)), i);
}

TEST_F(Alphabets, RelateLettersOfOtherCase) {
  // The small e is left out at first, so "E" has an empty first slot until it is added further
  // down.
  make({"a", "A", "é", "É", "E", "7", "ß", "σ", "ς", "Σ", "ά", "Ά", "Α", "α", "\u00B5", "SS"});
  // Slots differ by place in two rows: "Σ" has σ as its small letter but ς at the end, and "ά" has
  // the accented capital Ά only at the start, plain Α elsewhere.
  const struct {
    const char *letter, *inside, *atStart, *atEnd;
  } expected[] = {
      {"a", "a A A", "a A A", "a A A"},  //
      {"A", "a A A", "a A A", "a A A"}, {"é", "é É E", "é É E", "é É E"},
      {"E", "- E E", "- E E", "- E E"}, {"7", "7 - -", "7 - -", "7 - -"},
      {"ß", "ß - -", "ß - -", "ß - -"}, {"Σ", "σ Σ Σ", "σ Σ Σ", "ς Σ Σ"},
      {"ά", "ά Α Α", "ά Ά Α", "ά Α Α"}, {"\u00B5", "\u00B5 - -", "\u00B5 - -", "\u00B5 - -"},
  };
  for (const auto& line : expected) {
    EXPECT_EQ(cases(line.letter, 0), line.inside);
    EXPECT_EQ(cases(line.letter, 1), line.atStart);
    EXPECT_EQ(cases(line.letter, 2), line.atEnd);
  }
  EXPECT_TRUE(alphabet->labelTest(ctx, label("a")) && !alphabet->labelTest(ctx, label("7")));
  EXPECT_TRUE(alphabet->anyCaseVariants(ctx));

  std::span<const HostAlphabet::CaseTriple> triples;
  ASSERT_TRUE(alphabet->caseTriples(ctx, triples));
  // The triple for a is the same in the three sets but may be listed only once.
  EXPECT_EQ(std::ranges::count(triples, HostAlphabet::CaseTriple{label("a"), label("A"), label("A")}), 1);
  EXPECT_EQ(std::ranges::count(triples, HostAlphabet::CaseTriple{label("ά"), label("Ά"), label("Α")}), 1);
  // A label without a capital, such as "7", must not appear as a triple.
  EXPECT_TRUE(std::ranges::none_of(triples, [](const auto& t) { return t[1] == LabelNone && t[2] == LabelNone; }));

  // New labels join in.
  EXPECT_NE(alphabet->addSymbol(ctx, cursor("e")), LabelNone);
  EXPECT_EQ(cases("E"), "e E E");

  Label variants[3];
  // Label 99 lies past the 17 labels present, and set 3 past the three sets.
  EXPECT_FALSE(alphabet->labelPairOf(ctx, 99, 0, variants) || alphabet->labelPairOf(ctx, 0, 3, variants));
}

TEST_F(Alphabets, RelateArabicLettersByTheirPlaceInTheWord) {
  // Beh in all forms, alef without its isolated character, lam with alef as a ligature, and a letter without forms.
  make({"ب", "\uFE8F", "\uFE91", "\uFE92", "\uFE90", "ا", "\uFE8E", "\uFEFB", "\uFEFC", "د"});
  for (const char* beh : {"ب", "\uFE8F", "\uFE92"}) EXPECT_EQ(forms(beh), "ب \uFE91 \uFE92 \uFE90");
  EXPECT_EQ(forms("\uFE8E"), "ا - - \uFE8E");
  EXPECT_EQ(forms("\uFEFC"), "\uFEFB - - \uFEFC");
  // With none of its joined forms in the alphabet, a letter does not even fill its own isolated
  // slot.
  EXPECT_EQ(forms("د"), "- - - -");
  EXPECT_TRUE(alphabet->hasLigatures(ctx));

  EXPECT_FALSE(alphabet->mayTakeUnlabelledInk(ctx, label("د"))) << "gaps have no label";
  alphabet->reservedLabel2 = alphabet->addReservedLabel(ctx);
  EXPECT_TRUE(alphabet->mayTakeUnlabelledInk(ctx, label("د")));
  // A letter that has forms stays excluded even after reservedLabel2 is set.
  EXPECT_FALSE(alphabet->mayTakeUnlabelledInk(ctx, label("ا")));

  make({"ب", "ا", "a"});
  EXPECT_EQ(forms("ب"), "- - - -");
  // One plain Arabic letter is enough for hasLigatures(), while positional forms need the form
  // characters themselves.
  EXPECT_TRUE(alphabet->hasLigatures(ctx) && !alphabet->hasPositionalForms(ctx, 0));
  // A text of two characters does not count as an Arabic letter.
  make({"a", "ب1"});
  EXPECT_FALSE(alphabet->hasLigatures(ctx));
}

TEST_F(Alphabets, LinkLettersThatDifferInTheirAccents) {
  make({"é", "a", "e", "E", "e\u0302", "É", "ë"});
  const auto ring = [&](std::string_view text) {
    std::vector<Label> labels = {label(text)};
    // The limit of 9 is above the 7 labels of the alphabet, so a ring that never returns to its
    // start ends the loop and fails the comparison instead of hanging.
    while (labels.size() < 9) {
      const Label next = alphabet->nextInRing(ctx, labels.back());
      if (next == labels.front()) break;
      labels.push_back(next);
    }
    return texts(labels);
  };
  // Rings run in label order and wrap around: é, e, ê and ë are 0, 2, 4 and 6. Case is kept apart,
  // so É pairs with E alone.
  EXPECT_EQ(ring("é"), "é e e\u0302 ë");
  EXPECT_EQ(ring("ë"), "ë é e e\u0302");
  EXPECT_EQ(ring("É"), "É E");
  EXPECT_EQ(ring("a"), "a");
}

TEST_F(Alphabets, AreMadeFromEachOtherAndStored) {
  make({"a", "", "é", " ", "ab"});
  alphabet->dashClass = 1;
  alphabet->labelRangeA[0] = 0;
  alphabet->labelRangeA[1] = 2;
  alphabet->marker = 200;

  EXPECT_FALSE(convert(HostAlphabet::compactId, nullptr));
  host::Object compact = convert(HostAlphabet::compactId, alphabet);
  const auto bytes = engine.save(compact);
  host::Object again = convert(HostAlphabet::growableId, compact.as<HostAlphabet>());
  // Closed before the comparison, so that the second copy has to stand without its source.
  compact.close();
  EXPECT_EQ(engine.save(again), engine.save(object));
  host::Object loaded = engine.load(*bytes);
  ASSERT_TRUE(loaded.isA(HostAlphabet::compactId));

  for (host::Object* copy : {&again, &loaded}) {
    alphabet = copy->as<HostAlphabet>();
    const bool grows = copy == &again;
    EXPECT_EQ(alphabet->labelCount(ctx), 5u);
    EXPECT_EQ(text(2), "é");
    EXPECT_EQ(label("ab"), 4);
    EXPECT_EQ(alphabet->dashClass, 1);
    EXPECT_EQ(alphabet->spaceLabel, 3);
    EXPECT_EQ(alphabet->labelRangeA[1], 2);
    EXPECT_EQ(alphabet->marker, 200);
    EXPECT_EQ(alphabet->addSymbol(ctx, cursor("a")), 0);
    // The growable copy goes on with labels 5 and 6. The compact one still finds "a" but takes
    // nothing new.
    EXPECT_EQ(alphabet->addSymbol(ctx, cursor("new")), grows ? 5 : LabelNone);
    EXPECT_EQ(alphabet->addReservedLabel(ctx), grows ? 6 : LabelNone);
  }
}

TEST_F(Alphabets, RefuseDamagedStoredForms) {
  make({"a", "", "é", "É", " "});
  alphabet->dashClass = 1;
  sweepStoredForm(engine, object, [&](host::Object& loaded) {
    const auto* alphabet = loaded.as<HostAlphabet>();
    const u32 count = alphabet->labelCount(ctx);
    // Whatever the sweep manages to load must hold references within its own labels, since later
    // lookups use them as indexes.
    EXPECT_TRUE(alphabet->dashClass < count || alphabet->dashClass == LabelNone);
    Label related[4];
    for (u32 label = 0; label < count; label++) {
      EXPECT_TRUE(alphabet->labelPairOf(ctx, Label(label), 1, related));
      EXPECT_TRUE(alphabet->ligatureParts(ctx, Label(label), related));
      EXPECT_LT(alphabet->nextInRing(ctx, Label(label)), count);
    }
  });
}

TEST_F(Alphabets, SurviveEveryFailingAllocation) {
  // The lambda returns false as soon as a step fails and true when the whole path went through.
  forEachFailingAllocation(engine, [&] {
    const host::Object made = makeAlphabet(engine, {"a", "A", "ب", ""});
    if (!made) return false;
    const auto* alphabet = made.as<HostAlphabet>();
    const host::Object copy = convert(HostAlphabet::compactId, alphabet);
    Label related[4];
    TextBuffer buffer{};
    // related[1] must be label 1, the "A" that is the capital of label 0.
    const bool done = copy && alphabet->labelPairOf(ctx, 0, 0, related) && related[1] == 1 &&
                      copy.as<HostAlphabet>()->ligatureParts(ctx, 2, related) && alphabet->textOfLabel(ctx, 0, buffer);
    // Reached on failure as well; the buffer starts out empty, so data is null if no text was
    // fetched.
    ctx.environment->freeMemory(ctx, buffer.data);
    return done;
  });
}

}  // namespace tavorine
