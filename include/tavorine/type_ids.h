// The number of every type and interface that the component registers, by job. A user needs the first few groups:
//
//   host::Object recognizer = engine.create(TypeId::FullRecognizer);
//
// The numbers are stored in files and never change.
#pragma once

#include "tavorine/types.h"

namespace tavorine::TypeId {

enum : u32 {
  // Recognizers: what a user creates, feeds and runs
  RecognizerBase = 300,
  RecognizerWithParts = 301,
  SimpleRecognizer = 302,  ///< one model reads, all input at once: for single characters and words that are complete
  FullRecognizer = 303,    ///< reads free handwriting with a model bundle, and ink and typed text in any mix
  TextRecognizer = 306,    ///< checks typed text against lexicons and grammars
  InkAnalyzer = 324,       ///< finds strokes that strike out or scribble over others

  // Resources: what a user loads or builds and adds to a recognizer
  ResourceBase = 307,
  ClassifierResource = 308,
  SegmentClassifierResource = 309,
  AlphabeticInkResource = 310,
  AlphabeticMixedResource = 311,
  IdeographicMixedResource = 500,
  IdeographicInkResource = 501,
  PunctuationResource = 502,  ///< lets a recognizer take typed text
  ModelBundle = 583,          ///< ink filters, lattice and models for free handwriting
  KeyedObjectTable = 503,     ///< templates by label
  LabelFilter = 318,          ///< which labels may be read
  ResourceList = 319,         ///< several resources as one
  PropertyResource = 312,
  LabeledResource = 635,
  LinguisticResource = 313,
  Grammar = 314,                ///< regular expressions
  Lexicon = 315,                ///< a list of words
  ClassSequenceResource = 316,  ///< which classes of labels may follow each other
  Language = 317,               ///< its name chooses the rules of spelling
  SymbolSetResource = 636,
  SymbolSet = 637,  ///< another resource with its labels translated

  // Results
  Result = 321,
  ResultIterator = 620,
  ScoredResultIterator = 322,
  TextAlternatives = 623,
  WordAlternatives = 622,
  LabelAlternatives = 621,
  LabelResultIterator = 323,
  WordsOfText = 625,
  LabelsOfWord = 624,
  PartsOfLabel = 626,
  LexiconWordIterator = 320,
  AnalysisResultList = 325,
  AnalysisResultCursor = 326,
  LabelStore = 627,
  LabelKeyTree = 628,
  WordPosition = 629,
  Word = 630,
  WordPositions = 632,
  TextCandidate = 633,

  // Keeping ink (samples.h)
  InkSample = 504,      ///< recorded writing with its text
  InkArchive = 505,     ///< samples in a stream
  InkDistorter = 1320,  ///< random variants of ink

  // Interfaces with a table that a user calls (api.h)
  GrammarBuilderApi = 350,
  LexiconBuilderApi = 351,
  LabelFilterApi = 352,
  WordIteratorApi = 353,
  ResultApi = 354,
  ScoredIteratorApi = 355,
  LabelIteratorApi = 356,
  TextRecognitionApi = 358,
  LabelListApi = 400,
  ResultProviderApi = 401,
  AnalyzerApi = 403,
  AnalysisListApi = 404,
  AnalysisCursorApi = 405,

  // Interfaces between the component's own parts
  ResourceConsumer = 528,
  ProcessedInkView = 536,
  ResourceBinder = 545,
  FeatureStage = 547,
  WeightedTask = 592,
  TuningApplier = 643,
  GraphFactoryOption = 646,
  InkRangeOps = 668,
  RecognizerAttachment = 679,

  // Parts of a recognizer
  TypedMemberList = 520,
  RecognizerPort = 526,
  ResourceListOwner = 527,
  RecognizerFront = 546,
  TaskRunner = 591,
  TuningTable = 644,

  // Character classifiers
  CharacterRecognizer = 512,
  AlphabeticMixedClassifier = 513,
  AlphabeticInkClassifier = 514,
  SegmentClassifier = 515,
  IdeographicMixedClassifier = 516,
  IdeographicInkClassifier = 517,
  TypedTextClassifier = 518,
  CompositeRecognizer = 519,

  // Decoders, and reuse of the last result
  RecognitionDecoder = 521,
  PlainDecoder = 575,
  LexicalDecoder = 576,
  TwoPassDecoder = 648,
  DecoderPort = 676,
  CandidateDecoder = 677,
  DecoderWorkspace = 678,

