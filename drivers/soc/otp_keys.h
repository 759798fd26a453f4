// The keys that the SoC's boot chain reads from the one-time-programmable words, and the device's life cycle: whether
// it is closed, that is, permanently secured, and closing it.
#pragma once

#include <span>

#include "lib/types.h"

namespace tarn {

struct udevice;

struct vexakey {
  const char *name, *desc;
  u16 start;  // the first word
  u8 size;    // in words of 32 bits
  int (*post_process)(udevice *fuses, const vexakey *key);
  u32 (*key_format)(u32 word);  // converts a word in memory for the fuses; null: reverses its bytes
  u32 format(u32 word) const { return key_format ? key_format(word) : __builtin_bswap32(word); }
};
std::span<const vexakey> vexor2x_list();
constexpr size_t kLongestKey = 8;

// --- Words ---

constexpr u32 kOtpLockError = 1 << 26, kOtpLocked = 1 << 30;  // bits of OtpWord::lock
struct OtpWord {
  u32 value, lock;
};
OtpWord otp_read_word(udevice *fuses, uint word);  // if the word can't be read: all ones and kOtpLockError
[[nodiscard]] bool otp_write_word(udevice *fuses, uint word, u32 value);
[[nodiscard]] bool otp_lock_word(udevice *fuses, uint word);

// --- The life cycle ---

struct CloseStatus {
  int error;
  bool closed;
  uint word;  // the OTP word that shows whether it is closed
  u32 lock;
};
CloseStatus read_close_status(udevice *fuses);
// Returns 0, or the number of the word that could not be written.
uint otp_close_device(udevice *fuses);
bool vexor_is_closed();

}  // namespace tarn
