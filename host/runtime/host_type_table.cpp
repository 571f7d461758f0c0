#include "host/runtime/host_type_table.h"

#include "core/object/class_kit.h"
#include "host/runtime/alphabet.h"
#include "host/runtime/base_types.h"
#include "host/runtime/containers.h"
#include "host/runtime/filter_set.h"
#include "host/runtime/ink.h"
#include "host/runtime/input_recorder.h"
#include "host/runtime/recognizer_root.h"
#include "host/runtime/stream_reader.h"
#include "host/runtime/stream_writer.h"
#include "host/runtime/text.h"
#include "host/runtime/types.h"

namespace tavorine::runtime {

namespace {

constexpr ExtendedTypeDescriptor baseType(u32 id, i32 parent, const ClassRecord* record) {
  return {4, 2, {KindAbstract, id, parent, -1, record, nullptr, nullptr}, UsualFlags, 0};
}

/// A type without objects: `statics` are all there is.
template <class T>
constexpr ExtendedTypeDescriptor staticType(i32 parent = -1) {
  return {4, 2, {KindStatic, T::typeId, parent, -1, &T::statics, nullptr, nullptr}, UsualFlags, 0};
}

const ExtendedTypeDescriptor types[] = {
    baseType(HostObjectId, -1, nullptr),
    baseType(SharedObject::typeId, HostObjectId, &sharedObjectClass),
    describe<ObjectList>(KindConcrete, HostObjectId),
    describe<IteratorClass>(KindAbstract, SharedObject::typeId),
    describe<ItemPool>(KindConcrete, HostObjectId),
    describe<Reader>(KindConcrete, HostObjectId),
    describe<Writer>(KindConcrete, HostObjectId),
    describe<ByteSource>(KindConcrete, HostObjectId),
    describe<ByteSink>(KindConcrete, HostObjectId),
    describe<TextDecoder>(KindConcrete, HostObjectId),
    describe<TextEncoder>(KindConcrete, HostObjectId),
    describe<TextIterator>(KindConcrete, HostObjectId),
    staticType<StringServices>(),
    describe<StringMap>(KindConcrete, HostObjectId),
    describe<GrowableAlphabet>(KindConcrete, EngineServicesId),
    describe<CompactAlphabet>(KindConcrete, EngineServicesId),
    describe<FilterSetFamily>(KindAbstract, SharedObject::typeId),
    describe<EditableFilterSet>(KindConcrete, HostFilterSet::typeId),
    describe<CompactFilterSet>(KindConcrete, HostFilterSet::typeId),
    describe<TextEncoding>(KindConcrete, SharedObject::typeId),
    describe<RecognizerRoot>(KindAbstract, SharedObject::typeId),
    staticType<InkStore>(),
    describe<InputMarker<HostInkInputId>>(KindConcrete, SharedObject::typeId),
    describe<FloatInk>(KindConcrete, HostObjectId),
    describe<Int16Ink>(KindConcrete, HostObjectId),
    describe<InputMarker<HostMixedInputId>>(KindConcrete, SharedObject::typeId),
    describe<InputRecorder>(KindConcrete, SharedObject::typeId),
};

}  // namespace

std::span<const ExtendedTypeDescriptor> hostTypes() {
  return types;
}

}  // namespace tavorine::runtime
