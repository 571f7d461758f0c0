// `ResultList`: a copy of the analyzer's findings for the host, which later runs do not change. `ResultCursor` walks
// it.
#pragma once

#include "core/object/class_kit.h"
#include "ink/analysis/analysis_result.h"

namespace tavorine {

class ResultList final : public SharedObject {
 public:
  static constexpr u32 typeId = TypeId::AnalysisResultList;
  bool init(Context&) { return true; }

  /// Without its strokes.
  bool appendCopy(Context&, const AnalysisResult&);
  const AnalysisResults& records() const { return records_; }

  static const InterfaceEntry interfaces[];

 private:
  AnalysisResults records_;
};

class ResultCursor final : public HostIterator {
 public:
  static constexpr u32 typeId = TypeId::AnalysisResultCursor;
  using Arguments = void(ResultList*);
  bool init(Context&, ResultList*);

  bool isAtEnd(Context&) const { return index_ >= list_->records().count(); }
  bool next(Context&);

  // Not at the end.
  i32 recordKind(Context&) const { return record().kind; }
  /// Copies as many as there is room for, and tells how many there are.
  bool copyItems(Context&, CallerItemBuffer*) const;
  f32 recordScore(Context&) const { return record().score; }

  struct Methods {
    HostIterator::Methods base;
    i32 (*recordKind)(Context&, ResultCursor*);                    // 4
    i32 (*copyItems)(Context&, ResultCursor*, CallerItemBuffer*);  // 5
    f32 (*recordScore)(Context&, ResultCursor*);                   // 6
  };
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  const AnalysisResult& record() const { return list_->records()[index_]; }

  Used<ResultList> list_;
  u32 index_ = 0;
};

}  // namespace tavorine
