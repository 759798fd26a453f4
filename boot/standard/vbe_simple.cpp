// The simple method: one copy of the firmware, with its version and state next to it on a block device.
#include <cstring>

#include "boot/standard/bootmeth.h"
#include "boot/standard/vbe.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "drivers/block/blk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

// Reads the version text and a small checksummed record of the installed firmware from a block
// device and offers them as a boot method. Probing takes the layout of the area and the name of
// the medium from the device tree; vbe_simple_read_state() later uses these to find the medium and
// read one block for the text and one for the record. Both the description shown for the method
// and the device-tree fixup get their data through that function, so the device must have been
// probed before either runs.
constexpr u32 kBlock = 512;
// Counts the terminating null, so an interface name may have at most 15 characters.
constexpr size_t kLongestInterface = 16;

struct simple_priv {
  u32 area_start, area_size;  // bytes on the medium
  u32 skip_offset;
  u32 state_offset, state_size;  // within the area
  u32 version_offset, version_size;
  const char *storage;  // such as "mmc1"
};

struct simple_nvdata {
  u8 crc8;  // over what follows
  u8 hdr;   // record version in the low 4 bits, log2 of its size in the high 4
  le16 spare1;
  le32 fw_vernum;
  u8 spare2[56];
};
// The fields add up to 1 + 1 + 2 + 4 + 56 bytes. The record is copied straight from the medium, so
// a change in size or padding would break the reading of existing records.
static_assert(sizeof(simple_nvdata) == 64);
constexpr int kRecordVersion = 1;

struct Block {
  alignas(64) char bytes[kBlock];
};

// Reads a single block whatever the size is; size is only checked against the limit. The position
// must fall on a block boundary: area_start 0x100000 with offset 0x200 gives block 2049, while
// offset 0x210 gives -EBADF.
int read_block(blk_desc *medium, const simple_priv &area, u32 offset, u32 size, Block &block) {
  if (size > kBlock) return -E2BIG;
  // Widened first, so that the sum of two 32-bit values can't wrap round to a wrong block.
  u64 start = u64{area.area_start} + offset;
  if (start % kBlock) return -EBADF;
  return blk_dread(medium, start / kBlock, 1, block.bytes) == 1 ? 0 : -EIO;
}

int read_version(blk_desc *medium, const simple_priv &area, simple_state *state) {
  Block block;
  if (int error = read_block(medium, area, area.version_offset, area.version_size, block)) return error;
  strlcpy(state->fw_version, block.bytes, strnlen(block.bytes, sizeof state->fw_version - 1) + 1);
  return 0;
}

int read_record(blk_desc *medium, const simple_priv &area, simple_state *state) {
  Block block;
  if (int error = read_block(medium, area, area.state_offset, area.state_size, block)) return error;
  simple_nvdata record;
  memcpy(&record, block.bytes, sizeof record);
  if ((record.hdr & 0xf) != kRecordVersion) return -EPERM;
  // A hdr of 0x61 means version 1 and 1 << 6 = 64 bytes. With 0x71 the size would be 128, more
  // than the structure holds, and the checksum below would run past its end; hence the check in
  // between.
  size_t size = size_t{1} << (record.hdr >> 4);
  if (size > sizeof record) return -ENOEXEC;
  // Starts at hdr, after the checksum byte itself, which is why one byte less is covered: 63 for a
  // 64-byte record.
  if (crc8(0, &record.hdr, int(size - 1)) != record.crc8) return -EPERM;
  state->fw_vernum = record.fw_vernum;
  return 0;
}

