// Completes the set-up of a chip after its ECC was chosen: page functions, layout of the spare area, buffers, and the
// `mtd_info`.
#include <bit>
#include <span>

#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/heap/heap.h"
#include "common/panic/bug.h"
#include "drivers/core/device.h"
#include "drivers/mtd/nand/raw/ecc/nand_page.h"
#include "drivers/mtd/nand/raw/nand_defaults.h"
#include "drivers/mtd/nand/raw/nand_mtd.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The default layouts must stay as they are: all software that reads the chip uses the same ones, also Linux.
constexpr nand_ecclayout layout(std::span<const u32> ecc, nand_oobfree first, nand_oobfree second = {}) {
  // The rest of `eccpos` stays zero, and an omitted second run has length 0, which ends the list
  // of free runs for `count_free_bytes`.
  nand_ecclayout result{.eccbytes = u32(ecc.size()), .oobfree = {first, second}};
  for (size_t i = 0; i < ecc.size(); i++) result.eccpos[i] = ecc[i];
  return result;
}

// Puts the ECC bytes at the end of the spare area and leaves the first two bytes out of the free
// run. With 64 spare bytes and 24 ECC bytes, bytes 2 to 39 are free and 40 to 63 hold the ECC.
constexpr nand_ecclayout layout_at_end(u32 oobsize, u32 eccbytes) {
  nand_ecclayout result{.eccbytes = eccbytes, .oobfree = {{2, oobsize - eccbytes - 2}}};
  for (u32 i = 0; i < eccbytes; i++) result.eccpos[i] = oobsize - eccbytes + i;
  return result;
}

constexpr u32 kEccOf8[] = {0, 1, 2}, kEccOf16[] = {0, 1, 2, 3, 6, 7};
// These objects can't be const, because `nand_scan_tail` stores `oobavail` in the layout that it
// uses. Chips with the same size of spare area share one object. Byte 5 of the smallest layout is
// neither free nor ECC, and the same goes for bytes 4 and 5 of the next one.
constinit nand_ecclayout nand_oob_8 = layout(kEccOf8, {3, 2}, {6, 2});
constinit nand_ecclayout nand_oob_16 = layout(kEccOf16, {8, 8});
// The 24 bytes are enough for software ECC on a page of 2048 bytes: 8 steps of 256 bytes with 3
// bytes each. In the same way, 48 bytes serve a page of 4096.
constinit nand_ecclayout nand_oob_64 = layout_at_end(64, 24);
constinit nand_ecclayout nand_oob_128 = layout_at_end(128, 48);

nand_ecclayout *default_layout(u32 oobsize) {
  switch (oobsize) {
    case 8: return &nand_oob_8;
    case 16: return &nand_oob_16;
    case 64: return &nand_oob_64;
    case 128: return &nand_oob_128;
    default: return nullptr;
  }
}

// The high bits of an address select the die, so its size must be a power of two. The number of a page has at most
// three bytes.
bool has_addresses(const nand_chip &chip) {
  // Exactly this many pages is still allowed, since the last one has the number 2^24 - 1. With
  // pages of 2048 bytes, a die can thus have up to 32 GiB.
  constexpr u64 kMostPages = 1 << 24;
  return std::has_single_bit(chip.chipsize) && chip.chipsize >> chip.page_shift <= kMostPages;
}

// The stored table of bad blocks has two bits for each block, and must fit into one block together with its pattern and
// version. Several of the last blocks of each die are reserved for it.
bool has_room_for_table(const nand_chip &chip) {
  constexpr u64 kMarks = 5, kBlocksToChooseFrom = 4;
  // For a die of 128 MiB with blocks of 128 KiB, this gives 1024 blocks, so the table needs 256 +
  // 5 bytes.
  u64 blocks = chip.chipsize >> chip.bbt_erase_shift;
  return blocks >= kBlocksToChooseFrom && blocks / 4 + kMarks <= chip.mtd.erasesize;
}

