/*
 * Repeats the arcs of an inner graph under other readings of their labels, as stored or as a
 * capital, and lets a transition table decide which are allowed. The table's row is the pattern
 * number in the state word, and the entry for a reading is the pattern of the next state, so an
 * expansion needs no memory of the word beyond the state. Binding must succeed first, since it
 * fills the per-label table that expansion reads. With a class model, word classes carry four
 * extra low bits, which are shifted off before a class goes to the inner graph.
 */
#include "graphs/spelling/transition_table_graph.h"

namespace tavorine {

namespace {

/// How a label is read: the first six as it is stored.
enum Column : u32 {
  // This column and the next hold 0 in each row, so after a break or a hyphen the following letter
  // is judged as the first of a word again.
  AtBreak,
  AtHyphen,
  AsCaseless,
  AsSmall,
  AsCapital,
  AsAccentedCapital,
  SmallToCapital,
  SmallToAccentedCapital,
  SmallToPlainCapital,
  AccentedToPlainCapital,
  ColumnCount
};

// The pattern after a letter; -1: the letter cannot be read so. Pattern 0 is the start of a word and 1 follows a small
// first letter. The others come in threes: nothing known about accents on capitals, they are kept, they are dropped.
// clang-format off
constexpr i8 Patterns[][ColumnCount] = {
    {0, 0,  0,  1,  2,  3,  5,  6,  7,  4},
    {0, 0,  1,  1,  1,  1, -1, -1, -1, -1},
    {0, 0,  2, 11,  2,  3,  8,  9, 10,  4},  // capitals as stored
    {0, 0,  3, 12,  3,  3,  9,  9,  9, -1},
    {0, 0,  4, 13,  4, -1, 10, -1, 10,  4},
    {0, 0,  5, 11,  5,  6,  8,  9, 10,  7},  // the first letter made a capital
    {0, 0,  6, 12,  6,  6,  9,  9, -1, -1},
    {0, 0,  7, 13,  7, -1, 10, -1, 10,  7},
    {0, 0,  8, -1,  8,  9,  8,  9, 10, 10},  // all in capitals
    {0, 0,  9, -1,  9,  9,  9,  9, -1, -1},
    {0, 0, 10, -1, 10, -1, 10, -1, 10, 10},
    {0, 0, 11, 11, 11, 12, -1, -1, -1, 13},  // small letters after a capital
    {0, 0, 12, 12, 12, 12, -1, -1, -1, -1},
    {0, 0, 13, 13, 13, -1, -1, -1, -1, 13},
};
/// The same, and it also remembers whether the first capital was stored so.
constexpr i8 PatternsWithClasses[][ColumnCount] = {
    {0, 0,  0,  1,  2,  3,  5,  6,  7,  4},
    {0, 0,  1,  1,  1,  1, -1, -1, -1, -1},
    {0, 0,  2, 14,  2,  3,  8,  9, 10,  4},  // capitals as stored
    {0, 0,  3, 15,  3,  3,  9,  9,  9, -1},
    {0, 0,  4, 16,  4, -1, 10, -1, 10,  4},
    {0, 0,  5, 17,  5,  6, 11, 12, 13,  7},  // the first letter made a capital
    {0, 0,  6, 18,  6,  6, 12, 12, -1, -1},
    {0, 0,  7, 19,  7, -1, 13, -1, 13,  7},
    {0, 0,  8, -1,  8,  9,  8,  9, 10, 10},  // all in capitals, the first as stored
    {0, 0,  9, -1,  9,  9,  9,  9, -1, -1},
    {0, 0, 10, -1, 10, -1, 10, -1, 10, 10},
    {0, 0, 11, -1, 11, 12, 11, 12, 13, 13},  // all in capitals, the first made one
    {0, 0, 12, -1, 12, 12, 12, 12, -1, -1},
    {0, 0, 13, -1, 13, -1, 13, -1, 13, 13},
    {0, 0, 14, 14, 14, 15, -1, -1, -1, 16},  // small letters after a stored capital
    {0, 0, 15, 15, 15, 15, -1, -1, -1, -1},
    {0, 0, 16, 16, 16, -1, -1, -1, -1, 16},
    {0, 0, 17, 17, 17, 18, -1, -1, -1, 19},  // small letters after a made one
    {0, 0, 18, 18, 18, 18, -1, -1, -1, -1},
    {0, 0, 19, 19, 19, -1, -1, -1, -1, 19},
};
// clang-format on

constexpr u8 ClassOfPattern[std::size(PatternsWithClasses)] = {8, 0, 3, 3, 3, 2, 2, 2, 5, 5,
                                                               5, 4, 4, 4, 1, 1, 1, 2, 2, 2};
// ClassOfPattern gives 0 to 5 and 8, which leaves 6 and 7 for punctuation. Class 0 belongs to
// small words, so a punctuationClass of 0 can mean that a label is no such mark.
constexpr u8 CommaClass = 6, FullStopClass = 7;
constexpr u32 ClassCount = PatternClassModel::ClassCount;

/// The alphabet's sets of case variants.
enum CaseSet : u32 { InWord, AtStart, AtEnd };

}  // namespace

// The model is copied, so the caller's need not outlive this call. Without one the smaller table
// is used and classes pass through unshifted.
bool TransitionTableGraph::init(Context& ctx, LinguisticGraph* inner, const PatternClassModel* classModel) {
  classModelEnabled_ = classModel != nullptr;
  if (classModel) classModel_ = *classModel;
  return GraphDecorator::init(ctx, inner);
}

// ---- binding ----

TransitionTableGraph::Letter TransitionTableGraph::letterOf(Label label, const HostAlphabet::CaseTriple& variants) {
  // With the triple é, É, E, the label é is SmallAccented, É is CapitalAccented and E is Capital;
  // with a, A, A the label a is Small. A small letter that lacks either capital counts as
  // Caseless.
  const auto [small, capital, plainCapital] = variants;
  if (label != small) return {label == plainCapital ? Kind::Capital : Kind::CapitalAccented, capital, plainCapital};
  if (capital == LabelNone || plainCapital == LabelNone) return {};
  return {capital == plainCapital ? Kind::Small : Kind::SmallAccented, capital, plainCapital};
}

bool TransitionTableGraph::describeLabel(Context& ctx, const HostAlphabet& alphabet, Label label, Label hyphen,
                                         LabelEntry& entry) {
  // The hyphen is LabelNone where the alphabet has none, so LabelNone itself must not match it.
  if (label != LabelNone && (label == hyphen || label == LabelNoBreakSpace)) {
    entry.inWord.kind = Kind::Hyphen;
  } else if (label >= LabelBreakF0007 && label <= LabelSpace) {
    entry.inWord.kind = Kind::Break;
  } else if (label < FirstReservedLabel && !alphabet.hasPositionalForms(ctx, label)) {
    HostAlphabet::CaseTriple sets[3];
    for (u32 set : {InWord, AtStart, AtEnd}) {
      if (!alphabet.labelPairOf(ctx, label, set, sets[set].data())) return false;
    }
    entry.inWord = letterOf(label, sets[InWord]);
    // A label without case inside a word gets a second chance with its forms for the end of a
    // word.
    if (entry.inWord.kind == Kind::Caseless) entry.inWord = letterOf(label, sets[AtEnd]);
    // Where the alphabet lacks the accented capital, a word may begin with the plain one.
    if (sets[AtStart][0] == label && sets[AtStart][1] == LabelNone) sets[AtStart][1] = sets[AtStart][2];
    // A triple é, none, E has become é, E, E by now and gives Small instead of Caseless. At the
    // start of a word E is then offered through SmallToCapital, and pattern 5 leaves open how
    // later accents are treated.
    entry.atStart = letterOf(label, sets[AtStart]);
    return true;
  }
  entry.atStart = entry.inWord;
  return true;
}

bool TransitionTableGraph::buildTables(Context& ctx, const HostAlphabet& alphabet) {
  const u32 labelCount = alphabet.labelCount(ctx);
  std::span<const HostAlphabet::CaseTriple> triples;
  if (!alphabet.caseTriples(ctx, triples) || !widening_.reset(ctx, labelCount)) return false;
  for (const auto [small, capital, plainCapital] : triples) {
    // These pairs match the readings that expand adds: a small letter as either capital, and an
    // accented capital as the plain one. restrictLabels widens its mask by them before the inner
    // graph sees it, because the inner graph knows just the stored labels.
    if (!widening_.allow(ctx, small, capital) || !widening_.allow(ctx, small, plainCapital) ||
        !widening_.allow(ctx, capital, plainCapital)) {
      return false;
    }
  }

  const Label hyphen = labelOfCodePoint(ctx, alphabet, '-');
  const auto describe = [&](Label label, LabelEntry& entry) {
    return describeLabel(ctx, alphabet, label, hyphen, entry);
  };
  // The entries must exist before classify writes punctuation classes into them. Marks that the
  // alphabet lacks are passed over.
  if (!labels_.build(ctx, labelCount, describe)) return false;
  const auto classify = [&](std::string_view marks, u8 punctuationClass) {
    for (char mark : marks) {
      const Label label = labelOfCodePoint(ctx, alphabet, mark);
      if (label != LabelNone) labels_[label].punctuationClass = punctuationClass;
    }
  };
  classify(",:;", CommaClass);
  classify(".!?", FullStopClass);
  return true;
}

bool TransitionTableGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  // Stays null until all the steps below have succeeded, and expand answers -1 as long as it is
  // null. A failed binding thus never leaves half-built tables in use.
  alphabet_ = nullptr;
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet || !inner()->bindRecognizer(ctx, recognizer, trie) || !buildTables(ctx, *alphabet)) return false;
  u32 place = placeOfKind(recognizer.getClassifierResource(ctx)->getResourceKind(ctx));
  // A classifier kind without a place of its own takes the offset and scale of the first.
  if (place >= ClassifierKindCount) place = 0;
  activeOffset_ = classModel_.classOffsets[place];
  activeScale_ = classModel_.classScales[place];
  alphabet_ = alphabet;
  // Expansions that were begun under the former binding must not be continued with the new labels.
  slots_.abandonAll();
  classSlot_.progress.abandon();
  return true;
}

