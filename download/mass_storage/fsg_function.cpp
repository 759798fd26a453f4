// Mass storage as a USB function: its interface with two bulk endpoints, and the two requests of its class.
#include <algorithm>

#include "common/dma/dma.h"
#include "common/text/format.h"
#include "download/g_dnl.h"
#include "fsg.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u8 kScsiTransparent = 0x06, kBulkOnly = 0x50;
constexpr u16 kHighSpeedPacket = 512;

constinit usb_interface_descriptor intf_desc = {
    .bLength = sizeof(usb_interface_descriptor),
    .bDescriptorType = USB_DT_INTERFACE,
    .bNumEndpoints = 2,
    .bInterfaceClass = USB_CLASS_MASS_STORAGE,
    .bInterfaceSubClass = kScsiTransparent,
    .bInterfaceProtocol = kBulkOnly,
};

// By speed: full and high.
constinit usb_endpoint_descriptor bulk_in[] = {usb_bulk_endpoint(USB_DIR_IN, 0),
                                               usb_bulk_endpoint(USB_DIR_IN, kHighSpeedPacket)};
constinit usb_endpoint_descriptor bulk_out[] = {usb_bulk_endpoint(USB_DIR_OUT, 0),
                                                usb_bulk_endpoint(USB_DIR_OUT, kHighSpeedPacket, 1)};

constexpr const void *fs_function[] = {&intf_desc, &bulk_in[0], &bulk_out[0], nullptr};
constexpr const void *hs_function[] = {&intf_desc, &bulk_in[1], &bulk_out[1], nullptr};

constinit usb_string fsg_strings[] = {{0, "Mass Storage"}, {}};
constinit usb_gadget_strings fsg_stringtab = {0x0409, fsg_strings};
constinit usb_gadget_strings *const fsg_strings_array[] = {&fsg_stringtab, nullptr};

fsg_common *common_of(usb_function *f) { return container_of<&fsg_common::function>(f); }

// --- Binding ---

int fsg_bind(usb_configuration *config, usb_function *f) {
  fsg_common *common = common_of(f);
  usb_gadget *gadget = config->cdev->gadget;
  int id = usb_interface_id(config, f);
  if (id < 0) return id;
  intf_desc.bInterfaceNumber = common->interface_number = u8(id);

  common->bulk_in = usb_claim_endpoint(gadget, bulk_in, common);
  common->bulk_out = common->bulk_in ? usb_claim_endpoint(gadget, bulk_out, common) : nullptr;
  return common->bulk_out ? 0 : -ENOTSUPP;
}

// --- Control requests from the host ---

int fsg_set_alt(usb_function *f, uint, uint) {
  common_of(f)->new_fsg = true;
  raise_exception(common_of(f), FSG_STATE_CONFIG_CHANGE);
  return 0;
}

void fsg_disable(usb_function *f) {
  common_of(f)->new_fsg = false;
  raise_exception(common_of(f), FSG_STATE_CONFIG_CHANGE);
}

struct ClassRequest {
  u8 request, type;
  int (*answer)(fsg_common *common, const devrequest *ctrl);
};

int get_max_lun(fsg_common *common, const devrequest *ctrl) {
  *static_cast<u8 *>(common->cdev->req->buf) = u8(common->nluns - 1);
  return composite_answer(common->cdev, ctrl, 1);
}

int bulk_reset(fsg_common *common, const devrequest *) {
  dequeue_all(common);  // now, or the host's next command could arrive in an old transfer and get lost
  raise_exception(common, FSG_STATE_RESET);
  return 0;
}

constexpr ClassRequest kClassRequests[] = {
    {0xfe, USB_DIR_IN | USB_TYPE_CLASS | USB_RECIP_INTERFACE, get_max_lun},
    {0xff, USB_DIR_OUT | USB_TYPE_CLASS | USB_RECIP_INTERFACE, bulk_reset},
};

int fsg_setup(usb_function *f, const devrequest *ctrl) {
  fsg_common *common = common_of(f);
  for (const ClassRequest &known : kClassRequests) {
    if (ctrl->request != known.request || ctrl->requesttype != known.type) continue;
    if (ctrl->index != common->interface_number || ctrl->value) return -EDOM;
    return known.answer(common, ctrl);
  }
  return -EOPNOTSUPP;
}

// --- Transfers ---

void bulk_in_complete(usb_ep *, usb_request *req) {
  auto *bh = static_cast<fsg_buffhd *>(req->context);
  bh->inreq_busy = false;
  bh->state = BUF_STATE_EMPTY;
  bh->common->thread_wakeup_needed = true;
}

void bulk_out_complete(usb_ep *, usb_request *req) {
  auto *bh = static_cast<fsg_buffhd *>(req->context);
  bh->outreq_busy = false;
  bh->state = BUF_STATE_FULL;
  bh->common->thread_wakeup_needed = true;
}

