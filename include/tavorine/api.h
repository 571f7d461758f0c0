// The functions that the component offers to a user of the host, who knows the engine and its objects only by their
// handles. The host finds each table by its number:
//
//   const auto* words = engine.publicTable<LexiconBuilderApi>();
//   CallerText text{"hello", 5};
//   words->lexiconAddWords(engine.handle(), lexicon.handle(), 0, &text);
//
// Every function takes the engine's handle first, then the object's. Whatever does not fit is refused before anything
// changes: a handle comes out as 0, "done or not" as 0, a number as -1. An encoding of 0 means UTF-8. A handle that
// comes out is the user's to close.
#pragma once

#include "tavorine/source_range.h"
#include "tavorine/text.h"
#include "tavorine/type_ids.h"

namespace tavorine {

// ---- recognition ----

/// Checks typed text with a text recognizer.
struct TextRecognitionApi {
  static constexpr u32 interfaceId = TypeId::TextRecognitionApi;
  /// UTF-8. 1: there is at least one reading of it, 0: there is none, -1: failed. `english.res` reads any letters, so
  /// only a list of one's own tells words from others.
  i32 (*recognizeText)(u32 engine, u32 recognizer, const char* text, u32 length);
};

/// Where the result of a run is fetched. The next run replaces it, but a handle keeps its contents.
struct ResultProviderApi {
  static constexpr u32 interfaceId = TypeId::ResultProviderApi;
  u32 (*getRecognitionResult)(u32 engine, u32 recognizer);
  u32 (*getRecognitionResultOfKind)(u32 engine, u32 recognizer, u32 kind);
};

// ---- results ----

struct ResultApi {
  static constexpr u32 interfaceId = TypeId::ResultApi;
  /// The second score of the best text, -1 when there is none; 0 for what is no result.
  f32 (*resultGetScore)(u32 engine, u32 result);
  /// Over the texts, the best first.
  u32 (*resultOpenIterator)(u32 engine, u32 result);
};

/// Walks alternatives: texts, words at one place, or labels at one place.
struct ScoredIteratorApi {
  static constexpr u32 interfaceId = TypeId::ScoredIteratorApi;
  i32 (*scoredIteratorIsAtEnd)(u32 engine, u32 iterator);
  i32 (*scoredIteratorNext)(u32 engine, u32 iterator);
  i32 (*scoredIteratorGetLabel)(u32 engine, u32 iterator, u32 encoding, CallerTextBuffer* text);
  f32 (*scoredIteratorGetScore)(u32 engine, u32 iterator);
  /// Over the parts of the present alternative: a text's words, a word's labels.
  u32 (*scoredIteratorOpenChild)(u32 engine, u32 iterator);
  f32 (*scoredIteratorGetSecondScore)(u32 engine, u32 iterator);
  i32 (*scoredIteratorGetFlags)(u32 engine, u32 iterator);
  /// The share of labels that are flagged.
  f32 (*scoredIteratorGetFlagValue)(u32 engine, u32 iterator);
  /// The lexicon or grammar that a word comes from.
  u32 (*scoredIteratorOpenExtra)(u32 engine, u32 iterator);
};

/// Walks the parts of an alternative.
struct LabelIteratorApi {
  static constexpr u32 interfaceId = TypeId::LabelIteratorApi;
  i32 (*labelIteratorIsAtEnd)(u32 engine, u32 iterator);
  i32 (*labelIteratorNext)(u32 engine, u32 iterator);
  /// The ranges of input that the part stands on.
  i32 (*labelIteratorGetItems)(u32 engine, u32 iterator, CallerItemBuffer* items);
  /// Rank of the alternative in use among those that the part has; -1 when it is not among them.
  i32 (*labelIteratorGetCount)(u32 engine, u32 iterator);
  f32 (*labelIteratorGetScore)(u32 engine, u32 iterator);
  u32 (*labelIteratorOpenCandidates)(u32 engine, u32 iterator);
};

// ---- the ink analyzer. Its parameters and the kinds of its records are named in analysis.h ----

struct AnalyzerParamApi {
  static constexpr u32 interfaceId = TypeId::AnalyzerApi;
  f32 (*getParameter)(u32 engine, u32 analyzer, u32 index);
  i32 (*setParameter)(u32 engine, u32 analyzer, u32 index, f32 value);
  /// What its last run found, or that of the recognizer which it was added to. A handle keeps its contents.
  u32 (*getResultList)(u32 engine, u32 analyzer);
};

struct ResultListApi {
  static constexpr u32 interfaceId = TypeId::AnalysisListApi;
  u32 (*createCursor)(u32 engine, u32 list);
};

/// Walks the records of an analysis.
struct ResultCursorApi {
  static constexpr u32 interfaceId = TypeId::AnalysisCursorApi;
  i32 (*cursorIsAtEnd)(u32 engine, u32 cursor);
  i32 (*cursorNext)(u32 engine, u32 cursor);
  i32 (*cursorGetKind)(u32 engine, u32 cursor);
  /// The ranges of input that the record is about.
  i32 (*cursorCopyItems)(u32 engine, u32 cursor, CallerItemBuffer* items);
};

// ---- resources. Whoever changes one must have removed it from its recognizer ----

/// Fills a grammar with regular expressions. Weights lie between -1 and 1; the two encodings, where both are given, are
/// the same.
///
///   ( )  |  ?  *  +     groups, choice, repetition. There are no counts such as {3}
///   [a-z]  [^a-z]       one of these characters; one of the others that stand somewhere in the grammar
///   .                   any character but a blank
///   \p{Digit}           a digit; Upper, Lower, Alpha and Alnum: letters without accents, and letters or digits;
///                       Lu and Ll: all capitals and small letters
///                       (for a `TextRecognizer` only these two: write [0-9] there)
///   \                   takes the next character as it is: \. is a full stop, and \d the letter d
///   {name}              what `grammarAddPair` has defined
///   %  $                two kinds of line end. An expression is always the whole text: leave out ^ and $
///
///   [0-9][0-9]?/[0-9][0-9]?/[0-9][0-9][0-9][0-9]                   12/05/2024
///   (\([0-9][0-9][0-9]\) ?)?[0-9][0-9][0-9]-[0-9][0-9][0-9][0-9]   (415) 555-0123
///
/// Ink that fits no expression gives no text, unless another lexicon or grammar reads it.
struct GrammarBuilderApi {
  static constexpr u32 interfaceId = TypeId::GrammarBuilderApi;
  /// Defines a name that expressions may use.
  i32 (*grammarAddPair)(u32 engine, u32 grammar, u32 encodingA, u32 encodingB, const CallerText* name,
                        const CallerText* expression, f32 weight);
  /// A second expression takes the place of the first: join them by |.
  i32 (*grammarAddText)(u32 engine, u32 grammar, u32 encodingA, u32 encodingB, const CallerText* expression,
                        f32 weight);
  /// Names another lexicon or grammar, which must be ready for use.
  i32 (*grammarAddResource)(u32 engine, u32 grammar, u32 encoding, const CallerText* name, u32 resource, f32 weight);
};

struct LexiconBuilderApi {
  static constexpr u32 interfaceId = TypeId::LexiconBuilderApi;
  /// One entry, which may be several words. Blanks around it do not count.
  i32 (*lexiconAddWords)(u32 engine, u32 lexicon, u32 encoding, const CallerText* words);
  /// Over the words of a compiled lexicon.
  u32 (*lexiconOpenWordIterator)(u32 engine, u32 lexicon);
};

struct WordIteratorApi {
  static constexpr u32 interfaceId = TypeId::WordIteratorApi;
  i32 (*wordIteratorIsAtEnd)(u32 engine, u32 iterator);
  i32 (*wordIteratorNext)(u32 engine, u32 iterator);
  i32 (*wordIteratorGetWord)(u32 engine, u32 iterator, u32 encoding, CallerTextBuffer* word);
};

/// Says what a recognizer may produce. It has one filter: a second one takes the place of the first. Typed text is held
/// to it, too: a single character that is forbidden leaves no text at all. Texts are UTF-8. The cluster functions take
/// each character of the text for itself and leave out blanks, the text functions take it as one.
struct LabelFilterApi {
  static constexpr u32 interfaceId = TypeId::LabelFilterApi;
  i32 (*labelFilterOpB)(u32 engine, u32 filter);                                       ///< forbids everything
  i32 (*labelFilterOpA)(u32 engine, u32 filter);                                       ///< allows everything
  i32 (*labelFilterClusterOpD)(u32 engine, u32 filter, const char* text, u32 length);  ///< forbids
  i32 (*labelFilterClusterOpC)(u32 engine, u32 filter, const char* text, u32 length);  ///< allows
  i32 (*labelFilterTextOpD)(u32 engine, u32 filter, const char* text, u32 length);
  i32 (*labelFilterTextOpC)(u32 engine, u32 filter, const char* text, u32 length);
};

/// Lists what a classifier resource can recognise.
struct LabelListApi {
  static constexpr u32 interfaceId = TypeId::LabelListApi;
  i32 (*getLabelCount)(u32 engine, u32 resource);
  i32 (*getLabel)(u32 engine, u32 resource, u32 index, u32 encoding, CallerTextBuffer* label);
};

}  // namespace tavorine
