// Fastboot over USB: one bulk endpoint receives command lines and data, another sends the answers. Commands that boot
// or reset the board are carried out after their answer has been sent and the controller has been stopped.
#include <algorithm>
#include <cstring>

#include "boot/fit/only_signed.h"
#include "common/console/console.h"
#include "common/console/log.h"
#include "common/dma/dma.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "download/fastboot/fastboot.h"
#include "download/g_dnl.h"
#include "drivers/core/device.h"
#include "drivers/sysreset/sysreset.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u32 EP_BUFFER_SIZE = 4096;

// --- Descriptors ---

constinit usb_interface_descriptor interface_desc = {
    .bLength = sizeof(usb_interface_descriptor),
    .bDescriptorType = USB_DT_INTERFACE,
    .bNumEndpoints = 2,
    .bInterfaceClass = USB_CLASS_VENDOR_SPEC,
    .bInterfaceSubClass = 0x42,
    .bInterfaceProtocol = 0x03,
};

// By speed: full, high and super.
constinit usb_endpoint_descriptor ep_in[] = {usb_bulk_endpoint(USB_DIR_IN, 64), usb_bulk_endpoint(USB_DIR_IN, 512),
                                             usb_bulk_endpoint(USB_DIR_IN, 1024)};
constinit usb_endpoint_descriptor ep_out[] = {usb_bulk_endpoint(USB_DIR_OUT, 64), usb_bulk_endpoint(USB_DIR_OUT, 512),
                                              usb_bulk_endpoint(USB_DIR_OUT, 1024)};
constexpr usb_ss_ep_comp_descriptor companion = {.bLength = sizeof(companion),
                                                 .bDescriptorType = USB_DT_SS_ENDPOINT_COMP};

constexpr const void *fs_function[] = {&interface_desc, &ep_in[0], &ep_out[0], nullptr};
constexpr const void *hs_function[] = {&interface_desc, &ep_in[1], &ep_out[1], nullptr};
constexpr const void *ss_function[] = {&interface_desc, &ep_in[2], &companion, &ep_out[2], &companion, nullptr};

int speed_index(usb_device_speed speed) { return speed >= USB_SPEED_SUPER ? 2 : speed == USB_SPEED_HIGH ? 1 : 0; }

constinit usb_string interface_strings[] = {{0, "Android Fastboot"}, {}};
constinit usb_gadget_strings string_table = {0x0409, interface_strings};
constinit usb_gadget_strings *const string_tables[] = {&string_table, nullptr};

// --- The function ---

// What to do for the host after its last answer has been sent.
enum class FinalAction { none, leave, boot, reset };

struct f_fastboot {
  usb_function function;
  usb_ep *in_ep, *out_ep;
  usb_request *in_req, *out_req;
  bool in_req_queued;
  bool receiving_data;
  FinalAction final_action;  // to do once the current answer has been sent
};
f_fastboot fastboot_func;
FinalAction requested_action;  // what the host asked for; done after the gadget has been stopped

FinalAction final_action_of(int command) {
  switch (command) {
    case FASTBOOT_COMMAND_BOOT: return FinalAction::boot;
    case FASTBOOT_COMMAND_CONTINUE: return FinalAction::leave;
    case FASTBOOT_COMMAND_REBOOT:
    case FASTBOOT_COMMAND_REBOOT_BOOTLOADER:
    case FASTBOOT_COMMAND_REBOOT_FASTBOOTD:
    case FASTBOOT_COMMAND_REBOOT_RECOVERY: return FinalAction::reset;
    default: return FinalAction::none;
  }
}

// --- Answers ---

void fastboot_complete(usb_ep *ep, usb_request *req) {
  if (req->status) {
    printf("status: %d ep '%s' trans: %d\n", req->status, ep->name, req->actual);
    return;
  }
  fastboot_func.in_req_queued = false;
  requested_action = fastboot_func.final_action;
  if (requested_action != FinalAction::none) g_dnl_trigger_detach();
}

void fastboot_tx_write_str(const char *answer, FinalAction final_action) {
  f_fastboot &f = fastboot_func;
  if (f.in_req_queued) f.in_ep->ops->dequeue(f.in_ep, f.in_req);
  f.final_action = final_action;
  f.in_req->length = u32(strlen(answer));
  memcpy(f.in_req->buf, answer, f.in_req->length);
  int error = f.in_ep->ops->queue(f.in_ep, f.in_req);
  if (error) printf("Error %d on queue\n", error);
  f.in_req_queued = !error;
}

// --- Reception ---

void receive(u32 length) {
  f_fastboot &f = fastboot_func;
  f.out_req->length = length;
  f.out_ep->ops->queue(f.out_ep, f.out_req);
}

void receive_command() {
  fastboot_func.receiving_data = false;
  memset(fastboot_func.out_req->buf, 0, EP_BUFFER_SIZE);
  receive(EP_BUFFER_SIZE);
}

// The controller only accepts lengths that are a multiple of the packet size.
void receive_data() {
  u32 packet = fastboot_func.out_ep->desc->wMaxPacketSize;
  u32 length = std::min(fastboot_data_remaining(), EP_BUFFER_SIZE);
  fastboot_func.receiving_data = true;
  receive(align_up(length, packet));
}

void take_data(const usb_request *req) {
  char response[FASTBOOT_RESPONSE_LEN] = "";
  fastboot_data_download(req->buf, std::min(req->actual, fastboot_data_remaining()), response);
  if (!*response && fastboot_data_remaining()) {
    receive_data();
    return;
  }
  if (!*response) fastboot_data_complete(response);
  fastboot_tx_write_str(response, FinalAction::none);
  receive_command();
}

