// The HII database of strings and keyboard layouts.
#include <string_view>

#include "efi/selftest/unit_test.h"
#include "efi/selftest/units/hii_packages.h"

namespace tarn {
namespace {

efi_hii_database_protocol *hii_database;
efi_hii_string_protocol *hii_string;

// The package lists that the current check has registered.
efi_hii_handle_t lists[2];

int set_up() {
  hii_database = efi_st_locate<efi_hii_database_protocol>(efi_guid_hii_database_protocol);
  if (!hii_database) return efi_st_error("HII database protocol is not available.\n");
  hii_string = efi_st_locate<efi_hii_string_protocol>(efi_guid_hii_string_protocol);
  return hii_string ? 0 : efi_st_error("HII string protocol is not available.\n");
}

// The message needs one %u for the status. On 64-bit platforms the cast drops the error bit at the
// top, so EFI_INVALID_PARAMETER is printed as 2.
int check(efi_status_t status, const char *message) {
  return status ? efi_st_error(runtime_format(message), u32(status)) : 0;
}

// Stores the new handle in `list`, where remove_lists() finds it. Success with a null handle
// counts as a failure too, because the list could then be neither used nor removed.
int add(efi_hii_handle_t &list, const efi_hii_package_list_header &packages, efi_handle_t driver = nullptr) {
  if (check(hii_database->new_package_list(hii_database, &packages, driver, &list), "new_package_list returned %u\n"))
    return 1;
  return list ? 0 : efi_st_error("new_package_list returned %u\n", 0);
}
int add_first() { return add(lists[0], packagelist1); }
// If the second list fails, the first one stays registered until execute() calls remove_lists().
int add_both() { return add_first() || add(lists[1], packagelist2); }

// Goes on after a failure, so that one list that can't be removed doesn't keep the other
// registered. Null entries are skipped, which lets checks register one list, both or none.
int remove_lists() {
  int result = 0;
  for (efi_hii_handle_t &list : lists) {
    if (list)
      result |= check(hii_database->remove_package_list(hii_database, list), "remove_package_list returned %u\n");
    list = nullptr;
  }
  return result;
}

// Queries the size first, then the data, which is passed to `use`.
template <class Size, class Query, class Use>
int query(const char *message, Query query, Use use) {
  Size size = 0;
  // With a size of 0 there is no room for any data, so even EFI_SUCCESS is wrong here and is
  // reported as status 0.
  if (efi_status_t status = query(&size, nullptr); status != EFI_BUFFER_TOO_SMALL)
    return efi_st_error(runtime_format(message), u32(status));
  auto *buffer = efi_st_allocate<char>(size);
  if (!buffer) return efi_st_error("AllocatePool failed\n");
  int result = check(query(&size, buffer), message);
  if (!result) use(buffer);
  // The buffer is freed whether or not the second call succeeded.
  return efi_st.boot->free_pool(buffer) ? efi_st_error("FreePool failed\n") : result;
}
// For checks that are about the status and not about the data.
constexpr auto ignore = [](const char *) {};

int new_package_list() { return add_first(); }

int update_package_list() {
  // Replaces the contents of the registered list by those of the second one. The handle remains
  // the same, so remove_lists() still works.
  return add_first() || check(hii_database->update_package_list(hii_database, lists[0], &packagelist2),
                              "update_package_list returned %u\n");
}

int list_package_lists() {
  if (add_both()) return 1;
  // Has to be static, because the constexpr table below holds its address. It equals the GUID of
  // the package that both lists contain.
  static constexpr efi_guid_t package_guid = "0387c95a-d703-2346-b2ab-d0c7dd9044f8"_guid;
  // A GUID goes only with the type EFI_HII_PACKAGE_TYPE_GUID. Every case matches at least one
  // registered list: strings are in the first, GUID and keyboard packages in both.
  constexpr struct {
    u8 type;
    const efi_guid_t *guid;
  } cases[] = {{EFI_HII_PACKAGE_TYPE_ALL, nullptr},
               {EFI_HII_PACKAGE_STRINGS, nullptr},
               {EFI_HII_PACKAGE_TYPE_GUID, &package_guid},
               {EFI_HII_PACKAGE_KEYBOARD_LAYOUT, nullptr}};
  for (const auto &c : cases) {
    auto list = [&](size_t *size, void *buffer) {
      return hii_database->list_package_lists(hii_database, c.type, c.guid, size,
                                              static_cast<efi_hii_handle_t *>(buffer));
    };
    if (query<size_t>("list_package_lists returned %u\n", list, ignore)) return 1;
  }
  return 0;
}

int not_checked() { return 0; }

int find_keyboard_layouts() {
  auto find = [](u16 *size, void *buffer) {
    return hii_database->find_keyboard_layouts(hii_database, size, static_cast<efi_guid_t *>(buffer));
  };
  return add_both() || query<u16>("find_keyboard_layouts returned %u\n", find, ignore);
}

int get_keyboard_layout() {
  constexpr char message[] = "get_keyboard_layout returned %u\n";
  auto get = [](u16 *size, void *buffer) {
    // This is the first layout of packagelist1, so add_both() must have registered it before.
    return hii_database->get_keyboard_layout(hii_database, &kLayoutGuid11, size,
                                             static_cast<efi_hii_keyboard_layout *>(buffer));
  };
  if (add_both() || query<u16>(message, get, ignore)) return 1;
  u16 size = 0;
  // A null GUID has to be refused with EFI_INVALID_PARAMETER. Any other status is an error,
  // including success.
  efi_status_t status = hii_database->get_keyboard_layout(hii_database, nullptr, &size, nullptr);
  return status == EFI_INVALID_PARAMETER ? 0 : efi_st_error(runtime_format(message), u32(status));
}

int set_keyboard_layout() {
  // Needs no registered list, because the null GUID must be refused in any case.
  efi_status_t status = hii_database->set_keyboard_layout(hii_database, nullptr);
  return status == EFI_INVALID_PARAMETER ? 0
                                         : efi_st_error("set_keyboard_layout returned %u not invalid\n", u32(status));
}

int get_package_list_handle() {
  // An arbitrary number in place of a driver's handle. The test doesn't access what it points to,
  // but compares it with what the database returns.
  auto driver = reinterpret_cast<efi_handle_t>(0x12345678);
  if (add(lists[0], packagelist1, driver)) return 1;
  efi_handle_t found = nullptr;
  // Maps the handle of a package list back to the driver handle that was given when the list was
  // registered.
  efi_status_t status = hii_database->get_package_list_handle(hii_database, lists[0], &found);
  if (!status && found == driver) return 0;
  return efi_st_error("get_package_list_handle returned %u, driver:%p\n", u32(status), found);
}

const u8 *const kEnglish = reinterpret_cast<const u8 *>("en-US");

// Registers the first list and adds a string to it in English. `id` is set by new_string(), so
// callers may use it only if this returns 0.
int add_string(efi_string_id_t &id) {
  return add_first() ||
         check(hii_string->new_string(hii_string, lists[0], &id, kEnglish, u"Japanese", u"Japanese", nullptr),
               "new_string returned %u\n");
}

int new_string() {
  efi_string_id_t id;
  if (add_string(id)) return 1;
  efi_st_printf("new string id is %u\n", id);
  return 0;
}

int get_string() {
  efi_string_id_t id;
  if (add_string(id)) return 1;
  // The function passed to query() can't return a result, so the comparison leaves it here. It
  // stays false if the comparison isn't reached.
  bool correct = false;
  auto get = [&](size_t *size, void *buffer) {
    return hii_string->get_string(hii_string, kEnglish, lists[0], id, static_cast<char16_t *>(buffer), size, nullptr);
  };
  auto compare = [&](const char *text) {
    // The view made from the buffer ends at the first null character, so the returned string must
    // include its terminator.
    correct = reinterpret_cast<const char16_t *>(text) == std::u16string_view{u"Japanese"};
  };
  if (query<size_t>("get_string returned %u\n", get, compare)) return 1;
  return correct ? 0 : efi_st_error("get_string returned incorrect string\n");
}

int set_string() {
  efi_string_id_t id;
  // Changes the text stored under the id that add_string() got. Just the status is checked.
  return add_string(id) || check(hii_string->set_string(hii_string, lists[0], id, kEnglish, u"Nihongo", nullptr),
                                 "set_string returned %u\n");
}

int get_languages() {
  auto get = [](size_t *size, void *buffer) {
    return hii_string->get_languages(hii_string, lists[0], static_cast<u8 *>(buffer), size);
  };
  return add_first() || query<size_t>("get_languages returned %u\n", get,
                                      [](const char *text) { efi_st_printf("got languages are %s\n", text); });
}

int get_secondary_languages() {
  auto get = [](size_t *size, void *buffer) {
    return hii_string->get_secondary_languages(hii_string, lists[0], kEnglish, static_cast<u8 *>(buffer), size);
  };
  if (add_first()) return 1;
  size_t size = 0;
  // Having no secondary languages is a valid answer, but query() would take it for a failure. So
  // this asks once beforehand; for any other status query() repeats the question and judges the
  // answer.
  if (get(&size, nullptr) == EFI_NOT_FOUND) {
    efi_st_printf("no secondary languages\n");
    return 0;
  }
  return query<size_t>("get_secondary_languages returned %u\n", get,
                       [](const char *text) { efi_st_printf("got secondary languages are %s\n", text); });
}

// The checks run in this order. They don't depend on each other, as each registers the lists it
// needs.
constexpr struct {
  const char *name;
  int (*check)();
} kChecks[] = {{"test_hii_database_new_package_list", new_package_list},
               {"test_hii_database_update_package_list", update_package_list},
               {"test_hii_database_list_package_lists", list_package_lists},
               {"test_hii_database_export_package_lists", not_checked},
               {"test_hii_database_register_package_notify", not_checked},
               {"test_hii_database_unregister_package_notify", not_checked},
               {"test_hii_database_find_keyboard_layouts", find_keyboard_layouts},
               {"test_hii_database_get_keyboard_layout", get_keyboard_layout},
               {"test_hii_database_set_keyboard_layout", set_keyboard_layout},
               {"test_hii_database_get_package_list_handle", get_package_list_handle},
               {"test_hii_string_new_string", new_string},
               {"test_hii_string_get_string", get_string},
               {"test_hii_string_set_string", set_string},
               {"test_hii_string_get_languages", get_languages},
               {"test_hii_string_get_secondary_languages", get_secondary_languages}};

int execute() {
  for (const auto &c : kChecks) {
    efi_st_printf("%s:\n", c.name);
    // Clears the handles, so that remove_lists() acts only on what this check registers.
    lists[0] = lists[1] = nullptr;
    int result = c.check();
    // The removal comes first in the condition: the other way round, a failed check would skip it
    // and leave its lists in the database.
    if (remove_lists() || result) return 1;
  }
  return 0;
}

}  // namespace

// Needs no teardown, since execute() removes the lists after each check.
EFI_UNIT_TEST(hii) = {.name = "HII database protocols", .setup = set_up, .execute = execute};

}  // namespace tarn
