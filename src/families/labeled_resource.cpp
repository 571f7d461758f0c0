/*
 * Builds, during constant initialization, the method tables of two base resource types.
 */
#include "families/labeled_resource.h"

namespace tavorine {

constinit const ResourceBase::Methods PropertyResource::table = resourceMethods<PropertyResource>();

constinit const LabeledResource::Methods LabeledResource::table = [] {
  // The braces zero every label operation, so slots 8 to 34 stay null here.
  Methods methods{};
  methods.base.object = objectMethods<LabeledResource>();
  methods.base.resourceMemorySize = slotOf<LabeledResource, &LabeledResource::resourceMemorySize>;
  return methods;
}();

}  // namespace tavorine
