// Builds the list of DFU alternates that the host sees: one for each partition of the layout, and those of the service
// itself. Their names have the form that the host tool expects, "@name/0xID/count*sizeUnitAccess".
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/text/bounded_text.h"
#include "download/vexaprog/vexaprog.h"
#include "drivers/mmc/mmc.h"
#include "drivers/mtd/mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Registers the DFU alternates in a fixed order: the layout's partitions by ascending phase or,
// without a layout, a RAM area that receives one, then the command alternate and, if offered, the
// OTP. Each description joins a name for the host with a place on the medium, and dfu_alt_add gets
// it together with the backend and device. The sizes and devices come from vexaprog_open_devices,
// which must have succeeded before a layout's partitions are added.
constexpr u32 kCommandSize = 512, kLayoutSize = 0x40000;
constexpr size_t kLongestDescription = 160;

void add_name(BoundedText *description, const vexaprog_part_t &part) {
  constexpr struct {
    int shift;
    char letter;
  } kUnits[] = {{30, 'G'}, {20, 'M'}, {10, 'K'}, {0, 'B'}};
  // Takes the largest unit that is strictly smaller than the size, so exactly 1 MiB becomes 1024K,
  // and 1.5 MiB is cut to 1M. The last entry matches even a size of 0, so a unit is found for
  // every size.
  const auto *unit =
      std::ranges::find_if(kUnits, [&](auto &unit) { return !unit.shift || part.size > 1ull << unit.shift; });
  // A space ends the name in the description, so those within it become underscores.
  char name[sizeof part.name];
  strcpy(name, part.name);
  std::replace(name, name + strlen(name), ' ', '_');
  // A selected fsbl1 with ID 4 and 256 KiB gives "@fsbl1/0x04/1*256Ke ".
  description->add("@%s/0x%02x/1*%d%c%c ", name, part.id, int(part.size >> unit->shift), unit->letter,
                   part.to_be_written() ? 'e' : 'a');
}

// Raw places are counted in the card's blocks, not bytes: 0x400000 bytes are 0x2000 blocks of 512.
// Ordinary partitions are given by number, so the partition table decides where they lie.
void add_place_on_card(BoundedText *description, const vexaprog_part_t &part) {
  u64 block = mmc_get_blk_desc(part.dev->mmc)->blksz;
  if (part.part_type == RAW_IMAGE) description->add("raw 0x0 0x%llx", part.size / block);
  else if (part.is_boot_area())
    description->add("raw 0x%llx 0x%llx mmcpart %d", part.addr / block, part.size / block, part.boot_area());
  else description->add("part %d %d", part.dev_id, part.part_id);
}

int add_partition(const vexaprog_part_t &part) {
  char text[kLongestDescription];
  BoundedText description{text};
  add_name(&description, part);
  char device[16];
  snprintf(device, sizeof device, "%d", part.dev_id);
  switch (part.target) {
    case VEXAPROG_RAM: description.add("ram 0x%llx 0x%llx", part.addr, part.size); return dfu_alt_add("ram", "0", text);
    case VEXAPROG_MMC: add_place_on_card(&description, part); return dfu_alt_add("mmc", device, text);
    case VEXAPROG_NAND:
    case VEXAPROG_NOR:
    case VEXAPROG_SPI_NAND:
      if (part.part_type == RAW_IMAGE) description.add("raw 0x0 0x%llx", part.size);
      else description.add("%s %d", part.part_type == PART_SYSTEM ? "partubi" : "part", part.part_id);
      return dfu_alt_add("mtd", part.dev->mtd->name, text);
    default: vexaprog_error("invalid target: %d", part.target); return -ENODEV;
  }
}

int add_partitions(vexaprog_data *data) {
  // Goes by phase, not by the order of lines in the layout; phases without a partition are
  // skipped.
  for (uint id = PHASE_FIRST_USER; id <= PHASE_LAST_USER; id++) {
    vexaprog_part_t *part = vexaprog_find_part(data, id);
    if (!part) continue;
    // The number of alternates before the call is the index of the one to be added. It is stored
    // only after success, so a failed partition keeps -1.
    int number = int(dfu_entities().size());
    if (int error = add_partition(*part)) return error;
    part->alt_id = number;
  }
  return 0;
}

int vexaprog_alt_add_virt(const char *name, uint phase, u32 size) {
  char text[kLongestDescription];
  BoundedText description{text};
  description.add("@%s/0x%02x/1*%dBe", name, phase, size);
  char device[8];
  snprintf(device, sizeof device, "%d", phase);
  return dfu_alt_add("virt", device, text);
}

int add_layout() {
  char text[kLongestDescription];
  BoundedText description{text};
  // "256K" is kLayoutSize written out; change both together.
  description.add("@FlashLayout/0x%02x/1*256Ke ram %lx %x", PHASE_FLASHLAYOUT, kLayoutAddress, kLayoutSize);
  return dfu_alt_add("ram", "0", text);
}

}  // namespace

int vexaprog_add_alternates(vexaprog_data *data) {
  // An upper limit: the layout alternate, the command alternate and the OTP, though the first is
  // added only when there are no partitions.
  constexpr int kOwn = 3;
  bool otp = vexaprog_otp_is_offered(data);
  puts("DFU alt info setting: ");
  if (dfu_alt_init(data->layout.count + kOwn)) return -ENOMEM;
  int error = data->layout.count ? add_partitions(data) : add_layout();
  if (!error) error = vexaprog_alt_add_virt("virtual", PHASE_CMD, kCommandSize);
  if (!error && otp) error = vexaprog_alt_add_virt("OTP", PHASE_OTP, vexaprog_otp_size(data));
  if (!error) puts("done\n");
  return error;
}

}  // namespace tarn
