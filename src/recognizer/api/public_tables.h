// The tables that a host's user calls, for the list of types.
#pragma once

#include "tavorine/api.h"

namespace tavorine {

extern const TextRecognitionApi textRecognitionApi;
extern const ResultProviderApi resultProviderApi;
extern const ResultApi resultApi;
extern const ScoredIteratorApi scoredIteratorApi;
extern const LabelIteratorApi labelIteratorApi;
extern const AnalyzerParamApi analyzerParamApi;
extern const ResultListApi resultListApi;
extern const ResultCursorApi resultCursorApi;
extern const GrammarBuilderApi grammarBuilderApi;
extern const LexiconBuilderApi lexiconBuilderApi;
extern const WordIteratorApi wordIteratorApi;
extern const LabelFilterApi labelFilterApi;
extern const LabelListApi labelListApi;

}  // namespace tavorine
