// The controller of the one-time-programmable (OTP) words, to which only the secure world has access. We read the words
// from a mirror that the secure firmware keeps in memory, or access them through a service of the secure OS or through
// firmware calls.
#include <algorithm>
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/console/log.h"
#include "common/heap/owner.h"
#include "devicetree/ofnode.h"
#include "drivers/clk/clk.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "drivers/misc/misc.h"
#include "drivers/soc/otp_services.h"
#include "drivers/soc/soc.h"
#include "drivers/tee/optee/trusted_applications.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

struct vexor_bsec_plat {
  ulong base;
};

// Memory shared with the secure firmware.
struct ns_mirror {
  u32 magic, state;
  struct {
    u32 value, status;
  } otp[256];
};
constexpr u32 kMirrorMagic = 0x42534543;

struct vexor_bsec_priv {
  const ns_mirror *mirror;
  udevice *tee;  // if the secure OS has a service for the words
};

constexpr Reg32 kLockRegister{0x4c};  // the first of several registers with one bit for each word

// Bits of the values in the address space of the locks.
constexpr u32 kLocked = 1 << 30;
constexpr u32 kLockUnreadable = 1 << 26;

// The spaces of the device's byte addresses.
enum class Space { Shadow = PTA_BSEC_SHADOW, Fuse = PTA_BSEC_FUSE, Lock = PTA_BSEC_LOCK };
struct Address {
  Space space;
  u32 offset;
};
constexpr Address decode(int offset) {
  u32 address = u32(offset);
  if (address < kOtpFuses) return {Space::Shadow, address};
  if (address < kOtpLocks) return {Space::Fuse, address - kOtpFuses};
  return {Space::Lock, address - kOtpLocks};
}

int open_service(udevice *tee, u32 *session) { return otp_open_session(tee, PTA_BSEC_UUID, LOGIN_KERNEL, session); }

int bsec_optee_pta(udevice *dev, pta_bsec_cmd cmd, Address from, void *buff, ulong size) {
  OtpCommand command{.tee = priv<vexor_bsec_priv>(dev)->tee,
                     .command = cmd,
                     .reads = cmd == PTA_BSEC_CMD_READ_OTP,
                     .value = {.a = from.offset, .b = u64(from.space)}};
  if (int error = open_service(command.tee, &command.session)) return error;
  ScopeExit close_session{[&] { tee_close_session(command.tee, command.session); }};
  return otp_run_command(command, buff, size, dev, "PTA_BSEC");
}

int call_firmware(OtpFirmwareCall call, u32 word, u32 value, u32 *result) {
  ulong answer;
  int error = otp_call_firmware(call, word, value, &answer, LOGC_ARCH, "vexa_smc");
  if (!error && result) *result = u32(answer);
  return error;
}

int read_word(udevice *dev, Space space, u32 word, u32 *value) {
  if (const ns_mirror *mirror = priv<vexor_bsec_priv>(dev)->mirror) {
    if (space == Space::Lock) {
      *value = kLockUnreadable;
      return 0;
    }
    bool present = word < std::size(mirror->otp);
    *value = present ? mirror->otp[word].value : 0;
    return present ? 0 : -1;
  }
  switch (space) {
    case Space::Shadow: return call_firmware(OtpFirmwareCall::kReadShadow, word, 0, value);
    case Space::Fuse: return call_firmware(OtpFirmwareCall::kReadFuse, word, 0, value);
    default: {
      Mmio regs{plat<vexor_bsec_plat>(dev)->base};
      *value = regs.read(Reg32{kLockRegister.offset + word / 32 * 4}) >> word % 32 & 1 ? kLocked : 0;
      return 0;
    }
  }
}

int write_word(Space space, u32 word, u32 value) {
  switch (space) {
    case Space::Shadow: return call_firmware(OtpFirmwareCall::kWriteShadow, word, value, nullptr);
    case Space::Fuse: return call_firmware(OtpFirmwareCall::kProgramFuse, word, value, nullptr);
    default: return value & kLocked ? call_firmware(OtpFirmwareCall::kLockPermanently, word, 0, nullptr) : 0;
  }
}

// The words of a transfer: from `first` up to `end`, fewer than asked for at the end of the fuses.
struct Words {
  Address start;
  u32 first, end;
  int size() const { return first < end ? (end - first) * 4 : 0; }
};

int find_words(udevice *dev, int offset, int size, Words *words) {
  Address start = decode(offset);
  if (start.offset % 4 || size % 4 || size <= 0) return -EINVAL;
  u32 count = dev_get_driver_data(dev), first = start.offset / 4;
  *words = {start, first, std::min(first + u32(size) / 4, count)};
  return 0;
}

