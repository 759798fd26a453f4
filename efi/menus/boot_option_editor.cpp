// Adding and changing a boot option: its description, the program, a RAM disk and data for the program.
#include <algorithm>
#include <cstring>

#include "common/text/charset.h"
#include "common/text/format.h"
#include "efi/api/image.h"
#include "efi/api/signature.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/boot_manager/initrd.h"
#include "efi/console/console.h"
#include "efi/device_path/device_path.h"
#include "efi/device_path/path_writer.h"
#include "efi/disk/disk.h"
#include "efi/menus/file_browser.h"
#include "efi/menus/menu.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

constexpr size_t kDescriptionSize = 32, kOptionalDataSize = 64;  // UTF-16 units, with the terminator

struct eficonfig_boot_option {
  eficonfig_select_file_info file_info, initrd_info;
  char16_t description[kDescriptionSize], optional_data[kOptionalDataSize];
};

void copy_text(char16_t *to, const char16_t *from, size_t room) {
  size_t length = u16_strnlen(from, room - 1);
  std::copy_n(from, length, to);
  to[length] = 0;
}

// --- From and to the stored form ---

efi_status_t fill_file_info(const efi_device_path *dp, eficonfig_select_file_info *info) {
  PoolPtr<efi_device_path> file;
  if (efi_status_t status = efi_dp_split_file_path(dp, info->dp_volume.out(), file.out())) return status;
  if (!file) return EFI_SUCCESS;  // the option names a device only
  PoolPtr<char16_t> text{efi_dp_str(file.get())};
  if (!text) return EFI_OUT_OF_RESOURCES;
  copy_text(info->current_path, text.get() + (text[0] == '/'), EFICONFIG_FILE_PATH_MAX);
  return EFI_SUCCESS;
}

efi_status_t decode(const StoredOption &stored, eficonfig_boot_option *bo) {
  const efi_load_option &option = stored.option;
  if (!option.label) return EFI_INVALID_PARAMETER;
  copy_text(bo->description, option.label, kDescriptionSize);
  if (efi_status_t status = fill_file_info(option.file_path, &bo->file_info)) return status;
  PoolPtr<efi_device_path> initrd{efi_dp_from_lo(&option, &efi_lf2_initrd_guid)};
  if (initrd)
    if (efi_status_t status = fill_file_info(initrd.get(), &bo->initrd_info)) return status;
  size_t size = std::min(stored.optional_size, (kOptionalDataSize - 1) * sizeof(char16_t));
  if (option.optional_data) memcpy(bo->optional_data, option.optional_data, size);
  return EFI_SUCCESS;
}

PoolPtr<efi_device_path> eficonfig_create_device_path(const eficonfig_select_file_info &info) {
  PoolPtr<efi_device_path> file{make_path([&](PathWriter &path) {
    size_t size = u16_strsize(info.current_path);
    efi_device_path node = {DEVICE_PATH_TYPE_MEDIA_DEVICE, DEVICE_PATH_SUB_TYPE_FILE_PATH, u16(sizeof node + size)};
    path.bytes(&node, sizeof node);
    path.bytes(info.current_path, size);
    path.end();
  })};
  return PoolPtr<efi_device_path>{file ? efi_dp_append(info.dp_volume.get(), file.get()) : nullptr};
}

efi_status_t save(const char16_t *name, eficonfig_boot_option *bo) {
  PoolPtr<efi_device_path> paths = eficonfig_create_device_path(bo->file_info);
  size_t length = paths ? efi_dp_size(paths.get()) + sizeof(efi_device_path) : 0;
  if (paths && bo->initrd_info.dp_volume) {
    PoolPtr<efi_device_path> file = eficonfig_create_device_path(bo->initrd_info);
    PoolPtr<efi_device_path> initrd{file ? efi_initrd_option_path(file.get()) : nullptr};
    if (!initrd) return EFI_OUT_OF_RESOURCES;
    length += efi_dp_size(initrd.get()) + sizeof(efi_device_path);
    paths = PoolPtr<efi_device_path>{efi_dp_concat(paths.get(), initrd.get())};
  }
  HeapPtr<char> data{utf16_utf8_strdup(bo->optional_data)};
  if (!paths || !data) return EFI_OUT_OF_RESOURCES;
  efi_load_option option = {.attributes = LOAD_OPTION_ACTIVE,
                            .file_path_length = u16(length),
                            .label = bo->description,
                            .file_path = paths.get(),
                            .optional_data = *data.get() ? reinterpret_cast<u8 *>(data.get()) : nullptr};
  u8 *value = nullptr;
  size_t size = efi_serialize_load_option(&option, &value);
  HeapPtr<u8> owned{value};
  if (!size) return EFI_INVALID_PARAMETER;
  return efi_set_variable_int(name, &efi_global_variable_guid, kLastingVariable, size, value, true);
}

// --- The screen ---

// Lets the user enter a new text. ESC keeps the old one.
void handle_user_input(char16_t *text, size_t size, int cursor_column, const char *message) {
  char16_t entered[kOptionalDataSize] = {};
  printf("\x1b[2J\x1b[%d;%dH%s\x1b[%d;%dH  Press ENTER to complete, ESC to quit", 0, 1, message, 8, 1);
  if (efi_console_get_u16_string(eficonfig_input(), entered, size, nullptr, 4, cursor_column) == EFI_SUCCESS)
    copy_text(text, entered, size);
}

