// FIT images: a flat device tree that carries several images and the configurations that combine them.
#pragma once

#include "boot/image.h"
#include "lib/types.h"

namespace tarn {

struct bootm_headers;

// With phase 2 and type 5 the argument is 0x205; request_for takes 5 from the low 8 bits and 2
// from the rest. Phase 0 asks for no particular phase.
constexpr int FIT_LOADABLE_PHASE_SHIFT = 8;  // the requested phase is in the bits above the image type

// Decides what choose_destination does about the "load" property. If that can't be read,
// FIT_LOAD_REQUIRED fails with -EBADF, and the optional kinds leave the data where it is.
enum fit_load_op : int {
  FIT_LOAD_IGNORED,            // the load address is ignored
  FIT_LOAD_OPTIONAL,           // copied when there is a load address
  FIT_LOAD_OPTIONAL_NON_ZERO,  // copied when there is one other than 0
  FIT_LOAD_REQUIRED,
};

// Call this before the other functions, which walk the tree without checking its structure again.
// A `size` of ~0ul means that the header's own total size is used.
[[nodiscard]] int fit_check_format(const void *fit, ulong size);
[[nodiscard]] int fdt_check_no_at(const void *fit, int parent);
ulong fit_get_end(const void *fit);

// Nodes are returned as offsets into the tree, so they become stale when the tree is changed.
// Negative values are errors.
[[nodiscard]] int fit_conf_get_node(const void *fit, const char *conf_uname);
[[nodiscard]] int fit_conf_get_prop_node_index(const void *fit, int noffset, const char *prop_name, int index);
[[nodiscard]] int fit_conf_get_prop_node(const void *fit, int noffset, const char *prop_name, int sel_phase);
[[nodiscard]] int fit_get_node_from_config(bootm_headers *images, const char *prop_name, const void *fit);
[[nodiscard]] int fit_image_get_node(const void *fit, const char *image_uname);

[[nodiscard]] int fit_get_desc(const void *fit, int noffset, const char **desc);
[[nodiscard]] int fit_get_timestamp(const void *fit, int noffset, u64 *timestamp);
// The OS, architecture and type getters store 255 when the property is missing, so suits can
// ignore their result and still compare a defined value.
[[nodiscard]] int fit_image_get_os(const void *fit, int noffset, u8 *os);
[[nodiscard]] int fit_image_get_arch(const void *fit, int noffset, u8 *arch);
[[nodiscard]] int fit_image_get_type(const void *fit, int noffset, u8 *type);
[[nodiscard]] int fit_image_get_comp(const void *fit, int noffset, u8 *comp);
[[nodiscard]] int fit_image_get_phase(const void *fit, int noffset, int *phase);
[[nodiscard]] int fit_image_get_load(const void *fit, int noffset, ulong *load);
[[nodiscard]] int fit_image_get_entry(const void *fit, int noffset, ulong *entry);
[[nodiscard]] int fit_image_get_data(const void *fit, int noffset, const void **data, size_t *size);
[[nodiscard]] int fit_image_get_data_offset(const void *fit, int noffset, int *data_offset);
[[nodiscard]] int fit_image_get_data_position(const void *fit, int noffset, int *data_position);
[[nodiscard]] int fit_image_get_data_size(const void *fit, int noffset, int *data_size);
// Finds the data wherever it is stored; the three getters above each cover one part of that.
[[nodiscard]] int fit_image_get_data_and_size(const void *fit, int noffset, const void **data, size_t *size);
[[nodiscard]] int fit_image_hash_get_algo(const void *fit, int noffset, const char **algo);
[[nodiscard]] int fit_image_hash_get_value(const void *fit, int noffset, u8 **value, int *value_len);
[[nodiscard]] bool fit_image_check_os(const void *fit, int noffset, u8 os);
[[nodiscard]] bool fit_image_check_type(const void *fit, int noffset, u8 type);
[[nodiscard]] bool fit_image_check_comp(const void *fit, int noffset, u8 comp);

[[nodiscard]] int calculate_hash(const void *data, int data_len, const char *name, u8 *value, int *value_len);
[[nodiscard]] int fit_image_verify_with_data(const void *fit, int image_noffset, const void *key_blob, const void *data,
                                             size_t size);
// Nonzero means that the image is good, the reverse of the 0 for success used by the getters
// above; check_image passes the result on as a truth value.
[[nodiscard]] int fit_image_verify(const void *fit, int image_noffset);
[[nodiscard]] int fit_all_image_verify(const void *fit);

// Selects, checks, verifies and loads one sub-image; returns its node or a negative error.
[[nodiscard]] int fit_image_load(bootm_headers *images, ulong addr, const char **fit_unamep,
                                 const char **fit_uname_configp, int arch, int ph_type, int bootstage_id,
                                 fit_load_op load_op, ulong *datap, ulong *lenp);
// The configuration name may go on with further ones, as in "conf#extra1#extra2", whose trees are
// applied as overlays in that order. Overlays are refused with -EBADF while the base tree still
// lies inside the FIT. A result on the heap belongs to the caller.
[[nodiscard]] int boot_get_fdt_fit(bootm_headers *images, ulong addr, const char **fit_unamep,
                                   const char **fit_uname_configp, int arch, ulong *datap, ulong *lenp);
// Takes the FIT and the names from `images`, and writes the names used back there. The setup image
// must have a load address.
[[nodiscard]] int boot_get_setup_fit(bootm_headers *images, u8 arch, ulong *setup_start, ulong *setup_len);

void fit_print_contents(const void *fit);
void fit_image_print(const void *fit, int noffset, const char *p);

}  // namespace tarn
