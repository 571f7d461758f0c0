// The labels of an alphabet as the host's user may list them: those that are not hidden, numbered from 0.
#pragma once

#include "tavorine/host_types.h"

namespace tavorine {

/// Interface 400 of a class that lists its labels.
struct LabelList {
  static constexpr u32 interfaceId = TypeId::LabelListApi;
  u32 (*getLabelCount)(Context&, Object*);
  /// In UTF-8 a text that is too long is cut short and its full length given; in other encodings it must fit.
  i32 (*getLabel)(Context&, Object*, HostTextEncoding*, u32 index, CallerTextBuffer*);
};

/// Without an alphabet there are no labels.
u32 listedLabelCount(Context&, const HostAlphabet*);
bool getListedLabel(Context&, const HostAlphabet*, HostTextEncoding*, u32 index, CallerTextBuffer*);

/// Interface 400 of a class with `const HostAlphabet* listedAlphabet() const`.
template <class T>
inline constexpr LabelList labelList = {
    .getLabelCount =
        [](Context& ctx, Object* object) {
          return listedLabelCount(ctx, static_cast<const T*>(object)->listedAlphabet());
        },
    .getLabel = [](Context& ctx, Object* object, HostTextEncoding* encoding, u32 index,
                   CallerTextBuffer* buffer) -> i32 {
      return getListedLabel(ctx, static_cast<const T*>(object)->listedAlphabet(), encoding, index, buffer);
    },
};

}  // namespace tavorine
