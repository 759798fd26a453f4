// The loader's own device tree, the control tree: where it is found, and typed reads straight from a flat tree.
#pragma once

#include "devicetree/ofnode.h"
#include "lib/bytes.h"
#include "lib/types.h"

namespace tarn {

enum fdt_source_t : int {
  FDTSRC_SEPARATE,
  FDTSRC_FIT,
  FDTSRC_BOARD,
  FDTSRC_EMBED,
  FDTSRC_ENV,
};

struct fdtdec_phandle_args {
  int node;
  int args_count;
  u32 args[OF_MAX_PHANDLE_ARGS];
};

struct fdt_memory {
  fdt_addr_t start;
  fdt_addr_t end;  // inclusive
};

struct fdt_resource {
  fdt_addr_t start;
  fdt_addr_t end;  // inclusive
};

// The control tree.
[[nodiscard]] int fdtdec_prepare_fdt();
[[nodiscard]] int fdtdec_board_setup(const void *blob);
const char *fdtdec_get_srcname();
[[nodiscard]] int fdtdec_setup_mem_size_base();

// Like fdt_path_offset(), but safe with aliases that refer to themselves.
int fdtdec_path_offset(const void *blob, const char *path);

// Typed reads. `node` is an offset in the blob; negative libfdt codes are errors.
int fdtdec_get_int(const void *blob, int node, const char *name, int default_value);
int fdtdec_get_bool(const void *blob, int node, const char *name);
int fdtdec_get_is_enabled(const void *blob, int node);
const void *get_prop_check_min_len(const void *blob, int node, const char *name, int min_len, int *errp);
[[nodiscard]] int fdtdec_get_int_array(const void *blob, int node, const char *name, u32 *array, int count);
const u8 *fdtdec_locate_byte_array(const void *blob, int node, const char *name, int count);
const char *fdtdec_get_chosen_prop(const void *blob, const char *name);
u64 fdtdec_get_number(const be32 *cells, uint count);
// Stores `value` as two cells if `count` is 2, otherwise as one. Returns the address after them.
be32 *fdtdec_put_number(be32 *cells, int count, u64 value);

[[nodiscard]] int fdtdec_get_alias_seq(const void *blob, const char *base, int node, int *seqp);
int fdtdec_get_alias_highest_id(const void *blob, const char *base);

[[nodiscard]] int fdtdec_parse_phandle_with_args(const void *blob, int node, const char *list_name,
                                                 const char *cells_name, int cell_count, int index,
                                                 fdtdec_phandle_args *out);

// Addresses. FDT_ADDR_T_NONE means that there is none.
fdt_addr_t fdtdec_get_addr_size_fixed(const void *blob, int node, const char *name, int index, int na, int ns,
                                      fdt_size_t *sizep, bool translate);
fdt_addr_t fdtdec_get_addr_size_auto_parent(const void *blob, int parent, int node, const char *name, int index,
                                            fdt_size_t *sizep, bool translate);
fdt_addr_t fdtdec_get_addr_size_auto_noparent(const void *blob, int node, const char *name, int index,
                                              fdt_size_t *sizep, bool translate);
[[nodiscard]] int fdt_get_resource(const void *blob, int node, const char *name, uint index, fdt_resource *res);

[[nodiscard]] int fdtdec_decode_display_timing(const void *blob, int parent, int index, display_timing *dt);

constexpr ulong FDTDEC_RESERVED_MEMORY_NO_MAP = 1;
[[nodiscard]] int fdtdec_add_reserved_memory(void *blob, const char *basename, const fdt_memory *carveout,
                                             const char *const *compatibles, uint count, u32 *phandlep, ulong flags);

}  // namespace tarn