// What a chip reports about itself is untrusted.
bool is_possible(const nand_chip &chip) {
  const mtd_info &mtd = chip.mtd;
  // The order matters: `has_room_for_table` runs after the die's size is known to be a power of
  // two, so at least four blocks also means a multiple of four, and the division by 4 loses
  // nothing. A size of zero fails too, as it has no bit set. Later code uses sizes minus one as
  // masks, which works just for powers of two.
  bool possible = std::has_single_bit(mtd.writesize) && std::has_single_bit(mtd.erasesize) &&
                  mtd.erasesize >= mtd.writesize && mtd.oobsize < mtd.writesize && has_addresses(chip) &&
                  has_room_for_table(chip);
  if (!possible)
    log_err(UCLASS_MTD, "nand_base: the chip reports invalid sizes: %llu bytes, blocks of %u, pages of %u + %u\n",
            u64(mtd.size), mtd.erasesize, mtd.writesize, mtd.oobsize);
  return possible;
}

bool can_write_subpages(const nand_chip *chip) { return !(chip->options & NAND_OPT_NO_SUBPAGE_WRITE); }

// If the driver issues the page commands itself, the generic page functions can't stand in for its
// own, since `nand_write_page` then sends no commands around them. Without that option, missing
// functions are filled in later.
bool page_access_is_complete(const nand_chip *chip) {
  const nand_ecc_ctrl &ecc = chip->ecc;
  if (!(ecc.options & NAND_ECC_OPT_CUSTOM_PAGE_ACCESS)) return true;
  if (!ecc.read_page || !ecc.write_page || !ecc.read_page_raw || !ecc.write_page_raw) return false;
  if (chip->options & NAND_OPT_SUBPAGE_READ && !ecc.read_subpage) return false;
  // A missing `write_subpage` matters only if `use_hardware_ecc` would fill it in, which it does
  // when both `hwctl` and `calculate` exist. Otherwise the hook stays null and whole pages are
  // written.
  return !can_write_subpages(chip) || ecc.write_subpage || !ecc.hwctl || !ecc.calculate;
}

int allocate_buffers(nand_chip *chip) {
  if (!(chip->options & NAND_OPT_OWN_BUFFERS)) {
    // The spare area directly follows the page in one buffer. With pages of 2048 + 64 bytes,
    // `oob_poi` points to byte 2048. The chip takes ownership of the buffer.
    size_t page = chip->mtd.writesize + chip->mtd.oobsize;
    chip->buffers = static_cast<nand_buffers *>(calloc(1, sizeof(nand_buffers)));
    if (chip->buffers) chip->buffers->databuf = dma_buffer(page).release();
  }
  if (!chip->buffers || !chip->buffers->databuf) return -ENOMEM;
  chip->oob_poi = chip->buffers->databuf + chip->mtd.writesize;
  return 0;
}

// Keeps a function that is already there, so what the driver has set wins, and among several
// defaults the first one does.
template <class Hook>
void set_default(Hook &hook, Hook value) {
  if (!hook) hook = value;
}

void use_hardware_ecc(nand_ecc_ctrl &ecc) {
  set_default(ecc.read_page, nand_read_page_hwecc);
  set_default(ecc.write_page, nand_write_page_hwecc);
  set_default(ecc.read_page_raw, nand_read_page_raw);
  set_default(ecc.write_page_raw, nand_write_page_raw);
  set_default(ecc.read_oob, nand_read_oob_std);
  set_default(ecc.write_oob, nand_write_oob_std);
  set_default(ecc.read_subpage, nand_read_subpage);
  if (ecc.hwctl && ecc.calculate) set_default(ecc.write_subpage, nand_write_subpage_hwecc);
}

void use_syndrome_ecc(nand_ecc_ctrl &ecc) {
  bool complete = ecc.hwctl && ecc.calculate && ecc.correct;
  // The generic functions need all three hooks of the engine. A driver that lacks one must bring
  // its own functions for reading and writing pages. After `use_hardware_ecc`, this check is all
  // that has an effect here, because the hooks below are already set.
  bug_on(!complete && (!ecc.read_page || ecc.read_page == nand_read_page_hwecc || !ecc.write_page ||
                       ecc.write_page == nand_write_page_hwecc));
  set_default(ecc.read_page, nand_read_page_syndrome);
  set_default(ecc.write_page, nand_write_page_syndrome);
  set_default(ecc.read_page_raw, nand_read_page_raw_syndrome);
  set_default(ecc.write_page_raw, nand_write_page_raw_syndrome);
  set_default(ecc.read_oob, nand_read_oob_syndrome);
  set_default(ecc.write_oob, nand_write_oob_syndrome);
}

