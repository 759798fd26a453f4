// Describes the board to operating systems: names from the device tree, defaults for what it doesn't say.
#include "efi/smbios/smbios.h"

#include <algorithm>
#include <cstring>

#include "common/console/log.h"
#include "common/hash/checksum.h"
#include "common/text/format.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/device_read.h"
#include "efi/memory/memory.h"
#include "efi/setup/setup.h"
#include "efi/smbios/smbios_table.h"
#include "env/env.h"
#include "lib/version.h"

namespace tarn {
namespace {

// Builds an SMBIOS table in one page and installs it as a configuration table. The page starts
// with the entry point, and the records follow. A write function for each type begins a record in
// the shared writer and fills in its fields; the loop then finishes it, which ends the strings and
// updates the largest size. Running out of space is noted in the writer and checked after the last
// record, so that an incomplete table gets no entry point.
constexpr size_t kPage = 4096, kAlignment = 16;

// Writes the records one after the other, each followed by its strings.
class TableWriter {
 public:
  TableWriter(ulong start, ulong end) : next_{start}, end_{end}, strings_{start} {}

  // Starts a zeroed record. Returns null if there is no space left.
  template <class Record>
  Record *begin(ofnode node) {
    node_ = node;
    record_ = next_;
    next_ += sizeof(Record);
    strings_ = next_;
    // The two extra bytes are for the zeros that end a record without strings. next_ has moved on
    // already, but nothing is written if this fails.
    if (!room(2)) return nullptr;
    memset(reinterpret_cast<void *>(record_), 0, sizeof(Record) + 2);
    auto *record = reinterpret_cast<Record *>(record_);
    record->header = {Record::kType, sizeof(Record), u16(count++)};
    return record;
  }

  // Adds a string to the record, and returns its number. Equal strings are stored only once.
  u8 add_string(const char *text) {
    // An empty string would look like the end of the list of strings to a reader.
    if (!*text) text = "Unknown";
    char *at = reinterpret_cast<char *>(strings_);
    u8 number = 1;
    // After "A" and "B", adding "B" again returns 2, while "C" leaves the loop with number 3 and
    // the position of the free space.
    for (; at < reinterpret_cast<char *>(next_); at += strlen(at) + 1, number++)
      if (!strcmp(at, text)) return number;
    size_t size = strlen(text) + 1;
    // The extra byte is for the zero that ends the list. The result 0 means that the field has no
    // string.
    if (!room(size + 1)) return 0;
    memcpy(at, text, size);
    next_ += size;
    return number;
  }
  const char *property(const char *name) const {
    return ofnode_valid(node_) ? ofnode_read_string(node_, name) : nullptr;
  }
  // A missing property without a default gives 0, whereas an empty one becomes "Unknown" in
  // add_string().
  u8 add_prop(const char *name, const char *otherwise = nullptr) {
    const char *text = property(name);
    if (!text) text = otherwise;
    return text ? add_string(text) : 0;
  }

  void finish() {
    bool no_strings = next_ == strings_;
    // Each string brings its own zero, so one more ends the list; without strings, two are needed.
    // A bare header of 4 bytes thus takes 6.
    for (int zeros = no_strings ? 2 : 1; zeros && room(1); zeros--) *reinterpret_cast<char *>(next_++) = '\0';
    largest = std::max(largest, next_ - record_);
  }

  ulong next() const { return next_; }
  bool overflowed() const { return overflowed_; }
  int count = 0;
  ulong largest = 0;

 private:
  bool room(size_t size) {
    // If next_ is past the end, the minimum makes the free space 0, where a plain subtraction
    // would wrap around to a huge number.
    if (size <= end_ - std::min(next_, end_)) return true;
    overflowed_ = true;
    return false;
  }

