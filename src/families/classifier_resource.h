// What a classifier is made from: an alphabet, parameters and weights, loaded from a stream. Recognizers, the pipeline
// and the classifiers use every such resource through one table.
#pragma once

#include "core/labels/label_list.h"
#include "core/object/stored_alphabet.h"
#include "families/resource_base.h"
#include "families/search_records.h"

namespace tavorine {

struct CandidateModel;
struct ClassModel;
struct HypothesisLattice;
struct HypothesisModel;
struct InkProcessorParams;
class KeyedObjectTable;
class RecognitionPipeline;
class WeightBlob;

/// All but the first only for ClassifierIndex::Segments.
struct ClassifierOptionRecord {
  ClassifierIndex classifierIndex;
  u8 optionValueCount;
  f32* optionValues;
  f32 optionFloatA, optionFloatB;
  u8 optionBytesA[3], reservedA[9], optionBytesB[4], reservedB[4];
};
static_assert(sizeof(void*) != 4 || sizeof(ClassifierOptionRecord) == 40);

/// How the network outputs of an older stream relate to its alphabet. Output i becomes label i.
struct LegacyAlphabetOrder {
  Array<u16> entries;  ///< for each output an index into `legacyCodeUnits`, or `LabelNone` for a class without text
  /// Outputs that stand for something special; `LabelNone` when there is none.
  u16 junkOutput = LabelNone, dashOutput = LabelNone, roundOutput = LabelNone, gapOutput = LabelNone;
};

struct ClassifierResource : ResourceBase {
  static constexpr u32 typeId = TypeId::ClassifierResource;
  static constexpr u32 formatVersion = 512;
  using Self = ClassifierResource;

  struct Methods {
    ResourceBase::Methods base;
    void (*getVersionRecord)(Context&, Self*, u32 out[2]);                        // 8
    Class* (*getClassifierClass)(Context&, Self*);                                // 9
    i32 (*classifierIndex)(Context&, Self*);                                      // 10
    i32 (*memberConstant)(Context&, Self*);                                       // 11
    i32 (*applyLevelDefaults)(Context&, Self*, RecognitionPipeline*);             // 12
    i32 (*applyLevelDefaultsAlternative)(Context&, Self*, RecognitionPipeline*);  // 13
    u32 (*getResourceKind)(Context&, Self*);                                      // 14
    u32 (*modelSettingA)(Context&, Self*);                                        // 15
    u32 (*modelSettingB1)(Context&, Self*);                                       // 16
    u32 (*modelSettingC)(Context&, Self*);                                        // 17
    u32 (*listLength)(Context&, Self*);                                           // 18
    u32 (*grammarLabel)(Context&, Self*);                                         // 19
    void (*fillInkBlock)(Context&, Self*, InkProcessorParams*);                   // 20 to 25 may be missing
    HypothesisModel* (*hypothesisModel)(Context&, Self*);                         // 21
    HypothesisLattice* (*lattice)(Context&, Self*);                               // 22
    CandidateModel* (*candidateModel)(Context&, Self*);                           // 23
    u32 (*tuningObjectCount)(Context&, Self*);                                    // 24
    Object* (*tuningObject)(Context&, Self*, u32 index);                          // 25
    i32 (*fillClassifierOptions)(Context&, Self*, ClassifierOptionRecord*);       // 26
    u32 (*classCount)(Context&, Self*);                                           // 27
    u32 (*groupModelCount)(Context&, Self*);                                      // 28
    void* (*groupNormalization)(Context&, Self*, u32 group);                      // 29
    void* (*subModelNormalization)(Context&, Self*, u32 group, u32 source);       // 30
    WeightBlob* (*subModelBlobA)(Context&, Self*, u32 group, u32 source);         // 31
    WeightBlob* (*getModelAt)(Context&, Self*, u32 group, u32 source);            // 32
    WeightBlob* (*subModelBlobC)(Context&, Self*, u32 group, u32 source);         // 33
    WeightBlob* (*auxiliaryObject)(Context&, Self*);                              // 34
    KeyedObjectTable* (*keyedTable)(Context&, Self*);                             // 35
    void (*setKeyedTable)(Context&, Self*, KeyedObjectTable*);                    // 36
    u32 (*getMemberMode)(Context&, Self*);                                        // 37
    const ClassModel* (*getEmbeddedModel)(Context&, Self*);                       // 38
  };

