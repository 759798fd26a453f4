// The "ubi" command: manages, reads and writes UBI volumes on raw flash.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "cmd/memory_operand.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/mtd/ubi/ubi_device.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {
namespace {

using Words = char *const *;

// Returns CMD_RET_FAILURE rather than CMD_RET_USAGE, so a wrong argument gives this one line
// instead of the full help text.
int usage_hint() {
  printf("Please see usage\n");
  return CMD_RET_FAILURE;
}

int no_device() {
  printf("Error, no UBI device selected!\n");
  return CMD_RET_FAILURE;
}

// With a partition name it attaches that partition, passing on the optional header offset as text.
// Without one it shows the current device, and has to check for it here because do_ubi calls this
// function before its own check.
int ubi_part_command(int argc, Words argv) {
  if (argc > 2) return ubi_part(argv[2], argc > 3 ? argv[3] : nullptr);
  const ubi_device *ubi = ubi_current_device();
  if (!ubi) return no_device();
  printf("Device %d: %s, MTD partition %s\n", ubi->ubi_num, ubi->ubi_name, ubi->mtd->name);
  return 0;
}

void display_ubi_info(const ubi_device *ubi) {
  printf("UBI: MTD device name:            \"%s\"\n", ubi->mtd->name);
  printf("UBI: MTD device size:            %llu MiB\n", ubi->flash_size >> 20);
  printf("UBI: physical eraseblock size:   %d bytes (%d KiB)\n", ubi->peb_size, ubi->peb_size >> 10);
  printf("UBI: logical eraseblock size:    %d bytes\n", ubi->leb_size);
  printf("UBI: number of good PEBs:        %d\n", ubi->good_peb_count);
  printf("UBI: number of bad PEBs:         %d\n", ubi->bad_peb_count);
  printf("UBI: smallest flash I/O unit:    %d\n", ubi->min_io_size);
  printf("UBI: VID header offset:          %d (aligned %d)\n", ubi->vid_hdr_offset, ubi->vid_hdr_aloffset);
  printf("UBI: data offset:                %d\n", ubi->leb_start);
  printf("UBI: max. allowed volumes:       %d\n", ubi->vtbl_slots);
  printf("UBI: wear-leveling threshold:    %d\n", UBI_WL_THRESHOLD);
  printf("UBI: number of internal volumes: %d\n", 1);
  // vol_count includes the one internal volume printed above, hence the subtraction.
  printf("UBI: number of user volumes:     %d\n", ubi->vol_count - 1);
  printf("UBI: available PEBs:             %d\n", ubi->avail_pebs);
  printf("UBI: total number of reserved PEBs: %d\n", ubi->rsvd_pebs);
  printf("UBI: number of PEBs reserved for bad PEB handling: %d\n", ubi->beb_rsvd_pebs);
  printf("UBI: max/mean erase counter: %d/%d\n", ubi->max_ec, ubi->mean_ec);
}

int ubi_info(int argc, Words argv) {
  const ubi_device *ubi = ubi_current_device();
  // Only the first letter is compared, so "l" and "layout" both work, and any other word gives the
  // general information.
  if (argc < 3 || argv[2][0] != 'l') {
    display_ubi_info(ubi);
    return 0;
  }
  // Goes through the whole array, not just the vtbl_slots entries of user volumes, so internal
  // volumes are shown too. Unused entries are null.
  for (const ubi_volume *vol : ubi->volumes) {
    if (vol) ubi_dump_vol_info(vol);
  }
  return 0;
}

template <class Action>
void for_each_user_volume(Action action) {
  const ubi_device *ubi = ubi_current_device();
  for (int id = 0; id < ubi->vtbl_slots; id++) {
    if (ubi->volumes[id]) action(ubi->volumes[id]);
  }
}

// Runs over the volumes twice, first to find a sufficient buffer size and then to fill the buffer
// with names or IDs separated by spaces.
int set_volume_list(const char *variable, bool numeric) {
  size_t size = 1;
  // Allows for 10 characters at least, the digits of the largest 32-bit ID, plus a space; the
  // initial 1 is for the terminating zero. Names of 6 and 13 characters give 1 + 11 + 14 = 26
  // bytes, of which the list uses 21.
  for_each_user_volume([&](const ubi_volume *vol) { size += std::max(size_t(vol->name_len), size_t(10)) + 1; });
  auto text = HeapPtr<char>::zeroed(size);
  if (!text) return CMD_RET_FAILURE;
  size_t length = 0;
  for_each_user_volume([&](const ubi_volume *vol) {
    const char *space = length ? " " : "";
    char *end = &text[length];
    // snprintf returns the length it needed, which equals what it wrote as long as the buffer is
    // large enough. The size computed above must therefore cover the longest output, or length
    // would run past the end.
    length += size_t(numeric ? snprintf(end, size - length, "%s%d", space, vol->vol_id)
                             : snprintf(end, size - length, "%s%s", space, vol->name));
  });
  env_set(variable, text.get());
  return 0;
}

int ubi_list(int argc, Words argv) {
  bool numeric = argc > 2 && !strcmp(argv[2], "-numeric");
  // Index of the word with the variable name, which the flag moves back by one.
  int variable = numeric ? 3 : 2;
  // An unknown flag is refused here, as it would otherwise be taken for the name of a variable.
  if (argc > variable + 1 || (argc > 2 && !numeric && argv[2][0] == '-')) return CMD_RET_USAGE;
  if (argc > variable) return set_volume_list(argv[variable], numeric);
  for_each_user_volume([](const ubi_volume *vol) { printf("%d: %s\n", vol->vol_id, vol->name); });
  return 0;
}

// Returns null without a message if no volume has this name, so that ubi_check can answer by its
// return code alone. Needs a current device, which do_ubi ensures.
const ubi_volume *find_quietly(const char *name) {
  for (const ubi_volume *vol : ubi_current_device()->volumes) {
    if (vol && !strcmp(vol->name, name)) return vol;
  }
  return nullptr;
}

int ubi_check(int argc, Words argv) {
  if (argc > 2) return find_quietly(argv[2]) ? 0 : 1;
  printf("Error, no volume name passed\n");
  return CMD_RET_FAILURE;
}

// Returns a positive error number, or 0 if the request is valid. The size is zero only if
// ubi_create found no room for a volume, since it replaces a missing or zero size with the
// maximum.
int verify_mkvol_req(const ubi_device *ubi, const ubi_mkvol_req &req, size_t name_len) {
  int err = 0;
  // An ID of -1 lets UBI pick a free one, so it is the only negative value allowed. A size with
  // the top bit set arrives here as a negative number.
  if (req.bytes < 0 || req.vol_id < -1 || req.vol_id >= ubi->vtbl_slots || !name_len) {
    err = EINVAL;
  } else if (!req.bytes) {
    printf("No space left in UBI device!\n");
    err = ENOMEM;
  } else if (name_len > UBI_VOL_NAME_MAX) {
    printf("Name too long!\n");
    err = ENAMETOOLONG;
  }
  if (err) printf("verify_mkvol_req failed %d\n", err);
  return err;
}

int ubi_create(int argc, Words argv) {
  ubi_device *ubi = ubi_current_device();
  // Members not named here start as zero, including the flags and the name.
  ubi_mkvol_req req{.vol_id = -1, .alignment = 1, .vol_type = UBI_DYNAMIC_VOLUME};
  if (argc > 6 && std::string_view{argv[6]}.starts_with("--skipcheck")) req.flags = UBI_VOL_SKIP_CRC_CHECK_FLG;
  // Parse numbers strictly: the leading digits of a mistyped one could give the volume a wrong size or ID.
  ulong id, size = 0;
  if (argc > 5) {
    if (!parse_ulong(argv[5], 16, &id)) return usage_hint();
    req.vol_id = s32(id);
  }
  if (argc > 4) {
    char type = argv[4][0];
    if (type != 's' && type != 'd') {
      printf("Incorrect type\n");
      return CMD_RET_FAILURE;
    }
    if (type == 's') req.vol_type = UBI_STATIC_VOLUME;
  }
  if (argc > 3 && argv[3][0] != '-' && !parse_ulong(argv[3], 16, &size)) return usage_hint();
  req.bytes = s64(size);
  if (!req.bytes) {
    // ubi_largest_volume counts eraseblocks, and widening it before the multiplication avoids an
    // int overflow. 100 blocks of 126976 bytes give 12697600.
    req.bytes = s64(ubi_largest_volume(ubi)) * ubi->leb_size;
    printf("No size specified -> Using max size (%lld)\n", req.bytes);
  }
  // Can come this late because the reads of argv above are each guarded by argc; the name is the
  // first word used without such a guard.
  if (argc < 3) return usage_hint();

  std::string_view name = argv[2];
  // Gets the full length of the name, so that a name that is too long is refused instead of being
  // cut off by the copy below.
  if (int err = verify_mkvol_req(ubi, req, name.size())) return err;
  // copy() adds no terminating zero; the zeroed request already supplies it for the printf below.
  req.name_len = s16(name.copy(req.name, UBI_VOL_NAME_MAX));
  printf("Creating %s volume %s of size %lld\n", req.vol_type == UBI_STATIC_VOLUME ? "static" : "dynamic", req.name,
         req.bytes);
  return ubi_create_volume(ubi, &req);
}

// Uses argv[2] without a check, because kSubCommands lets this run only with exactly three words.
int ubi_remove(int, Words argv) { return ubi_remove_vol(argv[2]); }

// Any word that begins with "on" sets the flag, and any other word clears it.
int ubi_skipcheck(int, Words argv) { return ubi_set_skip_check(argv[2], std::string_view{argv[3]}.starts_with("on")); }

int ubi_write(int argc, Words argv) {
  ulong address, size, full_size = 0;
  const char *volume = argv[3];
  if (!parse_ulong(argv[2], 16, &address) || !parse_ulong(argv[4], 16, &size)) return usage_hint();
  if (argc > 5 && !parse_ulong(argv[5], 16, &full_size)) return usage_hint();
  if (!check_memory(address, size)) return CMD_RET_FAILURE;
  auto *data = reinterpret_cast<const void *>(address);
  int err;
  // "write.part" with a full size starts a write in parts, and without one it continues it. For
  // 0x300000 bytes in three parts, the first command ends in "100000 300000" and the next two in
  // "100000" alone.
  if (strcmp(argv[1], "write.part") != 0) err = ubi_volume_write(volume, data, size);
  else if (argc < 6) err = ubi_volume_continue_write(volume, data, size);
  else err = ubi_volume_begin_write(volume, data, size, full_size);
  if (!err) printf("%lld bytes written to volume %s\n", s64(size), volume);
  return err;
}

int ubi_read(int argc, Words argv) {
  ulong address, size = 0;
  if (!parse_ulong(argv[2], 16, &address) || (argc > 4 && !parse_ulong(argv[4], 16, &size))) return usage_hint();
  // The memory check needs the amount to be read: with 0x5000 used bytes, a size of 0x8000 or none
  // at all both check 0x5000. For an unknown name there is nothing to measure, and ubi_volume_read
  // is left to deal with it.
  if (const ubi_volume *vol = find_quietly(argv[3])) {
    ulong content = ulong(vol->used_bytes);
    if (!check_target(address, size ? std::min(size, content) : content)) return CMD_RET_FAILURE;
  }
  return ubi_volume_read(argv[3], reinterpret_cast<void *>(address), size);
}

struct SubCommand {
  std::string_view name;
  bool exact;  // false: also longer words that begin with the name, such as "createvol"
  // Both limits include the word "ubi". Handlers index argv up to min_words without checking, so
  // lowering a minimum requires a new check in the handler.
  int min_words, max_words;
  int (*run)(int argc, Words argv);
};

constexpr SubCommand kSubCommands[] = {
    {"info", true, 2, 7, ubi_info},      {"list", true, 2, 7, ubi_list},      {"check", true, 2, 7, ubi_check},
    {"create", false, 2, 7, ubi_create}, {"remove", false, 3, 3, ubi_remove}, {"skipcheck", false, 4, 4, ubi_skipcheck},
    {"write", false, 5, 7, ubi_write},   {"read", false, 4, 5, ubi_read},
};

// "detach" and "part" come first because they must work with no device attached. All other words
// need one, which is why the handlers in the table use ubi_current_device() without a null check.
// The first entry that matches decides: a wrong number of words ends the search with a hint and
// doesn't try later entries.
int do_ubi(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  std::string_view word = argv[1];
  if (word == "detach") return ubi_detach();
  if (word == "part") return ubi_part_command(argc, argv);
  if (!ubi_current_device()) return no_device();
  for (const SubCommand &sub : kSubCommands) {
    // Prefix matching lets "write" also accept "write.part" and "writevol"; ubi_write then looks
    // at the full word.
    if (sub.exact ? word != sub.name : !word.starts_with(sub.name)) continue;
    return argc >= sub.min_words && argc <= sub.max_words ? sub.run(argc, argv) : usage_hint();
  }
  return usage_hint();
}

}  // namespace

