// What verified boot writes into the device tree of the operating system: the installed firmware, for an update agent,
// and the answers to the requests of the kernel's image. Not done with a live tree, so never on this board.
#include <cstring>
#include <iterator>

#include <libfdt.h>

#include "boot/bootm.h"
#include "boot/standard/vbe.h"
#include "common/console/log.h"
#include "common/events/event.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/rng/rng.h"
#include "lib/error_codes.h"
#include "lib/version.h"

namespace tarn {
namespace {

// Answers the device-tree fixup event with two independent listeners that write below /chosen. One
// walks the children of the kernel's node in the FIT image, copies each into /chosen and lets the
// handler chosen by its compatible string fill in the copy, or records the error there. The other
// walks the boot methods and, for those of the simple driver, publishes the device's properties
// and firmware version under /chosen/fwupd. Both handle nodes of a flat tree, where writing shifts
// what follows, so nodes are looked up or created just before they are filled.
constexpr u32 kMostRandomBytes = 256;

// An empty err_str means that the handler had nothing to say beyond its error code; answer() then
// writes vbe,errnum without vbe,error.
struct vbe_result {
  char err_str[128] = "";
};

// Finds or creates the child with this name. Returns 0 or a negative error.
int child_of(ofnode parent, const char *name, ofnode *child) {
  // An existing node counts as success, so the callers depend on child being set in that case too.
  int error = ofnode_add_subnode(parent, name, child);
  return error == -EEXIST ? 0 : error;
}

// A default_size of 0 makes the vbe,size property compulsory. Without that property, vbe,aslr-rand
// gets 4 bytes, while vbe,random-rand is refused with -EINVAL.
int random_request(ofnode node, u32 default_size, vbe_result &result) {
  u32 size = default_size;
  if (ofnode_read_u32(node, "vbe,size", &size) && !default_size) {
    snprintf(result.err_str, sizeof result.err_str, "Missing vbe,size property");
    return -EINVAL;
  }
  // Must come before the read, because the buffer on the stack has a fixed size: 0x100 still fits,
  // 0x101 gives -E2BIG.
  if (size > kMostRandomBytes) {
    snprintf(result.err_str, sizeof result.err_str, "vbe,size %#x exceeds max size %#x", size, kMostRandomBytes);
    return -E2BIG;
  }
  udevice *generator;
  if (int error = uclass_first_device_err(UCLASS_RNG, &generator)) {
    snprintf(result.err_str, sizeof result.err_str, "Cannot find random-number device (err=%d)", error);
    return error;
  }
  u8 bytes[kMostRandomBytes];
  if (int error = dm_rng_read(generator, bytes, size)) {
    snprintf(result.err_str, sizeof result.err_str, "Failed to read random-number device (err=%d)", error);
    return error;
  }
  return ofnode_write_prop(node, "data", bytes, int(size), true) ? -EINVAL : 0;
}

// Recognised but not carried out: -ENOTSUPP lets answer() go on unless the request is marked as
// required.
int vbe_req_aslr_move(ofnode, vbe_result &) { return -ENOTSUPP; }
int vbe_req_aslr_rand(ofnode node, vbe_result &result) { return random_request(node, 4, result); }
int vbe_req_efi_runtime_rand(ofnode node, vbe_result &result) { return random_request(node, 4, result); }
int vbe_req_random_seed(ofnode node, vbe_result &result) { return random_request(node, 0, result); }

struct vbe_req {
  const char *compat;  // without the prefix
  int (*func)(ofnode node, vbe_result &result);
};
constexpr vbe_req vbe_reqs[] = {
    {"aslr-move", vbe_req_aslr_move},
    {"aslr-rand", vbe_req_aslr_rand},
    {"efi-runtime-rand", vbe_req_efi_runtime_rand},
    {"random-rand", vbe_req_random_seed},
};

// Works on the copy in the operating system's tree, so a handler's output lands beside the
// request. A node without a compatible string needs no handler and succeeds as a plain copy. For
// "vbe,aslr-rand" the first four characters are skipped and "aslr-rand" is looked up in the table.
int process_request(ofnode node, vbe_result &result) {
  constexpr char kPrefix[] = "vbe,";
  constexpr size_t kPrefixLength = sizeof kPrefix - 1;
  const char *compatible = ofnode_read_string(node, "compatible");
  if (!compatible) return 0;
  // The prefix alone, "vbe,", is 4 characters long and is refused as well, since no request name
  // would be left.
  if (strlen(compatible) <= kPrefixLength || strncmp(compatible, kPrefix, kPrefixLength)) return -EINVAL;
  for (const vbe_req &request : vbe_reqs)
    if (!strcmp(request.compat, compatible + kPrefixLength)) return request.func(node, result);
  snprintf(result.err_str, sizeof result.err_str, "Unknown request: %s", compatible + kPrefixLength);
  return -ENOTSUPP;
}

// Copies one request into the tree and answers it there.
int answer(ofnode request, ofnode chosen) {
  ofnode node;
  const char *name = ofnode_get_name(request);
  if (int error = child_of(chosen, name, &node)) return error;
  // The properties have to be copied first: process_request() reads compatible and vbe,size from
  // the new node, and vbe,required is read from it below.
  if (int error = ofnode_copy_props(request, node)) return error;
  vbe_result result;
  int error = process_request(node, result);
  if (!error) return 0;

  log_warning(LOGC_BOOT, "Failed to process VBE request %s (err=%d)\n", name, error);
  if (*result.err_str && ofnode_write_prop(node, "vbe,error", result.err_str, int(strlen(result.err_str) + 1), true))
    return -ENOMEM;
  // The negative code is stored as its 32-bit two's complement, so -22 becomes 0xffffffea.
  if (ofnode_write_u32(node, "vbe,errnum", u32(error))) return -ENOMEM;
  // Other errors end the whole fixup, even for an optional request; an unsupported one is fatal
  // only with vbe,required.
  if (error != -ENOTSUPP) return error;
  if (!ofnode_read_bool(node, "vbe,required")) return 0;
  log_err(LOGC_BOOT, "Cannot handle required request: %s\n", name);
  return error;
}

int bootmeth_vbe_ft_fixup(void *, event *event) {
  const event_ft_fixup &fixup = event->data.ft_fixup;
  if (!fixup.images || !fixup.images->fit_hdr_os) return 0;
  if (of_live_active()) {
    log_warning(LOGC_BOOT, "Cannot fix up live tree\n");
    return 0;
  }
  oftree fit = oftree_from_fdt(fixup.images->fit_hdr_os);
  ofnode kernel = ofnode_from_tree_offset(fit, fixup.images->fit_noffset_os);
  ofnode chosen = oftree_path({.fdt = fixup.tree}, "/chosen");
  if (!ofnode_valid(oftree_root(fit)) || !ofnode_valid(kernel) || !ofnode_valid(chosen)) return -EINVAL;
  // The chosen node can be kept across the loop, because what is written goes inside it and so
  // after its own offset.
  for (ofnode request : ofnode_subnodes(kernel))
    if (int error = answer(request, chosen)) return error;
  return 0;
}

int publish_state(udevice *dev, ofnode chosen) {
  ofnode fwupd, node;
  if (int error = child_of(chosen, "fwupd", &fwupd)) return error;
  if (int error = child_of(fwupd, dev->name, &node)) return error;
  // The copy comes before the read from the medium, so if that read fails, the node stays behind
  // with the device's own properties but without version properties.
  if (int error = ofnode_copy_props(dev_ofnode(dev), node)) return error;
  simple_state state;
  if (int error = vbe_simple_read_state(dev, &state)) return error;
  return vbe_simple_fixup_node(node, &state);
}

int bootmeth_vbe_simple_ft_fixup(void *, event *event) {
  udevice *dev;
  for (vbe_find_first_device(&dev); dev; vbe_find_next_device(&dev)) {
    if (strcmp(dev->driver->name, "vbe_simple")) continue;
    // Looked up again each time, because writing a property moves the nodes after it.
    ofnode chosen = oftree_path({.fdt = event->data.ft_fixup.tree}, "/chosen");
    if (!ofnode_valid(chosen)) continue;
    // Finding a device doesn't probe it, and vbe_simple_read_state() needs the private data that
    // probing fills in.
    if (device_probe(dev)) return 0;
    if (int error = publish_state(dev, chosen)) return error;
  }
  return 0;
}

}  // namespace

int vbe_simple_fixup_node(ofnode node, const simple_state *state) {
  const char *version = version_string;
  constexpr char kProduct[] = "Q-Tarn ";
  // The sizes leave out the terminating null, so "Q-Tarn 1.2" is published as "1.2"; a string
  // without this prefix is published whole.
  if (!strncmp(version, kProduct, sizeof kProduct - 1)) version += sizeof kProduct - 1;
  if (int error = ofnode_write_string(node, "cur-version", state->fw_version)) return error;
  if (int error = ofnode_write_u32(node, "cur-vernum", state->fw_vernum)) return error;
  return ofnode_write_string(node, "bootloader-version", version);
}

EVENT_LISTENER(EVT_FT_FIXUP, bootmeth_vbe_ft_fixup);
EVENT_LISTENER(EVT_FT_FIXUP, bootmeth_vbe_simple_ft_fixup);

}  // namespace tarn
