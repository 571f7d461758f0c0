// PositionLattice: the lattice proper. A run builds it from the processed ink with the help of the hypothesis model;
// then decoder and models read it. A place or node that it does not have reads as an item without box and links, so
// that views may ask about the hypotheses which they make up.
#pragma once

#include <cstdio>

#include "core/object/stored_form.h"
#include "lattice/lattice_builder.h"
#include "lattice/path_queries.h"

namespace tavorine {

class PositionLattice final : public HypothesisLattice {
 public:
  static constexpr u32 typeId = TypeId::PositionLattice;
  using Parameters = LatticeParameters;
  static constexpr u32 wrongBlockError = ErrorNone;

  bool init(Context&) { return true; }
  /// The parameters alone.
  bool init(Context& ctx, const PositionLattice& source) { return init(ctx, source.parameters_); }
  bool init(Context&, const Parameters& block);

  bool attach(Context&, const LatticeAttachment&);
  /// Builds the lattice anew. After a failure it is empty.
  bool run(Context&, Progress = nullptr, void* user = nullptr);
  bool clear(Context&);

  /// Statements for a Graphviz file that mark the alternative hypotheses of these positions.
  bool dumpLatticeDot(std::FILE* stream, i32 first, i32 last) const;

  static constexpr u32 formatVersion = 265;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  struct Slot;  ///< the operations that only the table leads to

  Parameters parameters_{};
  LatticeSources sources_;
  const ClassModel* classModel_ = nullptr;  ///< null: not attached
  bool keepsLineBreaks_ = false;
  LatticeGraph graph_;
  PathQueries paths_{graph_, sources_.view};
};

}  // namespace tavorine
