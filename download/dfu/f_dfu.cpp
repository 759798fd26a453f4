// The USB function "dfu", which answers the control requests of the DFU class. Its only interface has an alternate
// setting for each entry of the list in storage/dfu/dfu.h.
#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "download/dfu/dfu_usb.h"
#include "download/g_dnl.h"
#include "env/env.h"
#include "lib/containers/list.h"
#include "lib/error_codes.h"
#include "storage/dfu/dfu.h"

namespace tarn {
namespace {

enum dfu_state : u8 {
  DFU_STATE_appIDLE,
  DFU_STATE_appDETACH,
  DFU_STATE_dfuIDLE,
  DFU_STATE_dfuDNLOAD_SYNC,
  DFU_STATE_dfuDNBUSY,
  DFU_STATE_dfuDNLOAD_IDLE,
  DFU_STATE_dfuMANIFEST_SYNC,
  DFU_STATE_dfuMANIFEST,
  DFU_STATE_dfuMANIFEST_WAIT_RST,
  DFU_STATE_dfuUPLOAD_IDLE,
  DFU_STATE_dfuERROR,
};

enum DfuRequest : u8 {
  USB_REQ_DFU_DETACH,
  USB_REQ_DFU_DNLOAD,
  USB_REQ_DFU_UPLOAD,
  USB_REQ_DFU_GETSTATUS,
  USB_REQ_DFU_CLRSTATUS,
  USB_REQ_DFU_GETSTATE,
  USB_REQ_DFU_ABORT,
};

constexpr u8 kStatusOk = 0x00, kStatusUnknownError = 0x0e;
constexpr int kStall = -1;

struct dfu_status {
  u8 bStatus, bwPollTimeout[3], bState, iString;
};
static_assert(sizeof(dfu_status) == 6);

struct dfu_function_descriptor {
  u8 bLength, bDescriptorType, bmAttributes;
  le16 wDetachTimeOut, wTransferSize, bcdDFUVersion;
};
static_assert(sizeof(dfu_function_descriptor) == 9);

constexpr u8 DFU_DT_FUNC = 0x21;
constexpr dfu_function_descriptor dfu_func = {
    .bLength = sizeof(dfu_function_descriptor),
    .bDescriptorType = DFU_DT_FUNC,
    .bmAttributes = 0x0f,  // detaches by itself, is manifestation tolerant, can upload and download
    .wDetachTimeOut = 0,
    .wTransferSize = DFU_USB_BUFSIZ,
    .bcdDFUVersion = 0x0110,
};

constexpr u16 kEnglish = 0x0409;
constexpr u8 kRuntimeProtocol = 1, kDfuProtocol = 2;
constexpr usb_interface_descriptor interface_descriptor(u8 protocol) {
  return {.bLength = 9,
          .bDescriptorType = USB_DT_INTERFACE,
          .bInterfaceClass = 0xfe,
          .bInterfaceSubClass = 1,
          .bInterfaceProtocol = protocol};
}

constinit usb_interface_descriptor dfu_intf_runtime = interface_descriptor(kRuntimeProtocol);
constexpr const void *dfu_runtime_descs[] = {&dfu_intf_runtime, nullptr};
constinit usb_string strings_dfu_generic[] = {{0, "Device Firmware Upgrade"}, {}};
constinit usb_gadget_strings stringtab_dfu_generic = {kEnglish, strings_dfu_generic};
constinit usb_gadget_strings *dfu_generic_strings[] = {&stringtab_dfu_generic, nullptr};

struct f_dfu {
  struct usb_function usb_function;
  // The descriptors and strings for DFU mode, in which the alternates are offered.
  HeapPtr<usb_interface_descriptor> interfaces;
  HeapPtr<const void *> function;
  HeapPtr<usb_string> strings;
  usb_gadget_strings string_table;
  usb_gadget_strings *string_tables[2];

  u8 config;
  u8 altsetting;
  dfu_state state;
  u8 status;
  int blk_seq_num;

