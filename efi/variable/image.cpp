/*
 * Turns the variables of the store into one checksummed block of memory, and adds the variables of
 * such a block to the store again. efi_var_collect copies the matching entries first and fills in
 * the header last, because length and checksum depend on what was copied. In the other direction,
 * efi_var_whole_image must accept the block before VariableEntries walks over it, as that walk
 * checks no bounds. Each entry then has to pass the checks on its origin, its name and its
 * attributes before it is inserted. The store must be initialised before either direction is used.
 */
#include "efi/variable/image.h"

#include <algorithm>
#include <optional>

#include "board/firmware_images.h"
#include "common/console/log.h"
#include "common/hash/checksum.h"
#include "common/heap/owner.h"
#include "common/text/charset.h"
#include "efi/api/capsule.h"
#include "efi/security/auth_variable.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

// Variables with this GUID are refused whatever their name is.
constexpr efi_guid_t shim_lock_guid = "605dab50-e046-4300-abb6-3dd810dd8b23"_guid;

// Covers the entries but not the header. The length must be at least the size of the header, or
// the subtraction wraps around.
u32 contents_crc(const efi_var_file *image) {
  return crc32(0, reinterpret_cast<const u8 *>(image->var), image->length - sizeof(efi_var_file));
}

// Variables that the firmware sets itself at each start.
struct OwnVariable {
  const char16_t *name;
  efi_guid_t guid;
};
constexpr OwnVariable own_variables[] = {
    {u"SecureBoot", efi_global_variable_guid},       {u"SetupMode", efi_global_variable_guid},
    {u"VendorKeys", efi_global_variable_guid},       {u"PlatformLangCodes", efi_global_variable_guid},
    {u"SignatureSupport", efi_global_variable_guid}, {u"OsIndicationsSupported", efi_global_variable_guid},
    {u"BootCurrent", efi_global_variable_guid},      {u"CapsuleMax", efi_guid_capsule_report},
};

// Returns the attributes of a variable in the file, or nothing if they are invalid: code that reads variables relies on
// valid ones. Only capsule reports, and variables with the GUID of a firmware image, can be read-only.
std::optional<u32> believable_attributes(const efi_var_entry &entry) {
  constexpr u32 kPossible =
      kLastingVariable | EFI_VARIABLE_HARDWARE_ERROR_RECORD | EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS;
  // The read-only bit is set aside before the check, so it alone doesn't make an entry invalid. On
  // variables that don't belong to the firmware it is dropped, and they become writable.
  u32 attributes = entry.attr & ~EFI_VARIABLE_READ_ONLY;
  if (attributes & ~kPossible || efi_check_variable_attributes(attributes) != EFI_SUCCESS) return std::nullopt;
  std::span images{update_info.images, size_t(update_info.num_images)};
  bool of_firmware =
      entry.guid == efi_guid_capsule_report ||
      std::ranges::any_of(images, [&](const efi_fw_image &image) { return image.image_type_id == entry.guid; });
  return of_firmware ? entry.attr : attributes;
}

// Keeps the time stamp of the entry, since later signed changes are compared with it. The value is
// passed as the first of two pieces, and the second is empty.
bool restore(const efi_var_entry &entry) {
  auto attributes = believable_attributes(entry);
  return attributes && efi_var_mem_ins(entry.name, &entry.guid, *attributes, entry.length, efi_var_data(&entry), 0,
                                       nullptr, entry.time, kOwnVariablesEnd) == EFI_SUCCESS;
}

// Skips an entry. Returns false if it is incomplete.
bool skip_entry(Reader &in) {
  // Only the address is formed here. The fields are read after the skips have shown that they lie
  // inside the image.
  const auto *entry = reinterpret_cast<const efi_var_entry *>(in.rest().data());
  if (!in.skip(sizeof(efi_var_entry))) return false;
  // At the end of the data, take returns an empty optional, which also differs from the
  // terminator. The loop body then reports the entry as incomplete.
  for (auto unit = in.take<char16_t>(); unit != u'\0'; unit = in.take<char16_t>())
    if (!unit) return false;
  return in.skip(entry->length);
}

}  // namespace

