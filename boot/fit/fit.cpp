// FIT images: checking the structure, finding the nodes of images and configurations, and reading their properties. All
// of this comes from a file, so strings are only used if they are terminated within their property.
#include "boot/fit/fit.h"

#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "boot/bootm.h"
#include "common/text/format.h"
#include "fit_private.h"
#include "lib/error_codes.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

// Stands for "size unknown" in fit_check_format, which then takes the total size from the header.
// check_container passes it as ~0ul.
constexpr ulong kOwnSize = ~0ul;

// Writes `id` even on failure: text that is missing or not terminated gives 255 and a return of
// -1. A name that `id_of` answers with -1 is stored as 255 too, but returns 0.
int read_id(const void *fit, int noffset, const char *property, int (*id_of)(const char *), u8 *id) {
  const char *name = fit_text(fit, noffset, property);
  *id = name ? u8(id_of(name)) : u8(-1);
  return name ? 0 : -1;
}

// Joins big-endian 32-bit cells, the most significant first: cells 0x1 and 0x80000000 give
// 0x180000000. An empty property reads as 0, and `address` is left alone on failure.
int read_address(const void *fit, int noffset, const char *property, ulong *address) {
  int length;
  auto *cells = static_cast<const be32 *>(fdt_getprop(fit, noffset, property, &length));
  if (!cells) return -1;
  u64 value = 0;
  for (int i = 0; i < length / 4; i++) value = value << 32 | cells[i];
  if (length > 8 && value >> 32) {
    printf("Unsupported %s address size\n", property);
    return -1;
  }
  *address = value;
  return 0;
}

// Reads the first cell and ignores what follows it. The value passes through an int, so users of
// offsets and sizes cast it back to u32; otherwise 0x80000000 and above would turn negative.
int read_cell(const void *fit, int noffset, const char *property, int *value) {
  int length;
  auto *cell = static_cast<const be32 *>(fdt_getprop(fit, noffset, property, &length));
  if (!cell || length < 4) return -ENOENT;
  *value = int(u32{*cell});
  return 0;
}

// Offsets and sizes in a file are untrusted. Data must not extend past the end of memory, nor into the running loader's
// own memory: that holds leftovers of other files, and may change between check and use.
bool leaves_memory(const void *fit, ulong start, ulong end) {
  // A FIT that itself starts inside the loader's memory is exempt from the loader test. The end is
  // measured from the FIT's start: with 0x1000 bytes of memory from there, an end at fit + 0x1000
  // passes and one byte more fails. Callers build `start` by adding unsigned offsets to `fit`, so
  // it is not checked against the lower bound.
  auto in_loader = [](ulong first, ulong behind) { return overlap(first, behind, loader_bottom(), gd->ram_top); };
  return (in_loader(start, end) && !in_loader(ulong(fit), ulong(fit) + 1)) || end - ulong(fit) > memory_at(ulong(fit));
}

}  // namespace

// Returns the first string of the property, or null if it is missing or has no terminator inside
// the property. The pointer leads into the FIT, so it lasts no longer than the FIT does.
const char *fit_text(const void *fit, int noffset, const char *property) {
  return fdt_stringlist_get(fit, noffset, property, 0, nullptr);
}

// libfdt lets a lookup of "kernel" match a node "kernel@1", so a name with "@" could make a
// different node be found than the one meant. The error code is distinct because check_container
// explains it to the user.
int fdt_check_no_at(const void *fit, int parent) {
  int depth = 0;
  // Depth is relative to the parent: its children have 1, its next sibling has 0 again, and
  // leaving the level of the parent gives -1, which ends the walk.
  for (int node = parent; node >= 0 && depth >= 0; node = fdt_next_node(fit, node, &depth)) {
    const char *name = fdt_get_name(fit, node, nullptr);
    if (!name || strchr(name, '@')) return -EADDRNOTAVAIL;
    if (node != parent && !depth) break;  // a sibling of the parent
  }
  return 0;
}

