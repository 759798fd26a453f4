// The "vexakey" command: shows, burns and locks the keys of the boot chain, and closes the device, that is, secures it
// permanently. Burning can't be undone, so everything is checked and copied before the first word is burnt.
#include <algorithm>
#include <cstring>

#include "cmd/devices/confirm_programming.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/soc/otp_keys.h"
#include "drivers/soc/soc.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

size_t vexakey_index;
const vexakey &selected() { return vexor2x_list()[vexakey_index]; }

udevice *find_fuses() {
  udevice *fuses;
  if (!get_otp_device(&fuses)) return fuses;
  log_err(LOGC_BOARD, "Can't find vexor_bsec driver\n");
  return nullptr;
}

// --- Keys ---

struct KeyState {
  int error;  // 0: programmed, -ENOENT: free, -EINVAL: can't be read
  bool locked;
};

KeyState read_key_otp(udevice *fuses, const vexakey &key, bool print) {
  int zero = 0, invalid = 0, locked = 0, lock_errors = 0;
  for (uint i = 0; i < key.size; i++) {
    OtpWord word = otp_read_word(fuses, key.start + i);
    if (print) printf("%s OTP %i: %08x lock : %08x\n", key.name, key.start + i, word.value, word.lock);
    zero += word.value == 0;
    invalid += word.value == ~0u;
    locked += (word.lock & kOtpLocked) != 0;
    lock_errors += (word.lock & kOtpLockError) != 0;
  }
  KeyState state = {0, lock_errors || locked == key.size};
  if (print && lock_errors) printf("%s lock is invalid!\n", key.name);
  else if (print && !state.locked) printf("%s is not locked!\n", key.name);
  if (invalid == key.size) state.error = -EINVAL;
  if (zero == key.size) state.error = -ENOENT;
  if (print && state.error) printf("%s is %s!\n", key.name, state.error == -ENOENT ? "free" : "invalid");
  return state;
}

// A key's words as they will be burnt, and the address from which they were copied.
struct KeyValue {
  u32 words[kLongestKey];
  ulong address;

  // Returns false if the key extends past the end of memory.
  bool copy(const vexakey &key, ulong from) {
    address = from;
    if (key.size * sizeof(u32) > memory_at(from)) return false;
    Reader memory{bytes_at(reinterpret_cast<const void *>(from), key.size * sizeof(u32))};
    for (uint i = 0; i < key.size; i++) words[i] = key.format(*memory.take<le32>());
    return true;
  }
  bool is_empty(const vexakey &key) const {
    return std::all_of(words, words + key.size, [](u32 word) { return !word; });
  }
  void show(const vexakey &key) const {
    for (uint i = 0; i < key.size; i++)
      printf("%s OTP %i: [%08x] %08x\n", key.name, key.start + i, uint(address + 4 * i), words[i]);
  }
};

void show_key(const vexakey &key) {
  printf("%s : %s\n", key.name, key.desc);
  printf("\tOTP%d..%d\n", key.start, key.start + key.size - 1);
}

// --- Sub-commands ---

int do_vexakey_list(const cmd_tbl *, int, int, char *const[]) {
  for (const vexakey &key : vexor2x_list()) show_key(key);
  return CMD_RET_SUCCESS;
}

int do_vexakey_select(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc == 1) {
    printf("Selected key:\n");
    show_key(selected());
    return CMD_RET_SUCCESS;
  }
  for (size_t i = 0; i < vexor2x_list().size(); i++) {
    if (strcmp(vexor2x_list()[i].name, argv[1])) continue;
    vexakey_index = i;
    printf("%s selected\n", argv[1]);
    return CMD_RET_SUCCESS;
  }
  printf("Unknown key %s\n", argv[1]);
  return CMD_RET_FAILURE;
}

bool show_close_status(const CloseStatus &status) {
  printf("OTP %d: closed status: %d lock : %08x\n", status.word, status.closed, status.lock);
  return !status.error;
}

int read_all() {
  udevice *fuses = find_fuses();
  if (!fuses) return CMD_RET_FAILURE;
  bool all_free = true;
  for (const vexakey &key : vexor2x_list()) all_free &= read_key_otp(fuses, key, true).error == -ENOENT;
  return show_close_status(read_close_status(fuses)) && all_free ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
}

int do_vexakey_read(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc == 1) {
    udevice *fuses = find_fuses();
    return fuses && read_key_otp(fuses, selected(), true).error == -ENOENT ? CMD_RET_SUCCESS : CMD_RET_FAILURE;
  }
  if (!strcmp(argv[1], "-a")) return read_all();
  Numbers numbers{argc, argv};
  KeyValue value;
  if (!value.copy(selected(), numbers.hex(1))) return CMD_RET_USAGE;
  printf("Read %s at 0x%08x\n", selected().name, uint(value.address));
  value.show(selected());
  return CMD_RET_SUCCESS;
}

