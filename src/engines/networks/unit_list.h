// The units of a layer that are to be computed. A mask is turned into a list once, so that the loops that follow have
// no branch: which of thousands of ideographs a mask names is nothing that a processor can predict.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

struct UnitList {
  u32 count;
  const u32* listed = nullptr;  ///< in rising order; null: the units from 1 to `count`

  u32 operator[](u32 i) const { return listed ? listed[i] : i + 1; }
  template <class Visit>
  void forEach(Visit visit) const {
    const UnitList units = *this;  // what `visit` writes cannot change a copy
    if (units.listed) {
      for (u32 i = 0; i < units.count; i++) visit(units.listed[i]);
    } else {
      for (size_t unit = 1; unit <= units.count; unit++) visit(unit);
    }
  }
};

}  // namespace tavorine
