/*
 * Joins the C++ interface to the runtime's function tables. An Engine owns one state, whose
 * context goes along with the calls to those tables; failures are left in the state for lastError.
 * Types come in by registerTogether, whether they are the host's own or a component's, and must be
 * there before objects of them are made. A made object passes through adopt, which gives it a
 * handle. An Object holds only the numbers of engine and handle and looks both up when it is used,
 * which is how it can outlive the engine.
 */
#include "host/engine.h"

#include <dlfcn.h>

#include <cstring>

#include "core/object/held.h"
#include "host/runtime/engine_list.h"
#include "host/runtime/host_type_table.h"
#include "host/runtime/state.h"
#include "host/runtime/text.h"

namespace tavorine::runtime {

constexpr HostCapabilities::Probe extendedFormProbe = {[](Context&) -> i32 { return 4; }};
constinit const HostCapabilities extendedForm = {
    .flags = 0, .words = {}, .probes = {&extendedFormProbe, nullptr, nullptr}};

}  // namespace tavorine::runtime

namespace tavorine::host {

using runtime::engineContext;
using runtime::EngineState;
using runtime::failBecause;

// ---- objects ----

Object& Object::operator=(Object&& other) noexcept {
  if (this != &other) {
    // The old handle belongs to the old engine_, so it is closed before either is replaced.
    close();
    engine_ = other.engine_;
    handle_ = std::exchange(other.handle_, 0);
  }
  return *this;
}

tavorine::Object* Object::get() const {
  // After the engine has gone its number finds no context, and the result is null instead of a
  // stale pointer.
  Context* ctx = handle_ ? engineContext(engine_) : nullptr;
  return ctx ? ctx->handles->objectOf(*ctx, handle_) : nullptr;
}

u32 Object::typeId() const {
  const tavorine::Object* object = get();
  if (!object) return 0;
  Context& ctx = *engineContext(engine_);
  const Class* type = object->methodTable->getClass(ctx, object);
  return type ? type->descriptor.typeId : 0;
}

bool Object::isA(u32 typeId) const {
  const tavorine::Object* object = get();
  return object && engineContext(engine_)->isInstanceOf(object, typeId);
}

void Object::close() {
  // The handle is zeroed first, so closing twice, or again from within closeHandle, does nothing.
  const u32 handle = std::exchange(handle_, 0);
  Context* ctx = handle ? engineContext(engine_) : nullptr;
  if (ctx) ctx->handles->closeHandle(*ctx, handle);
}

tavorine::Object* Object::give() {
  Context* ctx = handle_ ? engineContext(engine_) : nullptr;
  tavorine::Object* object = ctx ? runtime::takeFromHandle(*ctx, handle_) : nullptr;
  // When the object can't be taken, the handle stays and this still closes it later.
  if (object) handle_ = 0;
  return object;
}

// ---- beginning and end ----

Engine::Engine(const EngineOptions& options) : state_(std::make_unique<EngineState>()) {
  state_->capabilities = options.capabilities;
  state_->memory.newBlockFill = options.newBlockFill;
  state_->context = {.environment = &runtime::environment,
                     .types = &runtime::typeRuntime,
                     .queries = &runtime::objectQueries,
                     .handles = &runtime::handleTable,
                     .uses = &runtime::useTracker,
                     .engineVersion = EngineVersion,
                     .engine = state_.get(),
                     .reserved = {},
                     .maths = &runtime::maths};
  if (!registerTypes(runtime::hostTypes()) || !runtime::openEncodings(context())) throw std::bad_alloc();
  // The engine enters the list last, so a constructor that throws above leaves no entry behind for
  // a state that is freed.
  state_->handle = runtime::addEngine(state_->context);
}

Engine::~Engine() {
  // Closing a handle changes the map, so the loop takes the first entry anew each round. Handles
  // go before types because objects still need their classes while they are released.
  Context& ctx = context();
  while (!state_->objects.handles.empty()) ctx.handles->closeHandle(ctx, state_->objects.handles.begin()->first);
  state_->types.dropFrom(ctx, 0);
  runtime::removeEngine(state_->handle);
}

Context& Engine::context() {
  return state_->context;
}
u32 Engine::handle() const {
  return state_->handle;
}

// ---- types ----

bool Engine::registerTogether(const std::function<bool()>& offerAll) {
  // The count marks where this batch begins. With 40 types before and the third offer refused,
  // dropFrom goes back to 40 and the two accepted ones are gone. complete runs only once the whole
  // batch is in, so a type may be offered before its parent.
  const size_t before = state_->types.count();
  if (offerAll()) return state_->types.complete(context(), before);
  state_->types.dropFrom(context(), before);
  return false;
}

bool Engine::registerTypes(std::span<const ExtendedTypeDescriptor> descriptors) {
  return registerTogether([&] {
    for (const ExtendedTypeDescriptor& descriptor : descriptors) {
      if (!state_->types.accept(context(), &descriptor)) return false;
    }
    return true;
  });
}

bool Engine::registerType(const ExtendedTypeDescriptor& descriptor) {
  return registerTypes({&descriptor, 1});
}

bool Engine::loadComponent(const ComponentRecord& component) {
  Context& ctx = context();
  // The magic is tested before the dependency pointer is followed, since in a foreign record it
  // could point anywhere.
  if (component.magic != ComponentMagic) {
    return failBecause(ctx, ErrorBadFormat, "the library's record is not that of a component", component.magic);
  }
  const DependencyBlock& needs = *component.dependency;
  if (std::strcmp(needs.hostName, "Engine") != 0 || needs.requiredVersion > EngineVersion) {
    return failBecause(ctx, ErrorArgumentMismatch, "the component needs another or a newer engine",
                       needs.requiredVersion);
  }
  // The services and maths types, the start of the component and its own types form one batch: if
  // initialise or a later type fails, the ones accepted before are dropped too.
  return registerTogether([&] {
    // It captures nothing, so that it can become the plain function pointer that a component
    // calls; the registry is found through the context it is given.
    const auto accept = [](Context& to, const void* descriptor, void*) -> i32 {
      return runtime::stateOf(to).types.accept(to, descriptor);
    };
    if (!accept(ctx, &needs.services, nullptr) || !accept(ctx, &needs.maths, nullptr)) return false;
    if (!component.initialise(&runtime::hostEntryTable())) return bool(ctx.fail(ErrorNotReady));
    return component.registerTypes(ctx, accept, nullptr) != 0;
  });
}

namespace {

/// Why dlopen failed, without the path that the caller knows. The name of another missing library stays.
std::string_view loaderComplaint(std::string_view path) {
  // The view points into the loader's own buffer, which the next dl call may overwrite, so it must
  // be used at once. For the path `a.so`, `a.so: file too short` becomes `file too short`, while
  // `b.so: cannot open` stays whole.
  std::string_view text = dlerror();
  if (text.starts_with(path) && text.substr(path.size()).starts_with(": ")) text.remove_prefix(path.size() + 2);
  return text;
}

}  // namespace

bool Engine::loadComponent(const char* libraryPath) {
  Context& ctx = context();
  std::unique_ptr<void, runtime::LibraryCloser> library(dlopen(libraryPath, RTLD_NOW | RTLD_LOCAL));
  if (!library) return failBecause(ctx, ErrorInvalidArgument, loaderComplaint(libraryPath));
  const void* record = dlsym(library.get(), "TavorineHWR");
  if (!record) return failBecause(ctx, ErrorBadFormat, "the library is another one: it does not export TavorineHWR");
  // The state holds the library before its types register, because the record and the functions it
  // names lie in it and must stay mapped while they are used. When registering fails, pop_back
  // gives the library up.
  state_->libraries.push_back(std::move(library));
  if (loadComponent(*static_cast<const ComponentRecord*>(record))) return true;
  state_->libraries.pop_back();
  return false;
}

const void* Engine::publicTableOf(u32 interfaceId) {
  const Class* type = context().classOf(interfaceId);
  return type && type->descriptor.kind == KindInterface ? type->descriptor.tables : nullptr;
}

std::optional<u32> Engine::classValue(u32 typeId, u32 index) {
  const Class* type = context().classOf(typeId);
  const PropertyRecord* value = type && type->values ? type->descriptor.extension->property(index) : nullptr;
  u32 result;
  if (!value || !value->get) {
    context().fail(ErrorArgumentMismatch, typeId);
    return std::nullopt;
  }
  return value->get(context(), type->values, &result) ? std::optional(result) : std::nullopt;
}

bool Engine::setClassValue(u32 typeId, u32 index, u32 value) {
  const Class* type = context().classOf(typeId);
  const PropertyRecord* record = type && type->values ? type->descriptor.extension->property(index) : nullptr;
  if (!record || !record->set) return context().fail(ErrorArgumentMismatch, typeId);
  return record->set(context(), type->values, &value) != 0;
}

// ---- objects and properties ----

Object Engine::create(u32 typeId) {
  Context& ctx = context();
  return adopt(ctx.types->newObject(ctx, ctx.classOf(typeId)));
}

Object Engine::create(u32 typeId, const void* block, u32 bytes) {
  Context& ctx = context();
  return adopt(ctx.types->newObjectFromBlock(ctx, ctx.classOf(typeId), block, bytes));
}

Object Engine::adopt(tavorine::Object* object) {
  Context& ctx = context();
  if (!object) return {};
  const u32 handle = ctx.handles->handleOf(ctx, object, 1);
  // Without a handle nobody would hold the object, so it is released here; handle 0 makes the
  // returned Object empty.
  if (!handle) ctx.types->releaseObject(ctx, object);
  return {state_->handle, handle};
}

bool Engine::getProperty(const Object& object, u32 propertyId, void* value, u32 bytes) {
  return context().queries->getObjectProperty(context(), object.get(), propertyId, value, bytes) != 0;
}

bool Engine::setProperty(Object& object, u32 propertyId, const void* value, u32 bytes) {
  return context().queries->setObjectProperty(context(), object.get(), propertyId, value, bytes) != 0;
}

std::optional<std::string> Engine::resourceName(const Object& resource) {
  // The name is asked for twice. With no buffer the first call gives just the length, say 7; the
  // second writes the 7 bytes into a string of that size.
  CallerTextBuffer name = {};
  if (!getProperty(resource, ResourceNameProperty, &name, sizeof name)) return std::nullopt;
  std::string text(name.length, '\0');
  name.bytes = text.data();
  if (!getProperty(resource, ResourceNameProperty, &name, sizeof name)) return std::nullopt;
  return text;
}

// ---- resources ----

i32 Engine::passProgress(i32 done, i32 scale, void* user) {
  // compile passes the address of its own Progress as user, so that pointer is valid only until
  // compile returns.
  return (*static_cast<const Progress*>(user))(done, scale);
}

namespace {

/// The operations of an interface that the object answers; reports when it does not.
template <class Interface>
const Interface* operationsOf(Context& ctx, const Object& object) {
  const auto* operations = object ? interfaceOf<Interface>(ctx, object.get()) : nullptr;
  return operations ? operations : static_cast<const Interface*>(ctx.fail(ErrorInvalidOperation, object.handle()));
}

}  // namespace

bool Engine::isReady(const Object& object) {
  if (!object) return false;
  // Objects without this interface count as ready, so its absence is not reported as operationsOf
  // would.
  const auto* operations = interfaceOf<AttachableInterface>(context(), object.get());
  return !operations || operations->isReady(context(), object.get()) != 0;
}

bool Engine::compile(Object& object, Progress progress) {
  const auto* operations = operationsOf<AttachableInterface>(context(), object);
  if (!operations) return false;
  const Used<tavorine::Object> compiled(context(), object.get());  // the callback may close it
  // An empty Progress goes over as a null callback; calling an empty std::function would throw
  // through the component.
  return operations->compile(context(), compiled.get(), progress ? &passProgress : nullptr, &progress) != 0;
}

bool Engine::reopen(Object& object) {
  const auto* operations = operationsOf<AttachableInterface>(context(), object);
  if (!operations) return false;
  if (!operations->reopen) return context().fail(ErrorInvalidOperation, object.handle());
  return operations->reopen(context(), object.get()) != 0;
}

bool Engine::addResource(Object& recognizer, Object& resource) {
  const auto* operations = operationsOf<ResourceContainer>(context(), recognizer);
  if (!operations || !operations->add(context(), recognizer.get(), resource.get())) return false;
  // Only a resource that was really added marks the recognizer; a refused one leaves it unmarked.
  // removeResource keeps the same rule.
  runtime::markChanged(context(), recognizer.get());
  return true;
}

bool Engine::removeResource(Object& recognizer, Object& resource) {
  const auto* operations = operationsOf<ResourceContainer>(context(), recognizer);
  if (!operations || !operations->remove(context(), recognizer.get(), resource.get())) return false;
  runtime::markChanged(context(), recognizer.get());
  return true;
}

// ---- errors, and what tests watch ----

u32 Engine::lastError() const {
  return state_->errors.code;
}
uintptr_t Engine::lastErrorArgument() const {
  return state_->errors.argument;
}
u32 Engine::errorCount() const {
  return state_->errors.count;
}
void Engine::clearError() {
  context().environment->clearError(context());
}

void Engine::failAllocation(u64 n, bool andAllLater) {
  state_->memory.untilFailure = n;
  state_->memory.allLaterFail = andAllLater;
}

u64 Engine::allocationCount() const {
  return state_->memory.allocations;
}
size_t Engine::liveBlocks() const {
  return state_->memory.liveBlocks;
}
size_t Engine::liveBytes() const {
  return state_->memory.liveBytes;
}

size_t Engine::liveObjects(u32 typeId) const {
  if (typeId == 0) return state_->objects.entries.size();
  Context& ctx = state_->context;
  size_t count = 0;
  for (const auto& [object, entry] : state_->objects.entries) {
    // Objects that name no class are counted only in the total for id 0.
    const Class* type = object->methodTable->getClass(ctx, object);
    count += type && type->descriptor.typeId == typeId;
  }
  return count;
}

}  // namespace tavorine::host