void TransitionTableGraph::unbindRecognizer(Context& ctx) {
  alphabet_ = nullptr;
  labels_.release();
  widening_ = {};
  inner()->unbindRecognizer(ctx);
}

// Visits the variants of each inner label in all three case sets. Nothing removes repeats, so the
// visitor may get a label more than once. It stops at the first refusal or failed lookup.
bool TransitionTableGraph::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  const u32 labelCount = alphabet_ ? alphabet_->labelCount(ctx) : 0;
  return forEachInnerLabel(ctx, [&](Label label) {
    // Labels beyond the alphabet have no variants and pass as they are; with no alphabet bound the
    // count is 0 and all of them do.
    if (label >= labelCount) return visit(ctx, label, user) != 0;
    for (u32 set : {InWord, AtStart, AtEnd}) {
      Label variants[3];
      if (!alphabet_->labelPairOf(ctx, label, set, variants)) return false;
      for (Label variant : variants) {
        if (variant != LabelNone && !visit(ctx, variant, user)) return false;
      }
    }
    return true;
  });
}

// ---- arcs ----

u32 TransitionTableGraph::patternOf(GraphState state) const {
  // A number beyond the table in use, which has 14 rows without a class model and 20 with one, is
  // read as the start of a word, so the result can index the rows directly.
  const u32 pattern = CasePatternBits::of(state.stateWord);
  return pattern < (classModelEnabled_ ? std::size(PatternsWithClasses) : std::size(Patterns)) ? pattern : 0;
}

