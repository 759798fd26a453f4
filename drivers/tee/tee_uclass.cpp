// The class of trusted execution environments: passes calls to the driver, and keeps track of the shared memory.
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/dma/dma.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "drivers/tee/tee.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Heads the list of the device's SHM_LISTED buffers, linked through tee_shm::link.
struct tee_uclass_priv {
  list_head list_shm;
};

const tee_driver_ops *operations(const udevice *dev) { return driver_ops<tee_driver_ops>(dev); }
list_head *shared_buffers(const udevice *dev) { return &uclass_priv<tee_uclass_priv>(dev)->list_shm; }

// The list must be ready before the driver's own probe, which may already allocate listed buffers,
// as the OP-TEE driver does to enumerate services.
int tee_pre_probe(udevice *dev) {
  INIT_LIST_HEAD(shared_buffers(dev));
  return 0;
}

// tee_shm_free() unlinks the buffer, so the loop takes the first one until none is left. This
// comes before the driver's removal, as unregistering still needs its operations.
int tee_pre_remove(udevice *dev) {
  list_head *buffers = shared_buffers(dev);
  while (!list_empty(buffers)) tee_shm_free(container_of<&tee_shm::link>(buffers->next));
  return 0;
}

}  // namespace

// To continue a search, pass the previous result as `start`, which is itself skipped. `vers` is
// overwritten for each device examined, so it describes a match only if the result is not null.
udevice *tee_find_device(udevice *start, int (*match)(tee_version_data *vers, const void *data), const void *data,
                         tee_version_data *vers) {
  tee_version_data local;
  if (!vers) vers = &local;
  for (udevice &dev : probed_devices(UCLASS_TEE)) {
    if (start) {
      if (&dev == start) start = nullptr;
      continue;
    }
    operations(&dev)->get_version(&dev, vers);
    if (!match || match(vers, data)) return &dev;
  }
  return nullptr;
}

int tee_open_session(udevice *dev, tee_open_session_arg *arg, uint num_param, tee_param *param) {
  return operations(dev)->open_session(dev, arg, num_param, param);
}

int tee_invoke_func(udevice *dev, tee_invoke_arg *arg, uint num_param, tee_param *param) {
  return operations(dev)->invoke_func(dev, arg, num_param, param);
}

int tee_close_session(udevice *dev, u32 session) { return operations(dev)->close_session(dev, session); }

// The heap pointers own the buffer and the record until everything has succeeded, so each early
// return frees both. Memory passed in by the caller is never freed here, and *shmp is written only
// on success.
int __tee_shm_add(udevice *dev, ulong align, void *addr, ulong size, u32 flags, tee_shm **shmp) {
  HeapPtr<u8> buffer;
  if (flags & SHM_OWNED) {
    buffer.reset(static_cast<u8 *>(align ? memalign(align, size) : malloc(size)));
    if (!buffer) return -ENOMEM;
    addr = buffer.get();
  }
  auto shm = HeapPtr<tee_shm>::zeroed();
  if (!shm) return -ENOMEM;
  shm->dev = dev;
  shm->addr = addr;
  shm->size = size;
  shm->flags = flags;
  // Registration precedes listing, so a failure leaves no freed record in the list. The record
  // already has its final address, which the OP-TEE driver uses as the handle.
  if (flags & SHM_SECURE_REGISTERED) {
    if (int error = operations(dev)->shm_register(dev, shm.get())) return error;
  }
  if (flags & SHM_LISTED) list_add(&shm->link, shared_buffers(dev));
  buffer.release();
  *shmp = shm.release();
  return 0;
}

int tee_shm_alloc(udevice *dev, ulong size, u32 flags, tee_shm **shmp) {
  return __tee_shm_add(dev, 0, nullptr, size, flags | SHM_OWNED | SHM_SECURE_REGISTERED | SHM_LISTED, shmp);
}

// SHM_OWNED is masked out: the buffer stays the caller's and must outlive the registration.
int tee_shm_register(udevice *dev, void *addr, ulong length, u32 flags, tee_shm **shmp) {
  return __tee_shm_add(dev, 0, addr, length, (flags & ~SHM_OWNED) | SHM_SECURE_REGISTERED | SHM_LISTED, shmp);
}

// The order matters: the secure world must give up the buffer before its memory returns to the
// heap, and the record must leave the list before it is freed.
void tee_shm_free(tee_shm *shm) {
  if (!shm) return;
  if (shm->flags & SHM_SECURE_REGISTERED) operations(shm->dev)->shm_unregister(shm->dev, shm);
  if (shm->flags & SHM_LISTED) list_del(&shm->link);
  if (shm->flags & SHM_OWNED) free(shm->addr);
  free(shm);
}

// Covers listed buffers only. Those added without SHM_LISTED, such as the OP-TEE driver's
// messages, are not reached.
void tee_flush_all_shm_dcache(udevice *dev) {
  for (tee_shm &shm : list_range<&tee_shm::link>(shared_buffers(dev))) clean_for_device(shm.addr, shm.size);
}

// Writes 16 bytes with the integer fields in big-endian order: a time_low of 0x7011a688 becomes 70
// 11 a6 88. The last eight are already octets and are copied unchanged.
void tee_optee_ta_uuid_to_octets(u8 *d, const tee_optee_ta_uuid *s) {
  be32 time_low = s->time_low;
  be16 time_mid = s->time_mid, time_hi_and_version = s->time_hi_and_version;
  memcpy(d, &time_low, 4);
  memcpy(d + 4, &time_mid, 2);
  memcpy(d + 6, &time_hi_and_version, 2);
  memcpy(d + 8, s->clock_seq_and_node, 8);
}

UCLASS_DRIVER(tee) = {
    .name = "tee",
    .id = UCLASS_TEE,
    .pre_probe = tee_pre_probe,
    .pre_remove = tee_pre_remove,
    .per_device_auto = sizeof(tee_uclass_priv),
};

}  // namespace tarn
