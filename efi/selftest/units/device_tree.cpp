// Reads the device tree that operating systems get, with a parser of its own instead of the loader's library.
#include <algorithm>
#include <cstring>

#include "efi/selftest/unit_test.h"
#include "lib/bytes.h"

namespace tarn {
namespace {

// Finds properties of the root node by walking the tokens of the flattened device tree, which the
// firmware publishes as a configuration table. set_up stores the table's address in fdt, and
// get_property checks the magic number before RootProperties uses the offsets and sizes in the
// header. Values are found as views into the tree, so get_property copies them to pool memory,
// which print_and_free releases. The test requires a compatible property but accepts a missing
// serial number.
struct FdtHeader {
  be32 magic, totalsize, off_dt_struct, off_dt_strings;
};
constexpr u32 kMagic = 0xd00dfeed;
enum Token : u32 { kBeginNode = 1, kEndNode, kProperty, kNop, kEnd = 9 };
struct Property {
  be32 length, name_offset;
};

const FdtHeader *fdt;

class RootProperties {
 public:
  RootProperties() : tree_{bytes_at(fdt, fdt->totalsize)}, structure_{from(fdt->off_dt_struct)} {}

  // Returns nothing if there is no such property or, after printing a message, if the tree is damaged.
  std::optional<ByteView> find(std::string_view name) {
    for (int depth = 0;;) {
      auto token = structure_.take<be32>();
      if (!token) break;
      if (*token == kEnd) return {};
      if (*token == kBeginNode) {
        if (!structure_.take_string() || !skip_padding()) break;
        ++depth;
      } else if (*token == kEndNode) {
        --depth;
      } else if (*token == kProperty) {
        auto property = structure_.take<Property>();
        auto value = property ? structure_.take(property->length) : std::nullopt;
        if (!value || !skip_padding()) break;
        // depth is 1 only directly inside the root node, so properties of the same name in
        // subnodes are passed over. The sum is 64 bits wide, because two large 32-bit offsets
        // could wrap around to a small one.
        if (depth == 1 && Reader{from(fdt->off_dt_strings + u64(property->name_offset))}.take_string() == name)
          return value;
      } else if (*token != kNop) {
        efi_st_error("Invalid device tree token\n");
        return {};
      }
    }
    efi_st_error("Missing FDT_END token\n");
    return {};
  }

 private:
  // An offset beyond the end gives an empty view, so a damaged header leads to a missing token
  // instead of an invalid subspan.
  ByteView from(u64 offset) const { return tree_.subspan(std::min<u64>(offset, tree_.size())); }
  // Tokens start at multiples of 4: position 13 skips 3 bytes, position 16 none.
  bool skip_padding() { return structure_.skip(-structure_.position() & 3); }

  // Must stay ahead of structure_, whose initializer calls from and so reads tree_.
  ByteView tree_;
  Reader structure_;
};

// Returns a zero-terminated copy in pool memory. Null if the property is missing or empty, or after an error message.
char *get_property(std::string_view name) {
  if (!fdt) {
    efi_st_error("Missing device tree\n");
    return nullptr;
  }
  if (fdt->magic != kMagic) {
    efi_st_error("Wrong device tree magic\n");
    return nullptr;
  }
  auto value = RootProperties{}.find(name);
  if (!value || value->empty()) return nullptr;
  // One byte more for the terminating zero, which the value itself may lack.
  char *copy = efi_st_allocate<char>(value->size() + 1);
  if (!copy) {
    efi_st_error("AllocatePool failed\n");
    return nullptr;
  }
  efi_st.boot->copy_mem(copy, value->data(), value->size());
  copy[value->size()] = 0;
  return copy;
}

int set_up() {
  fdt = static_cast<const FdtHeader *>(efi_st_get_config_table(efi_guid_fdt));
  if (!fdt) return efi_st_error("Missing device tree\n");
  return efi_st_get_config_table(efi_guid_acpi_20) ? efi_st_error("Found ACPI table and device tree\n") : 0;
}

int print_and_free(const char *format, char *text) {
  efi_st_printf(runtime_format(format), text);
  return efi_st.boot->free_pool(text) ? efi_st_error("FreePool failed\n") : 0;
}

int execute() {
  char *compatible = get_property("compatible");
  if (!compatible) return efi_st_error("Missing property 'compatible'\n");
  if (print_and_free("compatible: %s\n", compatible)) return 1;
  char *serial = get_property("serial-number");
  return serial ? print_and_free("serial-number: %s\n", serial) : 0;
}

}  // namespace

EFI_UNIT_TEST(fdt) = {.name = "device tree", .setup = set_up, .execute = execute};

}  // namespace tarn
