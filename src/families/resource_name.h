// Some names of resources bring rules of their own.
#pragma once

#include <algorithm>
#include <string_view>

#include "families/resource_base.h"

namespace tavorine {

/// A name that fills its field has no zero behind it.
inline std::string_view nameOf(const ResourceBase& resource) {
  return {resource.name, std::find(resource.name, resource.name + ResourceBase::NameSize, '\0')};
}

/// What a name has before its first "-": "de_DE" of "de_DE-ak-cur".
constexpr std::string_view localePrefix(std::string_view name) {
  return {name.data(), std::min(name.find('-'), name.size())};
}

}  // namespace tavorine
