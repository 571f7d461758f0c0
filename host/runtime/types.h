// The classes that an engine knows, host types and component types alike, and the tables through which they are looked
// up, instantiated and asked for interfaces and properties.
#pragma once

#include <deque>
#include <vector>

#include "tavorine/object_model.h"

namespace tavorine {

/// A registered type. The component sees it as an opaque handle.
struct Class {
  BasicTypeDescriptor descriptor;
  void* values = nullptr;  ///< the record that a ClassExtension describes

  /// Null for interfaces, static-only types and families without a record.
  const ClassRecord* record() const {
    return descriptor.kind >= KindAbstract ? static_cast<const ClassRecord*>(descriptor.tables) : nullptr;
  }
};

}  // namespace tavorine

namespace tavorine::runtime {

/// The parent of the alphabets, which comes with the component.
inline constexpr i32 EngineServicesId = 41;

/// Parents are found by id whenever they are needed, so that a type may come before its parent.
class TypeRegistry {
 public:
  Class* find(u32 typeId) const { return typeId < byId_.size() ? byId_[typeId] : nullptr; }
  Class* parentOf(const Class& type) const { return find(u32(type.descriptor.parentId)); }
  bool isDerived(const Class* type, const Class* family) const;

  size_t count() const { return classes_.size(); }
  /// Keeps one type, given in the basic or the extended form. The same type may be offered again.
  bool accept(Context&, const void* descriptor);
  /// Ends a registration that began when there were `before` types: every parent must be known now. On failure none of
  /// the new types stays.
  bool complete(Context&, size_t before);
  void dropFrom(Context&, size_t before);

 private:
  bool hasKnownParents(const Class&) const;

  std::deque<Class> classes_;
  std::vector<Class*> byId_;
};

extern const TypeRuntime typeRuntime;
extern const ObjectQueries objectQueries;

}  // namespace tavorine::runtime