// Gives up to three arcs for one inner arc. From pattern 0 a stored é is kept with pattern 1,
// becomes É with 6, or E with 7. After 6 another é may stay small with 12 or become É with 9, but
// not E, whose entry is -1, so one word cannot both keep and drop accents.
template <class Request>
i32 TransitionTableGraph::expand(Context& ctx, const Request& request, FanOut<Request>& fanOut) {
  if (!alphabet_) return -1;
  const u32 pattern = patternOf(request.state);
  const i8* row = classModelEnabled_ ? PatternsWithClasses[pattern] : Patterns[pattern];
  return fanOut.template expand<3>(ctx, *inner(), request, request.state.id, [&](const auto& arc, auto& out) {
    const auto stored = [&](Column column) {
      // The stored reading can be refused too: in pattern 8, all in capitals, a small letter gives
      // no arc of its own.
      if (row[column] >= 0) CasePatternBits::set(stateWordOf(out.add(arc)), u32(row[column]));
    };
    const auto variant = [&](Column column, Label label) {
      if (row[column] < 0 || label == LabelNone) return;
      CasePatternBits::set(stateWordOf(out.addVariant(arc, label)), u32(row[column]));
    };
    // Pattern 0 also lasts through caseless labels, so the first letter after a digit still uses
    // the forms for the start of a word.
    const Letter& letter = pattern == 0 ? labels_[arc.label].atStart : labels_[arc.label].inWord;
    switch (letter.kind) {
      case Kind::Small:
        stored(AsSmall);
        return variant(SmallToCapital, letter.capital);
      case Kind::SmallAccented:
        stored(AsSmall);
        variant(SmallToAccentedCapital, letter.capital);
        return variant(SmallToPlainCapital, letter.plainCapital);
      case Kind::Capital:
        return stored(AsCapital);
      case Kind::CapitalAccented:
        stored(AsAccentedCapital);
        return variant(AccentedToPlainCapital, letter.plainCapital);
      case Kind::Break:
        return stored(AtBreak);
      case Kind::Hyphen:
        return stored(AtHyphen);
      case Kind::Caseless:
        return stored(AsCaseless);
    }
  });
}

