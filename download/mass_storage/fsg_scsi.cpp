// The SCSI commands that a disk must support, except those that transfer blocks.
#include <algorithm>
#include <cstring>

#include "common/text/format.h"
#include "fsg.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u16 kRelease = 0xffff;

template <class Record>
int answer(u8 *buf, const Record &record) {
  memcpy(buf, &record, sizeof(record));
  return sizeof(record);
}

int refuse(fsg_common *common, sense_code code) {
  if (fsg_lun *unit = common->curlun()) unit->sense_data = code;
  return -EINVAL;
}

int do_nothing(fsg_common *, u8 *) { return 0; }
int unknown_command(fsg_common *common, u8 *) { return refuse(common, SS_INVALID_COMMAND); }

int do_request_sense(fsg_common *common, u8 *buf) {
  constexpr u8 kCurrentError = 0x70, kInfoValid = 0x80;
  struct Sense {
    u8 code, segment, key, info[4], additional_length, command_info[4], asc, ascq, rest[4];
  };
  static_assert(sizeof(Sense) == 18);
  fsg_lun *unit = common->curlun();
  u32 code = unit ? unit->sense_data : SS_LOGICAL_UNIT_NOT_SUPPORTED;
  Sense sense = {.code = u8(kCurrentError | (unit && unit->info_valid ? kInfoValid : 0)),
                 .key = u8(code >> 16),
                 .additional_length = 10,
                 .asc = u8(code >> 8),
                 .ascq = u8(code)};
  if (unit) {
    unit->sense_data = SS_NO_SENSE;
    unit->info_valid = false;
  }
  return answer(buf, sense);
}

int do_inquiry(fsg_common *common, u8 *buf) {
  constexpr u8 kDisk = 0, kNoUnitThere = 0x7f, kRemovable = 0x80, kScsi2 = 2;
  const fsg_lun *unit = common->curlun();
  struct Inquiry {
    u8 type, removable, version, format, additional_length, flags[3];
    char text[29];  // the terminating zero is not sent
  };
  Inquiry inquiry = {.type = unit ? kDisk : kNoUnitThere,
                     .removable = kRemovable,
                     .version = kScsi2,
                     .format = kScsi2,
                     .additional_length = 31};
  snprintf(inquiry.text, sizeof(inquiry.text), "%-8s%-16s%04x", "Linux   ", unit ? unit->unit->name : "", kRelease);
  memcpy(buf, &inquiry, sizeof(inquiry) - 1);
  return sizeof(inquiry) - 1;
}

int do_prevent_allow(fsg_common *common, u8 *) {
  if (common->cmnd[4] > 1) return refuse(common, SS_INVALID_FIELD_IN_CDB);
  common->curlun()->prevent_medium_removal = common->cmnd[4];
  return 0;
}

int do_read_format_capacities(fsg_common *common, u8 *buf) {
  constexpr u32 kFormatted = 2u << 24;
  struct Capacities {
    be32 list_length, sectors, kind_and_block_length;
  };
  return answer(buf, Capacities{8, common->curlun()->num_sectors(), kFormatted | SECTOR_SIZE});
}

int do_read_capacity(fsg_common *common, u8 *buf) {
  u8 partial = common->cmnd[8];
  if (partial > 1 || (!partial && command_field<be32>(common, 2))) return refuse(common, SS_INVALID_FIELD_IN_CDB);
  struct Capacity {
    be32 last_sector, block_length;
  };
  return answer(buf, Capacity{common->curlun()->num_sectors() - 1, SECTOR_SIZE});
}

// --- Mode pages ---

struct CachingPage {
  u8 code, length, flags, retention;
  be16 no_prefetch_above, min_prefetch, max_prefetch, prefetch_ceiling;
};
static_assert(sizeof(CachingPage) == 12);

int do_mode_sense(fsg_common *common, u8 *buf) {
  constexpr u8 kWithoutBlockDescriptors = 0x08, kCaching = 0x08, kAllPages = 0x3f, kModeSense6 = 0x1a;
  constexpr u8 kChangeable = 1, kSaved = 3, kWriteCacheEnabled = 0x04;
  u8 page_control = common->cmnd[2] >> 6, page = common->cmnd[2] & 0x3f;
  if (common->cmnd[1] & ~kWithoutBlockDescriptors) return refuse(common, SS_INVALID_FIELD_IN_CDB);
  if (page_control == kSaved) return refuse(common, SS_SAVING_PARAMETERS_NOT_SUPPORTED);
  if (page != kCaching && page != kAllPages) return refuse(common, SS_INVALID_FIELD_IN_CDB);

  bool is_short = common->cmnd[0] == kModeSense6;
  u8 header = is_short ? 4 : 8;
  CachingPage caching = {.code = kCaching, .length = sizeof(caching) - 2};
  if (page_control != kChangeable) {
    caching.flags = kWriteCacheEnabled;
    caching.no_prefetch_above = caching.max_prefetch = caching.prefetch_ceiling = 0xffff;
  }
  u8 total = header + sizeof(caching);
  memset(buf, 0, header);
  if (is_short) buf[0] = total - 1;
  else buf[1] = total - 2;
  return header + answer(buf + header, caching);
}

// --- The command table ---

int read_blocks(fsg_common *common, u8 *) { return do_read(common); }
int write_blocks(fsg_common *common, u8 *) { return do_write(common); }
int verify_blocks(fsg_common *common, u8 *) { return do_verify(common); }

// How a command gives the size of its data: the unit, and the offset of the field.
enum class Size { none, bytes_in_4, bytes_in_7, capacity, blocks_in_4, blocks_in_7, blocks_in_6 };

