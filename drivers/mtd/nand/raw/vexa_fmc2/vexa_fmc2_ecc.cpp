// The memory controller's ECC engine. It processes the data on its way to and from the chip, in steps of 512 bytes.
#include <algorithm>

#include "common/console/log.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "drivers/core/device.h"
#include "drivers/mtd/nand/raw/vexa_fmc2/vexa_fmc2_nand.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

struct Hamming {
  static constexpr Reg32 status{0x84}, result{0x94};
  static constexpr Bit ready{status, 6};
  static constexpr int bytes = 3;
};

struct Bch {
  static constexpr Reg32 status{0x254}, clear{0x258};
  static constexpr Bit decoded{status, 1}, encoded{status, 4};
  static constexpr u32 all_flags = 0x1f;
  static constexpr Reg32 parity[] = {{0x260}, {0x264}, {0x268}, {0x26c}};
  static constexpr Reg32 errors{0x27c}, positions[] = {{0x280}, {0x284}, {0x288}, {0x28c}};
  static constexpr Bit uncorrectable{errors, 0}, found{errors, 1};
  static constexpr Field count{errors, 7, 4};
  static constexpr u32 most_errors = 8, position_mask = 0x1fff;
  static constexpr int bytes4 = 7, bytes8 = 13;
};

constexpr ulong kTimeoutUs = 5'000'000;

vexa_fmc2_nfc *nfc_of(const mtd_info *mtd) { return nand_to_nfc(mtd_to_nand(mtd)); }

void vexa_fmc2_nfc_set_ecc(const vexa_fmc2_nfc *nfc, bool enable) { nfc->io_base.set(Fmc2Nand::ecc_enabled, enable); }

int wait_for(const vexa_fmc2_nfc *nfc, const Bit<u32> &flag, const char *message) {
  if (wait_until([&] { return nfc->io_base.get(flag); }, kTimeoutUs)) return 0;
  log_err(UCLASS_MTD, "%s", message);
  schedule();  // a page has several steps, and each may take until the timeout
  return -ETIMEDOUT;
}

void vexa_fmc2_nfc_hwctl(mtd_info *mtd, int mode) {
  const vexa_fmc2_nfc *nfc = nfc_of(mtd);
  vexa_fmc2_nfc_set_ecc(nfc, false);
  if (nfc->nand.chip.ecc.strength != FMC2_ECC_HAM) {
    nfc->io_base.set(Fmc2Nand::encodes, mode == NAND_ECC_WRITE);
    nfc->io_base.write(Bch::clear, Bch::all_flags);
  }
  vexa_fmc2_nfc_set_ecc(nfc, true);
}

// Copies the calculated ECC bytes. On a 16-bit bus, each step has an additional, unused byte.
void store_parity(const vexa_fmc2_nfc *nfc, std::span<const Reg32> words, int bytes, u8 *ecc) {
  for (int i = 0; i < nfc->nand.chip.ecc.bytes; i++)
    ecc[i] = i < bytes ? u8(nfc->io_base.read(words[size_t(i / 4)]) >> i % 4 * 8) : 0xff;
}

// --- Hamming: one bit ---

int vexa_fmc2_nfc_ham_calculate(mtd_info *mtd, const u8 *, u8 *ecc) {
  const vexa_fmc2_nfc *nfc = nfc_of(mtd);
  if (int error = wait_for(nfc, Hamming::ready, "Ham timeout\n")) return error;
  store_parity(nfc, std::span(&Hamming::result, 1), Hamming::bytes, ecc);
  vexa_fmc2_nfc_set_ecc(nfc, false);
  return 0;
}

// The difference between the stored and the calculated code consists of pairs of bits. After a single wrong bit, each
// pair is 1 or 2, and the upper bits of all pairs are the position: first of the bit in its byte, then of the byte.
int vexa_fmc2_nfc_ham_correct(mtd_info *, u8 *dat, u8 *read_ecc, u8 *calc_ecc) {
  u32 difference = 0;
  for (int i = 0; i < Hamming::bytes; i++) difference |= u32(read_ecc[i] ^ calc_ecc[i]) << 8 * i;
  if (!difference) return 0;
  // An erased step has no code. If one of its bits has flipped, the difference would look like an error at another
  // position.
  if (std::all_of(read_ecc, read_ecc + Hamming::bytes, [](u8 byte) { return byte == 0xff; })) {
    int flips =
        nand_check_erased_ecc_chunk(dat, FMC2_ECC_STEP_SIZE, read_ecc, Hamming::bytes, nullptr, 0, FMC2_ECC_HAM);
    if (flips >= 0) return flips;
  }
  constexpr int kBitPairs = 3, kBytePairs = 9;
  u32 position = 0;
  for (int i = 0; i < kBitPairs + kBytePairs; i++) {
    u32 pair = difference >> 2 * i & 3;
    if (pair == 0 || pair == 3) return -EBADMSG;
    position |= (pair >> 1) << i;
  }
  dat[position >> kBitPairs] ^= 1 << (position & 7);
  return 1;
}

// --- BCH: 4 or 8 bits ---

