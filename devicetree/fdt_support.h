// Functions that adapt a flat device tree for the operating system.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "lib/bytes.h"
#include "lib/types.h"

namespace tarn {

// The fix-ups. Most return 0 or a negative libfdt code; fdt_pack_reg() returns a size, ft_verify_fdt() 1 on success.
[[nodiscard]] int fdt_root(void *fdt);
[[nodiscard]] int fdt_chosen(void *fdt);
const char *board_fdt_chosen_bootargs();
// Removes properties that an earlier start of Linux has left in a tree that was saved from the running system: they
// refer to memory that only that system could use. Call this before fdt_chosen, which adds a property by which such
// trees are recognised.
void fdt_forget_last_start(void *fdt);
// Tells fdt_forget_last_start to keep a property, because the user has set it.
void fdt_keep_chosen(std::string_view property);
// Returns the index of the reservation that begins at `address`, -1 if there is none.
int fdt_find_reservation(const void *fdt, u64 address);
[[nodiscard]] int fdt_initrd(void *fdt, ulong initrd_start, ulong initrd_end);
[[nodiscard]] int fdt_fixup_memory_banks(void *blob, const u64 start[], const u64 size[], int banks);
[[nodiscard]] int fdt_fixup_memory(void *blob, u64 start, u64 size);
[[nodiscard]] int fdt_pack_reg(const void *fdt, void *buf, const u64 *address, const u64 *size, int n);
void fdt_fixup_ethernet(void *fdt);
[[nodiscard]] int fdt_copy_fixed_partitions(void *blob);
[[nodiscard]] int fdt_setup_simplefb_node(void *fdt, int node, u64 base_address, u32 width, u32 height, u32 stride,
                                          const char *format);
[[nodiscard]] int optee_copy_fdt_nodes(void *new_blob);
[[nodiscard]] int ft_verify_fdt(void *fdt);

// General helpers.
[[nodiscard]] int fdt_find_and_setprop(void *fdt, const char *node, const char *prop, const void *val, int len,
                                       int create);
void do_fixup_by_path(void *fdt, const char *path, const char *prop, const void *val, int len, int create);
[[nodiscard]] int fdt_find_or_add_subnode(void *fdt, int parentoffset, const char *name);
// The length of a tree's contents, without the free space after them, which may be in use for other data.
ulong fdt_content_length(const void *fdt);
[[nodiscard]] int fdt_shrink_to_minimum(void *blob, uint extrasize);
[[nodiscard]] int fdt_increase_size(void *fdt, int add_len);
[[nodiscard]] int fdt_overlay_apply_verbose(void *fdt, void *fdto);

// Translate bus addresses to CPU addresses. Return all ones if a bus doesn't map the address.
u64 fdt_translate_address(const void *blob, int node_offset, const be32 *in_addr);
u64 fdt_translate_dma_address(const void *blob, int node_offset, const be32 *in_addr);
void fdt_support_default_count_cells(const void *blob, int parentoffset, int *addrc, int *sizec);

// One step of such a translation: looks `address` up in the entries of a "ranges" property.
struct bus_cells {
  int child_address, parent_address, size;
};
std::optional<u64> fdt_translate_one(std::span<const be32> ranges, bus_cells cells, u64 address);

// The working tree of the "fdt" command.
extern void *working_fdt;
void set_working_fdt_addr(ulong addr);

}  // namespace tarn
