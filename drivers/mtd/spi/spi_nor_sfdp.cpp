// Parses the description that a serial NOR flash chip contains (SFDP): a header that points to tables of 32-bit words.
// All of it is untrusted and may be damaged. A chip without it is used according to its row in the table of chips.
#include <algorithm>
#include <span>

#include "common/console/log.h"
#include "common/heap/owner.h"
#include "drivers/core/device.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "spi_nor_private.h"

namespace tarn {

// Has the layout of the chip's data, which is read straight into it. It consists of single bytes,
// so it has no padding and doesn't depend on the processor's byte order.
struct sfdp_parameter_header {
  u8 id_lsb;
  u8 minor, major;
  u8 length;  // in words
  u8 parameter_table_pointer[3];
  u8 id_msb;

  // The two halves of the ID lie at opposite ends of the header: 0xff in the last byte and 0x00 in
  // the first give 0xff00.
  u16 id() const { return u16(id_msb << 8 | id_lsb); }
  // The byte address of the table within SFDP, lowest byte first: 0x80, 0x01, 0x00 give 0x180.
  u32 table() const {
    return parameter_table_pointer[0] | parameter_table_pointer[1] << 8 | parameter_table_pointer[2] << 16;
  }
};

// The basic flash parameter table. Its words are counted from 1.
struct sfdp_bfpt {
  static constexpr uint kWords = 20;
  le32 dwords[kWords];