u64 size_of_data(const fsg_common *common, Size size) {
  constexpr u32 kCapacity = 8, kBlocksMeantByZero = 256;
  switch (size) {
    case Size::none: return 0;
    case Size::capacity: return kCapacity;
    case Size::bytes_in_4: return common->cmnd[4];
    case Size::bytes_in_7: return command_field<be16>(common, 7);
    case Size::blocks_in_4: return u64(common->cmnd[4] ? common->cmnd[4] : kBlocksMeantByZero) * SECTOR_SIZE;
    case Size::blocks_in_7: return command_field<be16>(common, 7) * SECTOR_SIZE;
    case Size::blocks_in_6: return command_field<be32>(common, 6) * SECTOR_SIZE;
  }
  return 0;
}

struct Command {
  u8 opcode, length;
  Size size;
  data_direction direction;
  u16 used_bytes;  // bit n: byte n may be nonzero
  int (*run)(fsg_common *common, u8 *buf);
};
constexpr Command kCommands[] = {
    {0x00, 6, Size::none, DATA_DIR_NONE, 0, do_nothing},  // test unit ready
    {0x03, 6, Size::bytes_in_4, DATA_DIR_TO_HOST, 0x10, do_request_sense},
    {0x08, 6, Size::blocks_in_4, DATA_DIR_TO_HOST, 0x1e, read_blocks},
    {0x0a, 6, Size::blocks_in_4, DATA_DIR_FROM_HOST, 0x1e, write_blocks},
    {0x12, 6, Size::bytes_in_4, DATA_DIR_TO_HOST, 0x10, do_inquiry},
    {0x15, 6, Size::bytes_in_4, DATA_DIR_FROM_HOST, 0x12, unknown_command},  // mode select
    {0x1a, 6, Size::bytes_in_4, DATA_DIR_TO_HOST, 0x16, do_mode_sense},
    {0x1b, 6, Size::none, DATA_DIR_NONE, 0x12, do_nothing},  // start, stop
    {0x1e, 6, Size::none, DATA_DIR_NONE, 0x10, do_prevent_allow},
    {0x23, 10, Size::bytes_in_7, DATA_DIR_TO_HOST, 0x180, do_read_format_capacities},
    {0x25, 10, Size::capacity, DATA_DIR_TO_HOST, 0x13c, do_read_capacity},
    {0x28, 10, Size::blocks_in_7, DATA_DIR_TO_HOST, 0x1be, read_blocks},
    {0x2a, 10, Size::blocks_in_7, DATA_DIR_FROM_HOST, 0x1be, write_blocks},
    {0x2f, 10, Size::none, DATA_DIR_NONE, 0x1be, verify_blocks},
    {0x35, 10, Size::none, DATA_DIR_NONE, 0x1bc, do_nothing},                  // synchronise cache: no write is delayed
    {0x55, 10, Size::bytes_in_7, DATA_DIR_FROM_HOST, 0x182, unknown_command},  // mode select
    {0x5a, 10, Size::bytes_in_7, DATA_DIR_TO_HOST, 0x186, do_mode_sense},
    {0xa8, 12, Size::blocks_in_6, DATA_DIR_TO_HOST, 0x3fe, read_blocks},
    {0xaa, 12, Size::blocks_in_6, DATA_DIR_FROM_HOST, 0x3fe, write_blocks},
};
constexpr Command kUnknown = {0, 1, Size::none, DATA_DIR_NONE, 0xffff, unknown_command};
constexpr u8 kInquiry = 0x12, kRequestSense = 0x03;

const Command &find_command(u8 opcode) {
  for (const Command &command : kCommands)
    if (command.opcode == opcode) return command;
  return kUnknown;
}

bool has_unused_bytes(const fsg_common *common, const Command &command) {
  for (uint i = 1; i < common->cmnd_size; i++)
    if (common->cmnd[i] && !(command.used_bytes >> i & 1)) return true;
  return false;
}

int check_command(fsg_common *common, const Command &command) {
  constexpr u8 kOldLunField = 0xe0;
  u64 size = size_of_data(common, command.size);
  common->phase_error = common->data_size < size;
  common->data_size_from_cmnd = u32(std::min<u64>(size, common->data_size));
  if ((common->data_size_from_cmnd && common->data_dir != command.direction) || common->cmnd_size < command.length) {
    common->phase_error = true;
    return -EINVAL;
  }
  bool may_lack_unit = command.opcode == kInquiry || command.opcode == kRequestSense;
  fsg_lun *unit = common->curlun();
  if (!unit && !may_lack_unit) return -EINVAL;
  if (unit && command.opcode != kRequestSense) {
    unit->sense_data = SS_NO_SENSE;
    unit->info_valid = false;
  }
  common->cmnd[1] &= ~kOldLunField;
  return has_unused_bytes(common, command) ? refuse(common, SS_INVALID_FIELD_IN_CDB) : 0;
}

}  // namespace

int do_scsi_command(fsg_common *common) {
  fsg_buffhd *bh = common->next_buffhd_to_drain = common->next_buffhd_to_fill;
  if (int error = wait_for_buffer(common, bh, BUF_STATE_EMPTY)) return error;
  common->residue = common->usb_amount_left = common->data_size;
  common->short_packet_received = false;

  const Command &command = find_command(common->cmnd[0]);
  int reply = check_command(common, command);
  if (!reply) reply = command.run(common, bh->buf);
  common->refused = reply == -EINVAL;
  if (common->refused) return 0;
  if (reply < 0) return reply;
  reply = int(std::min(u32(reply), common->data_size_from_cmnd));
  common->residue -= reply;
  return reply;
}

}  // namespace tarn
