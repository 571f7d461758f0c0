/*
 * Defines the tables through which this small resource is handled, loaded and stored like the
 * larger ones.
 */
#include "linguistic/language_resource.h"

namespace tavorine {

constinit const SimpleResource317::Methods SimpleResource317::table = {.base = resourceMethods<SimpleResource317>()};
constinit const InterfaceEntry SimpleResource317::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<SimpleResource317>}, {}};

}  // namespace tavorine