i32 TransitionTableGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  return expand(ctx, request, slots_.slotFor(request));
}

i32 TransitionTableGraph::expandLabelClass(Context& ctx, ClassRequest& request) {
  return expand(ctx, request, classSlot_);
}

/// What follows a joiner goes on in the word's pattern.
GraphState TransitionTableGraph::nextWordState(Context& ctx, const WordEndRecord& end) {
  GraphState next = inner()->nextWordState(ctx, end);
  // A word in pattern 8 thus goes on in capitals after the joiner, where pattern 0 would let small
  // letters in again.
  if (end.state.has(JoinerRestart)) CasePatternBits::set(next.stateWord, CasePatternBits::of(end.state.stateWord));
  return next;
}

// ---- the class model ----

u16 TransitionTableGraph::classOfState(Context& ctx, GraphState state, Label label) {
  // With a model, inner class 5 and pattern 2, whose own class is 3, give 5 << 4 | 3 = 83. The
  // inner class must fit in the remaining 12 bits.
  const u16 innerClass = inner()->classOfState(ctx, state, label);
  if (!classModelEnabled_) return innerClass;
  const u8 punctuation = alphabet_ && state.has(WordInitial) ? labels_[label].punctuationClass : 0;
  return u16(innerClass << classShift() | (punctuation != 0 ? punctuation : ClassOfPattern[patternOf(state)]));
}

/// Rounded half away from zero, all in single precision.
Cost TransitionTableGraph::classCost(f32 value) const {
  // A value of 2.5 becomes 3 and -2.5 becomes -3, since the half is added on the side away from
  // zero before truncating.
  const f32 cost = f32(CostUnit) * (activeOffset_ + activeScale_ * value);
  return cost > 0 ? truncateTo<Cost>(f64(cost + 0.5f)) : -truncateTo<Cost>(f64(0.5f - cost));
}

i32 TransitionTableGraph::classScore(Context& ctx, u16 cls, u32 unused, GraphState state) {
  i32 score = inner()->classScore(ctx, u16(cls >> classShift()), unused, state);
  // Four bits can hold up to 15, so own classes of 9 and above are kept from indexing the model.
  // Own class 3 before a state in pattern 8, which is class 5, reads entry 3 * 9 + 5 = 32.
  if (classModelEnabled_ && ownClassOf(cls) < ClassCount) {
    addCost(score, classCost(classModel_.classBigram[ownClassOf(cls) * ClassCount + ClassOfPattern[patternOf(state)]]));
  }
  return score;
}

i32 TransitionTableGraph::classPairBaseScore(Context& ctx, u16 a, u16 b, GraphState state) {
  return inner()->classPairBaseScore(ctx, u16(a >> classShift()), u16(b >> classShift()), state);
}

i32 TransitionTableGraph::classPairScore(Context& ctx, u16 previous, u16 cls, GraphState state) {
  i32 score = inner()->classPairScore(ctx, u16(previous >> classShift()), u16(cls >> classShift()), state);
  if (classModelEnabled_ && ownClassOf(previous) < ClassCount && ownClassOf(cls) < ClassCount) {
    // Classes 3 and 5 make pair 32, and a state in pattern 0, class 8, then reads entry 32 * 9 + 8
    // = 296 of the 729.
    const u32 pair = ownClassOf(previous) * ClassCount + ownClassOf(cls);
    addCost(score, classCost(classModel_.classTrigram[pair * ClassCount + ClassOfPattern[patternOf(state)]]));
  }
  return score;
}

constinit const LinguisticGraph::Methods TransitionTableGraph::table = [] {
  using T = TransitionTableGraph;
  // The methods are not virtual, so an override that neither this call nor the lines below enter
  // in the table is not reached through it.
  auto methods = memberDecoratorMethods<T>();
  methods.unbindRecognizer = slot<&T::unbindRecognizer>;
  methods.forEachLabel = slot<&T::forEachLabel>;
  methods.nextWordState = slot<&T::nextWordState>;
  methods.expandLabelClass = slot<&T::expandLabelClass>;
  methods.classCount = slot<&T::classCount>;
  methods.classOfState = slot<&T::classOfState>;
  methods.classScore = slot<&T::classScore>;
  methods.classPairBaseScore = slot<&T::classPairBaseScore>;
  methods.classPairScore = slot<&T::classPairScore>;
  methods.restrictLabels = slot<&T::restrictLabels>;
  return methods;
}();

}  // namespace tavorine