// Assigns instead of filling gaps, because the hooks may already hold functions for an engine that
// turned out to be unusable.
void use_plain_pages(nand_ecc_ctrl &ecc) {
  ecc.read_page_raw = nand_read_page_raw;
  ecc.write_page_raw = nand_write_page_raw;
  ecc.read_oob = nand_read_oob_std;
  ecc.write_oob = nand_write_oob_std;
}

void use_software_ecc(nand_ecc_ctrl &ecc) {
  use_plain_pages(ecc);
  ecc.calculate = nand_calculate_ecc;
  ecc.correct = nand_correct_data;
  ecc.read_page = nand_read_page_swecc;
  ecc.read_subpage = nand_read_subpage;
  ecc.write_page = nand_write_page_swecc;
  ecc.size = 256;
  ecc.bytes = 3;
  ecc.strength = 1;
}

void use_no_ecc(nand_chip *chip) {
  nand_ecc_ctrl &ecc = chip->ecc;
  use_plain_pages(ecc);
  ecc.read_page = nand_read_page_raw;
  ecc.write_page = nand_write_page_raw;
  // One step covers the whole page, so `count_steps` gets 1 step and 0 ECC bytes and never divides
  // by zero.
  ecc.size = int(chip->mtd.writesize);
  ecc.bytes = ecc.strength = 0;
}

void choose_page_functions(nand_chip *chip) {
  nand_ecc_ctrl &ecc = chip->ecc;
  switch (ecc.mode) {
    case NAND_ECC_HW_OOB_FIRST:
      bug_on(!ecc.calculate || !ecc.correct || !ecc.hwctl);
      // Must come before `use_hardware_ecc`, which would otherwise put the ordinary read function
      // here.
      set_default(ecc.read_page, nand_read_page_hwecc_oob_first);
      [[fallthrough]];
    case NAND_ECC_HW: use_hardware_ecc(ecc); [[fallthrough]];
    case NAND_ECC_HW_SYNDROME:
      use_syndrome_ecc(ecc);
      // The usual way out for all hardware modes. An engine with steps of 1024 bytes and a chip
      // with pages of 512 goes on to software ECC instead, and the changed mode is what
      // `nand_scan_tail` sees later.
      if (int(chip->mtd.writesize) >= ecc.size) {
        bug_on(!ecc.strength);
        return;
      }
      ecc.mode = NAND_ECC_SOFT;  // the engine's steps are larger than a page
      [[fallthrough]];
    case NAND_ECC_SOFT: return use_software_ecc(ecc);
    case NAND_ECC_NONE: return use_no_ecc(chip);
    default: bug();
  }
}

int count_steps(nand_chip *chip) {
  constexpr int kMostSteps = 64;
  nand_ecc_ctrl &ecc = chip->ecc;
  // The size is checked first, as the remainder would otherwise divide by zero. Steps must fill
  // the page without a rest.
  if (ecc.size <= 0 || chip->mtd.writesize % ecc.size) return -EINVAL;
  ecc.steps = int(chip->mtd.writesize) / ecc.size;
  ecc.total = ecc.steps * ecc.bytes;
  // The layout must have a place for each ECC byte. Software ECC on a page of 4096 bytes needs 16
  // * 3 = 48 bytes, so a layout with 24 is refused.
  return ecc.steps > kMostSteps || ecc.total > int(kMaxEccBytes) || ecc.total > int(ecc.layout->eccbytes) ? -EINVAL : 0;
}

void choose_subpages(nand_chip *chip) {
  mtd_info &mtd = chip->mtd;
  mtd.subpage_sft = 0;
  // A page is split into at most four parts, each with a whole number of steps, so the ECC of one
  // part doesn't depend on another. One step gives shift 0, two give 1, and 4, 8 or 16 give 2. A
  // page of 2048 bytes with 8 steps has subpages of 512 bytes with two steps each.
  if (can_write_subpages(chip) && chip->bits_per_cell == 1 && std::has_single_bit(uint(chip->ecc.steps)) &&
      chip->ecc.steps <= 16)
    mtd.subpage_sft = std::min(std::countr_zero(uint(chip->ecc.steps)), 2);
  chip->subpagesize = int(mtd.writesize >> mtd.subpage_sft);
}

