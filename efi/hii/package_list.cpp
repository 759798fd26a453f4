// Parses package lists, and stores their strings, keyboard layouts and GUIDs.
#include "efi/hii/package_list.h"

#include <algorithm>
#include <cstring>

#include "common/text/charset.h"

namespace tarn {
namespace {

// Turns raw package lists into linked objects, and frees them again. add_packages() and
// remove_replaced_packages() share one walk, for_each_package(), which checks the framing and
// hands each package to a visitor. Strings, GUIDs and keyboard packages hang off their
// efi_hii_packagelist, while each keyboard layout is also on the global efi_keyboard_layout_list
// and has to leave both lists before it is freed. A failing package leaves nothing of itself
// behind, but those added before it stay until the caller removes them.
template <class T, list_head T::*link>
void free_all(list_head *list) {
  while (!list_empty(list)) {
    T *entry = container_of<link>(list->next);
    list_del(&(entry->*link));
    ObjectPtr<T>{entry};
  }
}

// --- Strings ---

struct StringBlocks {
  Reader reader;
  // Returns the next string, or nothing at the end. Sets `*malformed` if there is anything else.
  std::optional<ByteView> next(bool *malformed) {
    // Running out of bytes ends the strings just as an end block does. In both cases `*malformed`
    // is left as it was, so the caller has to initialise it if it wants to read it.
    std::optional<u8> type = reader.take<u8>();
    if (!type || *type == EFI_HII_SIBT_END) return {};
    ByteView rest = reader.rest();
    // Bytes before the terminator. "Hi" takes 4, and the returned view has 6, with the terminator.
    // If there is no terminator, the loop stops at the end of the data, and skipping `size + 2`
    // bytes fails, which makes the block malformed.
    size_t size = 0;
    while (size + 2 <= rest.size() && (rest[size] != std::byte{} || rest[size + 1] != std::byte{})) size += 2;
    *malformed = *type != EFI_HII_SIBT_STRING_UCS2 || !reader.skip(size + 2);
    if (*malformed) return {};
    return rest.first(size + 2);
  }
};

// Strings in packages are unaligned.
HeapPtr<char16_t> copy_text(ByteView text) {
  // The view already includes the terminator, so no extra character is needed.
  auto copy = HeapPtr<char16_t>::zeroed(text.size() / 2);
  if (copy) memcpy(copy.get(), text.data(), text.size());
  return copy;
}

// Takes the blocks by value, so the caller's reader stays at the first string for a second pass.
efi_status_t count_texts(StringBlocks blocks, u32 *count) {
  bool malformed = false;
  for (*count = 0; blocks.next(&malformed);) ++*count;
  return malformed ? EFI_INVALID_PARAMETER : EFI_SUCCESS;
}

efi_status_t add_strings_package(efi_hii_packagelist *hii, ByteView package) {
  Reader reader{package};
  auto header = reader.take<efi_hii_strings_package>();
  std::optional<std::string_view> language = header ? reader.take_string() : std::nullopt;
  // A second reader from the start, because string_info_offset counts from the beginning of the
  // package and not from the end of the language tag.
  Reader texts{package};
  if (!language || !texts.skip(header->string_info_offset)) return EFI_INVALID_PARAMETER;
  u32 count;
  if (efi_status_t status = count_texts({texts}, &count)) return status;

  auto table = ObjectPtr<efi_string_table>::create();
  // The extra zeroed byte terminates the language tag, which is copied without a terminator below.
  if (!table || !table->grow(count) || !(table->language = HeapPtr<char>::zeroed(language->size() + 1)))
    return EFI_OUT_OF_RESOURCES;
  language->copy(table->language.get(), language->size());
  table->language_name = header->language_name;
  bool malformed;
  StringBlocks blocks{texts};
  for (u32 i = 0; i < count; i++) {
    // count_texts() has already gone through the same bytes without an error, so there is a string
    // for each `i`. If a copy fails, the table's destructor frees the earlier ones; the remaining
    // slots are null.
    table->strings[i] = copy_text(*blocks.next(&malformed)).release();
    if (!table->strings[i]) return EFI_OUT_OF_RESOURCES;
  }
  // String numbers start at 1, so the count is also the highest number in this table. The maximum
  // never goes down here, even if the new table is shorter.
  hii->max_string_id = std::max(hii->max_string_id, count);
  list_add(&table.release()->link, &hii->string_tables);  // found before older ones of the same language
  return EFI_SUCCESS;
}

// --- GUIDs and keyboards ---

efi_status_t add_guid_package(efi_hii_packagelist *hii, ByteView package) {
  auto header = Reader{package}.take<efi_hii_guid_package>();
  if (!header) return EFI_INVALID_PARAMETER;
  auto data = HeapPtr<efi_guid_data>::zeroed();
  if (!data) return EFI_OUT_OF_RESOURCES;
  // Only the header is kept, not the data that follows it in the package.
  data->package = *header;
  list_add_tail(&data.release()->link, &hii->guid_list);
  return EFI_SUCCESS;
}

void remove_keyboard_package(efi_keyboard_package_data *package) {
  while (!list_empty(&package->keyboard_layout_list)) {
    auto *layout = container_of<&efi_keyboard_layout_data::link>(package->keyboard_layout_list.next);
    list_del(&layout->link);
    // The global list would otherwise keep pointing to freed memory.
    list_del(&layout->link_sys);
    free(layout);
  }
  list_del(&package->link);
  free(package);
}

efi_status_t add_layout(efi_keyboard_package_data *package, Reader *reader) {
  // Reads the header through a copy of the reader, because layout_length includes the header, and
  // the whole layout is taken in one piece afterwards.
  auto header = Reader{*reader}.take<efi_hii_keyboard_layout>();
  if (!header || header->layout_length < sizeof *header) return EFI_INVALID_PARAMETER;
  std::optional<ByteView> bytes = reader->take(header->layout_length);
  if (!bytes) return EFI_INVALID_PARAMETER;
  // One block holds the links and, after them, the layout with its variable length, so a single
  // free() releases both.
  auto *layout = static_cast<efi_keyboard_layout_data *>(calloc(1, sizeof(efi_keyboard_layout_data) + bytes->size()));
  if (!layout) return EFI_OUT_OF_RESOURCES;
  memcpy(static_cast<void *>(layout->layout()), bytes->data(), bytes->size());
  list_add_tail(&layout->link, &package->keyboard_layout_list);
  list_add_tail(&layout->link_sys, &efi_keyboard_layout_list);
  return EFI_SUCCESS;
}

efi_status_t add_keyboard_package(efi_hii_packagelist *hii, ByteView bytes) {
  Reader reader{bytes};
  auto header = reader.take<efi_hii_keyboard_package>();
  if (!header) return EFI_INVALID_PARAMETER;
  auto *package = HeapPtr<efi_keyboard_package_data>::zeroed().release();
  if (!package) return EFI_OUT_OF_RESOURCES;
  INIT_LIST_HEAD(&package->keyboard_layout_list);
  // Linked before its layouts are read, because remove_keyboard_package() unlinks the package when
  // one of them fails. That also takes the layouts already added off the global list.
  list_add_tail(&package->link, &hii->keyboard_packages);
  for (int i = 0; i < header->layout_count; i++) {
    if (efi_status_t status = add_layout(package, &reader)) {
      remove_keyboard_package(package);
      return status;
    }
  }
  return EFI_SUCCESS;
}

void remove_keyboard_packages(efi_hii_packagelist *hii) {
  while (!list_empty(&hii->keyboard_packages))
    remove_keyboard_package(container_of<&efi_keyboard_package_data::link>(hii->keyboard_packages.next));
}
void remove_strings(efi_hii_packagelist *hii) {
  free_all<efi_string_table, &efi_string_table::link>(&hii->string_tables);
}
void remove_guids(efi_hii_packagelist *hii) { free_all<efi_guid_data, &efi_guid_data::link>(&hii->guid_list); }

// --- Walking a list ---

bool is_refused(u8 type) {
  // The range relies on the numbering of the types: strings come before fonts, and keyboard
  // layouts lie between device paths and animations. Types that aren't named here pass, and
  // add_packages() ignores them.
  return type == EFI_HII_PACKAGE_FORMS || (type >= EFI_HII_PACKAGE_FONTS && type <= EFI_HII_PACKAGE_DEVICE_PATH) ||
         type == EFI_HII_PACKAGE_ANIMATIONS;
}

// Calls visit(type, bytes) for each package until one call fails. Packages of refused types are errors.
template <class Visit>
efi_status_t for_each_package(const efi_hii_package_list_header *list, Visit visit) {
  // The list's own length sets the limit for all further reads, so the caller must provide that
  // many bytes.
  Reader reader{bytes_at(static_cast<const void *>(list), list->package_length)};
  if (!reader.skip(sizeof *list)) return EFI_INVALID_PARAMETER;
  while (reader.left()) {
    auto header = Reader{reader}.take<efi_hii_package_header>();
    // The low 24 bits are the length with the header, the high 8 the type: 0x04000010 is a package
    // of type 4 with 16 bytes. If too few bytes are left for a header, the length of 0 leads to
    // the error below.
    u32 length = header ? header->fields & 0xffffff : 0;
    u8 type = header ? u8(header->fields >> 24) : 0;
    // Comes before the length check, so the length of an end package doesn't matter. A list that
    // runs out of bytes exactly after a package is accepted without one.
    if (type == EFI_HII_PACKAGE_END) return EFI_SUCCESS;
    // The minimum length also guarantees progress; a length of 0 would repeat the same package
    // forever.
    if (length < sizeof *header || is_refused(type)) return EFI_INVALID_PARAMETER;
    std::optional<ByteView> package = reader.take(length);
    if (!package) return EFI_INVALID_PARAMETER;
    if (efi_status_t status = visit(type, *package)) return status;
  }
  return EFI_SUCCESS;
}

}  // namespace

// An empty list is a head that points to itself. Being initialised at compile time, both lists can
// be used without any set-up call.
constinit list_head efi_package_lists = {&efi_package_lists, &efi_package_lists};
constinit list_head efi_keyboard_layout_list = {&efi_keyboard_layout_list, &efi_keyboard_layout_list};

efi_string_table::~efi_string_table() {
  // Frees the texts only; the array of pointers belongs to `strings`. It is null if grow() never
  // succeeded, and unused slots are null, which free() accepts.
  for (u32 i = 0; strings && i < nstrings; i++) free(strings[i]);
}

bool efi_string_table::grow(u32 count) {
  // Tables never shrink. Without the test of `strings`, a table for 0 strings would never get its
  // array, which has at least one slot.
  if (strings && count <= nstrings) return true;
  auto more = HeapPtr<char16_t *>::zeroed(std::max(count, 1u));
  if (!more) return false;
  // Moves the pointers and not the texts. Growing from 3 to 5 keeps the first three and leaves two
  // null slots. On failure, the old array is untouched.
  std::copy_n(strings.get(), nstrings, more.get());
  strings = std::move(more);
  nstrings = count;
  return true;
}

// Numbers start at 1, so 0 must not be passed. The text is copied before anything changes: a
// failure keeps the old string, and `text` may even be that old string.
bool efi_string_table::set(u32 number, const char16_t *text) {
  HeapPtr<char16_t> copy{u16_strdup(text)};
  if (!copy || !grow(number)) return false;
  free(std::exchange(strings[number - 1], copy.release()));
  return true;
}

// A table's language tag may be a list, of which only the first language is compared.
efi_string_table *efi_hii_packagelist::find_table(const u8 *language) {
  const char *wanted = reinterpret_cast<const char *>(language);
  size_t length = strlen(wanted);
  for (efi_string_table &table : list_range<&efi_string_table::link>(&string_tables)) {
    const char *tag = table.language.get();
    // Ignores case, and needs the first language to end where the wanted one does: "en" finds
    // "en;fr" but not "en-US". With several matches the newest table wins, because tables are
    // added at the front.
    if (!strncasecmp(tag, wanted, length) && (!tag[length] || tag[length] == ';')) return &table;
  }
  return nullptr;
}

bool efi_hii_packagelist_exists(efi_hii_handle_t hii) {
  // Compares addresses only and never reads through `hii`, so null or the handle of a list that
  // was freed can be passed.
  for (efi_hii_packagelist &known : list_range<&efi_hii_packagelist::link>(&efi_package_lists))
    if (&known == hii) return true;
  return false;
}

efi_hii_packagelist *new_packagelist() {
  auto *hii = HeapPtr<efi_hii_packagelist>::zeroed().release();
  if (!hii) return nullptr;
  // Zeroed memory is not an empty list; the heads have to point to themselves before anything is
  // added or tested.
  for (list_head *list : {&hii->string_tables, &hii->guid_list, &hii->keyboard_packages}) INIT_LIST_HEAD(list);
  list_add_tail(&hii->link, &efi_package_lists);
  return hii;
}

// The contents have to go first, as their heads are inside `hii`, and the layouts are on the
// global list as well.
void free_packagelist(efi_hii_packagelist *hii) {
  remove_strings(hii);
  remove_guids(hii);
  remove_keyboard_packages(hii);
  list_del(&hii->link);
  free(hii);
}

efi_status_t add_packages(efi_hii_packagelist *hii, const efi_hii_package_list_header *package_list) {
  // Stops at the first failure without undoing earlier packages. new_package_list() then frees the
  // whole list.
  return for_each_package(package_list, [=](u8 type, ByteView package) {
    switch (type) {
      case EFI_HII_PACKAGE_TYPE_GUID: return add_guid_package(hii, package);
      case EFI_HII_PACKAGE_STRINGS: return add_strings_package(hii, package);
      case EFI_HII_PACKAGE_KEYBOARD_LAYOUT: return add_keyboard_package(hii, package);
      default: return EFI_SUCCESS;
    }
  });
}

efi_status_t remove_replaced_packages(efi_hii_packagelist *hii, const efi_hii_package_list_header *package_list) {
  // Goes through the whole list before anything is added. Done package by package, a second
  // strings package would delete the first one just stored; here it merely finds an empty list.
  return for_each_package(package_list, [=](u8 type, ByteView) {
    if (type == EFI_HII_PACKAGE_TYPE_GUID) remove_guids(hii);
    if (type == EFI_HII_PACKAGE_STRINGS) remove_strings(hii);
    if (type == EFI_HII_PACKAGE_KEYBOARD_LAYOUT) remove_keyboard_packages(hii);
    return EFI_SUCCESS;
  });
}

}  // namespace tarn