// Splits the name at its trailing digits: "mmc1" gives length 3, interface "mmc" and device number
// 1. A name that doesn't end in a digit gives -ENODEV.
int find_medium(const char *storage, blk_desc **medium) {
  size_t length = strlen(storage);
  while (length && storage[length - 1] >= '0' && storage[length - 1] <= '9') length--;
  if (!storage[length]) return -ENODEV;
  if (length >= kLongestInterface) return -E2BIG;
  char interface[kLongestInterface];
  // The size counts the null, so length + 1 copies the interface name and cuts off the number.
  strlcpy(interface, storage, length + 1);
  *medium = blk_get_dev(interface, int(simple_strtoul(storage + length, nullptr, 10)));
  return *medium ? 0 : -ENXIO;
}

int vbe_simple_get_state_desc(udevice *dev, char *buf, int maxsize) {
  simple_state state;
  if (int error = vbe_simple_read_state(dev, &state)) return error;
  if (maxsize < 30) return -ENOSPC;
  // A fw_vernum of 0x10002 is shown as "1/2", in hexadecimal. A long version is cut off to fit
  // maxsize.
  snprintf(buf, size_t(maxsize), "Version: %s\nVernum: %x/%x", state.fw_version, state.fw_vernum >> 16,
           state.fw_vernum & 0xffff);
  return 0;
}

// The firmware updates itself; there is no system to boot in its area.
int vbe_simple_read_bootflow(udevice *, bootflow *) { return -EINVAL; }

int vbe_simple_read_file(udevice *dev, bootflow *bflow, const char *file_path, ulong addr, ulong *sizep) {
  int error = bootmeth_common_read_file(dev, bflow, file_path, addr, sizep);
  return error ? error : -EINVAL;
}

int bootmeth_vbe_simple_probe(udevice *dev) {
  if (!dev_has_ofnode(dev)) return -EINVAL;
  auto *area = priv<simple_priv>(dev);
  const struct {
    const char *name;
    u32 *value;
  } required[] = {
      {"area-start", &area->area_start},         {"area-size", &area->area_size},
      {"version-offset", &area->version_offset}, {"version-size", &area->version_size},
      {"state-offset", &area->state_offset},     {"state-size", &area->state_size},
  };
  // The six properties have no defaults; if one can't be read, the probe fails.
  for (auto &[name, value] : required)
    if (dev_read_u32(dev, name, value)) return -EINVAL;
  (void)dev_read_u32(dev, "skip-offset", &area->skip_offset);  // optional
  // The pointer is kept as it is, so the string has to stay in place as long as the device is in
  // use.
  area->storage = dev_read_string(dev, "storage");
  return area->storage ? 0 : -EINVAL;
}

int bootmeth_vbe_simple_bind(udevice *dev) {
  auto *method = uclass_plat<bootmeth_uc_plat>(dev);
  method->desc = "vbe-simple";
  method->flags = BOOTMETHF_GLOBAL;
  return 0;
}

constexpr bootmeth_ops kOps = {
    .order = 4,
    .get_state_desc = vbe_simple_get_state_desc,
    .read_bootflow = vbe_simple_read_bootflow,
    .read_file = vbe_simple_read_file,
};

constexpr udevice_id kIds[] = {{"fwupd,vbe-simple"}, {}};

}  // namespace

// Fills state in two steps, so after an error it may hold the version text but no valid fw_vernum.
// Callers must not use it then.
int vbe_simple_read_state(udevice *dev, simple_state *state) {
  auto &area = *priv<simple_priv>(dev);
  blk_desc *medium;
  if (int error = find_medium(area.storage, &medium)) return error;
  if (int error = read_version(medium, area, state)) return error;
  return read_record(medium, area, state);
}

// The device-tree fixup picks its devices by comparing the driver's name with "vbe_simple", so the
// two strings must change together.
DRIVER(vbe_simple) = {
    .name = "vbe_simple",
    .id = UCLASS_BOOTMETH,
    .of_match = kIds,
    .bind = bootmeth_vbe_simple_bind,
    .probe = bootmeth_vbe_simple_probe,
    .priv_auto = sizeof(simple_priv),
    .ops = &kOps,
    .flags = DRVF_PRE_RELOC,
};

}  // namespace tarn
