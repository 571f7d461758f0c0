// What the host sees first: one record, from which it registers every type.
#include "component.h"

#include "core/engine_services.h"
#include "core/host_entry.h"
#include "type_table.h"

namespace tavorine {

namespace {

// `constinit` rules out run-time initialisation, so the host can follow the record to this block
// as soon as the library is loaded. The maths descriptor points into the table of `EngineServices`
// itself, not to a copy.
constinit const DependencyBlock dependency = {
    .hostName = "Engine",
    .requiredVersion = EngineVersion,
    .zero = 0,
    .services = describe<EngineServices>(KindAbstract, 3, -1, 0x01000002),
    .maths = {4, 2, {KindStatic, 12, -1, -1, &EngineServices::statics.maths, nullptr, nullptr}, 0x01000002, 0},
};

/// The descriptor itself, or its basic part for hosts that read no other form.
const void* chooseDescriptorForm(Context& ctx, const ExtendedTypeDescriptor& descriptor) {
  const HostCapabilities* host = ctx.types->hostCapabilities(ctx, 1);
  const uintptr_t flags = host->flags;
  // Flags of 2 or 3 choose probe 2, other nonzero flags probe 1, and 0 none.
  const HostCapabilities::Probe* probe = (flags & 2) ? host->probes[2] : flags != 0 ? host->probes[1] : nullptr;
  bool extended;
  if (probe) {
    extended = probe->descriptorForm(ctx) == 4;
  } else {
    // Without a probe to call, the mere presence of a lower one decides: with flags 2 and no probe
    // 2, the extended form is chosen if probe 1 exists.
    extended = host->probes[(flags & 2) ? 1 : 0] != nullptr;
  }
  return extended ? static_cast<const void*>(&descriptor) : &descriptor.basic;
}

i32 registerTypes(Context& ctx, AcceptType accept, void* user) {
  i32 accepted = 0;
  for (const TypeRow& row : typeTable) {
    const void* descriptor = row.form == Extended ? chooseDescriptorForm(ctx, row.descriptor) : &row.descriptor.basic;
    // The first refusal ends the registration with 0, and types accepted before it are not
    // withdrawn here. Otherwise the host's answer to the last row is returned.
    accepted = accept(ctx, descriptor, user);
    if (!accepted) return 0;
  }
  return accepted;
}

}  // namespace

}  // namespace tavorine

extern "C" __attribute__((visibility("default"))) constinit const tavorine::ComponentRecord TavorineHWR = {
    .magic = tavorine::ComponentMagic,
    .name = "HWR",
    .version = 0x04090008,
    .secondVersion = 0x05030000,
    .registerTypes = &tavorine::registerTypes,
    .dependency = &tavorine::dependency,
    .initialise = &tavorine::setHostEntry,
    .reserved = {},
};