void start_transfer(usb_ep *ep, usb_request *req, bool *busy, fsg_buffhd *bh) {
  *busy = true;
  bh->state = BUF_STATE_BUSY;
  if (!ep->ops->queue(ep, req)) return;
  *busy = false;
  bh->state = BUF_STATE_EMPTY;
}

usb_request *alloc_request(usb_ep *ep, fsg_buffhd *bh, void (*complete)(usb_ep *, usb_request *)) {
  usb_request *req = ep->ops->alloc_request(ep);
  if (!req) return nullptr;
  req->buf = bh->buf;
  req->context = bh;
  req->complete = complete;
  return req;
}

void free_request(usb_ep *ep, usb_request *&req) {
  if (req) ep->ops->free_request(ep, req);
  req = nullptr;
}

int enable_endpoints(fsg_common *common) {
  bool high = common->cdev->gadget->speed == USB_SPEED_HIGH;
  const usb_endpoint_descriptor *out = &bulk_out[high];
  common->bulk_out_maxpacket = out->wMaxPacketSize;
  if (int error = common->bulk_in->ops->enable(common->bulk_in, &bulk_in[high])) return error;
  int error = common->bulk_out->ops->enable(common->bulk_out, out);
  if (error) common->bulk_in->ops->disable(common->bulk_in);
  return error;
}

void stop_interface(fsg_common *common) {
  common->bulk_in->ops->disable(common->bulk_in);
  common->bulk_out->ops->disable(common->bulk_out);
  for (fsg_buffhd &bh : common->buffhds) {
    free_request(common->bulk_in, bh.inreq);
    free_request(common->bulk_out, bh.outreq);
  }
  common->running = false;
}

// --- Creating and freeing the function ---

void free_common(fsg_common *common) {
  for (fsg_buffhd &bh : common->buffhds) free(bh.buf);
  free(common);
}

void fsg_unbind(usb_configuration *, usb_function *f) {
  fsg_common *common = common_of(f);
  (void)do_set_interface(common, false);  // stopping never fails
  fsg_forget();
  free_common(common);
}

int allocate_buffers(fsg_common *common) {
  for (uint i = 0; i < FSG_NUM_BUFFERS; i++) {
    fsg_buffhd &bh = common->buffhds[i];
    bh.common = common;
    bh.next = &common->buffhds[(i + 1) % FSG_NUM_BUFFERS];
    bh.buf = dma_buffer(FSG_BUFLEN).release();
    if (!bh.buf) return -ENOMEM;
  }
  common->next_buffhd_to_fill = common->next_buffhd_to_drain = common->buffhds;
  return 0;
}

int fsg_add(usb_configuration *config) {
  fsg_common *common = fsg_create();
  if (!common) return -ENOMEM;
  ScopeExit undo{[=] {
    fsg_forget();
    free_common(common);
  }};
  if (int error = allocate_buffers(common)) return error;
  int id = usb_string_id(config->cdev);
  if (id < 0) return id;
  fsg_strings[0].id = intf_desc.iInterface = u8(id);
  common->cdev = config->cdev;
  common->function = {
      .name = "Mass Storage Function",
      .strings = fsg_strings_array,
      .descriptors = fs_function,
      .hs_descriptors = hs_function,
      .bind = fsg_bind,
      .unbind = fsg_unbind,
      .set_alt = fsg_set_alt,
      .disable = fsg_disable,
      .setup = fsg_setup,
  };
  if (int error = usb_add_function(config, &common->function)) return error;
  undo.dismiss();
  return 0;
}
G_DNL_BIND_CALLBACK(usb_dnl_ums, fsg_add);

}  // namespace

int do_set_interface(fsg_common *common, bool run) {
  if (common->running) stop_interface(common);
  if (!run) return 0;
  if (int error = enable_endpoints(common)) return error;
  common->running = true;
  common->ignore_bulk_out = false;
  for (fsg_buffhd &bh : common->buffhds) {
    bh.inreq = alloc_request(common->bulk_in, &bh, bulk_in_complete);
    bh.outreq = alloc_request(common->bulk_out, &bh, bulk_out_complete);
    if (bh.inreq && bh.outreq) continue;
    stop_interface(common);
    return -ENOMEM;
  }
  return 0;
}

void start_in_transfer(fsg_common *common, fsg_buffhd *bh, u32 length) {
  bh->inreq->length = length;
  start_transfer(common->bulk_in, bh->inreq, &bh->inreq_busy, bh);
}

void start_out_transfer(fsg_common *common, fsg_buffhd *bh, u32 length) {
  u32 packet = common->bulk_out_maxpacket;
  bh->bulk_out_intended_length = length;
  bh->outreq->length = align_up(length, packet);
  start_transfer(common->bulk_out, bh->outreq, &bh->outreq_busy, bh);
}

void dequeue_all(fsg_common *common) {
  for (fsg_buffhd &bh : common->buffhds) {
    if (bh.inreq_busy) common->bulk_in->ops->dequeue(common->bulk_in, bh.inreq);
    if (bh.outreq_busy) common->bulk_out->ops->dequeue(common->bulk_out, bh.outreq);
  }
}

}  // namespace tarn