  // `number` must be from 1 to kWords; it isn't checked.
  u32 word(uint number) const { return dwords[number - 1]; }
  // Returns bits `high` to `low`, both included. The left shift drops what is above them, the
  // right shift what is below: bits 18 to 17 are shifted left by 13, then right by 30, which
  // leaves two bits.
  u32 bits(uint number, uint high, uint low) const { return word(number) << (31 - high) >> (31 - high + low); }
  u16 half(uint number, uint shift) const { return u16(word(number) >> shift); }
};

namespace {

constexpr u32 kSignature = 0x50444653;  // "SFDP"

struct sfdp_header {
  le32 signature;
  u8 minor, major;
  u8 nph;  // number of further parameter headers
  u8 unused;
  sfdp_parameter_header bfpt_header;
};
// The header is read as one block, and the further parameter headers are expected right behind it,
// at offset 16.
static_assert(sizeof(sfdp_header) == 16);

enum TableId : u16 {
  kBasicTable = 0xff00,
  kSectorMap = 0xff81,
  kRegisterMap = 0xff87,
  kProfile1 = 0xff05,
  kVendorTable = 0x01bf,
};

// Tells where the basic table describes a read command: the bit that says whether it is supported,
// and the half word with its opcode and dummy cycles. For 1-1-4 these are bit 22 of word 1 and the
// upper half of word 3.
struct sfdp_bfpt_read {
  spi_nor_read_command_index command;
  u8 support_word, support_bit, settings_word, settings_shift;
  spi_nor_protocol proto;
};
constexpr sfdp_bfpt_read sfdp_bfpt_reads[] = {
    {SNOR_CMD_READ_1_1_2, 1, 16, 4, 0, SNOR_PROTO_1_1_2}, {SNOR_CMD_READ_1_2_2, 1, 20, 4, 16, SNOR_PROTO_1_2_2},
    {SNOR_CMD_READ_2_2_2, 5, 0, 6, 16, SNOR_PROTO_2_2_2}, {SNOR_CMD_READ_1_1_4, 1, 22, 3, 16, SNOR_PROTO_1_1_4},
    {SNOR_CMD_READ_1_4_4, 1, 21, 3, 0, SNOR_PROTO_1_4_4}, {SNOR_CMD_READ_4_4_4, 5, 4, 7, 16, SNOR_PROTO_4_4_4},
};

constexpr struct { u8 word, shift; } sfdp_bfpt_erases[] = {{8, 0}, {8, 16}, {9, 0}, {9, 16}};

// Reads through the normal read function by lending it the opcode, dummy cycles and address length
// of the SFDP command. The previous values are put back on every return, so callers may set
// addr_width between two reads.
int spi_nor_read_sfdp(spi_nor *nor, u32 addr, size_t len, void *buf) {
  u8 opcode = nor->read_opcode, dummy = nor->read_dummy, width = nor->addr_width;
  nor->read_opcode = SPINOR_OP_RDSFDP;
  nor->read_dummy = 8;
  nor->addr_width = 3;
  ScopeExit restore{[&] {
    nor->read_opcode = opcode;
    nor->read_dummy = dummy;
    nor->addr_width = width;
  }};
  for (u8 *next = static_cast<u8 *>(buf); len;) {
    long done = nor->read(nor, addr, len, next);
    // A result of 0 would repeat the loop forever, and one above `len` would make the subtraction
    // below wrap around.
    if (done <= 0 || size_t(done) > len) return -EIO;
    next += done;
    addr += u32(done);
    len -= size_t(done);
  }
  return 0;
}

// --- The basic table ---

int read_density(const sfdp_bfpt &table, u64 *size) {
  // Word 2 has two forms. With bit 31 clear it is the number of bits minus one: 0x07ffffff means
  // 16 MiB. With bit 31 set, the rest is a power of two: 0x80000020 means 2^32 bits, or 512 MiB.
  u32 density = table.word(2);
  u64 bits = u64(density) + 1;
  if (density >> 31) {
    u32 exponent = density & 0x7fffffff;
    // Shifting a 64-bit value by more than 63 is undefined.
    if (exponent > 63) return -EINVAL;
    bits = 1ull << exponent;
  }
  *size = bits / 8;
  return *size && *size <= ~0u ? 0 : -EINVAL;  // addresses have at most four bytes
}

void read_address_length(spi_nor *nor, const sfdp_bfpt &table) {
  constexpr u32 kOnly4 = 2, kReserved = 3;
  u32 length = table.bits(1, 18, 17);
  // With the reserved code, addr_width stays at the zero from forget_sfdp, and the chip's row
  // decides. Codes 0 and 1 both start with three bytes, which choose_address_length raises to four
  // for large chips.
  if (length != kReserved) nor->addr_width = nor->addr_mode_nbytes = length == kOnly4 ? 4 : 3;
}

void read_fast_reads(spi_nor_flash_parameter *params, const sfdp_bfpt &table) {
  // The chip's own statement overrides the row in both directions: a command it doesn't claim is
  // removed even if the row allowed it.
  for (const sfdp_bfpt_read &read : sfdp_bfpt_reads) {
    if (!(table.word(read.support_word) >> read.support_bit & 1)) {
      params->hwcaps.mask &= ~snor_hwcap(read.command);
      continue;
    }
    // For example, 0xeb44 is opcode 0xeb with 2 mode clocks (bits 7 to 5) and 4 wait states (bits
    // 4 to 0).
    u16 settings = table.half(read.settings_word, read.settings_shift);
    params->hwcaps.mask |= snor_hwcap(read.command);
    params->reads[read.command] = {.num_mode_clocks = u8(settings >> 5 & 7),
                                   .num_wait_states = u8(settings & 0x1f),
                                   .opcode = u8(settings >> 8),
                                   .proto = read.proto};
  }
}

// Selects the largest erase size, which is the fastest.
void read_erases(spi_nor *nor, const sfdp_bfpt &table) {
  for (auto &erase : sfdp_bfpt_erases) {
    // The low byte is the size as a power of two, the high byte the opcode: 0xd810 means 64 KiB
    // with 0xd8.
    u16 type = table.half(erase.word, erase.shift);
    u8 exponent = u8(type);
    // An exponent of 0 marks an unused entry, and one of 32 or more can't be shifted in 32 bits.
    if (!exponent || exponent >= 32 || 1u << exponent <= nor->mtd.erasesize) continue;
    nor->mtd.erasesize = 1u << exponent;
    nor->erase_opcode = u8(type >> 8);
  }
}

void read_quad_enable(spi_nor_flash_parameter *params, const sfdp_bfpt &table) {
  switch (table.bits(15, 22, 20)) {
    case 0: params->quad_enable = nullptr; break;
    case 1:
    case 4: params->quad_enable = spansion_no_read_cr_quad_enable; break;
    case 2: params->quad_enable = macronix_quad_enable; break;
    case 5: params->quad_enable = spansion_read_cr_quad_enable; break;
    // Other codes keep the function that was chosen by manufacturer.
    default: break;
  }
}

// In 8D-8D-8D mode an opcode has a second byte, and this field tells how to form it. An
// unsupported form makes the whole SFDP parsing fail, so that the chip is used according to its
// row.
int read_octal_commands(spi_nor *nor, const sfdp_bfpt &table) {
  switch (table.bits(18, 30, 29)) {
    case 0: nor->cmd_ext_type = SPI_NOR_EXT_REPEAT; break;
    case 1: nor->cmd_ext_type = SPI_NOR_EXT_INVERT; break;
    case 2: return -EINVAL;
    default: dev_err(nor->dev, "16-bit opcodes not supported\n"); return -ENOTSUPP;
  }
  if (table.word(18) >> 31) nor->flags |= SNOR_F_DTR_SWAB16;
  return 0;
}

int parse_bfpt(spi_nor *nor, const sfdp_parameter_header &header, spi_nor_flash_parameter *params) {
  // Each edition of the standard has added words at the end of the table.
  constexpr uint kFirstEdition = 9, kSecondEdition = 16, kWithOctal = 18;
  if (header.length < kFirstEdition) return -EINVAL;
  sfdp_bfpt table{};
  // The length comes from the chip and can be up to 255 words, while `table` holds 20. Words that
  // a shorter table lacks stay zero.
  size_t size = std::min<size_t>(header.length, sfdp_bfpt::kWords) * sizeof(u32);
  if (int error = spi_nor_read_sfdp(nor, header.table(), size, &table)) return error;

  read_address_length(nor, table);
  if (int error = read_density(table, &params->size)) return error;
  read_fast_reads(params, table);
  read_erases(nor, table);
  // Missing words must not be interpreted, because zero has a meaning in them: it would give a
  // page size of 1 byte and remove the quad enable function.
  if (header.length >= kSecondEdition) {
    // The field is a power of two: 8 means 256 bytes, and the largest value, 15, means 32 KiB.
    params->page_size = 1u << table.bits(11, 7, 4);
    read_quad_enable(params, table);
    if (table.bits(16, 12, 12)) nor->flags |= SNOR_F_SOFT_RESET;
  }
  if (header.length >= kWithOctal)
    if (int error = read_octal_commands(nor, table)) return error;
  return nor->fixups && nor->fixups->post_bfpt ? nor->fixups->post_bfpt(nor, &header, &table, params) : 0;
}

// --- The optional tables ---

// Reads a table. Returns null and sets `*error` if it has fewer than `least_words` words or can't be read.
HeapPtr<le32> read_table(spi_nor *nor, const sfdp_parameter_header &header, uint least_words, int *error) {
  *error = header.length && header.length >= least_words ? 0 : -EINVAL;
  if (*error) return {};
  auto words = HeapPtr<le32>::zeroed(header.length);
  *error = words ? spi_nor_read_sfdp(nor, header.table(), header.length * sizeof(u32), words.get()) : -ENOMEM;
  // A partly read table is dropped, so callers need to check just the pointer.
  if (*error) words.reset();
  return words;
}

int parse_register_map(spi_nor *nor, const sfdp_parameter_header &header) {
  constexpr uint kOctalModes = 22;
  int error;
  auto words = read_table(nor, header, kOctalModes, &error);
  // Without this flag, spi_nor_scan removes the 8D-8D-8D commands.
  if (words && words[kOctalModes - 1] >> 31) nor->flags |= SNOR_F_IO_MODE_EN_VOLATILE;
  return error;
}

int parse_profile1(spi_nor *nor, const sfdp_parameter_header &header, spi_nor_flash_parameter *params) {
  int error;
  auto words = read_table(nor, header, 5, &error);
  if (!words) return error;
  // Dummy cycles for decreasing frequencies. The first value given is for the highest supported frequency.
  const u32 word4 = words[3], word5 = words[4];
  // Stays in effect if all four fields below are zero.
  u32 dummy = 20;
  // Each shift brings a field of five bits to the low end, where the mask 0x1f isolates it.
  for (u32 cycles : {word4 >> 7, word5 >> 27, word5 >> 17, word5 >> 7}) {
    if (!(cycles & 0x1f)) continue;
    dummy = cycles & 0x1f;
    break;
  }
  // An odd number of cycles is rounded up: 19 becomes 20, and 20 stays 20. The capability bit
  // isn't touched, so this entry has no effect unless the chip's row allows the command.
  params->reads[SNOR_CMD_READ_8_8_8_DTR] = {.num_mode_clocks = 0,
                                            .num_wait_states = u8((dummy + 1) & ~1u),
                                            .opcode = u8(words[0] >> 8),
                                            .proto = SNOR_PROTO_8_8_8_DTR};
  params->rdsr_dummy = words[0] >> 28 & 1 ? 8 : 4;
  params->rdsr_addr_nbytes = words[0] >> 29 & 1 ? 4 : 0;
  return 0;
}

int keep_vendor_table(spi_nor *nor, const sfdp_parameter_header &header) {
  int error;
  auto words = read_table(nor, header, 1, &error);
  if (!words) return error;
  // A chip may be scanned again or list this table twice. The old copy is freed only after the new
  // one has been read, and `nor` then owns the new one.
  free(nor->manufacturer_sfdp);
  nor->manufacturer_sfdp = reinterpret_cast<u8 *>(words.release());
  return 0;
}

void parse_optional_table(spi_nor *nor, const sfdp_parameter_header &header, spi_nor_flash_parameter *params) {
  int error = 0;
  switch (header.id()) {
    case kSectorMap: dev_info(nor->dev, "non-uniform erase sector maps are not supported yet.\n"); break;
    case kRegisterMap: error = parse_register_map(nor, header); break;
    case kProfile1: error = parse_profile1(nor, header, params); break;
    case kVendorTable: error = keep_vendor_table(nor, header); break;
    default: break;
  }
  // A bad optional table costs just its own settings; the basic table and the others remain in
  // use.
  if (error) dev_warn(nor->dev, "Failed to parse optional parameter table: %04x\n", header.id());
}

// --- The headers ---

bool is_better_basic_table(const sfdp_parameter_header &header, const sfdp_parameter_header &known) {
  if (header.id() != kBasicTable || header.major != 1) return false;
  // The higher minor version wins, and the length decides between equal ones: version 1.6 with 16
  // words is preferred to 1.5 with 20.
  return header.minor > known.minor || (header.minor == known.minor && header.length > known.length);
}

}  // namespace

int spi_nor_parse_sfdp(spi_nor *nor, spi_nor_flash_parameter *result) {
  sfdp_header header;
  if (int error = spi_nor_read_sfdp(nor, 0, sizeof header, &header)) return error;
  const sfdp_parameter_header *basic = &header.bfpt_header;
  if (header.signature != kSignature || header.major != 1 || basic->id() != kBasicTable || basic->major != 1)
    return -EINVAL;

  // Declared outside the block because `basic` may point into this array, which has to live until
  // parsing is done.
  HeapPtr<sfdp_parameter_header> further;
  if (header.nph) {
    further = HeapPtr<sfdp_parameter_header>::zeroed(header.nph);
    if (!further) return -ENOMEM;
    if (int error = spi_nor_read_sfdp(nor, sizeof header, header.nph * sizeof *basic, further.get())) {
      dev_err(nor->dev, "failed to read SFDP parameter headers\n");
      return error;
    }
  }
  // Empty if there are no further headers, so both loops are skipped.
  const std::span headers{further.get(), header.nph};
  for (const sfdp_parameter_header &other : headers)
    if (is_better_basic_table(other, *basic)) basic = &other;

  // Work is done on a copy, so that an error halfway leaves `*result` as the caller filled it.
  spi_nor_flash_parameter params = *result;
  if (int error = parse_bfpt(nor, *basic, &params)) return error;
  // Follows the basic table, so nothing optional is read if that one is unusable. Further headers
  // of basic tables are ignored here.
  for (const sfdp_parameter_header &other : headers) parse_optional_table(nor, other, &params);
  *result = params;
  return 0;
}

}  // namespace tarn