void take_command(const usb_request *req) {
  char response[FASTBOOT_RESPONSE_LEN] = "";
  auto *line = static_cast<char *>(req->buf);
  int command = -1;
  if (req->actual < EP_BUFFER_SIZE) {
    line[req->actual] = '\0';
    command = fastboot_handle_command(line, response);
  } else {
    log_err(LOGC_NONE, "buffer overflow\n");
    fastboot_fail("buffer overflow", response);
  }
  bool succeeded = !strncmp(response, "OKAY", 4);
  fastboot_tx_write_str(response, succeeded ? final_action_of(command) : FinalAction::none);
  if (!strncmp(response, "DATA", 4)) receive_data();
  else receive_command();
}

void rx_handler(usb_ep *, usb_request *req) {
  if (req->status) {
    if (fastboot_func.receiving_data) printf("Bad status: %d\n", req->status);
    return;
  }
  if (fastboot_func.receiving_data) take_data(req);
  else if (req->actual) take_command(req);
  else receive_command();  // some tools end the data with an empty packet
}

// --- Starting and stopping the endpoints ---

void free_request(usb_ep *ep, usb_request *&req) {
  if (!req) return;
  free(req->buf);
  ep->ops->free_request(ep, req);
  req = nullptr;
}

void fastboot_disable(usb_function *) {
  f_fastboot &f = fastboot_func;
  f.out_ep->ops->disable(f.out_ep);
  f.in_ep->ops->disable(f.in_ep);
  free_request(f.out_ep, f.out_req);
  free_request(f.in_ep, f.in_req);
  f.in_req_queued = false;
}

usb_request *fastboot_start_ep(usb_ep *ep, void (*complete)(usb_ep *, usb_request *)) {
  HeapPtr<u8> buffer = dma_zeroed(EP_BUFFER_SIZE);
  usb_request *req = buffer ? ep->ops->alloc_request(ep) : nullptr;
  if (!req) return nullptr;
  req->buf = buffer.release();
  req->complete = complete;
  return req;
}

int start_endpoints(usb_device_speed speed) {
  f_fastboot &f = fastboot_func;
  if (int error = f.out_ep->ops->enable(f.out_ep, &ep_out[speed_index(speed)])) {
    puts("failed to enable out ep\n");
    return error;
  }
  f.out_req = fastboot_start_ep(f.out_ep, rx_handler);
  if (!f.out_req) {
    puts("failed to alloc out req\n");
    return -EINVAL;
  }
  if (int error = f.in_ep->ops->enable(f.in_ep, &ep_in[speed_index(speed)])) {
    puts("failed to enable in ep\n");
    return error;
  }
  f.in_req = fastboot_start_ep(f.in_ep, fastboot_complete);
  if (f.in_req) return 0;
  puts("failed alloc req in\n");
  return -EINVAL;
}

int fastboot_set_alt(usb_function *f, uint, uint) {
  if (fastboot_func.out_req) fastboot_disable(f);  // the host has selected the only setting again
  if (int error = start_endpoints(f->config->cdev->gadget->speed)) {
    fastboot_disable(f);
    return error;
  }
  receive_command();
  return 0;
}

// --- Binding ---

int fastboot_bind(usb_configuration *config, usb_function *f) {
  usb_composite_dev *cdev = config->cdev;
  int interface = usb_interface_id(config, f);
  if (interface < 0) return interface;
  interface_desc.bInterfaceNumber = u8(interface);
  cdev->use_os_string = true;
  int id = usb_string_id(cdev);
  if (id < 0) return id;
  interface_strings[0].id = interface_desc.iInterface = u8(id);

  fastboot_func.in_ep = usb_claim_endpoint(cdev->gadget, ep_in, cdev);
  fastboot_func.out_ep = fastboot_func.in_ep ? usb_claim_endpoint(cdev->gadget, ep_out, cdev) : nullptr;
  return fastboot_func.out_ep ? 0 : -ENODEV;
}

int fastboot_add(usb_configuration *config) {
  fastboot_func = {.function = {
                       .name = "f_fastboot",
                       .strings = string_tables,
                       .descriptors = fs_function,
                       .hs_descriptors = hs_function,
                       .ss_descriptors = ss_function,
                       .bind = fastboot_bind,
                       .set_alt = fastboot_set_alt,
                       .disable = fastboot_disable,
                   }};
  return usb_add_function(config, &fastboot_func.function);
}
G_DNL_BIND_CALLBACK(usb_dnl_fastboot, fastboot_add);

}  // namespace

int run_fastboot(int controller) {
  AllowUnsignedImages allow_unsigned;
  DownloadGadget gadget{controller};
  if (int error = gadget.initialize()) {
    log_err(LOGC_NONE, "USB init failed: %d\n", error);
    return error;
  }
  g_dnl_clear_detach();
  requested_action = FinalAction::none;
  if (int error = gadget.start("usb_dnl_fastboot")) return error;
  if (!g_dnl_board_usb_cable_connected()) {
    puts("\rUSB cable not detected.\nCommand exit.\n");
    return -ENODEV;
  }
  while (!g_dnl_detach() && !ctrlc()) {
    schedule();
    gadget.handle_events();
  }
  gadget.stop();
  g_dnl_clear_detach();
  if (requested_action == FinalAction::boot) fastboot_boot();
  if (requested_action == FinalAction::reset) do_reset(nullptr, 0, 0, nullptr);
  return 0;
}

}  // namespace tarn
