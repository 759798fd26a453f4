// The programming service itself: its phases, its errors, and what happens after a transfer.
#include <cstdarg>
#include <cstring>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/foreign_call.h"
#include "boot/bootm.h"
#include "boot/fit/only_signed.h"
#include "boot/image.h"
#include "boot/start_image.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/text/format.h"
#include "download/vexaprog/vexaprog.h"
#include "drivers/core/device.h"
#include "drivers/sysreset/sysreset.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"
#include "shell/cli.h"

namespace tarn {
namespace {

bool is_current(const dfu_entity *dfu) { return dfu == vexaprog_current_entity(vexaprog_session); }

void transfer_initiated(dfu_entity *dfu) {
  vexaprog_data *data = vexaprog_session;
  if (!data->cur_part || !is_current(dfu)) return;
  dfu->transfer.offset = data->offset;
  data->dfu_seq = 0;
}

void transfer_flushed(dfu_entity *dfu) {
  vexaprog_data *data = vexaprog_session;
  if (dfu->dev_type == DFU_DEV_VIRT) {
    // An error is stored: the host reads it when it asks for the phase.
    if (dfu->data.virt.dev_num == PHASE_OTP) (void)vexaprog_otp_start(data);
    if (dfu->data.virt.dev_num == PHASE_PMIC) (void)vexaprog_pmic_start();
    return;
  }
  if (!is_current(dfu)) return;
  bool partition = data->phase != PHASE_FLASHLAYOUT;
  vexaprog_end_phase(data, dfu->transfer.offset);
  if (partition) vexaprog_next_phase(data);
}

void transfer_failed(dfu_entity *dfu, const char *message) {
  if (vexaprog_session->cur_part && is_current(dfu)) vexaprog_error("%s", message);
}

constexpr dfu_service kService = {transfer_initiated, transfer_flushed, transfer_failed, &vexaprog_virtual_medium};

bool is_script(ulong address, u64 size) {
  const auto *header = reinterpret_cast<const legacy_img_hdr *>(address);
  return size > sizeof *header && genimg_get_format(header) == IMAGE_FORMAT_LEGACY && header->ih_type == IH_TYPE_SCRIPT;
}

void layout_received(vexaprog_data *data, u64 size) {
  if (is_script(kLayoutAddress, size)) {
    data->script = kLayoutAddress;
    data->phase = PHASE_END;
    log_notice(LOGC_BOARD, "Q-Tarn script received\n");
    return;
  }
  log_notice(LOGC_BOARD, "\nFlashLayout received, size = %lld\n", size);
  const void *text = reinterpret_cast<const void *>(kLayoutAddress);
  if (parse_flash_layout(bytes_at(text, size), &data->layout, {vexaprog_error_unchecked}))
    vexaprog_error("Layout: invalid FlashLayout");
}

void image_in_memory(vexaprog_data *data, const vexaprog_part_t &part, u64 size) {
  if (part.part_type == PART_SYSTEM) data->qimage = part.addr;
  if (part.part_type == PART_FILESYSTEM) data->dtb = part.addr;
  if (part.part_type != PART_BINARY) return;
  data->initrd = part.addr;
  data->initrd_size = size;
}

void boot_from_memory(const vexaprog_data &data) {
  char kernel[24], ramdisk[48], tree[24];
  snprintf(kernel, sizeof kernel, "0x%lx", data.qimage);
  snprintf(ramdisk, sizeof ramdisk, "0x%lx:0x%zx", data.initrd, data.initrd_size);
  snprintf(tree, sizeof tree, "0x%lx", data.dtb);
  ImageRequest request = {
      .image = kernel,
      .ramdisk = data.initrd ? ramdisk : nullptr,
      .device_tree = data.dtb ? tree : env_get("fdtcontroladdr"),
  };
  printf("Booting kernel at %s %s %s...\n\n\n", kernel, request.ramdisk ? request.ramdisk : "-", request.device_tree);
  const void *image = reinterpret_cast<const void *>(data.qimage);
  // These functions only return after a failure, which they have reported.
  if (genimg_get_format(image) != IMAGE_FORMAT_INVALID) (void)start_image(request);
  else if (is_arm_kernel(data.qimage)) (void)start_arm_kernel(request);
  else (void)start_arm64_kernel(request);
}

// Adds the display to the output devices in "stdout" or "stderr".
void add_display(const char *variable) {
  const char *value = env_get(variable);
  if (!value) {
    env_set(variable, "serial,vidconsole");
  } else if (!strstr(value, "vidconsole")) {
    char with_display[64];
    snprintf(with_display, sizeof with_display, "%s,vidconsole", value);
    env_set(variable, with_display);
  }
}

ulong layout_size(ulong addr) {
  if (kLongestHeader > memory_at(addr)) return 0;
  image_header_s header = vexaprog_header_check(bytes_at(reinterpret_cast<const void *>(addr), kLongestHeader));
  return header.type == HEADER_VEXA_V1 ? header.image_length + header.length : 0;
}

void clean_up(vexaprog_data *data) {
  dfu_set_service(nullptr);
  dfu_free_entities();
  vexaprog_otp_close(data);
}

// Serves the host; `*reset` tells whether the board has to be reset.
int serve(vexaprog_data *data, VexaprogLink link, int dev, bool *reset) {
  if (int error = vexaprog_dfu_init(data)) return error;
  if (link == VexaprogLink::kUsb) {
    *reset = vexaprog_usb_loop(data, dev);
    return 0;
  }
  if (int error = vexaprog_serial_init(data, dev)) return error;
  *reset = vexaprog_serial_loop(data);
  return 0;
}

}  // namespace

vexaprog_data *vexaprog_session;

void vexaprog_error_unchecked(const char *format, ...) {
  vexaprog_data *data = vexaprog_session;
  if (data->phase == PHASE_RESET) return;
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(data->error, sizeof data->error, format, arguments);
  va_end(arguments);
  data->phase = PHASE_RESET;
  log_err(LOGC_BOARD, "Error: %s\n", data->error);
}

const char *vexaprog_get_error() {
  const char *error = vexaprog_session->error;
  return *error ? error : "Unspecified";
}

void vexaprog_init(vexaprog_data *data, ulong addr, ulong size) {
  data->phase = PHASE_FLASHLAYOUT;
  data->read_phase = PHASE_RESET;
  if (!size) return;  // the host will send the layout
  const void *text = reinterpret_cast<const void *>(addr);
  if (size > memory_at(addr) || parse_flash_layout(bytes_at(text, size), &data->layout, {vexaprog_error_unchecked}))
    vexaprog_error("Layout: invalid FlashLayout");
}

int vexaprog_dfu_init(vexaprog_data *data) {
  if (data->layout.count) {
    int error = vexaprog_open_devices(data);
    if (!error) error = vexaprog_write_partitions(data);
    if (error) data->layout = {};  // go on without it: the host can still connect and read the error
    else vexaprog_next_phase(data);
  }
  int error = vexaprog_add_alternates(data);
  if (error) vexaprog_error("dfu init failed: %d", error);
  return error;
}

vexaprog_part_t *vexaprog_find_part(vexaprog_data *data, uint id) {
  for (int i = 0; i < data->layout.count; i++)
    if (uint(data->layout.parts[size_t(i)].id) == id && data->layout.parts[size_t(i)].target != VEXAPROG_NONE)
      return &data->layout.parts[size_t(i)];
  return nullptr;
}

dfu_entity *vexaprog_current_entity(const vexaprog_data *data) {
  if (data->phase == PHASE_FLASHLAYOUT) return dfu_get_entity(0);
  return data->cur_part ? dfu_get_entity(data->cur_part->alt_id) : nullptr;
}

void vexaprog_next_phase(vexaprog_data *data) {
  if (data->phase >= PHASE_END) return;
  uint next = data->phase + 1;
  data->phase = PHASE_END;
  data->cur_part = nullptr;
  data->offset = 0;
  data->dfu_seq = 0;
  for (; next <= PHASE_LAST_USER; next++) {
    vexaprog_part_t *part = vexaprog_find_part(data, next);
    if (!part || !part->to_be_written()) continue;
    data->phase = next;
    data->cur_part = part;
    return;
  }
  printf("Phase=END\n");
}

void vexaprog_end_phase(vexaprog_data *data, u64 offset) {
  if (data->phase == PHASE_FLASHLAYOUT) return layout_received(data, offset);
  if (!data->cur_part) return;
  const vexaprog_part_t &part = *data->cur_part;
  if (part.target == VEXAPROG_RAM) image_in_memory(data, part, offset);
  if (part.is_boot_area()) vexaprog_select_boot_area(part);
  if (part.bin_nb > 1 && vexaprog_copy_fsbl(part)) vexaprog_error("%s (0x%x): copy of fsbl failed", part.name, part.id);
}

void vexaprog_do_reset(vexaprog_data *data) {
  if (data->phase != PHASE_RESET) return;
  data->phase = PHASE_DO_RESET;
  puts("Reset requested\n");
}

bool vexaprog_start_application(ulong address) {
  if (!memory_at(address)) return false;
  printf("## Starting application at 0x%p ...\n", reinterpret_cast<void *>(address));
  call_program(reinterpret_cast<ulong (*)()>(address));
  printf("## Application terminated\n");
  return true;
}

int run_vexaprog(VexaprogLink link, int dev, ulong addr, ulong size) {
  HostToolDecides host_tool;
  add_display("stdout");
  add_display("stderr");
  auto data = ObjectPtr<vexaprog_data>::create();
  if (!data) {
    log_err(LOGC_BOARD, "Alloc failed.");
    return -ENOMEM;
  }
  vexaprog_session = data.get();
  dfu_set_service(&kService);
  vexaprog_init(data.get(), addr, size ? size : layout_size(addr));
  bool reset = false;
  int error = serve(data.get(), link, dev, &reset);
  clean_up(data.get());
  vexaprog_session = nullptr;
  if (error) return error;
  printf("Download done\n");

  if (data->qimage) boot_from_memory(*data);
  if (data->script) (void)cmd_source_script(data->script, nullptr, nullptr);  // its commands report errors themselves
  if (!reset) return 0;
  puts("Reset...\n");
  return run_command("reset", 0);
}

}  // namespace tarn