// The longest form, "ubi create" with all its options, has seven words, as many as maxargs allows.
COMMAND(ubi) = {
    .name = "ubi",
    .maxargs = 7,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_ubi,
    .usage = "ubi commands",
    .help =
        "detach - detach ubi from a mtd partition\n"
        "ubi part [part] [offset]\n"
        " - Show or set current partition (with optional VID header offset)\n"
        "ubi info [l[ayout]] - Display volume and ubi layout information\n"
        "ubi list [flags] - print the list of volumes\n"
        "ubi list [flags] <varname> - set environment variable to the list of volumes (flags can be -numeric)\n"
        "ubi check volumename - check if volumename exists\n"
        "ubi create[vol] volume [size] [type] [id] [--skipcheck]\n"
        " - create volume name with size ('-' for maximum available size)\n"
        "ubi write[vol] address volume size - Write volume from address with size\n"
        "ubi write.part address volume size [fullsize]\n"
        " - Write part of a volume from address\n"
        "ubi read[vol] address volume [size] - Read volume to address with size\n"
        "ubi remove[vol] volume - Remove volume\n"
        "ubi skipcheck volume on/off - Set or clear skip_check flag in volume header\n"
        "[Legends]\n"
        " volume: character name\n"
        " size: specified in bytes\n"
        " type: s[tatic] or d[ynamic] (default=dynamic)",
};

}  // namespace tarn
