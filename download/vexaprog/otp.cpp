// The virtual devices of the service: the one-time-programmable (OTP) words, which are exchanged with the secure
// software as one image, and the power chip (PMIC), which can't be programmed.
#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/dma/dma.h"
#include "download/vexaprog/vexaprog.h"
#include "drivers/core/device.h"
#include "drivers/soc/otp_keys.h"
#include "drivers/soc/otp_services.h"
#include "drivers/tee/optee/trusted_applications.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 kTrustedSize = 2952;  // size of the OTP image, if a trusted application accesses the words
constexpr u32 kMonitorSize = 4096;  // buffer size if the secure monitor accesses them; its image may be smaller

bool open_session(vexaprog_data *data) {
  if (data->tee) return true;
  udevice *tee = tee_find_device(nullptr, nullptr, nullptr, nullptr);
  if (!tee) return false;
  if (otp_open_session(tee, TA_NVMEM_UUID, LOGIN_PUBLIC, &data->tee_session)) return false;
  data->tee = tee;
  return true;
}

int call_trusted_application(const vexaprog_data *data, ta_nvmem_cmd command) {
  return otp_run_command(
      {.tee = data->tee, .session = data->tee_session, .command = command, .reads = command == TA_NVMEM_READ},
      data->otp_part.get(), kTrustedSize, data->tee, "TA_NVMEM");
}

// The secure monitor accesses the buffer in memory, bypassing the loader's caches.
int call_monitor(const vexaprog_data *data, OtpFirmwareCall call, ulong *status) {
  clean_for_device(data->otp_part.get(), kMonitorSize);
  int error =
      otp_call_firmware(call, reinterpret_cast<ulong>(data->otp_part.get()), 0, status, LOGC_BOARD, "vexaprog_otp");
  refresh_from_device(data->otp_part.get(), kMonitorSize);
  return error;
}

// Allocates the image if there is none. It starts as zeros, which program no bits.
bool have_image(vexaprog_data *data) {
  if (!data->otp_part) data->otp_part = dma_zeroed(vexaprog_otp_size(data));
  return bool(data->otp_part);
}

int fetch(vexaprog_data *data) {
  if (vexor_is_closed()) return -EACCES;
  if (!have_image(data)) return -ENOMEM;
  if (data->tee) return call_trusted_application(data, TA_NVMEM_READ);
  ulong status;
  return call_monitor(data, OtpFirmwareCall::kReadAll, &status);
}

int burn(vexaprog_data *data) {
  if (vexor_is_closed()) return -EACCES;
  if (!data->otp_part) {
    vexaprog_error("start OTP without data");
    return -1;
  }
  if (data->tee) return call_trusted_application(data, TA_NVMEM_WRITE);
  constexpr ulong kDone = 0, kProvisioning = 1;
  ulong status;
  if (int error = call_monitor(data, OtpFirmwareCall::kWriteAll, &status)) return error;
  if (status == kProvisioning) vexaprog_error("Provisioning");
  if (status == kDone || status == kProvisioning) return 0;
  log_err(LOGC_BOARD, "%s: OTP incorrect value (err = %ld)\n", "vexaprog_otp_start", status);
  return -EINVAL;
}

int refuse_power_chip() {
  vexaprog_error("PMIC update not supported");
  return -EOPNOTSUPP;
}

}  // namespace

bool vexaprog_otp_is_offered(vexaprog_data *data) { return !vexor_is_closed() && open_session(data); }

void vexaprog_otp_close(vexaprog_data *data) {
  if (data->tee) tee_close_session(data->tee, data->tee_session);
  data->tee = nullptr;
}

u32 vexaprog_otp_size(const vexaprog_data *data) { return data->tee ? kTrustedSize : kMonitorSize; }

int vexaprog_otp_write(vexaprog_data *data, u64 offset, ByteView image) {
  u32 size = vexaprog_otp_size(data);
  if (!have_image(data)) {
    vexaprog_error("OTP write issue %d", -ENOMEM);
    return -ENOMEM;
  }
  if (!offset) memset(data->otp_part.get(), 0, size);
  if (offset >= size) return 0;
  size_t length = std::min<u64>(image.size(), size - offset);
  memcpy(data->otp_part.get() + offset, image.data(), length);
  return int(length);
}

int vexaprog_otp_read(vexaprog_data *data, u64 offset, ByteSpan buffer) {
  u32 size = vexaprog_otp_size(data);
  int error = !offset ? fetch(data) : data->otp_part ? 0 : -EINVAL;
  if (error) {
    vexaprog_error("OTP read issue %d", error);
    return error;
  }
  if (offset >= size) return 0;
  size_t length = std::min<u64>(buffer.size(), size - offset);
  memcpy(buffer.data(), data->otp_part.get() + offset, length);
  return int(length);
}

int vexaprog_otp_start(vexaprog_data *data) {
  int error = burn(data);
  data->otp_part.reset();
  if (error) vexaprog_error("OTP write issue %d", error);
  return error;
}

int vexaprog_pmic_write(vexaprog_data *data, u64 offset, ByteView image) {
  if (!offset) memset(data->pmic_part, 0, sizeof data->pmic_part);
  if (offset >= sizeof data->pmic_part) return 0;
  size_t length = std::min<u64>(image.size(), sizeof data->pmic_part - offset);
  memcpy(data->pmic_part + offset, image.data(), length);
  return int(length);
}

int vexaprog_pmic_read() { return refuse_power_chip(); }
int vexaprog_pmic_start() { return refuse_power_chip(); }

}  // namespace tarn