int vexor_bsec_read(udevice *dev, int offset, void *buf, int size) {
  Words words;
  if (int error = find_words(dev, offset, size, &words)) return error;
  if (priv<vexor_bsec_priv>(dev)->tee && words.size()) {
    int error = bsec_optee_pta(dev, PTA_BSEC_CMD_READ_OTP, words.start, buf, words.size());
    return error ? error : words.size();
  }
  for (u32 word = words.first; word < words.end; word++) {
    u32 value = 0;
    int error = read_word(dev, words.start.space, word, &value);
    memcpy(static_cast<char *>(buf) + (word - words.first) * 4, &value, sizeof(value));
    if (error) return error;
  }
  return words.size();
}

int vexor_bsec_write(udevice *dev, int offset, const void *buf, int size) {
  if (priv<vexor_bsec_priv>(dev)->mirror) return -1;  // the mirror is read-only
  Words words;
  if (int error = find_words(dev, offset, size, &words)) return error;
  if (priv<vexor_bsec_priv>(dev)->tee && words.size()) {
    int error = bsec_optee_pta(dev, PTA_BSEC_CMD_WRITE_OTP, words.start, const_cast<void *>(buf), words.size());
    return error ? error : words.size();
  }
  for (u32 word = words.first; word < words.end; word++) {
    u32 value;
    memcpy(&value, static_cast<const char *>(buf) + (word - words.first) * 4, sizeof(value));
    if (int error = write_word(words.start.space, word, value)) return error;
  }
  return words.size();
}

// Uses the service of the secure OS if there is one. Without it, words are accessed through firmware calls.
void find_service(udevice *dev) {
  udevice *tee = tee_find_device(nullptr, nullptr, nullptr, nullptr);
  u32 session;
  if (!tee || open_service(tee, &session)) return;
  tee_close_session(tee, session);
  priv<vexor_bsec_priv>(dev)->tee = tee;
}

int find_mirror(udevice *dev, const ns_mirror **mirror) {
  ofnode_phandle_args region;
  if (dev_read_phandle_with_args(dev, "memory-region", nullptr, 0, 0, &region)) return 0;
  fdt_addr_t address = ofnode_get_addr(region.node);
  if (address == FDT_ADDR_T_NONE) {
    dev_err(dev, "Can't get bsec_miror base address(%d)\n", -ENOENT);
    return -ENOENT;
  }
  // Before relocation, or in a "no-map" region, the mirror may not be mapped. The secure world is asked instead.
  if (!mmu_is_mapped(address, sizeof(ns_mirror))) return 0;
  auto found = reinterpret_cast<const ns_mirror *>(address);
  if (found->magic == kMirrorMagic) *mirror = found;
  return 0;
}

int vexor_bsec_of_to_plat(udevice *dev) {
  plat<vexor_bsec_plat>(dev)->base = dev_read_addr(dev);
  return 0;
}

int vexor_bsec_probe(udevice *dev) {
  auto data = priv<vexor_bsec_priv>(dev);
  if (int error = find_mirror(dev, &data->mirror)) return error;
  if (data->mirror) return 0;
  clk_bulk clocks;
  if (!clk_get_bulk(dev, &clocks))
    if (int error = clk_enable_bulk(&clocks)) return error;
  find_service(dev);
  return 0;
}

constexpr misc_ops vexor_bsec_ops = {.read = vexor_bsec_read, .write = vexor_bsec_write};

// The data is the number of OTP words.
constexpr udevice_id vexor_bsec_ids[] = {
    {"zq,vexor13-bsec", 96},
    {"zq,vexor15-bsec", 96},
    {"zq,vexor25-bsec", 368},
    {},
};

}  // namespace

DRIVER(vexor_bsec) = {
    .name = "vexor_bsec",
    .id = UCLASS_MISC,
    .of_match = vexor_bsec_ids,
    .probe = vexor_bsec_probe,
    .of_to_plat = vexor_bsec_of_to_plat,
    .priv_auto = sizeof(vexor_bsec_priv),
    .plat_auto = sizeof(vexor_bsec_plat),
    .ops = &vexor_bsec_ops,
};

std::span<const u8> get_otp_mirror() {
  udevice *dev;
  const ns_mirror *mirror = get_otp_device(&dev) ? nullptr : priv<vexor_bsec_priv>(dev)->mirror;
  return {reinterpret_cast<const u8 *>(mirror), mirror ? sizeof(ns_mirror) : 0};
}

int get_otp_device(udevice **devp) { return uclass_get_device_by_driver(UCLASS_MISC, DRIVER_GET(vexor_bsec), devp); }

}  // namespace tarn