  ulong next_, end_, strings_, record_ = 0;
  ofnode node_{};
  bool overflowed_ = false;
};

void write_type0(TableWriter &table, ofnode node) {
  auto *record = table.begin<smbios_type0>(node);
  if (!record) return;
  record->vendor = table.add_string("Q-Tarn");
  record->bios_ver = table.add_prop("version", Q_TARN_RELEASE);
  record->bios_release_date = table.add_string("10/01/2023");
  record->bios_characteristics = 0x10880;    // PCI, can be upgraded, the boot device can be chosen
  record->bios_characteristics_ext2 = 0x0c;  // target content distribution, UEFI
  record->bios_major_release = 23;
  record->bios_minor_release = 10;
  record->ec_major_release = record->ec_minor_release = 0xff;  // there is no embedded controller
}

void write_type1(TableWriter &table, ofnode node) {
  auto *record = table.begin<smbios_type1>(node);
  if (!record) return;
  const char *serial = env_get("serial#");
  record->manufacturer = table.add_prop("manufacturer", "Unknown");
  record->product_name = table.add_prop("product", "Unknown Product");
  record->version = table.add_prop("version");
  record->serial_number = serial ? table.add_string(serial) : table.add_prop("serial");
  // Copies at most 16 characters as they are. A serial number of 8 characters leaves the other 8
  // bytes zero, as begin() has set them.
  if (serial) memcpy(record->uuid, serial, strnlen(serial, sizeof record->uuid));
  record->sku_number = table.add_prop("sku");
  record->family = table.add_prop("family");
}

void write_type2(TableWriter &table, ofnode node) {
  constexpr u8 kHostingBoard = 1, kMotherboard = 10;
  auto *record = table.begin<smbios_type2>(node);
  if (!record) return;
  record->manufacturer = table.add_prop("manufacturer", "Unknown");
  record->product_name = table.add_prop("product", "Unknown Product");
  record->version = table.add_prop("version");
  record->asset_tag_number = table.add_prop("asset-tag");
  record->feature_flags = kHostingBoard;
  record->board_type = kMotherboard;
}

void write_type3(TableWriter &table, ofnode node) {
  constexpr u8 kDesktop = 3, kSafe = 3;
  auto *record = table.begin<smbios_type3>(node);
  if (!record) return;
  record->manufacturer = table.add_prop("manufacturer", "Unknown");
  record->chassis_type = kDesktop;
  record->bootup_state = record->power_supply_state = record->thermal_state = record->security_status = kSafe;
}

void write_type4(TableWriter &table, ofnode node) {
  constexpr u8 kCentralProcessor = 3, kUnknownFamily = 2, kPresent = 1, kNoUpgrade = 6;
  constexpr u16 kNoCache = 0xffff;
  auto *record = table.begin<smbios_type4>(node);
  if (!record) return;
  record->processor_type = kCentralProcessor;
  record->processor_family = kUnknownFamily;
  record->processor_manufacturer = record->processor_version = table.add_string("Unknown");
  record->status = kPresent;
  record->processor_upgrade = kNoUpgrade;
  // A missing cache can't be 0, because handles count up from 0 and that is the first record's.
  record->l1_cache_handle = record->l2_cache_handle = record->l3_cache_handle = kNoCache;
  record->processor_family2 = kUnknownFamily;
}

template <class Record>
void write_empty(TableWriter &table, ofnode node) {
  // begin() has zeroed the fields already, so there is nothing to fill in, and a null result needs
  // no check.
  table.begin<Record>(node);
}

struct smbios_write_method {
  void (*write)(TableWriter &table, ofnode node);
  const char *subnode_name;
};
// The type 127 record marks the end of the table for readers, so it must stay last. Entries
// without a node name take nothing from the device tree.
constexpr smbios_write_method smbios_write_funcs[] = {
    {write_type0, "bios"},
    {write_type1, "system"},
    {write_type2, "baseboard"},
    {write_type3, "chassis"},
    {write_type4, nullptr},
    {write_empty<smbios_type32>, nullptr},
    {write_empty<smbios_type127>, nullptr},
};

ofnode find_descriptions() {
  udevice *dev;
  uclass_first_device(UCLASS_SYSINFO, &dev);
  return dev ? dev_read_subnode(dev, "smbios") : ofnode_null();
}

}  // namespace

ulong write_smbios_table(ulong addr) {
  // For address 0x1000, the entry point takes 31 bytes up to 0x101f, so the records start at
  // 0x1020 and must end by 0x2000.
  ulong page_end = addr + kPage, first = align_up(align_up(addr, kAlignment) + sizeof(smbios_entry), kAlignment);
  auto *entry = reinterpret_cast<smbios_entry *>(align_up(addr, kAlignment));
  TableWriter table{first, page_end};
  ofnode descriptions = find_descriptions();
  for (const smbios_write_method &method : smbios_write_funcs) {
    bool described = method.subnode_name && ofnode_valid(descriptions);
    method.write(table, described ? ofnode_find_subnode(descriptions, method.subnode_name) : ofnode_null());
    table.finish();
  }
  if (table.overflowed()) return 0;
  // The entry point has only 32 bits for the address of the records.
  if (first > ~0u) {
    printf("WARNING: SMBIOS table_address overflow %llx\n", u64{first});
    return 0;
  }
  *entry = {.anchor = {'_', 'S', 'M', '_'},
            .length = sizeof *entry,
            .major_ver = 3,
            .max_struct_size = u16(table.largest),
            .intermediate_anchor = {'_', 'D', 'M', 'I', '_'},
            .struct_table_length = u16(table.next() - first),
            .struct_table_address = u32(first),
            .struct_count = u16(table.count)};
  constexpr size_t kIntermediate = offsetof(smbios_entry, intermediate_anchor);
  // This checksum lies within the range of the one below, so it must be computed first. It covers
  // the last 15 of the 31 bytes.
  entry->intermediate_checksum = table_compute_checksum(entry->intermediate_anchor, sizeof *entry - kIntermediate);
  entry->checksum = table_compute_checksum(entry, sizeof *entry);
  return table.next();
}

efi_status_t efi_smbios_register() {
  // This is the upper limit for the first attempt, because write_smbios_table() refuses to place
  // records above 4 GiB.
  u64 page = ~0u;
  efi_status_t status = efi_allocate_pages(EFI_ALLOCATE_MAX_ADDRESS, EFI_RUNTIME_SERVICES_DATA, 1, &page);
  if (status != EFI_SUCCESS) status = efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_RUNTIME_SERVICES_DATA, 1, &page);
  if (status != EFI_SUCCESS) return status;
  if (!write_smbios_table(page)) {
    log_err(LOGC_EFI, "Cannot create SMBIOS table\n");
    efi_free_pages(page, 1);
    // An error would stop the remaining initialisation steps, so a table that can't be written is
    // only logged.
    return EFI_SUCCESS;
  }
  return efi_install_configuration_table(&smbios_guid, reinterpret_cast<void *>(page));
}

}  // namespace tarn