  template <class Form>
  bool storedForm(Form& form);

  /// The alphabet, or the code units of an older stream's until `upgradeLegacyAlphabet` has made one of them.
  Owned<HostAlphabet> labelSet;
  Array<u16> legacyCodeUnits;

  /// The number of labels, whichever of the two is there.
  u32 labelCount(Context& ctx) const { return labelSet ? labelSet->labelCount(ctx) : legacyCodeUnits.count(); }
  const HostAlphabet* listedAlphabet() const { return labelSet.get(); }
  /// `map` gets the new label of each code unit. On failure nothing changes.
  bool upgradeLegacyAlphabet(Context&, const LegacyAlphabetOrder&, Array<Label>& map);

  const Methods& methods() const { return methodsOf(*this); }

  /// {0x01000000, bits}; bit 1: fits a recognizer that binds several resources, bit 0: one that takes a single one.
  void getVersionRecord(Context& ctx, u32 out[2]) { methods().getVersionRecord(ctx, this, out); }
  /// Of the recognizer to create.
  Class* getClassifierClass(Context& ctx) { return methods().getClassifierClass(ctx, this); }
  ClassifierIndex classifierIndex(Context& ctx) { return ClassifierIndex(methods().classifierIndex(ctx, this)); }
  i32 memberConstant(Context& ctx) { return methods().memberConstant(ctx, this); }
  /// Fills the pipeline's unset settings.
  bool applyLevelDefaults(Context& ctx, RecognitionPipeline& pipeline) {
    return methods().applyLevelDefaults(ctx, this, &pipeline) != 0;
  }
  bool applyLevelDefaultsAlternative(Context& ctx, RecognitionPipeline& pipeline) {
    return methods().applyLevelDefaultsAlternative(ctx, this, &pipeline) != 0;
  }
  ClassifierKind getResourceKind(Context& ctx) { return ClassifierKind(methods().getResourceKind(ctx, this)); }
  /// How frequent a word is counts for the first word too.
  bool modelSettingA(Context& ctx) { return methods().modelSettingA(ctx, this) != 0; }
  /// Gaps may follow every label, best labels are kept per position, private symbols end words.
  bool modelSettingB1(Context& ctx) { return methods().modelSettingB1(ctx, this) != 0; }
  /// Digits are put into ink order in the result.
  bool modelSettingC(Context& ctx) { return methods().modelSettingC(ctx, this) != 0; }
  /// Hypotheses that the plain decoder keeps per position.
  u16 listLength(Context& ctx) { return u16(methods().listLength(ctx, this)); }
  /// The reserved label that grammar steps run on, or none.
  Label grammarLabel(Context& ctx) { return Label(methods().grammarLabel(ctx, this)); }
  bool fillClassifierOptions(Context& ctx, ClassifierOptionRecord& record) {
    return methods().fillClassifierOptions(ctx, this, &record) != 0;
  }
  /// The pipeline's ink mode: 2, or 1 for a model bundle.
  u32 getMemberMode(Context& ctx) { return methods().getMemberMode(ctx, this); }
  const ClassModel* getEmbeddedModel(Context& ctx) { return methods().getEmbeddedModel(ctx, this); }

