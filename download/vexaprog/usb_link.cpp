// The programming service over USB: partitions are transferred by DFU, commands and answers through a virtual
// alternate.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "download/dfu/dfu_usb.h"
#include "download/g_dnl.h"
#include "download/vexaprog/vexaprog.h"
#include "drivers/core/device.h"
#include "drivers/soc/soc.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u64 kCommandSize = 512;

// --- Commands of the host ---

struct Command {
  u8 phase;
  be32 address;
};
static_assert(sizeof(Command) == 5);

int vexaprog_cmd_write(u64 offset, ByteView data) {
  vexaprog_data *session = vexaprog_session;
  auto command = Reader{data}.take<Command>();
  if (!command) {
    log_err(LOGC_BOARD, "size not allowed\n");
    return -EINVAL;
  }
  if (offset) {
    log_err(LOGC_BOARD, "invalid offset\n");
    return -EINVAL;
  }
  if (command->phase == PHASE_RESET) return vexaprog_start_application(command->address) ? 0 : -EINVAL;
  if (command->phase != session->phase) {
    vexaprog_part_t *part = vexaprog_find_part(session, command->phase);
    if (!part || !part->dev) {  // devices are only opened after the host has sent the layout and disconnected
      log_err(LOGC_BOARD, "failed: %d\n", -EINVAL);
      return -EINVAL;
    }
    session->cur_part = part;
    session->phase = command->phase;
  }
  session->offset = command->address;
  session->dfu_seq = 0;
  return 0;
}

struct Answer {
  u8 phase;
  le32 destination, offset;
};
static_assert(sizeof(Answer) == 9);

s64 vexaprog_cmd_read(u64 offset, ByteSpan buffer) {
  vexaprog_data *session = vexaprog_session;
  if (offset) return 0;
  if (buffer.size() < sizeof(Answer)) {
    log_err(LOGC_BOARD, "request exceeds allowed area\n");
    return -EINVAL;
  }
  bool waits_for_layout = session->phase == PHASE_FLASHLAYOUT;
  Writer answer{buffer};
  answer.put(Answer{u8(session->phase), waits_for_layout ? u32(kLayoutAddress) : kNoAddress, session->offset});
  if (waits_for_layout) answer.put(u8(session->layout.count != 0));
  if (session->phase == PHASE_RESET || session->phase == PHASE_DO_RESET) {
    const char *error = vexaprog_get_error();
    answer.put_bytes(error, std::min(strlen(error), answer.left()));
    vexaprog_do_reset(session);
  }
  return s64(answer.position());
}

// --- The virtual medium ---

int vexaprog_get_medium_size_virt(dfu_entity *dfu, u64 *size) {
  switch (dfu->data.virt.dev_num) {
    case PHASE_CMD: *size = kCommandSize; break;
    case PHASE_OTP: *size = vexaprog_otp_size(vexaprog_session); break;
    case PHASE_PMIC: *size = sizeof vexaprog_session->pmic_part; break;
  }
  return 0;
}

s64 vexaprog_read_medium_virt(dfu_entity *dfu, u64 offset, ByteSpan buffer) {
  switch (dfu->data.virt.dev_num) {
    case PHASE_CMD: return vexaprog_cmd_read(offset, buffer);
    case PHASE_OTP: return vexaprog_otp_read(vexaprog_session, offset, buffer);
    case PHASE_PMIC: return vexaprog_pmic_read();
    default: return 0;
  }
}

int vexaprog_write_medium_virt(dfu_entity *dfu, u64 offset, ByteView data) {
  switch (dfu->data.virt.dev_num) {
    case PHASE_CMD: return vexaprog_cmd_write(offset, data);
    case PHASE_OTP: return std::min(vexaprog_otp_write(vexaprog_session, offset, data), 0);
    case PHASE_PMIC: return std::min(vexaprog_pmic_write(vexaprog_session, offset, data), 0);
    default: return 0;
  }
}

// --- The loop ---

// The host tool identifies the chip by the product string of the USB device.
struct ProductText {
  char text[100];
  ProductText() {
    char name[20];
    get_soc_name(name);
    snprintf(text, sizeof text, "USB download gadget@Device ID /0x%03X, @Revision ID /0x%04X, @Name /%s,",
             get_cpu_dev(), get_cpu_rev(), name);
    g_dnl_set_product(text);
  }
  ~ProductText() { g_dnl_set_product(nullptr); }
};

}  // namespace

constinit const dfu_medium_ops vexaprog_virtual_medium = {vexaprog_get_medium_size_virt, vexaprog_read_medium_virt,
                                                          vexaprog_write_medium_virt};

bool vexaprog_usb_loop(vexaprog_data *data, int dev) {
  ProductText product;
  if (data->phase == PHASE_FLASHLAYOUT) {
    clear_ctrlc();
    if (run_usb_dnl_gadget(dev, "usb_dnl_dfu")) return true;
    if (data->phase != PHASE_FLASHLAYOUT || had_ctrlc()) return data->phase == PHASE_DO_RESET;
    if (vexaprog_dfu_init(data)) return true;
  }
  return run_usb_dnl_gadget(dev, "usb_dnl_dfu") || data->phase == PHASE_DO_RESET;
}

}  // namespace tarn