// The order matters: the header must fit before it is read, and the range must lie in memory
// before fdt_check_full walks it. Later steps rely on that sound structure. A missing
// /configurations is accepted here and fails when a configuration is looked up.
int fit_check_format(const void *fit, ulong size) {
  if (size < sizeof(fdt_header) || fdt_check_header(fit)) return -ENOEXEC;
  if (size == kOwnSize) size = fdt_totalsize(fit);
  if (leaves_memory(fit, ulong(fit), ulong(fit) + size) || fdt_check_full(fit, size)) return -EINVAL;
  if (int ret = fdt_check_no_at(fit, 0)) return ret;
  if (!fdt_getprop(fit, 0, "description", nullptr)) return -ENOMSG;
  if (!fdt_getprop(fit, 0, "timestamp", nullptr)) return -EBADMSG;
  if (fdt_path_offset(fit, "/images") < 0) return -ENOENT;
  return 0;
}

// The end of the device tree itself; data stored outside the tree, found by offset or position, is
// not counted.
ulong fit_get_end(const void *fit) { return ulong(fit) + fdt_totalsize(fit); }

// A null name selects the "default" property. For "conf-1#extra" the first 6 characters are
// compared, so "conf-1" is found. Errors are libfdt codes, not errno values.
int fit_conf_get_node(const void *fit, const char *conf_uname) {
  int configurations = fdt_path_offset(fit, "/configurations");
  if (configurations < 0) return configurations;
  if (!conf_uname) {
    int length;
    conf_uname = fdt_stringlist_get(fit, configurations, "default", 0, &length);
    if (!conf_uname) return length;
  }
  // A "#" is followed by names of configurations that only add overlays.
  return fdt_subnode_offset_namelen(fit, configurations, conf_uname, int(strcspn(conf_uname, "#")));
}

// When there is no such string, `length` holds the negative libfdt error, for instance when
// `index` is past the end of the list.
int fit_conf_get_prop_node_index(const void *fit, int noffset, const char *prop_name, int index) {
  int length;
  const char *name = fdt_stringlist_get(fit, noffset, prop_name, index, &length);
  return name ? fit_image_get_node(fit, name) : length;
}

// Phase 0 takes the first listed image, whatever its phase. Otherwise the first image with the
// wanted phase or with none wins: asked for phase 3, a list with phases 2, none, 3 gives the
// second image.
int fit_conf_get_prop_node(const void *fit, int noffset, const char *prop_name, int sel_phase) {
  if (!sel_phase) return fit_conf_get_prop_node_index(fit, noffset, prop_name, 0);
  int count = fdt_stringlist_count(fit, noffset, prop_name);
  for (int i = 0; i < count; i++) {
    int node = fit_conf_get_prop_node_index(fit, noffset, prop_name, i);
    // A listed name without an image ends the search, while an image with an unknown phase name is
    // passed over.
    if (node < 0) return node;
    int phase, ret = fit_image_get_phase(fit, node, &phase);
    if (ret == -ENOENT || (!ret && phase == sel_phase)) return node;
  }
  return -ENOENT;
}

// Reduces libfdt errors to two: -EINVAL without a configuration, -ENOENT without an image.
int fit_get_node_from_config(bootm_headers *images, const char *prop_name, const void *fit) {
  int config = fit_conf_get_node(fit, images->fit_uname_cfg);
  if (config < 0) return -EINVAL;
  int node = fit_conf_get_prop_node(fit, config, prop_name, 0);
  return node < 0 ? -ENOENT : node;
}

int fit_image_get_node(const void *fit, const char *image_uname) {
  int images = fdt_path_offset(fit, "/images");
  return images < 0 ? images : fdt_subnode_offset(fit, images, image_uname);
}

int fit_get_desc(const void *fit, int noffset, const char **desc) {
  *desc = fit_text(fit, noffset, "description");
  return *desc ? 0 : -1;
}

// The property must be exactly one 4-byte cell, which is widened to 64 bits; -1 means missing, -2
// a wrong size.
int fit_get_timestamp(const void *fit, int noffset, u64 *timestamp) {
  int length;
  auto *cell = static_cast<const be32 *>(fdt_getprop(fit, noffset, "timestamp", &length));
  if (!cell) return -1;
  if (length != sizeof *cell) return -2;
  *timestamp = *cell;
  return 0;
}

