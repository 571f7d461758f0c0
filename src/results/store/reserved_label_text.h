// The texts of labels that stand outside every alphabet.
#pragma once

#include "core/labels/text_services.h"
#include "families/labels.h"

namespace tavorine {

/// -1: the label has no text of its own. In a text it is shown as a line feed.
i32 codePointOfReservedLabel(Label);

/// Appends the text of any label, whether the alphabet has it or not.
bool appendLabelText(Context&, const HostAlphabet&, Label, TextBuffer&);

}  // namespace tavorine