// A word is locked before the next one is burnt.
bool fuse_key_value(udevice *fuses, const vexakey &key, const KeyValue &value, bool print) {
  for (uint i = 0; i < key.size; i++) {
    uint word = key.start + i;
    if (print) printf("Fuse %s OTP %i : %08x\n", key.name, word, value.words[i]);
    if (!otp_write_word(fuses, word, value.words[i])) {
      log_err(LOGC_BOARD, "Fuse %s OTP %i failed\n", key.name, word);
      return false;
    }
    if (!otp_lock_word(fuses, word)) {
      log_err(LOGC_BOARD, "Lock %s OTP %i failed\n", key.name, word);
      return false;
    }
  }
  return true;
}

bool can_be_fused(udevice *fuses, const vexakey &key, const KeyValue &value, bool print) {
  KeyState state = read_key_otp(fuses, key, print);
  if (state.error != -ENOENT) printf("Error: can't fuse again the OTP\n");
  else if (state.locked) printf("Error: %s is locked\n", key.name);
  else if (value.is_empty(key)) printf("Error: there is no key at 0x%08x\n", uint(value.address));
  else return true;
  return false;
}

int do_vexakey_fuse(const cmd_tbl *, int, int argc, char *const argv[]) {
  bool asks = argc != 3;
  if (argc < 2 || (!asks && strcmp(argv[1], "-y"))) return CMD_RET_USAGE;
  const vexakey &key = selected();
  KeyValue value;
  Numbers numbers{argc, argv};
  if (!value.copy(key, numbers.hex(argc - 1))) return CMD_RET_USAGE;
  udevice *fuses = find_fuses();
  if (!fuses || !can_be_fused(fuses, key, value, asks)) return CMD_RET_FAILURE;
  if (asks) {
    printf("Writing %s with\n", key.name);
    value.show(key);
    if (!confirm_programming()) return CMD_RET_FAILURE;
  }
  if (!fuse_key_value(fuses, key, value, asks)) return CMD_RET_FAILURE;
  if (key.post_process && key.post_process(fuses, &key)) {
    printf("Error: %s for post process\n", key.name);
    return CMD_RET_FAILURE;
  }
  printf("%s updated !\n", key.name);
  return CMD_RET_SUCCESS;
}

bool can_be_closed(udevice *fuses, bool print) {
  CloseStatus status = read_close_status(fuses);
  if (print) show_close_status(status);
  if (status.error) return false;
  if (status.closed) {
    printf("Error: already closed!\n");
    return false;
  }
  const vexakey &key = vexor2x_list()[0];
  KeyState state = read_key_otp(fuses, key, print);
  if (state.error == -ENOENT) printf("Error: %s not programmed!\n", key.name);
  if (state.error) return false;
  if (!state.locked) printf("Warning: %s not locked!\n", key.name);
  return true;
}

int do_vexakey_close(const cmd_tbl *, int, int argc, char *const argv[]) {
  bool asks = argc == 1;
  if (!asks && strcmp(argv[1], "-y")) return CMD_RET_USAGE;
  udevice *fuses = find_fuses();
  if (!fuses || !can_be_closed(fuses, asks) || (asks && !confirm_programming())) return CMD_RET_FAILURE;
  if (uint word = otp_close_device(fuses)) {
    log_err(LOGC_BOARD, "Error: can't update OTP %d\n", word);
    return CMD_RET_FAILURE;
  }
  printf("Device is closed !\n");
  return CMD_RET_SUCCESS;
}

constexpr cmd_tbl kSubcommands[] = {
    {.name = "list", .maxargs = 1, .cmd_rep = cmd_never_repeatable, .cmd = do_vexakey_list},
    {.name = "select", .maxargs = 2, .cmd_rep = cmd_never_repeatable, .cmd = do_vexakey_select},
    {.name = "read", .maxargs = 2, .cmd_rep = cmd_never_repeatable, .cmd = do_vexakey_read},
    {.name = "fuse", .maxargs = 3, .cmd_rep = cmd_never_repeatable, .cmd = do_vexakey_fuse},
    {.name = "close", .maxargs = 2, .cmd_rep = cmd_never_repeatable, .cmd = do_vexakey_close},
};

int run_vexakey(const cmd_tbl *, int flag, int argc, char *const argv[], int *repeatable) {
  return cmd_run_subcommand(kSubcommands, flag, argc, argv, repeatable);
}
}  // namespace

COMMAND(vexakey) = {
    .name = "vexakey",
    .maxargs = 4,
    .cmd_rep = run_vexakey,
    .cmd = cmd_discard_repeatable,
    .usage = "Manage key on VEXA",
    .help =
        "list : list the supported key with description\n"
        "vexakey select [<key>] : Select the key identified by <key> or display the key used for read/fuse command\n"
        "vexakey read [<addr> | -a ] : Read the curent key at <addr> or current / all (-a) key in OTP\n"
        "vexakey fuse [-y] <addr> : Fuse the current key at addr in OTP\n"
        "vexakey close [-y] : Close the device",
    .complete = complete_subcommand<kSubcommands>,
};

}  // namespace tarn
