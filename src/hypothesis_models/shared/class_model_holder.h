// The class model of a hypothesis model: its own, or borrowed from the model that it is a copy of.
#pragma once

#include "resources/compact_model.h"

namespace tavorine {

template <class Model>
class ClassModelHolder {
 public:
  /// Older streams of some models leave the number of labels to the label source.
  static constexpr u32 FirstVersionWithLabelCount = 264;

  ClassModelHolder() = default;
  ClassModelHolder(const ClassModelHolder&) = delete;
  ~ClassModelHolder() { reset(); }

  /// An empty model of its own, to be built or loaded. Null: no memory.
  Model* make(Context& ctx, u16 labelCount) {
    void* storage = ctx.environment->allocate(ctx, sizeof(Model), 1);
    adopt(ctx, storage ? new (storage) Model() : nullptr, labelCount);
    return model_;
  }
  /// For a parameter block: the object that is made from the block takes it over.
  [[nodiscard]] Model* give() { return std::exchange(model_, nullptr); }
  /// Takes over what `give` gave, or null.
  void adopt(Context& ctx, Model* model, u16 labelCount) {
    reset();
    model_ = model;
    labelCount_ = labelCount;
    owner_ = &ctx;
  }
  /// The source must outlive this.
  void borrow(const ClassModelHolder& source) {
    reset();
    model_ = source.model_;
    labelCount_ = source.labelCount_;
  }
  void reset() {
    Model* model = std::exchange(model_, nullptr);
    Context* ctx = std::exchange(owner_, nullptr);
    if (!model || !ctx) return;
    model->~Model();
    ctx->environment->freeMemory(*ctx, model);
  }

  const Model* get() const { return model_; }
  u16 labelCount() const { return labelCount_; }
  u32 memorySize() const { return model_ ? model_->memorySize() + u32(sizeof(Model)) : 0; }

  /// Its version, the number of labels and its body. After a failed load there is no model.
  template <class Form>
  bool storedForm(Form& form) {
    u16 version = Model::formatVersion, labelCount = labelCount_;
    return form.number(version) && form.number(labelCount) && storedBody(form, labelCount, version);
  }
  /// The same for a model whose older streams lack the number.
  template <class Form>
  bool storedForm(Form& form, const HostAlphabet* labelSource) {
    if (form.version >= FirstVersionWithLabelCount) return storedForm(form);
    if (!labelSource) return form.ctx.fail(ErrorNotReady, this);
    u16 version = 0;
    return form.number(version) && storedBody(form, u16(labelSource->labelCount(form.ctx)), version);
  }

 private:
  template <class Form>
  bool storedBody(Form& form, u16 labelCount, u16 version) {
    if (Form::reading && !make(form.ctx, labelCount)) return false;
    if (!model_) return form.ctx.fail(ErrorNotReady, this);
    if (model_->storedForm(form, labelCount, version)) return true;
    if (Form::reading) reset();
    return false;
  }

  Model* model_ = nullptr;
  u16 labelCount_ = 0;
  Context* owner_ = nullptr;  ///< null: borrowed
};

}  // namespace tavorine
