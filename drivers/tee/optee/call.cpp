// Calls to the secure OS. Until a call is complete, the secure OS may return with requests of its own. They are served
// here, then the call is resumed.
#include "arch/arm/cpu/armv8/cpu.h"
#include "common/dma/dma.h"
#include "drivers/core/device.h"
#include "optee_private.h"

namespace tarn {
namespace {

constexpr ulong kCallWithArg = 0x32000004, kReturnFromRpc = 0x32000003;
constexpr u32 kUnknownFunction = 0xffffffff;
constexpr ulong kRequestAlignment = 4096;

enum Request : u16 {
  kAllocate = 0,
  kFree = 2,
  kForeignInterrupt = 4,
  kSupplicantCommand = 5,
};

// Registers of the next call.
struct Registers {
  ulong a0, a1 = 0, a2 = 0, a3 = 0, a4 = 0, a5 = 0;
};

constexpr ulong upper(u64 value) { return value >> 32; }
constexpr ulong lower(u64 value) { return u32(value); }
constexpr u64 joined(ulong high, ulong low) { return u64(high) << 32 | u32(low); }

bool is_request(u32 answer) { return answer >> 16 == 0xffff; }

void allocate(udevice *dev, Registers *next) {
  tee_shm *shm = nullptr;
  if (__tee_shm_add(dev, kRequestAlignment, nullptr, next->a1, SHM_OWNED | SHM_LISTED, &shm)) {
    next->a1 = next->a2 = next->a4 = next->a5 = 0;
    return;
  }
  u64 address = reinterpret_cast<u64>(shm->addr);
  next->a1 = upper(address);
  next->a2 = lower(address);
  next->a4 = upper(shm_handle(shm));
  next->a5 = lower(shm_handle(shm));
}

void serve(udevice *dev, Request request, Registers *next, PageList *pages) {
  switch (request) {
    case kAllocate: return allocate(dev, next);
    case kFree: return tee_shm_free(shm_from_handle(joined(next->a1, next->a2)));
    case kSupplicantCommand: return optee_suppl_cmd(dev, shm_from_handle(joined(next->a1, next->a2)), pages);
    case kForeignInterrupt: return;  // nothing to do: interrupts stay masked here, and the call is resumed
  }
}

// The secure world uses its caches. If ours are off, shared memory must be flushed, so that both sides use the data in
// DRAM.
void flush_shared_memory(udevice *dev, const tee_shm *message) {
  if (dcache_status()) return;
  clean_for_device(message->addr, message->size);
  tee_flush_all_shm_dcache(dev);
}

}  // namespace

u32 optee_call_with_arg(udevice *dev, tee_shm *message) {
  u64 address = reinterpret_cast<u64>(message->addr);
  Registers next{.a0 = kCallWithArg, .a1 = upper(address), .a2 = lower(address)};
  PageList pages;
  for (;;) {
    flush_shared_memory(dev, message);
    arm_smccc_res res;
    plat<optee_pdata>(dev)->invoke_fn(next.a0, next.a1, next.a2, next.a3, next.a4, next.a5, 0, 0, &res);
    flush_shared_memory(dev, message);
    pages.reset();

    u32 answer = res.a0;
    if (answer == kUnknownFunction || !is_request(answer)) return answer ? TEE_ERROR_BAD_PARAMETERS : TEE_SUCCESS;
    next = {.a0 = kReturnFromRpc, .a1 = res.a1, .a2 = res.a2, .a3 = res.a3, .a4 = next.a4, .a5 = next.a5};
    serve(dev, Request(answer), &next, &pages);
  }
}

}  // namespace tarn