const efi_var_file *efi_var_whole_image(ByteView image) {
  auto *header = reinterpret_cast<const efi_var_file *>(image.data());
  // The order matters: the size is checked before any field is read, and the length before the
  // checksum, which reads as many bytes as the length says.
  if (image.size() < sizeof *header || header->length != image.size() || header->reserved ||
      header->magic != EFI_VAR_FILE_MAGIC || header->crc32 != contents_crc(header))
    return nullptr;
  Reader in{image};
  (void)in.skip(sizeof *header);  // the size was checked above
  // A matching checksum doesn't prove that the entries fit, so each one is walked once. An entry
  // that ends at position 61 is followed by 3 bytes of padding, up to 64.
  while (in.left()) {
    if (!skip_entry(in)) return nullptr;
    // Skips the padding, but never more than what is left.
    (void)in.skip(std::min(in.left(), align_up(in.position(), 8) - in.position()));
  }
  return header;
}

bool efi_var_may_come_from_file(const efi_var_entry &entry) {
  return entry.attr & EFI_VARIABLE_NON_VOLATILE && entry.guid != shim_lock_guid &&
         efi_auth_var_get_type(entry.name, &entry.guid) == EFI_AUTH_VAR_NONE &&
         std::ranges::none_of(own_variables, [&](const OwnVariable &own) {
           // Name and GUID must both match: the same name under another GUID is a different
           // variable.
           return own.guid == entry.guid && !u16_strcmp(own.name, entry.name);
         });
}

efi_status_t efi_var_collect(efi_var_file **bufp, size_t *lenp, u32 check_attr_mask) {
  // Zeroed memory gives the skipped padding a fixed value, so equal variables in equal order give
  // the same checksum.
  HeapPtr<efi_var_file> image{static_cast<efi_var_file *>(calloc(1, EFI_VAR_BUF_SIZE))};
  if (!image) return EFI_OUT_OF_RESOURCES;
  Writer out{bytes_at(image.get(), EFI_VAR_BUF_SIZE)};
  (void)out.skip(sizeof(efi_var_file));  // the buffer is large enough
  for (const efi_var_entry &entry : VariableEntries{efi_var_buf}) {
    // All bits of the mask must be set. A mask of 0 selects every variable.
    if ((entry.attr & check_attr_mask) != check_attr_mask) continue;
    const auto *end = static_cast<const u8 *>(efi_var_data(&entry)) + entry.length;
    if (!out.put_bytes(&entry, size_t(end - reinterpret_cast<const u8 *>(&entry)))) return EFI_BUFFER_TOO_SMALL;
    (void)out.skip(align_up(out.position(), 8) - out.position());  // the buffer's size is a multiple of 8
  }
  image->magic = EFI_VAR_FILE_MAGIC;
  image->length = u32(out.position());
  // Must follow the assignment of the length, which contents_crc reads.
  image->crc32 = contents_crc(image.get());
  *lenp = image->length;
  *bufp = image.release();
  return EFI_SUCCESS;
}

efi_status_t efi_var_restore(ByteView image, bool safe) {
  const efi_var_file *file = efi_var_whole_image(image);
  if (!file) {
    log_err(LOGC_EFI, "Invalid EFI variables file\n");
    return EFI_INVALID_PARAMETER;
  }
  for (const efi_var_entry &entry : VariableEntries{file}) {
    // With `safe`, only this check is left out; restore still checks the attributes.
    if (!safe && !efi_var_may_come_from_file(entry)) continue;
    // Variables in the store take precedence. If an image has the same variable twice, the first
    // one that can be inserted wins.
    if (!entry.length || !*entry.name || efi_var_mem_find(&entry.guid, entry.name, nullptr)) continue;
    if (!restore(entry)) log_err(LOGC_EFI, "Failed to set EFI variable %ls\n", entry.name);
  }
  return EFI_SUCCESS;
}

}  // namespace tarn