int fit_image_get_os(const void *fit, int noffset, u8 *os) { return read_id(fit, noffset, "os", genimg_get_os_id, os); }
int fit_image_get_arch(const void *fit, int noffset, u8 *arch) {
  return read_id(fit, noffset, "arch", genimg_get_arch_id, arch);
}
int fit_image_get_type(const void *fit, int noffset, u8 *type) {
  return read_id(fit, noffset, "type", genimg_get_type_id, type);
}
// Unlike its siblings, this leaves `comp` untouched when the property is missing, so that the
// IH_COMP_NONE preset in bring_in survives.
int fit_image_get_comp(const void *fit, int noffset, u8 *comp) {
  u8 found;
  int ret = read_id(fit, noffset, "compression", genimg_get_comp_id, &found);
  if (!ret) *comp = found;
  return ret;
}

// A missing phase (-ENOENT) must stay distinct from an unknown one (-1): fit_conf_get_prop_node
// accepts the first and rejects the second.
int fit_image_get_phase(const void *fit, int noffset, int *phase) {
  *phase = 0;
  const char *name = fit_text(fit, noffset, "phase");
  if (!name) return -ENOENT;
  int id = genimg_get_phase_id(name);
  if (id < 0) return -1;
  *phase = id;
  return 0;
}

int fit_image_get_load(const void *fit, int noffset, ulong *load) { return read_address(fit, noffset, "load", load); }
int fit_image_get_entry(const void *fit, int noffset, ulong *entry) {
  return read_address(fit, noffset, "entry", entry);
}

int fit_image_get_data(const void *fit, int noffset, const void **data, size_t *size) {
  int length;
  *data = fdt_getprop(fit, noffset, "data", &length);
  *size = *data ? length : 0;
  return *data ? 0 : -1;
}
int fit_image_get_data_offset(const void *fit, int noffset, int *data_offset) {
  return read_cell(fit, noffset, "data-offset", data_offset);
}
int fit_image_get_data_position(const void *fit, int noffset, int *data_position) {
  return read_cell(fit, noffset, "data-position", data_position);
}
int fit_image_get_data_size(const void *fit, int noffset, int *data_size) {
  return read_cell(fit, noffset, "data-size", data_size);
}

// A position counts from the start of the FIT and takes precedence over an offset, which counts
// from the end of the tree rounded up to 4. With a tree of 0x1235 bytes, offset 0x100 starts at
// fit + 0x1338. Both need "data-size"; without either, the data is a property inside the tree.
int fit_image_get_data_and_size(const void *fit, int noffset, const void **data, size_t *size) {
  ulong start = ulong(fit);
  int offset, length;
  if (!fit_image_get_data_position(fit, noffset, &offset)) {
    start += u32(offset);
  } else if (!fit_image_get_data_offset(fit, noffset, &offset)) {
    start += align_up(ulong(fdt_totalsize(fit)), 4) + u32(offset);
  } else {
    return fit_image_get_data(fit, noffset, data, size);
  }
  if (int ret = fit_image_get_data_size(fit, noffset, &length)) return ret;
  if (leaves_memory(fit, start, start + u32(length))) return -EFAULT;
  *data = reinterpret_cast<const void *>(start);
  *size = u32(length);
  return 0;
}

int fit_image_hash_get_algo(const void *fit, int noffset, const char **algo) {
  *algo = fit_text(fit, noffset, "algo");
  return *algo ? 0 : -1;
}

// The value still lies in the FIT, so writing through the pointer would change the image. Its
// length is not compared with any algorithm's.
int fit_image_hash_get_value(const void *fit, int noffset, u8 **value, int *value_len) {
  *value = static_cast<u8 *>(const_cast<void *>(fdt_getprop(fit, noffset, "value", value_len)));
  if (*value) return 0;
  *value_len = 0;
  return -1;
}

bool fit_image_check_os(const void *fit, int noffset, u8 os) {
  u8 found;
  return !fit_image_get_os(fit, noffset, &found) && found == os;
}
bool fit_image_check_type(const void *fit, int noffset, u8 type) {
  u8 found;
  return !fit_image_get_type(fit, noffset, &found) && found == type;
}
// A missing property matches nothing, not even IH_COMP_NONE.
bool fit_image_check_comp(const void *fit, int noffset, u8 comp) {
  u8 found;
  return !fit_image_get_comp(fit, noffset, &found) && found == comp;
}

}  // namespace tarn