  // Linguistic graphs
  LinguisticGraph = 651,
  LabelMappedGraph = 652,
  GraphUnion = 653,
  GraphDecorator = 654,
  LookaheadGraph = 655,
  GrammarGraph = 656,
  OtherCaseGraph = 657,
  TransitionTableGraph = 658,
  VariantRingGraph = 659,
  ArabicFormGraph = 660,
  WordEndJoinerGraph = 661,
  GrammarCursorGraph = 662,
  LigatureGraph = 670,
  GermanTransliterationGraph = 675,
  LookaheadOption = 647,
  LigatureOption = 669,

  // Building lexicons and grammars
  RegexNode = 552,
  RegexAutomatonNode = 553,
  RegexWeightedNode = 554,
  RegexOptionalNode = 555,
  RegexListNode = 556,
  RegexSequenceNode = 557,
  RegexPlusNode = 558,
  RegexReferenceNode = 559,
  RegexClassNode = 560,
  RegexStarNode = 561,
  RegexSymbolNode = 562,
  RegexUnaryNode = 563,
  RegexAlternationNode = 564,
  RegexParser = 565,
  WordTrie = 566,
  WordListCompiler = 567,
  SortedIntSet = 568,
  SortedArcSet = 569,
  MutableAutomaton = 570,
  AutomatonCompiler = 571,
  CompiledGrammar = 572,
  AutomatonBuilder = 574,

  // Features and networks
  NeuralNetwork = 529,
  FixedPointMlp = 530,
  FloatMlp = 531,
  WeightBlob = 532,
  WeightMatrixSet = 533,
  PackedWeightBlob = 534,
  QuickFeatureStage = 548,
  ThoroughFeatureStage = 549,
  BitmapFeatureExtractor = 550,
  RasterFeatureStage = 551,
  ImageInkTracer = 597,
  InkRasterizer = 598,
  StrokeResampler = 599,
  LeastSquaresAccumulator = 664,
  InkInterpolator = 665,
  InkBoxQuantizer = 666,

  // The ink processor and its filters
  InkProcessor = 537,
  InkFilter = 584,
  SegmentRecognitionFilter = 585,
  SkewLineFilter = 586,
  CharacterLineFilter = 587,
  SlantFilter = 588,
  GapShearFilter = 589,
  WordGapFilter = 590,
  LineNormalisingFilter = 612,
  SmoothingFilter = 613,
  SegmentJoiningFilter = 614,
  LineGroupingFilter = 641,
  RefinedWordGapFilter = 667,
  SymmetricLineFilter = 671,
  StrokeWeightFilter = 672,

  // Finding lines
  LineSegmenter = 680,
  SpreadLineSegmenter = 608,
  FitLineSegmenter = 681,
  LineAssembler = 682,
  DriftLineAssembler = 609,
  FitLineAssembler = 683,
  StrokeInfo = 611,

  // Parts of the analyzer
  AnalysisEngine = 610,
  StrokeClassifier = 607,
  StrokeDetector = 600,
  DetectorList = 601,
  LoneMarkDetector = 602,
  StrikeDetector = 603,
  DoubleStrikeDetector = 604,
  CrossingDetector = 605,
  ScribbleDetector = 606,

  // Lattices and candidate models
  HypothesisLattice = 617,
  PositionLattice = 539,
  LamAlefLatticeView = 618,
  LatticeRangeView = 634,
  CandidateModel = 615,
  InkCandidateModel = 541,
  SpecialLabelCandidateModel = 616,
  TerminalLabelCandidateModel = 640,

  // Hypothesis models
  HypothesisModel = 577,
  SpecialLabelModel = 578,
  StrokePairModel = 579,
  TurningPointModel = 580,
  StrokeStatsModel = 581,
  SliceModel = 582,
  KeyPointModel = 593,
  StrokeGeometryModel = 596,
  RecuttingModel = 663,
  SpacingModel = 673,
  WholeStrokeModel = 684,
  LamAlefModelView = 619,
  SpecialLabelModelView = 642,
  KeyPointTable = 594,
  SegmentGrid = 595,
  StrokeSegmentModel = 674,
};

}  // namespace tavorine::TypeId
