// Adds what the loader knows about the machine to the operating system's device tree.
#include "devicetree/fdt_support.h"

#include <algorithm>
#include <span>
#include <string_view>

#include <libfdt.h>

#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/text/net_address.h"
#include "devicetree/fdtdec.h"
#include "devicetree/flat_tree_map.h"
#include "devicetree/ofnode.h"
#include "env/env.h"
#include "lib/error_codes.h"
#include "lib/version.h"

namespace tarn {
namespace {

constexpr int kMaxMemoryBanks = 4;

// Reports a failed write of a property.
int check_property(int error, const char *name) {
  if (error < 0) printf("WARNING: could not set %s %s.\n", name, fdt_strerror(error));
  return error;
}

bool delete_reservation(void *fdt, u64 address) {
  const int index = fdt_find_reservation(fdt, address);
  if (index >= 0) fdt_del_mem_rsv(fdt, index);
  return index >= 0;
}

// The beginnings of the names of properties in "/chosen" that are valid for a single start of Linux.
constexpr std::string_view kSingleStartPrefixes[] = {"linux,initrd-",    "linux,uefi-",
                                                     "linux,elfcorehdr", "linux,usable-memory-range",
                                                     "linux,ima-kexec-", "q-tarn,bootconf"};
bool set_by_user[std::size(kSingleStartPrefixes)];  // whether the user has set such a property since power-on

// Returns the name of the first property in "/chosen" for which `fits` returns true, null if there is none.
template <class Fits>
const char *find_chosen(const void *fdt, Fits fits) {
  int property;
  fdt_for_each_property_offset(property, fdt, fdt_path_offset(fdt, "/chosen")) {
    const char *name = nullptr;
    (void)fdt_getprop_by_offset(fdt, property, &name, nullptr);  // only the name is needed
    if (name && fits(std::string_view{name})) return name;
  }
  return nullptr;
}

bool is_outdated(std::string_view name) {
  for (size_t i = 0; i < std::size(kSingleStartPrefixes); i++)
    if (name.starts_with(kSingleStartPrefixes[i])) return !set_by_user[i];
  return false;
}

void fix_mac_address(void *fdt, const char *alias, const char *node_path) {
  if (strncmp(alias, "ethernet", 8)) return;
  long index = strcmp(alias, "ethernet") ? trailing_strtol(alias) : 0;
  if (index < 0) return;
  char variable[32] = "ethaddr";
  if (index) snprintf(variable, sizeof variable, "eth%daddr", int(index));
  const char *value = env_get(variable);
  if (!value) return;
  u8 mac[ARP_HLEN];
  string_to_enetaddr(value, mac);
  // The path is in the tree, which is about to change.
  HeapPtr<char> path{strdup(node_path)};
  if (!path) return;
  do_fixup_by_path(fdt, path.get(), "mac-address", mac, ARP_HLEN, 0);
  do_fixup_by_path(fdt, path.get(), "local-mac-address", mac, ARP_HLEN, 1);
}

int copy_partition(void *blob, int parent, ofnode partition) {
  int node = fdt_add_subnode(blob, parent, ofnode_get_name(partition));
  if (node < 0) return node;
  if (const char *label = ofnode_read_string(partition, "label")) {
    if (int error = fdt_setprop_string(blob, node, "label", label)) return error;
  }
  int length;
  const void *reg = ofnode_get_property(partition, "reg", &length);
  return reg ? fdt_setprop(blob, node, "reg", reg, length) : 0;
}

int copy_partition_table(void *blob, ofnode table) {
  char path[256];
  if (int error = ofnode_get_path(ofnode_get_parent(table), path, sizeof path)) return error;
  int flash = fdt_path_offset(blob, path);
  if (flash < 0) return -ENODEV;

  int node = fdt_find_or_add_subnode(blob, flash, "partitions");
  if (node < 0) return node;
  int error = fdt_setprop_string(blob, node, "compatible", "fixed-partitions");
  if (!error) error = fdt_setprop_u32(blob, node, "#address-cells", u32(ofnode_read_simple_addr_cells(table)));
  if (!error) error = fdt_setprop_u32(blob, node, "#size-cells", u32(ofnode_read_simple_size_cells(table)));
  if (error) return error;

  // A new node becomes the first child, so the order is kept by adding them backwards.
  ofnode partitions[255];
  size_t count = 0;
  for (ofnode partition : ofnode_subnodes(table)) {
    if (count < std::size(partitions)) partitions[count++] = partition;
  }
  while (count--) {
    if (int result = copy_partition(blob, node, partitions[count])) return result;
  }
  return 0;
}

}  // namespace

int fdt_find_or_add_subnode(void *fdt, int parentoffset, const char *name) {
  int node = fdt_subnode_offset(fdt, parentoffset, name);
  if (node == -FDT_ERR_NOTFOUND) node = fdt_add_subnode(fdt, parentoffset, name);
  if (node < 0) printf("%s: %s: %s\n", __func__, name, fdt_strerror(node));
  return node;
}

int fdt_find_and_setprop(void *fdt, const char *node, const char *prop, const void *val, int len, int create) {
  int offset = fdtdec_path_offset(fdt, node);
  if (offset < 0) return offset;
  if (!create && !fdt_get_property(fdt, offset, prop, nullptr)) return 0;
  return fdt_setprop(fdt, offset, prop, val, len);
}

void do_fixup_by_path(void *fdt, const char *path, const char *prop, const void *val, int len, int create) {
  int error = fdt_find_and_setprop(fdt, path, prop, val, len, create);
  if (error) printf("Unable to update property %s:%s, err=%s\n", path, prop, fdt_strerror(error));
}

int fdt_root(void *fdt) {
  int error = fdt_check_header(fdt);
  if (error < 0) {
    printf("fdt_root: %s\n", fdt_strerror(error));
    return error;
  }
  const char *serial = env_get("serial#");
  return serial ? check_property(fdt_setprop_string(fdt, 0, "serial-number", serial), "serial-number") : 0;
}

const char *board_fdt_chosen_bootargs() { return env_get("bootargs"); }

int fdt_chosen(void *fdt) {
  int error = fdt_check_header(fdt);
  if (error < 0) {
    printf("fdt_chosen: %s\n", fdt_strerror(error));
    return error;
  }
  int node = fdt_find_or_add_subnode(fdt, 0, "chosen");
  if (node < 0) return node;
  if (const char *arguments = board_fdt_chosen_bootargs()) {
    error = check_property(fdt_setprop_string(fdt, node, "bootargs", arguments), "bootargs");
    if (error < 0) return error;
  }
  return check_property(fdt_setprop_string(fdt, node, "q-tarn,version", Q_TARN_RELEASE), "q-tarn,version");
}

int fdt_find_reservation(const void *fdt, u64 address) {
  const int count = fdt_num_mem_rsv(fdt);
  for (int i = 0; i < count; i++) {
    uint64_t start, size;
    if (!fdt_get_mem_rsv(fdt, i, &start, &size) && start == address) return i;
  }
  return -1;
}

void fdt_keep_chosen(std::string_view property) {
  for (size_t i = 0; i < std::size(kSingleStartPrefixes); i++)
    set_by_user[i] |= property.starts_with(kSingleStartPrefixes[i]);
}

void fdt_forget_last_start(void *fdt) {
  // A boot loader leaves its version in the tree, and UEFI the address of its tables. In trees without such traces, the
  // properties were set by the tree's author and are kept.
  auto is_trace = [](std::string_view name) { return name.ends_with(",version") || name.starts_with("linux,uefi-"); };
  if (!find_chosen(fdt, is_trace)) return;
  int length;
  auto *cells =
      static_cast<const be32 *>(fdt_getprop(fdt, fdt_path_offset(fdt, "/chosen"), "linux,initrd-start", &length));
  if (cells && is_outdated("linux,initrd-start")) delete_reservation(fdt, fdtdec_get_number(cells, uint(length) / 4));
  while (const char *name = find_chosen(fdt, is_outdated))
    if (fdt_delprop(fdt, fdt_path_offset(fdt, "/chosen"), name)) return;
}

int fdt_initrd(void *fdt, ulong initrd_start, ulong initrd_end) {
  if (initrd_start == initrd_end) return 0;
  int node = fdt_find_or_add_subnode(fdt, 0, "chosen");
  if (node < 0) return node;

  delete_reservation(fdt, initrd_start);
  int error = fdt_add_mem_rsv(fdt, initrd_start, initrd_end - initrd_start);
  if (error < 0) {
    printf("fdt_initrd: %s\n", fdt_strerror(error));
    return error;
  }
  auto write = [&](const char *name, ulong value) {
    be32 cells[2];
    int size = int(fdtdec_put_number(cells, fdt_address_cells(fdt, 0), value) - cells) * 4;
    return check_property(fdt_setprop(fdt, node, name, cells, size), name);
  };
  error = write("linux,initrd-start", initrd_start);
  return error < 0 ? error : write("linux,initrd-end", initrd_end);
}

int fdt_pack_reg(const void *fdt, void *buf, const u64 *address, const u64 *size, int n) {
  int address_cells = fdt_address_cells(fdt, 0), size_cells = fdt_size_cells(fdt, 0);
  auto *start = static_cast<be32 *>(buf), *end = start;
  for (int i = 0; i < n; i++) {
    end = fdtdec_put_number(end, address_cells, address[i]);
    // In a single cell, 4 GiB would become 0, and a system would find no memory at all.
    constexpr u64 kMostInOneCell = 4 * GiB - 2 * MiB;
    end = fdtdec_put_number(end, size_cells, size_cells == 1 ? std::min(size[i], kMostInOneCell) : size[i]);
  }
  return int(end - start) * 4;
}

int fdt_fixup_memory_banks(void *blob, const u64 start[], const u64 size[], int banks) {
  if (banks > kMaxMemoryBanks) {
    printf("%s: num banks %d exceeds hardcoded limit %d. Recompile with higher MEMORY_BANKS_MAX?\n", __func__, banks,
           kMaxMemoryBanks);
    return -1;
  }
  int error = fdt_check_header(blob);
  if (error < 0) {
    printf("%s: %s\n", __func__, fdt_strerror(error));
    return error;
  }
  int node = fdt_find_or_add_subnode(blob, 0, "memory");
  if (node < 0) return node;
  error = check_property(fdt_setprop_string(blob, node, "device_type", "memory"), "device_type");
  if (error < 0) return error;

  int used = 0;
  while (used < banks && (start[used] || size[used])) used++;
  if (!used) return 0;
  be32 reg[kMaxMemoryBanks * 4];
  int length = fdt_pack_reg(blob, reg, start, size, used);
  return check_property(fdt_setprop(blob, node, "reg", reg, length), "reg");
}

int fdt_fixup_memory(void *blob, u64 start, u64 size) { return fdt_fixup_memory_banks(blob, &start, &size, 1); }

void fdt_fixup_ethernet(void *fdt) {
  // The aliases are looked up each time, because every fix-up can move them.
  for (int number = 0;; number++) {
    int prop = fdt_first_property_offset(fdt, fdt_path_offset(fdt, "/aliases"));
    for (int i = 0; i < number && prop >= 0; i++) prop = fdt_next_property_offset(fdt, prop);
    if (prop < 0) return;
    const char *alias;
    int length;
    auto *path = static_cast<const char *>(fdt_getprop_by_offset(fdt, prop, &alias, &length));
    if (path && length > 0 && memchr(path, 0, size_t(length))) fix_mac_address(fdt, alias, path);
  }
}

ulong fdt_content_length(const void *fdt) {
  constexpr int kFirstVersionWithSizes = 17;  // of both blocks, in the header
  if (fdt_version(fdt) < kFirstVersionWithSizes) return fdt_totalsize(fdt);
  return std::max(fdt_off_dt_struct(fdt) + fdt_size_dt_struct(fdt), fdt_off_dt_strings(fdt) + fdt_size_dt_strings(fdt));
}

int fdt_shrink_to_minimum(void *blob, uint extrasize) {
  if (!blob) return 0;
  constexpr ulong kPage = 4096, kSpareReservations = 5 * sizeof(fdt_reserve_entry);
  ulong address = reinterpret_cast<ulong>(blob), in_page = address % kPage;
  bool reserved = delete_reservation(blob, address);
  ulong used = fdt_off_dt_strings(blob) + fdt_size_dt_strings(blob) + kSpareReservations + extrasize;
  ulong size = align_up(used + in_page, kPage) - in_page;
  fdt_set_totalsize(blob, u32(size));
  int error = reserved ? fdt_add_mem_rsv(blob, address, size) : 0;
  return error < 0 ? error : int(size);
}

int fdt_increase_size(void *fdt, int add_len) { return fdt_open_into(fdt, fdt, int(fdt_totalsize(fdt)) + add_len); }

int fdt_copy_fixed_partitions(void *blob) {
  for (ofnode table = ofnode_by_compatible(ofnode_null(), "fixed-partitions"); ofnode_valid(table);
       table = ofnode_by_compatible(table, "fixed-partitions")) {
    if (int error = copy_partition_table(blob, table)) return error;
  }
  return 0;
}

int fdt_setup_simplefb_node(void *fdt, int node, u64 base_address, u32 width, u32 height, u32 stride,
                            const char *format) {
  int parent = flat_parent(fdt, node);
  if (parent < 0) return parent;
  int address_cells, size_cells;
  fdt_support_default_count_cells(fdt, parent, &address_cells, &size_cells);
  be32 reg[4];
  be32 *end = fdtdec_put_number(reg, address_cells, base_address);
  end = fdtdec_put_number(end, size_cells, u32(height * stride));
  char name[32];
  snprintf(name, sizeof name, "framebuffer@%llx", base_address);

  int error = fdt_setprop(fdt, node, "reg", reg, int(end - reg) * 4);
  if (!error) error = fdt_set_name(fdt, node, name);
  if (!error) error = fdt_setprop_u32(fdt, node, "width", width);
  if (!error) error = fdt_setprop_u32(fdt, node, "height", height);
  if (!error) error = fdt_setprop_u32(fdt, node, "stride", stride);
  if (!error) error = fdt_setprop_string(fdt, node, "format", format);
  if (!error) error = fdt_setprop_string(fdt, node, "status", "okay");
  return error;
}

int fdt_overlay_apply_verbose(void *fdt, void *fdto) {
  bool has_symbols = fdt_path_offset(fdt, "/__symbols__") >= 0;
  int error = fdt_overlay_apply(fdt, fdto);
  if (error >= 0) return error;
  printf("failed on fdt_overlay_apply(): %s\n", fdt_strerror(error));
  if (!has_symbols) {
    printf("base fdt does did not have a /__symbols__ node\n");
    printf("make sure you've compiled with -@\n");
  }
  return error;
}

int ft_verify_fdt(void *fdt) { return 1; }

}  // namespace tarn
