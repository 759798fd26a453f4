/*
 * Gives the units small steps that work through the tables in `efi_st`, which has to be filled in
 * before most of them are called. Leaving the boot services builds on the memory map helper,
 * because the firmware accepts only the key of the current map.
 */
#include "efi/image/image.h"
#include "efi/selftest/unit_test.h"

namespace tarn {

int efi_st_nothing_to_do() { return 0; }

void efi_st_notify(efi_event *, void *context) {
  if (context) ++*static_cast<u32 *>(context);
}

// Polls until a key arrives. Only the character is returned, so keys that have just a scan code
// can't be told apart.
char16_t efi_st_get_key() {
  efi_input_key key{};
  while (efi_st.con_in->read_key_stroke(efi_st.con_in, &key) == EFI_NOT_READY) {
  }
  return key.unicode_char;
}

// Bytes from 0x80 on compare as 128 to 255, not as negative numbers. "ab" against "a" gives 98,
// the code of the extra 'b'.
int efi_st_strcmp_16_8(const char16_t *buf1, const char *buf2) {
  for (;; ++buf1, ++buf2) {
    if (*buf1 != u8(*buf2)) return int(*buf1) - u8(*buf2);
    if (!*buf1) return 0;
  }
}

void *efi_st_get_config_table(const efi_guid_t &guid) {
  for (const efi_configuration_table &entry : std::span{efi_st.system->tables, efi_st.system->nr_tables}) {
    if (entry.guid == guid) return entry.table;
  }
  return nullptr;
}

int efi_st_get_memory_map(MemoryMap &map, size_t more_descriptors) {
  map = {};
  // With a size of 0 the call can only fail, but it reports the size needed.
  efi_status_t status = efi_st.boot->get_memory_map(&map.size, nullptr, &map.key, &map.descriptor_size, &map.version);
  if (status != EFI_BUFFER_TOO_SMALL) return efi_st_error("GetMemoryMap did not return EFI_BUFFER_TOO_SMALL\n");
  map.size += more_descriptors * sizeof(efi_mem_desc);
  void *buffer;
  if (efi_st.boot->allocate_pool(EFI_BOOT_SERVICES_DATA, map.size, &buffer))
    return efi_st_error("AllocatePool did not return EFI_SUCCESS\n");
  map.descriptors = static_cast<efi_mem_desc *>(buffer);
  if (efi_st.boot->get_memory_map(&map.size, map.descriptors, &map.key, &map.descriptor_size, &map.version))
    return efi_st_error("GetMemoryMap did not return EFI_SUCCESS\n");
  return 0;
}

void efi_st_exit_boot_services() {
  efi_st_keep_devices = true;  // the summary is still to be printed on the console
  MemoryMap map;
  if (efi_st_get_memory_map(map, 1)) return;
  // An allocation between the two calls would make the map's key invalid.
  if (efi_st.boot->exit_boot_services(efi_st.image, map.key)) {
    efi_st_error("ExitBootServices did not return EFI_SUCCESS\n");
    return;
  }
  efi_st_printc(EFI_WHITE, "\nBoot services terminated\n");
}

}  // namespace tarn