  dfu_entity *entity() const { return dfu_get_entity(altsetting); }
  int fail() {
    state = DFU_STATE_dfuERROR;
    return kStall;
  }
};

f_dfu *instance_of(usb_function *f) { return container_of<&f_dfu::usb_function>(f); }

void show_descriptors(f_dfu *dfu, usb_descriptor_list descriptors, usb_gadget_strings *const *strings) {
  dfu->usb_function.descriptors = dfu->usb_function.hs_descriptors = descriptors;
  dfu->usb_function.strings = strings;
}

void to_dfu_mode(f_dfu *dfu) {
  show_descriptors(dfu, dfu->function.get(), dfu->string_tables);
  dfu->state = DFU_STATE_dfuIDLE;
}

void to_runtime_mode(f_dfu *dfu) {
  show_descriptors(dfu, dfu_runtime_descs, nullptr);
  dfu->state = DFU_STATE_appIDLE;
  g_dnl_trigger_detach();
}

// --- Requests. Each handler returns the length of its answer or of the data to be received, or < 0 to stall. ---

struct Call {
  f_dfu *dfu;
  const devrequest *ctrl;
  usb_request *req;
  u32 length() const { return std::min<u32>(ctrl->length, DFU_USB_BUFSIZ); }
  bool to_host() const { return ctrl->requesttype & USB_DIR_IN; }
};

// Called when the data of a block has been received, or its transfer has failed.
void dnload_request_complete(usb_ep *, usb_request *req) {
  auto *dfu = static_cast<f_dfu *>(req->context);
  ByteView block = bytes_at(static_cast<const void *>(req->buf), req->actual);
  if (!req->status && !dfu_write(dfu->entity(), block, dfu->blk_seq_num)) return;
  dfu->status = kStatusUnknownError;
  dfu->state = DFU_STATE_dfuERROR;
}

void dnload_request_flush(usb_ep *, usb_request *req) {
  dfu_defer_flush = static_cast<f_dfu *>(req->context)->entity();
}

int handle_dnload(const Call &call) {
  f_dfu *dfu = call.dfu;
  if (call.to_host()) return 0;
  if (dfu_defer_flush) return dfu->fail();  // the previous download is still being written to the medium
  bool first = dfu->state == DFU_STATE_dfuIDLE;
  if (first && !call.length()) return dfu->fail();
  dfu->blk_seq_num = call.ctrl->value;
  // A download that starts with block 0 discards an unfinished one. One that starts with a later block continues it.
  if (first && !dfu->blk_seq_num) dfu_transaction_cleanup(dfu->entity());
  dfu->state = call.length() ? DFU_STATE_dfuDNLOAD_SYNC : DFU_STATE_dfuMANIFEST_SYNC;
  call.req->complete = dnload_request_complete;
  return int(call.length());
}

int handle_upload(const Call &call) {
  f_dfu *dfu = call.dfu;
  if (!call.to_host()) return 0;
  if (dfu_defer_flush) return dfu->fail();
  if (dfu->state == DFU_STATE_dfuIDLE) {
    dfu->blk_seq_num = 0;
    dfu_transaction_cleanup(dfu->entity());
  } else {
    dfu->blk_seq_num = call.ctrl->value;
  }
  dfu->state = DFU_STATE_dfuUPLOAD_IDLE;
  int length = dfu_read(dfu->entity(), bytes_at(call.req->buf, call.length()), dfu->blk_seq_num);
  if (length >= 0 && u32(length) < call.length()) dfu->state = DFU_STATE_dfuIDLE;
  return length;
}

uint manifestation_time(const f_dfu *dfu) {
  const dfu_entity *entity = dfu->entity();
  uint time = entity->ops->poll_timeout ? entity->ops->poll_timeout(dfu->entity()) : 0;
  return time <= 0xffffff ? time : 0;
}

int handle_getstatus(const Call &call) {
  f_dfu *dfu = call.dfu;
  uint poll_time = 0;
  dfu_state shown = dfu->state;
  switch (dfu->state) {
    case DFU_STATE_dfuDNLOAD_SYNC:
    case DFU_STATE_dfuDNBUSY: shown = dfu->state = DFU_STATE_dfuDNLOAD_IDLE; break;
    case DFU_STATE_dfuMANIFEST_SYNC:
      shown = dfu->state = DFU_STATE_dfuMANIFEST;
      poll_time = manifestation_time(dfu);
      dfu->blk_seq_num = 0;
      call.req->complete = dnload_request_flush;
      break;
    case DFU_STATE_dfuMANIFEST:
      poll_time = manifestation_time(dfu);
      if (dfu_defer_flush) break;  // not on the medium yet
      shown = dfu->state = DFU_STATE_dfuIDLE;
      dfu->blk_seq_num = 0;
      puts("DOWNLOAD ... OK\nCtrl+C to exit ...\n");
      break;
    default: break;
  }
  const dfu_status answer = {dfu->status, {u8(poll_time), u8(poll_time >> 8), u8(poll_time >> 16)}, shown, 0};
  memcpy(call.req->buf, &answer, sizeof answer);
  return sizeof answer;
}

int handle_getstate(const Call &call) {
  *static_cast<u8 *>(call.req->buf) = call.dfu->state;
  return 1;
}

int handle_clrstatus(const Call &call) {
  call.dfu->status = kStatusOk;
  call.dfu->state = DFU_STATE_dfuIDLE;
  return 0;
}

int handle_abort(const Call &call) {
  call.dfu->state = DFU_STATE_dfuIDLE;
  return 0;
}

int handle_detach(const Call &call) {
  if (call.dfu->state == DFU_STATE_appIDLE) to_dfu_mode(call.dfu);
  else to_runtime_mode(call.dfu);
  return 0;
}

// The requests that each state accepts. handle_class_request() itself handles GETSTATUS and GETSTATE.
struct Row {
  dfu_state state;
  DfuRequest request;
  int (*handle)(const Call &call);
};
constexpr Row kRequests[] = {
    {DFU_STATE_appIDLE, USB_REQ_DFU_DETACH, handle_detach},
    {DFU_STATE_dfuIDLE, USB_REQ_DFU_DNLOAD, handle_dnload},
    {DFU_STATE_dfuIDLE, USB_REQ_DFU_UPLOAD, handle_upload},
    {DFU_STATE_dfuIDLE, USB_REQ_DFU_ABORT, handle_abort},
    {DFU_STATE_dfuIDLE, USB_REQ_DFU_DETACH, handle_detach},
    {DFU_STATE_dfuDNLOAD_IDLE, USB_REQ_DFU_DNLOAD, handle_dnload},
    {DFU_STATE_dfuDNLOAD_IDLE, USB_REQ_DFU_ABORT, handle_abort},
    {DFU_STATE_dfuUPLOAD_IDLE, USB_REQ_DFU_UPLOAD, handle_upload},
    {DFU_STATE_dfuUPLOAD_IDLE, USB_REQ_DFU_ABORT, handle_abort},
    {DFU_STATE_dfuERROR, USB_REQ_DFU_CLRSTATUS, handle_clrstatus},
};

int handle_class_request(const Call &call) {
  f_dfu *dfu = call.dfu;
  if (call.ctrl->request == USB_REQ_DFU_GETSTATUS) return handle_getstatus(call);
  if (call.ctrl->request == USB_REQ_DFU_GETSTATE && dfu->state != DFU_STATE_dfuDNBUSY) return handle_getstate(call);
  for (const Row &row : kRequests)
    if (row.state == dfu->state && row.request == call.ctrl->request) return row.handle(call);
  if (dfu->state == DFU_STATE_appIDLE) return kStall;
  if (dfu->state == DFU_STATE_appDETACH) {
    dfu->state = DFU_STATE_appIDLE;
    return kStall;
  }
  return dfu->fail();
}

int dfu_handle(usb_function *f, const devrequest *ctrl) {
  usb_composite_dev *cdev = f->config->cdev;
  Call call = {instance_of(f), ctrl, cdev->req};
  int length = 0;
  if ((ctrl->requesttype & USB_TYPE_MASK) != USB_TYPE_STANDARD) {
    cdev->req->context = call.dfu;
    length = handle_class_request(call);
  } else if (ctrl->request == USB_REQ_GET_DESCRIPTOR && ctrl->value >> 8 == DFU_DT_FUNC) {
    memcpy(cdev->req->buf, &dfu_func, sizeof dfu_func);
    length = sizeof dfu_func;
  }
  return length < 0 ? length : composite_answer(cdev, ctrl, length);
}

// --- The callbacks of the USB function ---

int dfu_set_alt(usb_function *f, uint, uint alt) {
  f_dfu *dfu = instance_of(f);
  dfu_entity *chosen = dfu_get_entity(int(alt));
  if (!chosen || alt > 0xff) return -EINVAL;
  if (alt != dfu->altsetting && !dfu_defer_flush) dfu_transaction_cleanup(dfu->entity());
  dfu->altsetting = u8(alt);
  dfu->state = DFU_STATE_dfuIDLE;
  dfu->status = kStatusOk;
  return 0;
}

int dfu_get_alt(usb_function *f, uint) { return instance_of(f)->altsetting; }
void dfu_disable(usb_function *f) { instance_of(f)->config = 0; }

int describe_alternates(usb_composite_dev *cdev, f_dfu *dfu, u8 interface) {
  auto entities = dfu_entities();
  size_t count = entities.size();
  dfu->interfaces = HeapPtr<usb_interface_descriptor>::zeroed(count);
  dfu->function = HeapPtr<const void *>::zeroed(count + 2);
  dfu->strings = HeapPtr<usb_string>::zeroed(count + 1);
  if (!dfu->interfaces || !dfu->function || !dfu->strings) return -ENOMEM;
  for (size_t i = 0; i < count; i++) {
    int id = usb_string_id(cdev);
    if (id < 0) return id;
    dfu->strings[i] = {u8(id), entities[i].name};
    usb_interface_descriptor descriptor = interface_descriptor(kDfuProtocol);
    descriptor.bInterfaceNumber = interface;
    descriptor.bAlternateSetting = u8(i);
    descriptor.iInterface = u8(id);
    dfu->interfaces[i] = descriptor;
    dfu->function[i] = &dfu->interfaces[i];
  }
  dfu->function[count] = &dfu_func;
  dfu->string_table = {kEnglish, dfu->strings.get()};
  dfu->string_tables[0] = &dfu->string_table;
  return 0;
}

int dfu_bind(usb_configuration *config, usb_function *f) {
  f_dfu *dfu = instance_of(f);
  int interface = usb_interface_id(config, f);
  if (interface < 0) return interface;
  dfu_intf_runtime.bInterfaceNumber = u8(interface);
  if (int error = describe_alternates(config->cdev, dfu, u8(interface))) return error;
  to_dfu_mode(dfu);
  if (const char *serial = env_get("serial#")) g_dnl_set_serialnumber(serial);
  return 0;
}

void dfu_unbind(usb_configuration *, usb_function *f) { ObjectPtr<f_dfu>{instance_of(f)}; }

int dfu_add(usb_configuration *config) {
  int id = usb_string_id(config->cdev);
  if (id < 0) return id;
  strings_dfu_generic[0].id = dfu_intf_runtime.iInterface = u8(id);
  auto dfu = ObjectPtr<f_dfu>::create();
  if (!dfu) return -ENOMEM;
  dfu->usb_function = {
      .name = "dfu",
      .strings = dfu_generic_strings,
      .descriptors = dfu_runtime_descs,
      .hs_descriptors = dfu_runtime_descs,
      .bind = dfu_bind,
      .unbind = dfu_unbind,
      .set_alt = dfu_set_alt,
      .get_alt = dfu_get_alt,
      .disable = dfu_disable,
      .setup = dfu_handle,
  };
  int error = usb_add_function(config, &dfu->usb_function);
  if (!error) dfu.release();
  return error;
}

}  // namespace

G_DNL_BIND_CALLBACK(usb_dnl_dfu, dfu_add);

}  // namespace tarn
