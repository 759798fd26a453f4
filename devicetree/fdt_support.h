// Flat device trees for the operating system: writing into one what the loader knows.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "lib/bytes.h"
#include "lib/types.h"

namespace tarn {

// The fix-ups. Results are 0 or a negative libfdt code, unless said otherwise.
[[nodiscard]] int fdt_root(void *fdt);
[[nodiscard]] int fdt_chosen(void *fdt);
const char *board_fdt_chosen_bootargs();
// A tree that was saved from a running Linux tells of memory that only that one could use. Comes before fdt_chosen,
// which makes a tree look like one of these.
void fdt_forget_last_start(void *fdt);
void fdt_keep_chosen(std::string_view property);         // the user has set it
int fdt_find_reservation(const void *fdt, u64 address);  // its index by where it begins; -1: there is none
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
ulong fdt_length_without_room(const void *fdt);  // behind it may lie something else, where a tree could grow
[[nodiscard]] int fdt_shrink_to_minimum(void *blob, uint extrasize);
[[nodiscard]] int fdt_increase_size(void *fdt, int add_len);
[[nodiscard]] int fdt_overlay_apply_verbose(void *fdt, void *fdto);

// Bus addresses to CPU addresses; all ones when a bus does not pass the address on.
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
