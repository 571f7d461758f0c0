// Which labels of an alphabet show the same letter: in another case, in another position of its word, with other
// accents. All labels are related at once, so that a question about one is a look-up.
#pragma once

#include "core/array.h"
#include "host/runtime/text_table.h"
#include "tavorine/host_types.h"

namespace tavorine::runtime {

struct LabelRelations {
  using CaseTriple = HostAlphabet::CaseTriple;
  using PositionalForms = std::array<Label, 4>;  ///< isolated, initial, medial, final
  static constexpr u32 CaseSets = 3;             ///< inside a word, at its start, at its end

  struct Relatives {
    CaseTriple cases[CaseSets];
    PositionalForms forms;
    Label nextInRing;
    bool isCased;

    bool hasPositionalForms() const { return forms[1] != LabelNone || forms[2] != LabelNone || forms[3] != LabelNone; }
  };

  /// False without memory.
  bool relate(Context&, const TextTable& texts);

  Array<Relatives> ofLabel;
  Array<CaseTriple> caseTriples;  ///< the distinct ones that relate labels
  bool anyCased = false, anyArabic = false;
};

}  // namespace tavorine::runtime
