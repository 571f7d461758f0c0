// The stored form of a perceptron with float weights, which a network and a blob read and write alike.
#pragma once

#include "core/object/stored_form.h"
#include "engines/networks/float_mlp.h"

namespace tavorine {

/// Groups came with version 257. Without a hidden layer there are none, whatever their counts say.
template <class Form>
bool storedMlpHeader(Form& form, NetworkShape& shape) {
  if (!form.number(shape.networkTag) || !form.number(shape.inputCount) || !form.number(shape.hiddenCount) ||
      !(form.version <= 256 || (form.number(shape.unitCount) && form.number(shape.memberCount))) ||
      !form.number(shape.outputCount)) {
    return false;
  }
  if (Form::reading && shape.hiddenCount == 0) shape.unitCount = shape.memberCount = 0;
  return true;
}

template <class Form>
bool storedMlpWeights(Form& form, const NetworkShape& shape, FloatWeights& weights) {
  return weights.first.storedForm(form, shape.secondCount()) &&
         (shape.hiddenCount == 0 || weights.second.storedForm(form, shape.lastCount())) &&
         weights.groups.storedForm(form, shape);
}

}  // namespace tavorine
