// The strings in the database, as a protocol for looking them up and changing them.
#include <cstring>

#include "common/text/charset.h"
#include "efi/core/bracket.h"
#include "efi/hii/hii.h"
#include "efi/hii/package_list.h"

namespace tarn {
namespace {

using Strings = const efi_hii_string_protocol;
// String IDs are 16 bits wide, while a package list counts them in 32 bits. Past this limit the
// cast in new_string would turn 0x10000 into 0, which get_string and set_string reject.
constexpr u32 kLastStringId = 0xffff;

// The languages of a package list share one counter for IDs, but the text is stored only for the
// given language. A translation is added under the same ID with set_string.
efi_status_t new_string(Strings *, efi_hii_handle_t package_list, efi_string_id_t *string_id, const u8 *language,
                        const char16_t *, const char16_t *string, const efi_font_info *) {
  if (!efi_hii_packagelist_exists(package_list)) return EFI_NOT_FOUND;
  if (!string_id || !language || !string) return EFI_INVALID_PARAMETER;
  efi_string_table *table = package_list->find_table(language);
  if (!table) return EFI_NOT_FOUND;
  if (package_list->max_string_id >= kLastStringId) return EFI_OUT_OF_RESOURCES;
  // The counter advances before the text is stored, so the ID is used up even if memory runs out.
  u32 id = ++package_list->max_string_id;
  if (!table->set(id, string)) return EFI_OUT_OF_RESOURCES;
  *string_id = efi_string_id_t(id);
  return EFI_SUCCESS;
}

efi_status_t get_string(Strings *, const u8 *language, efi_hii_handle_t package_list, efi_string_id_t id,
                        char16_t *string, size_t *size, efi_font_info **) {
  if (!efi_hii_packagelist_exists(package_list)) return EFI_NOT_FOUND;
  if (!language || !size || (*size && !string)) return EFI_INVALID_PARAMETER;
  const efi_string_table *table = package_list->find_table(language);
  // ID 0 must be excluded before the subtraction. ID 3 reads strings[2], and an entry may be null
  // if the ID has no text in this language.
  const char16_t *text = table && id && id <= table->nstrings ? table->strings[id - 1u] : nullptr;
  if (!text) return EFI_NOT_FOUND;
  size_t needed = u16_strsize(text);
  // Compared before the caller's size is overwritten. Sizes are in bytes and include the
  // terminator, so "Hi" needs 6. Size 0 with a null buffer asks for the size, and never reaches
  // the memcpy.
  bool fits = *size >= needed;
  *size = needed;
  if (!fits) return EFI_BUFFER_TOO_SMALL;
  memcpy(string, text, needed);
  return EFI_SUCCESS;
}

efi_status_t set_string(Strings *, efi_hii_handle_t package_list, efi_string_id_t id, const u8 *language,
                        const char16_t *string, const efi_font_info *) {
  // The ID must be within the range already counted for the package list, though this language may
  // have no text for it yet.
  if (!efi_hii_packagelist_exists(package_list) || !id || id > package_list->max_string_id) return EFI_NOT_FOUND;
  if (!string || !language) return EFI_INVALID_PARAMETER;
  efi_string_table *table = package_list->find_table(language);
  if (!table) return EFI_NOT_FOUND;
  return table->set(id, string) ? EFI_SUCCESS : EFI_OUT_OF_RESOURCES;
}

efi_status_t get_languages(Strings *, efi_hii_handle_t package_list, u8 *languages, size_t *size) {
  if (!efi_hii_packagelist_exists(package_list)) return EFI_NOT_FOUND;
  if (!size || (*size && !languages)) return EFI_INVALID_PARAMETER;
  auto tables = list_range<&efi_string_table::link>(&package_list->string_tables);
  size_t needed = 0;
  // The extra byte is for the separator, or for the terminator after the last language: "en" and
  // "fr" need 3 + 3 = 6 bytes.
  for (const efi_string_table &table : tables) needed += strlen(table.language.get()) + 1;
  // Without any language the result is an empty string, which still takes one byte.
  if (*size < std::max<size_t>(needed, 1)) {
    *size = std::max<size_t>(needed, 1);
    return EFI_BUFFER_TOO_SMALL;
  }
  char *end = reinterpret_cast<char *>(languages);
  *end = '\0';
  for (const efi_string_table &table : tables) {
    // The semicolon replaces the terminator that the previous strcpy has written.
    if (end != reinterpret_cast<char *>(languages)) *end++ = ';';
    strcpy(end, table.language.get());
    end += strlen(end);
  }
  return EFI_SUCCESS;
}

efi_status_t get_secondary_languages(Strings *, efi_hii_handle_t package_list, const u8 *primary_language,
                                     u8 *secondary_languages, size_t *size) {
  if (!efi_hii_packagelist_exists(package_list)) return EFI_NOT_FOUND;
  if (!primary_language || !size || (*size && !secondary_languages)) return EFI_INVALID_PARAMETER;
  // No secondary languages are reported, so the result only tells whether the primary language is
  // known.
  return package_list->find_table(primary_language) ? EFI_NOT_FOUND : EFI_INVALID_LANGUAGE;
}

}  // namespace

constinit const efi_hii_string_protocol efi_hii_string = {efi_service<new_string>, efi_service<get_string>,
                                                          efi_service<set_string>, efi_service<get_languages>,
                                                          efi_service<get_secondary_languages>};

}  // namespace tarn
