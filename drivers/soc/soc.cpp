// Identifies the chip, and reads the MAC addresses that are programmed into it.
#include "drivers/soc/soc.h"

#include <algorithm>

#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/core/syscon.h"
#include "drivers/misc/misc.h"
#include "drivers/net/eth.h"
#include "lib/error_codes.h"
#include "lib/mmio.h"

namespace tarn {
namespace {

constexpr Reg32 kDeviceIdRegister{0x6400};
constexpr Field kDeviceId{kDeviceIdRegister, 11, 0};
constexpr u32 kFamily = 0x505;

// One-time-programmable words.
constexpr int kOtpPart = 9, kOtpRevision = 102, kOtpPackage = 122, kOtpMac = 247;
constexpr int kMacOtpWords = 8;

struct Part {
  u32 id;
  const char *name;
  int ethernet_controllers;
};
constexpr Part kParts[] = {
    {0x00002000, "257C", 5}, {0x40002e00, "257A", 5}, {0x80002000, "257F", 5}, {0xc0002e00, "257D", 5},
    {0x00082000, "255C", 2}, {0x40082e00, "255A", 2}, {0x80082000, "255F", 2}, {0xc0082e00, "255D", 2},
    {0x000b300c, "253C", 2}, {0x400b3e0c, "253A", 2}, {0x800b300c, "253F", 2}, {0xc00b3e0c, "253D", 2},
    {0x000b306d, "251C", 1}, {0x400b3e6d, "251A", 1}, {0x800b306d, "251F", 1}, {0xc00b3e6d, "251D", 1},
};
constexpr Part kUnknownPart = {0, "25??", 0};

const Part &find_part() {
  u32 id = get_cpu_type();
  auto part = std::ranges::find(kParts, id, &Part::id);
  return part == std::end(kParts) ? kUnknownPart : *part;
}

const char *revision_name(u32 revision) {
  switch (revision) {
    case 8: return "A";
    case 9: return "Z";
    case 16: return "B";
    case 17: return "Y";
    case 18: return "X";
    default: return "?";
  }
}

const char *package_name(u32 package) {
  switch (package) {
    case 0: return "XX";
    case 1: return "AL";
    case 3: return "AK";
    case 5: return "AI";
    default: return "??";
  }
}

u32 get_otp(int index, int shift, u32 mask) {
  udevice *dev;
  u32 word;
  if (get_otp_device(&dev) || misc_read(dev, index * 4, &word, sizeof(word)) != sizeof(word)) return 0;
  return word >> shift & mask;
}

}  // namespace

u32 get_cpu_dev() {
  void *range = syscon_get_first_range(kSystemController);
  if (is_error(range)) {
    log_err(LOGC_ARCH, "Error, can't get SYSCON range (%ld)\n", long(pointer_error(range)));
    return u32(pointer_error(range)) & kDeviceId.mask();
  }
  return Mmio{reinterpret_cast<ulong>(range)}.get(kDeviceId);
}

u32 get_cpu_type() { return get_otp(kOtpPart, 0, ~0u); }
u32 get_cpu_rev() { return get_otp(kOtpRevision, 0, 0x3f); }
u32 get_cpu_package() { return get_otp(kOtpPackage, 0, 0x7); }

void get_soc_name(char name[20]) {
  const char *part = "????", *package = "??", *revision = "?";
  if (get_cpu_dev() == kFamily) {
    part = find_part().name;
    package = package_name(get_cpu_package());
    revision = revision_name(get_cpu_rev());
  }
  snprintf(name, 20, "VEXOR%s%s Rev.%s", part, package, revision);
}

int get_eth_nb() { return find_part().ethernet_controllers; }

int setup_mac_address() {
  int count = get_eth_nb();
  if (!count) return 0;
  int words = (count * ARP_HLEN + 3) / 4;
  if (words > kMacOtpWords) {
    log_err(LOGC_ARCH, "invalid number of OTP = %d, max = %d\n", words, kMacOtpWords);
    return -EINVAL;
  }
  udevice *dev;
  if (int error = get_otp_device(&dev)) return error;
  u8 otp[kMacOtpWords * 4];
  int size = misc_read(dev, kOtpMac * 4, otp, words * 4);
  if (size < 0) return size;
  if (size != words * 4) return -EIO;

  for (int i = 0; i < count; i++) {
    u8 present[ARP_HLEN];
    if (eth_env_get_enetaddr_by_index("eth", i, present)) continue;
    const u8 *mac = otp + i * ARP_HLEN;
    if (std::all_of(mac, mac + ARP_HLEN, [](u8 byte) { return byte == 0xff; })) continue;  // not programmed
    if (!is_valid_ethaddr(mac)) {
      log_err(LOGC_ARCH, "invalid MAC address %d in OTP %pM\n", i, mac);
      return -EINVAL;
    }
    if (int error = eth_env_set_enetaddr_by_index("eth", i, mac)) {
      log_err(LOGC_ARCH, "Failed to set mac address %pM from OTP: %d\n", mac, error);
      return error;
    }
  }
  return 0;
}

}  // namespace tarn
