#include "drivers/soc/otp_keys.h"

#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/misc/misc.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr uint kBootRomConfig = 17;
constexpr u32 kOemKey2Enable = 0x100;

int enable_oem_key2(udevice *fuses, const vexakey *) {
  u32 config;
  if (int length = misc_read(fuses, int(kOtpFuses + 4 * kBootRomConfig), &config, sizeof config);
      length != sizeof config) {
    log_err(LOGC_BOARD, "Error %d failed to read VEXOR2X_OTP_BOOTROM_CONF8\n", length);
    return -EIO;
  }
  if (otp_write_word(fuses, kBootRomConfig, config | kOemKey2Enable)) return 0;
  log_err(LOGC_BOARD, "Error %d failed to write OEM_KEY2_ENABLE\n", -EIO);
  return -EIO;
}

u32 as_is(u32 word) { return word; }

constexpr vexakey kKeys[] = {
    {"OEM-KEY1", "Hash of the 8 ECC Public Keys Hashes Table (ECDSA is the authentication algorithm) for FSBLA or M",
     144, 8, nullptr, nullptr},
    {"OEM-KEY2", "Hash of the 8 ECC Public Keys Hashes Table (ECDSA is the authentication algorithm) for FSBLM", 152, 8,
     enable_oem_key2, nullptr},
    {"RPROC-FW-PKH", "Hash of the Public Key for remote processor firmware", 176, 8, nullptr, as_is},
    {"FSBLM-M33-FW-PKH", "Hash of the Public Key for M33TDCID M33 Firmware", 184, 8, nullptr, as_is},
    {"FSBLM-DDR-FW-PKH", "Hash of the Public Key for M33TDCID DDR Firmware", 192, 8, nullptr, as_is},
    {"FSBLM-A35-FW-PKH", "Hash of the Public Key for M33TDCID A35 bare metal Firmware", 200, 8, nullptr, as_is},
    {"FIP-EDMK", "Encryption/Decryption Master Key for FIP", 260, 8, nullptr, nullptr},
    {"RPROC-FW-ENC-KEY", "Encryption/Decryption Key for remote processor firmware", 336, 8, nullptr, as_is},
    {"TFM-IAK", "Trusted firmware M Initial Attestation Key", 352, 8, nullptr, as_is},
    {"EDMK1", "Encryption/Decryption Master Key for FSBLA or M", 364, 4, nullptr, nullptr},
    {"EDMK2", "Encryption/Decryption Master Key for FSBLM", 360, 4, nullptr, nullptr},
};

constexpr struct {
  uint word;
  u32 value, closed_mask;  // the device is closed if any of these bits is set
} vexor2x_close_state_otp[] = {{8, 0xff, 0}, {18, 0xff, 0x0f}, {124, 0x00100000, 0}};

}  // namespace

std::span<const vexakey> vexor2x_list() { return kKeys; }

OtpWord otp_read_word(udevice *fuses, uint word) {
  OtpWord result;
  if (misc_read(fuses, int(kOtpFuses + 4 * word), &result.value, 4) != 4) result.value = ~0u;
  if (misc_read(fuses, int(kOtpLocks + 4 * word), &result.lock, 4) != 4) result.lock = kOtpLockError;
  return result;
}

bool otp_write_word(udevice *fuses, uint word, u32 value) {
  return misc_write(fuses, int(kOtpFuses + 4 * word), &value, sizeof value) == sizeof value;
}

bool otp_lock_word(udevice *fuses, uint word) {
  return misc_write(fuses, int(kOtpLocks + 4 * word), &kOtpLocked, sizeof kOtpLocked) == sizeof kOtpLocked;
}

CloseStatus read_close_status(udevice *fuses) {
  CloseStatus status = {.closed = true};
  for (const auto &row : vexor2x_close_state_otp) {
    if (!row.closed_mask || !status.closed) continue;
    u32 value = 0;
    int length = misc_read(fuses, int(kOtpFuses + 4 * row.word), &value, sizeof value);
    if (length != sizeof value) {
      status.error = length < 0 ? length : -EIO;
      value = 0;
    }
    status.word = row.word;
    status.lock = otp_read_word(fuses, row.word).lock;
    status.closed = value & row.closed_mask;
  }
  return status;
}

uint otp_close_device(udevice *fuses) {
  for (const auto &row : vexor2x_close_state_otp)
    if (!otp_write_word(fuses, row.word, row.value)) return row.word;
  return 0;
}

bool vexor_is_closed() {
  udevice *fuses;
  if (get_otp_device(&fuses)) return false;
  CloseStatus status = read_close_status(fuses);
  return !status.error && status.closed;
}

}  // namespace tarn
