// The same letter in another case, as far as an alphabet has it.
#pragma once

#include "core/unicode/case_mapping.h"
#include "tavorine/host_types.h"

namespace tavorine {

/// Whether the label's text takes part in case mapping: 1, 0, or -1 when that cannot be had.
i32 labelHasCasedCharacter(Context& ctx, const HostAlphabet& alphabet, Label label);
/// The same for the alphabet: the first answer other than 0.
i32 symbolSetHasCasedLabel(Context& ctx, const HostAlphabet& alphabet);

/// Finds the label's lower case, upper case and unaccented upper case. `LabelNone` stands for a variant that the
/// alphabet lacks or that is not a single character; a label without case has none. `flags` are of `CaseFlag`.
bool caseVariantOfLabel(Context& ctx, const HostAlphabet& alphabet, Label label, u32 flags,
                        HostAlphabet::CaseTriple& variants);
/// The same for tables of functions.
i32 caseVariantOfLabelEntry(Context& ctx, const HostAlphabet* alphabet, Label label, u32 flags, Label variants[3]);

}  // namespace tavorine