u32 count_free_bytes(const nand_ecclayout &layout) {
  u32 bytes = 0;
  for (const nand_oobfree &run : layout.oobfree) {
    // A run of length 0 ends the list. The layout for 8 spare bytes gives 2 + 2 = 4.
    if (!run.length) break;
    bytes += run.length;
  }
  return bytes;
}

void fill_mtd(nand_chip *chip) {
  mtd_info &mtd = chip->mtd;
  mtd.flash_node = chip->flash_node;
  mtd.type = chip->bits_per_cell == 1 ? MTD_NANDFLASH : MTD_MLCNANDFLASH;
  mtd.flags = chip->options & NAND_OPT_ROM ? 0 : MTDF_WRITABLE;
  mtd.writebufsize = mtd.writesize;
  mtd.ecclayout = chip->ecc.layout;
  mtd.ecc_step_size = chip->ecc.size;
  mtd.ecc_strength = chip->ecc.strength;
  // Three quarters of the strength, rounded up, unless a threshold was set before: 8 gives 6, 4
  // gives 3, and 1 gives 1.
  if (!mtd.bitflip_threshold) mtd.bitflip_threshold = (3 * mtd.ecc_strength + 3) / 4;

  mtd._erase = nand_erase;
  mtd._panic_write = panic_nand_write;
  mtd._read_oob = nand_read_oob;
  mtd._write_oob = nand_write_oob;
  mtd._sync = nand_sync;
  mtd._lock = nullptr;
  mtd._unlock = nullptr;
  mtd._block_isreserved = nand_block_isreserved;
  mtd._block_isbad = nand_block_isbad;
  mtd._block_markbad = nand_block_markbad;
}

}  // namespace

// The sizes are checked before anything is computed from them. The page functions are chosen
// before the steps are counted, because software ECC and no ECC set their own step size.
// `fill_mtd` comes last, since it copies the final ECC values.
int nand_scan_tail(mtd_info *mtd) {
  nand_chip *chip = mtd_to_nand(mtd);
  nand_ecc_ctrl &ecc = chip->ecc;
  // If bad blocks aren't marked in their spare areas, the table on flash is the only lasting
  // record of them.
  bug_on(chip->bbt_options & NAND_BBT_OPT_NO_OOB_BBM && !(chip->bbt_options & NAND_BBT_OPT_ON_FLASH));
  if (!is_possible(*chip)) return -EINVAL;
  if (!page_access_is_complete(chip)) {
    log_err(UCLASS_MTD, "nand_base: Invalid ECC page accessors setup\n");
    return -EINVAL;
  }
  if (int error = allocate_buffers(chip)) return error;
  if (!ecc.layout) ecc.layout = default_layout(mtd->oobsize);
  if (!ecc.layout) {
    log_err(UCLASS_MTD, "nand_base: no ECC layout for %u spare bytes\n", mtd->oobsize);
    return -EINVAL;
  }
  set_default(chip->write_page, nand_write_page);

  choose_page_functions(chip);
  // The raw variants fall back to the ordinary ones, so these lines must follow
  // `choose_page_functions`, which may be what sets those.
  set_default(ecc.read_oob_raw, ecc.read_oob);
  set_default(ecc.write_oob_raw, ecc.write_oob);
  mtd->oobavail = ecc.layout->oobavail = count_free_bytes(*ecc.layout);
  if (int error = count_steps(chip)) return error;
  choose_subpages(chip);

  chip->state = FL_READY;
  // A negative number means that the buffer holds no cached page.
  chip->pagebuf = -1;
  if (ecc.mode == NAND_ECC_SOFT && mtd->writesize > 512) chip->options |= NAND_OPT_SUBPAGE_READ;
  fill_mtd(chip);
  return 0;
}

}  // namespace tarn