int vexa_fmc2_nfc_bch_calculate(mtd_info *mtd, const u8 *, u8 *ecc) {
  const vexa_fmc2_nfc *nfc = nfc_of(mtd);
  if (int error = wait_for(nfc, Bch::encoded, "Bch timeout\n")) return error;
  bool bch8 = nfc->nand.chip.ecc.strength == FMC2_ECC_BCH8;
  store_parity(nfc, Bch::parity, bch8 ? Bch::bytes8 : Bch::bytes4, ecc);
  vexa_fmc2_nfc_set_ecc(nfc, false);
  return 0;
}

int vexa_fmc2_nfc_bch_correct(mtd_info *mtd, u8 *dat, u8 *, u8 *) {
  const vexa_fmc2_nfc *nfc = nfc_of(mtd);
  Mmio regs = nfc->io_base;
  if (int error = wait_for(nfc, Bch::decoded, "Bch timeout\n")) return error;
  u32 errors = regs.read(Bch::errors);
  const bool correctable = Bch::found.in(errors) && !Bch::uncorrectable.in(errors);
  const u32 count = correctable ? std::min(Bch::count.in(errors), Bch::most_errors) : 0;
  u16 positions[Bch::most_errors];
  for (u32 i = 0; i < count; i++) positions[i] = regs.read(Bch::positions[i / 2]) >> i % 2 * 16 & Bch::position_mask;
  vexa_fmc2_nfc_set_ecc(nfc, false);

  if (Bch::found.in(errors) && !correctable) return -EBADMSG;
  int corrected = 0;
  for (u32 i = 0; i < count; i++) {
    if (positions[i] >= FMC2_ECC_STEP_SIZE * 8) continue;  // in the ECC bytes
    dat[positions[i] / 8] ^= 1 << positions[i] % 8;
    corrected++;
  }
  return corrected;
}

// The engine needs the data of each step directly followed by its ECC bytes.
int read_steps(nand_chip *chip, u8 *buf, int first, int last) {
  mtd_info *mtd = &chip->mtd;
  u8 *code = chip->buffers->ecccode;
  const int code_bytes = chip->ecc.bytes;
  int most_flips = 0;
  for (int step = first; step <= last; step++, buf += FMC2_ECC_STEP_SIZE) {
    vexa_fmc2_nfc_hwctl(mtd, NAND_ECC_READ);
    if (int error = nand_change_read_column_op(chip, step * FMC2_ECC_STEP_SIZE, buf, FMC2_ECC_STEP_SIZE, false))
      return error;
    uint code_column = mtd->writesize + chip->ecc.layout->eccpos[0] + uint(step * code_bytes);
    if (int error = nand_change_read_column_op(chip, code_column, code, uint(code_bytes), false)) return error;
    int flips = chip->ecc.correct(mtd, buf, code, nullptr);
    if (flips == -EBADMSG)
      flips = nand_check_erased_ecc_chunk(buf, FMC2_ECC_STEP_SIZE, code, code_bytes, nullptr, 0, chip->ecc.strength);
    if (flips < 0) {
      mtd->ecc_stats.failed++;
    } else {
      mtd->ecc_stats.corrected += uint(flips);
      most_flips = std::max(most_flips, flips);
    }
  }
  return most_flips;
}

int vexa_fmc2_nfc_read_page(nand_chip *chip, u8 *buf, int oob_required, int) {
  const mtd_info &mtd = chip->mtd;
  int flips = read_steps(chip, buf, 0, chip->ecc.steps - 1);
  if (flips < 0 || !oob_required) return flips;
  int error = nand_change_read_column_op(chip, mtd.writesize, chip->oob_poi, mtd.oobsize, false);
  return error ? error : flips;
}

int vexa_fmc2_nfc_read_subpage(nand_chip *chip, u32 data_offs, u32 readlen, u8 *buf, int) {
  u32 first = data_offs / FMC2_ECC_STEP_SIZE, last = (data_offs + readlen - 1) / FMC2_ECC_STEP_SIZE;
  return read_steps(chip, buf + first * FMC2_ECC_STEP_SIZE, int(first), int(last));
}

}  // namespace

void vexa_fmc2_nfc_nand_callbacks_setup(nand_chip *chip) {
  nand_ecc_ctrl &ecc = chip->ecc;
  ecc.hwctl = vexa_fmc2_nfc_hwctl;
  if (ecc.strength == FMC2_ECC_HAM) {
    ecc.calculate = vexa_fmc2_nfc_ham_calculate;
    ecc.correct = vexa_fmc2_nfc_ham_correct;
    ecc.bytes = Hamming::bytes;
    ecc.options |= NAND_ECC_OPT_ERASED_CHECK;
  } else {
    ecc.calculate = vexa_fmc2_nfc_bch_calculate;
    ecc.correct = vexa_fmc2_nfc_bch_correct;
    ecc.read_page = vexa_fmc2_nfc_read_page;
    // Makes reading UBI's headers faster, which are much shorter than pages.
    ecc.read_subpage = vexa_fmc2_nfc_read_subpage;
    chip->options |= NAND_OPT_SUBPAGE_READ;
    ecc.bytes = ecc.strength == FMC2_ECC_BCH8 ? Bch::bytes8 : Bch::bytes4;
  }
  if (chip->options & NAND_OPT_BUS16) ecc.bytes++;
}

}  // namespace tarn