  struct Statics {
    Label (*unused0)(Context&, Self*);  ///< these two report that they are not there
    i32 (*unused1)(Context&, Self*);
    i32 (*upgradeLegacyAlphabet)(Context&, Self*, const LegacyAlphabetOrder*, Array<Label>* map);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  bool readLegacyCodeUnits(FormReader&);
};
static_assert(offsetof(ClassifierResource::Methods, getEmbeddedModel) == 38 * sizeof(void*));

// ---- members ----

/// What a member answers about itself, always the same.
struct ClassifierResourceFacts {
  u32 versionBits;
  u32 classifierId;  ///< type of the recognizer to create
  ClassifierIndex classifierIndex;
  ClassifierKind kind;
  i32 memberConstant = -1;
  u8 modelSettingA = 0;
};

/// The table of a member that has `facts`, both operations for level defaults and its class model in `compactModel`.
/// The rest are the usual answers, for the member to replace.
template <class T>
constexpr ClassifierResource::Methods classifierResourceMethods() {
  using Self = ClassifierResource;
  ClassifierResource::Methods methods{};
  methods.base = resourceMethods<T>();
  methods.base.load = &loadAfresh<T>;
  methods.getVersionRecord = [](Context&, Self*, u32 out[2]) {
    out[0] = 0x01000000;
    out[1] = T::facts.versionBits;
  };
  methods.getClassifierClass = [](Context& ctx, Self*) { return ctx.classOf(T::facts.classifierId); };
  methods.classifierIndex = [](Context&, Self*) { return i32(T::facts.classifierIndex); };
  methods.memberConstant = [](Context&, Self*) { return T::facts.memberConstant; };
  methods.applyLevelDefaults = [](Context& ctx, Self* self, RecognitionPipeline* pipeline) -> i32 {
    return static_cast<T*>(self)->applyLevelDefaults(ctx, *pipeline);
  };
  methods.applyLevelDefaultsAlternative = [](Context& ctx, Self* self, RecognitionPipeline* pipeline) -> i32 {
    return static_cast<T*>(self)->applyLevelDefaultsAlternative(ctx, *pipeline);
  };
  methods.getResourceKind = [](Context&, Self*) { return u32(T::facts.kind); };
  methods.modelSettingA = [](Context&, Self*) { return u32(T::facts.modelSettingA); };
  methods.modelSettingB1 = methods.modelSettingC = [](Context&, Self*) { return 0u; };
  methods.listLength = [](Context&, Self*) { return 5u; };
  methods.grammarLabel = [](Context&, Self*) { return u32(LabelNone); };
  methods.fillClassifierOptions = [](Context&, Self*, ClassifierOptionRecord* record) -> i32 {
    record->classifierIndex = T::facts.classifierIndex;
    return 1;
  };
  methods.classCount = [](Context&, Self*) { return 0u; };
  methods.groupModelCount = [](Context&, Self*) { return 1u; };
  methods.groupNormalization = [](Context&, Self*, u32) -> void* { return nullptr; };
  methods.subModelNormalization = [](Context&, Self*, u32, u32) -> void* { return nullptr; };
  methods.subModelBlobA = methods.getModelAt =
      methods.subModelBlobC = [](Context&, Self*, u32, u32) -> WeightBlob* { return nullptr; };
  methods.auxiliaryObject = [](Context&, Self*) -> WeightBlob* { return nullptr; };
  methods.keyedTable = [](Context&, Self*) -> KeyedObjectTable* { return nullptr; };
  methods.setKeyedTable = [](Context&, Self*, KeyedObjectTable*) {};
  methods.getMemberMode = [](Context&, Self*) { return 2u; };
  methods.getEmbeddedModel = [](Context&, Self* self) -> const ClassModel* {
    return &static_cast<T*>(self)->compactModel;
  };
  return methods;
}

// ---- stored form ----

/// Streams before version 512 have one code unit for each label in place of an alphabet.
template <class Form>
bool ClassifierResource::storedForm(Form& form) {
  u16 baseVersion = ResourceBase::formatVersion;
  if (form.version >= 512) {
    auto base = form.part(baseVersion);
    return form.number(baseVersion) && ResourceBase::storedForm(base) && storedAlphabet(form, labelSet);
  }
  if constexpr (Form::reading) {
    if (form.version >= 275 && !ResourceBase::storedForm(form)) return false;
    return readLegacyCodeUnits(form);
  }
  return false;
}

}  // namespace tavorine