bool add_text(Menu *menu, const char *title, const char16_t *text, u32 value) {
  char line[256];
  snprintf(line, sizeof line, "%s%ls", title, text);
  return menu->add(line, value);
}

bool add_file(Menu *menu, const char *title, const eficonfig_select_file_info &info, u32 value) {
  char volume[512] = {}, line[sizeof volume + 3 * EFICONFIG_FILE_PATH_MAX + 32];
  efi_device_path *dp = info.dp_volume.get();
  efi_handle_t handle = dp ? efi_dp_find_obj(dp, nullptr, nullptr) : nullptr;
  if (handle) (void)efi_disk_get_device_name(handle, volume, sizeof volume);  // some disks have no name
  else if (dp) snprintf(volume, sizeof volume, "%pD", dp);
  bool separate = *info.current_path && *info.current_path != '/';
  snprintf(line, sizeof line, "%s%s%s%ls", title, volume, separate ? "/" : "", info.current_path);
  return menu->add(line, value);
}

void show_file_option(eficonfig_select_file_info *info) {
  enum { kSelect, kClear };
  Menu menu{"  ** Update File **"};
  if (!menu.add("Select File", kSelect) || !menu.add("Clear", kClear) || !menu.add("Quit")) return;
  std::optional<u32> chosen = menu.choose();
  if (chosen == u32{kSelect}) {
    (void)eficonfig_process_select_file(info);  // if the user selects no file, the old one is kept
  } else if (chosen == u32{kClear}) {
    info->dp_volume.reset();
    *info->current_path = 0;
  }
}

bool is_complete(const eficonfig_boot_option &bo) {
  if (!*bo.description) eficonfig_print_msg("Boot Description is empty!");
  else if (!*bo.file_info.current_path) eficonfig_print_msg("File is not selected!");
  else return true;
  return false;
}

// Returns EFI_SUCCESS if the option is to be saved, or EFI_ABORTED if the user quits.
efi_status_t show_edit_boot_option(eficonfig_boot_option *bo, const char *header) {
  enum { kDescription, kFile, kInitrd, kOptionalData, kSave };
  while (true) {
    Menu menu{header};
    if (!add_text(&menu, "Description: ", bo->description, kDescription) ||
        !add_file(&menu, "File: ", bo->file_info, kFile) ||
        !add_file(&menu, "Initrd File: ", bo->initrd_info, kInitrd) ||
        !add_text(&menu, "Optional Data: ", bo->optional_data, kOptionalData) || !menu.add("Save", kSave) ||
        !menu.add("Quit"))
      return EFI_OUT_OF_RESOURCES;
    std::optional<u32> chosen = menu.choose();
    if (!chosen) return EFI_ABORTED;
    switch (*chosen) {
      case kDescription:
        handle_user_input(bo->description, kDescriptionSize, 22, "\n  ** Edit Description **\n\n  enter description: ");
        break;
      case kFile: show_file_option(&bo->file_info); break;
      case kInitrd: show_file_option(&bo->initrd_info); break;
      case kOptionalData:
        handle_user_input(bo->optional_data, kOptionalDataSize, 24,
                          "\n  ** Edit Optional Data **\n\n  enter optional data:");
        break;
      default:
        if (is_complete(*bo)) return EFI_SUCCESS;
    }
  }
}

// `stored` is the existing option, or null for a new one.
efi_status_t eficonfig_edit_boot_option(const char16_t *name, const StoredOption *stored, const char *header) {
  auto bo = ObjectPtr<eficonfig_boot_option>::create();
  if (!bo) return EFI_OUT_OF_RESOURCES;
  if (stored)
    if (efi_status_t status = decode(*stored, bo.get())) return status;
  efi_status_t status = show_edit_boot_option(bo.get(), header);
  return status == EFI_SUCCESS ? save(name, bo.get()) : status;
}

}  // namespace

efi_status_t eficonfig_process_add_boot_option() {
  OptionName name;
  uint index;
  if (efi_status_t status = efi_bootmgr_get_unused_bootoption(name, sizeof name, &index)) return status;
  efi_status_t status = eficonfig_edit_boot_option(name, nullptr, "  ** Add Boot Option ** ");
  if (status == EFI_ABORTED) return EFI_SUCCESS;
  return status == EFI_SUCCESS ? efi_bootmgr_append_bootorder(u16(index)) : status;
}

efi_status_t eficonfig_process_edit_boot_option() {
  while (true) {
    u16 index;
    efi_status_t status = eficonfig_show_boot_selection(&index);
    if (status != EFI_SUCCESS) return status == EFI_ABORTED ? EFI_SUCCESS : status;
    OptionName name;
    efi_create_indexed_name(name, sizeof name, "Boot", index);
    StoredOption stored = efi_read_boot_option(name);
    if (stored.status != EFI_SUCCESS) return stored.status;
    status = eficonfig_edit_boot_option(name, &stored, "  ** Edit Boot Option ** ");
    if (status != EFI_SUCCESS && status != EFI_ABORTED) return status;
  }
}

}  // namespace tarn
