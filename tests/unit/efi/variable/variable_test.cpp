// Tests the UEFI variable services, and whether variables survive power cuts, read errors and exchanged cards.
#include "efi/variable/variable.h"

#include <algorithm>
#include <cstring>
#include <random>
#include <string>

#include <gtest/gtest.h>

#include "common/hash/checksum.h"
#include "common/heap/owner.h"
#include "efi/api/capsule.h"
#include "efi/api/signature.h"
#include "efi/core/event.h"
#include "efi/fwu/fake_banks.h"
#include "efi/runtime/runtime.h"
#include "efi/system_card.h"
#include "efi/uefi_memory.h"
#include "efi/variable/file.h"
#include "efi/variable/image.h"
#include "mutations.h"
#include "platform.h"

namespace tarn {
namespace {

// kLasting is what a variable needs to be saved on the card and to stay visible to the operating
// system. With kBs | kRt alone it is gone after the next start().
constexpr u32 kNv = EFI_VARIABLE_NON_VOLATILE, kBs = EFI_VARIABLE_BOOTSERVICE_ACCESS, kRt = EFI_VARIABLE_RUNTIME_ACCESS,
              kAppend = EFI_VARIABLE_APPEND_WRITE, kLasting = kNv | kBs | kRt;
// names() skips variables with other GUIDs, so the firmware's own, such as SecureBoot, don't
// appear in the expected lists.
constexpr efi_guid_t vendor = "67029eb5-0af2-f6b1-da53-fcb566dd1ce6"_guid;

// Runs the store without a card. set(), get() and names() go through the services that EFI
// programs call, and start() takes the part of a restart.
class Variables : public UefiMemory {
 protected:
  // start() here is the static method below, which hides UefiMemory::start(), the address of the
  // memory.
  Variables() { start(); }
  // Runs before ~UefiMemory(), so whatever the store still has allocated is forgotten before that
  // destructor checks the map.
  ~Variables() override { forget_everything(); }
  // Drops the memory map and the events and builds the store anew, so that variables of earlier
  // runs can come back only from a card. A card that is inserted stays so.
  static void start() {
    forget_everything();
    EXPECT_EQ(efi_init_variables(), EFI_SUCCESS);
    // Comes last, so that later checks of the console see nothing that was printed during the
    // start.
    console_output.clear();
  }
  // The value is passed without its terminator. An empty value deletes the variable, unless
  // kAppend is given.
  static efi_status_t set(const std::u16string &name, const std::string &value, u32 attributes = kBs | kRt,
                          const efi_guid_t &guid = vendor) {
    return efi_set_variable(name.c_str(), &guid, attributes, value.size(), value.data());
  }
  // Any failure gives "none", even a value of more than 300 bytes. Tests with longer values must
  // read them in another way.
  static std::string get(const std::u16string &name, const efi_guid_t &guid = vendor) {
    char data[300];
    size_t size = sizeof data;
    efi_status_t status = efi_get_variable(name.c_str(), &guid, nullptr, &size, data);
    return status == EFI_SUCCESS ? std::string(data, size) : "none";
  }
  // Lists the names in the order of the store, each followed by a space.
  static std::u16string names() {
    std::u16string all;
    char16_t name[30] = u"";
    efi_guid_t guid;
    // The empty name begins the walk, and each call replaces name and GUID with the next ones. It
    // also changes the size to that of the name found, so the full size has to be set again before
    // the next call. A name of more than 29 characters would end the list early.
    for (size_t size = sizeof name; efi_get_next_variable_name(&size, name, &guid) == EFI_SUCCESS; size = sizeof name)
      if (guid == vendor) all += name + std::u16string(u" ");
    return all;
  }
};

TEST_F(Variables, AreReplacedAppendedAndDeleted) {
  EXPECT_EQ(set(u"a", "first"), EFI_SUCCESS);
  EXPECT_EQ(set(u"b", "second"), EFI_SUCCESS);
  EXPECT_EQ(set(u"a", "1st"), EFI_SUCCESS);
  // The new version of "a" is stored behind "b": replacing a variable moves it.
  EXPECT_EQ(names(), u"b a ");
  EXPECT_EQ(set(u"b", " and more", kBs | kRt | kAppend), EFI_SUCCESS);
  EXPECT_EQ(get(u"b"), "second and more");
  // Appending nothing is no deletion, in contrast to a plain write without data.
  EXPECT_EQ(set(u"a", "", kBs | kRt | kAppend), EFI_SUCCESS);
  EXPECT_EQ(get(u"a"), "1st");
  EXPECT_EQ(names(), u"b a ");
  EXPECT_EQ(get(u"A"), "none");
  // The attributes of an existing variable can't be changed by writing to it.
  EXPECT_EQ(set(u"a", "other attributes", kBs), EFI_INVALID_PARAMETER);
  // A deletion succeeds even though kBs alone doesn't match the attributes that "a" was created
  // with.
  EXPECT_EQ(set(u"a", "", kBs), EFI_SUCCESS);
  // Without attributes the variable is deleted, whatever data is passed.
  EXPECT_EQ(set(u"b", "anything", 0), EFI_SUCCESS);
  EXPECT_EQ(names(), u"");
  EXPECT_EQ(set(u"b", ""), EFI_NOT_FOUND);
  // Appending doesn't create a missing variable.
  EXPECT_EQ(set(u"b", "x", kBs | kAppend), EFI_NOT_FOUND);
}

TEST_F(Variables, AttributesAreChecked) {
  // The same status is expected from setting a variable and from querying the space for its
  // attributes. Runtime access is refused without boot access, and so is kNv without any access.
  const std::pair<u32, efi_status_t> answers[] = {{kRt, EFI_INVALID_PARAMETER},
                                                  {kNv, EFI_INVALID_PARAMETER},
                                                  {kBs | EFI_VARIABLE_HARDWARE_ERROR_RECORD, EFI_INVALID_PARAMETER},
                                                  {kBs | EFI_VARIABLE_AUTHENTICATED_WRITE_ACCESS, EFI_UNSUPPORTED},
                                                  {kBs | 0x80, EFI_INVALID_PARAMETER},
                                                  {kBs | EFI_VARIABLE_READ_ONLY, EFI_INVALID_PARAMETER},
                                                  {kBs, EFI_SUCCESS}};
  for (auto [attributes, status] : answers) {
    EXPECT_EQ(set(u"x", "data", attributes), status) << attributes;
    u64 a, b, c;
    // The space for hardware error records can be queried without the other attributes that they need.
    if (attributes & EFI_VARIABLE_HARDWARE_ERROR_RECORD) continue;
    EXPECT_EQ(efi_query_variable_info(attributes, &a, &b, &c), status) << attributes;
  }
  u32 attributes;
  size_t size = 1;
  u8 byte;
  // The firmware creates SecureBoot itself at the start. It looks like an ordinary volatile
  // variable of one byte, but callers can't write to it.
  EXPECT_EQ(efi_get_variable(u"SecureBoot", &efi_global_variable_guid, &attributes, &size, &byte), EFI_SUCCESS);
  EXPECT_EQ(attributes, kBs | kRt);
  EXPECT_EQ(set(u"SecureBoot", "\1", kBs | kRt, efi_global_variable_guid), EFI_WRITE_PROTECTED);
}

TEST_F(Variables, ReadingTellsTheSizeItNeeds) {
  set(u"long name", "value");
  // One byte less than "value" has, so the call must fail and raise the size to 5.
  size_t size = 4;
  char data[5];
  EXPECT_EQ(efi_get_variable(u"long name", &vendor, nullptr, &size, data), EFI_BUFFER_TOO_SMALL);
  EXPECT_EQ(size, 5);
  // The size is now sufficient, so it is the missing buffer that is refused.
  EXPECT_EQ(efi_get_variable(u"long name", &vendor, nullptr, &size, nullptr), EFI_INVALID_PARAMETER);

  char16_t name[] = {'S', 'e', 't'};  // not terminated
  efi_guid_t guid = efi_global_variable_guid;
  // Each call may change the size, so it is set anew within the argument. Here the 6 bytes hold no
  // terminator, and the search must not read on behind them.
  EXPECT_EQ(efi_get_next_variable_name(&(size = sizeof name), name, &guid), EFI_INVALID_PARAMETER);
  char16_t none[] = u"";
  // An empty name asks for the first variable, whose name doesn't fit into 2 bytes.
  EXPECT_EQ(efi_get_next_variable_name(&(size = sizeof none), none, &guid), EFI_BUFFER_TOO_SMALL);
  // The firmware's last variable, so "long name" comes next. With its terminator the name takes 11
  // characters of 2 bytes, 22 in all: a size of 20 would end just before the terminator and is
  // refused.
  char16_t last[12] = u"VendorKeys";
  EXPECT_EQ(efi_get_next_variable_name(&(size = 2), last, &guid), EFI_INVALID_PARAMETER);
  EXPECT_EQ(efi_get_next_variable_name(&(size = 22 - 2), last, &guid), EFI_INVALID_PARAMETER);
  EXPECT_EQ(efi_get_next_variable_name(&(size = sizeof last), last, &guid), EFI_SUCCESS);
  // "long name" has 9 characters, with the terminator 10, which makes 20 bytes.
  EXPECT_EQ(size, 20);
  EXPECT_EQ(efi_get_next_variable_name(&(size = sizeof last), last, &guid), EFI_NOT_FOUND);
  char16_t missing[] = u"missing";
  // The walk can't go on from a variable that doesn't exist. This differs from EFI_NOT_FOUND,
  // which tells that the end was reached.
  EXPECT_EQ(efi_get_next_variable_name(&(size = sizeof missing), missing, &guid), EFI_INVALID_PARAMETER);
}

TEST_F(Variables, AFullStoreKeepsWhatItHas) {
  const std::string half(33000, 'x');
  EXPECT_EQ(set(u"big", half), EFI_SUCCESS);
  // The old value stays until the new one is stored, so there must be space for both: 2 * 33000 =
  // 66000 bytes are more than the 65512 of the store. The failure leaves the old value intact.
  EXPECT_EQ(set(u"big", std::string(33000, 'y')), EFI_OUT_OF_RESOURCES);
  size_t size = half.size();
  std::string data(size, 0);
  EXPECT_EQ(efi_get_variable(u"big", &vendor, nullptr, &size, data.data()), EFI_SUCCESS);
  EXPECT_TRUE(data == half);
  // Adding the size of a header to the first two would overflow, and the last one becomes 0 if it
  // is cut to 32 bits. They must be refused before any data is read, as the buffer has just 33000
  // bytes.
  for (size_t size : {~size_t{0}, ~size_t{0} - 255, size_t{1} << 32})
    EXPECT_EQ(efi_set_variable(u"huge", &vendor, kBs, size, half.data()), EFI_OUT_OF_RESOURCES);

  u64 maximum, remaining, largest;
  EXPECT_EQ(efi_query_variable_info(kBs, &maximum, &remaining, &largest), EFI_SUCCESS);
  EXPECT_EQ(maximum, 65512);
  EXPECT_EQ(largest, 65480);
  // The name "rest" with its terminator takes 10 bytes, so at most 60 - 10 = 50 are left. The name
  // of 60 characters below needs 61 * 2 = 122.
  EXPECT_EQ(set(u"rest", std::string(remaining - 60, 'z')), EFI_SUCCESS);
  EXPECT_EQ(set(std::u16string(60, u'n'), "x"), EFI_OUT_OF_RESOURCES)
      << "there is space for the value, but not for the name";
  EXPECT_EQ(set(u"rest", ""), EFI_SUCCESS);
  // The remaining space already leaves out the fixed part of an entry, so just the 10 bytes of the
  // name are subtracted.
  EXPECT_EQ(set(u"rest", std::string(remaining - 10, 'z')), EFI_SUCCESS);  // fills the store completely
  EXPECT_EQ(efi_query_variable_info(kBs, &maximum, &remaining, &largest), EFI_SUCCESS);
  EXPECT_EQ(remaining, 0);
  EXPECT_EQ(set(u"", "", kBs), EFI_INVALID_PARAMETER);
  // In a store without a free byte, the search for a missing name has to stop exactly at the end.
  EXPECT_EQ(set(u"c", "", kBs), EFI_NOT_FOUND);
}

TEST_F(Variables, OperatingSystemsSeeOnlyRuntimeVariables) {
  set(u"boot", "time", kBs);
  set(u"run", "time");
  set(u"also", "boot time", kBs);
  // Leaves boot services as far as the store is concerned: first the registered events are
  // signalled, then the store itself is told.
  for (efi_event &event : list_range<&efi_event::link>(&efi_events)) {
    if (event.type == EVT_SIGNAL_EXIT_BOOT_SERVICES) event.notify_function(nullptr, nullptr);
  }
  efi_variables_boot_exit_notify();
  EXPECT_EQ(names(), u"run ");
  char data[4];
  size_t size = sizeof data;
  u32 attributes;
  // Called through the table, as an operating system does, since its entries may change when boot
  // services end.
  EXPECT_EQ(efi_runtime_services_table.get_variable(u"run", &vendor, &attributes, &size, data), EFI_SUCCESS);
  EXPECT_EQ(efi_runtime_services_table.set_variable(u"run", &vendor, kBs | kRt, 1, "x"), EFI_UNSUPPORTED);
  EXPECT_EQ(efi_runtime_services_table.query_variable_info(kBs, nullptr, nullptr, nullptr), EFI_UNSUPPORTED);

  // The operating system maps the store to another virtual address. The old one is no longer valid.
  std::string moved{reinterpret_cast<char *>(efi_var_buf), efi_var_buf->length};
  // The altered value shows which copy is read. The first "time" in the buffer must be that of
  // "run", so the test relies on the boot-time variables having left it.
  moved.replace(moved.find("time"), 4, "TIME");
  // The pointer is changed before the events are signalled. After that, a read through any pointer
  // kept from before would find "time" in lower case.
  efi_var_file *old = std::exchange(efi_var_buf, reinterpret_cast<efi_var_file *>(moved.data()));
  for (efi_event &event : list_range<&efi_event::link>(&efi_events)) {
    if (event.type == EVT_SIGNAL_VIRTUAL_ADDRESS_CHANGE) event.notify_function(nullptr, nullptr);
  }
  EXPECT_EQ(get(u"run"), "TIME");
  // `moved` is destroyed at the end of the test, so the store must not keep pointing to it.
  efi_var_buf = old;
}

// Variables with a card. Most tests change the disk, call start() or card.insert(), and check
// which variables are there.
class StoredVariables : public Variables {
 protected:
  // Variables() has already started once, but before the member `card` was constructed. This
  // second start finds the card.
  StoredVariables() { start(); }
  // Fills the card until no block is free.
  void fill_up() {
    // Writes files of a size until one fails, then goes on with half the size. write() returns
    // true on failure. A cluster is one sector, so files of 512 bytes take the last free ones.
    // `fillers` keeps counting over several calls, so that they don't overwrite earlier files.
    for (size_t size = card.disk.data.size(); size >= 512; size /= 2)
      while (!card.write("filler" + std::to_string(fillers), std::string(size, 'f'))) fillers++;
  }
  // Returns a file with one variable, as another system could have written it.
  static std::string file_with(const std::u16string &name, const efi_guid_t &guid, u32 attributes = kLasting) {
    efi_var_file *image;
    size_t length;
    // Uses the live store to build the file and discards what it held, so callers must run start()
    // afterwards.
    EXPECT_EQ(efi_var_mem_init(), EFI_SUCCESS);
    // Inserts directly, since efi_set_variable() would refuse some of the attributes that tests
    // want in a file, such as kNv alone.
    EXPECT_EQ(efi_var_mem_ins(name.c_str(), &guid, attributes, 1, "\1", 0, nullptr, 0), EFI_SUCCESS);
    EXPECT_EQ(efi_var_collect(&image, &length, 0), EFI_SUCCESS);
    HeapPtr owner{image};
    return {reinterpret_cast<char *>(image), length};
  }
  SystemCard card;
  int fillers = 0;
};

TEST_F(StoredVariables, SurviveARestart) {
  set(u"keep", "me", kLasting);
  set(u"forget", "me");
  set(u"gone", "x", kLasting);
  set(u"gone", "", 0);
  set(u"too", "me", kLasting);
  start();
  EXPECT_EQ(names(), u"keep too ");
  EXPECT_EQ(get(u"keep"), "me");
  const ulong written = card.disk.blocks_written;
  // Writes the values that are already there, which must not cause a write to the card.
  for (const char16_t *name : {u"keep", u"too"}) set(name, "me", kLasting);
  // Boards enrol their keys at each start. The first one needs no valid signature.
  efi_variable_authentication_2 header{};
  // The header has a zero time and no signature data behind it. The payload "key" follows
  // directly.
  header.auth_info.hdr.dwLength = sizeof header.auth_info;
  header.auth_info.cert_type = efi_guid_cert_type_pkcs7;
  EXPECT_EQ(set(u"db", std::string{reinterpret_cast<char *>(&header), sizeof header} + "key",
                kLasting | EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS, efi_guid_image_security_database),
            EFI_SUCCESS);
  EXPECT_EQ(card.disk.blocks_written, written) << "the partition may belong to a hibernated system";
}

// If the system partition has no space for a second copy of the file, the change may be lost, but no other variable.
TEST_F(StoredVariables, SurviveAPowerCutAtAnyBlock) {
  // Both fit into the 300 bytes of get().
  const std::string old_value(290, 'o'), new_value(280, 'n');
  set(u"other", "value", kLasting);
  for (bool full : {false, true}) {
    set(u"changing", old_value, kLasting);
    if (full) fill_up();
    const std::vector<u8> saved = card.disk.data;
    int old = 0;
    bool done = false;
    // Each round lets the card write one block more before the power fails. If saving takes 5
    // blocks, the rounds with 0 to 5 end without power left, and the one with 6 has a block to
    // spare and ends the loop.
    for (ulong blocks = 0; !done; blocks++) {
      card.restore(saved);
      start();
      card.disk.power_lasts = blocks;
      console_output.clear();
      // Succeeds even if the power fails: the change is made in memory, and just the console tells
      // that it wasn't saved.
      EXPECT_EQ(set(u"changing", new_value, kLasting), EFI_SUCCESS);
      bool said = console_output.find("Failed to persist EFI variables\n") != std::string::npos;
      done = card.disk.power_lasts > 0;
      card.disk.power_lasts = ~0ul;
      start();
      ASSERT_EQ(get(u"other"), "value") << full << " " << blocks;
      // The old value may come back only if the failure was reported. Neither value may be
      // missing, even on a full partition.
      ASSERT_TRUE(get(u"changing") == new_value || (said && get(u"changing") == old_value)) << full << " " << blocks;
      old += get(u"changing") == old_value;
    }
    // Makes sure that the cuts really hit the saving: with free space, at least three of them must
    // leave the old value.
    EXPECT_GT(old, full ? 0 : 2);
  }
}

// Changes to variables for one-time actions are saved even if the partition is full: otherwise the actions would be
// repeated forever. If space was reserved before, a power cut loses nothing either.
TEST_F(StoredVariables, OneTimeRequestsCanBeSavedOnAFullPartition) {
  // Deletes BootNext, as a boot manager must do before it follows the request.
  auto take_boot_next = [] {
    return efi_set_variable_int(u"BootNext", &efi_global_variable_guid, 0, 0, nullptr, false);
  };
  set(u"other", "value", kLasting);
  set(u"BootNext", "\1", kLasting, efi_global_variable_guid);
  fill_up();
  const std::vector<u8> saved = card.disk.data;
  int old = 0;
  bool done = false;
  for (ulong blocks = 0; !done; blocks++) {
    card.restore(saved);
    card.insert();
    start();
    card.disk.power_lasts = blocks;
    EXPECT_EQ(take_boot_next(), EFI_SUCCESS);
    done = card.disk.power_lasts > 0;
    card.disk.power_lasts = ~0ul;
    start();
    ASSERT_EQ(get(u"other"), "value") << blocks;
    // After a cut the request may still be there, but "other" must never be lost.
    old += get(u"BootNext", efi_global_variable_guid) != "none";
  }
  // The last round had power to spare, so its deletion must have been saved.
  EXPECT_EQ(get(u"BootNext", efi_global_variable_guid), "none");
  EXPECT_GT(old, 2);

  // Such changes can be saved repeatedly, and even if other files have taken the reserved space.
  for (bool has_room : {true, true, false, false}) {
    // Emptying the file with the reserved space frees its clusters, and the fillers take them at
    // once. The first two rounds keep the reserve, to show that it can be used more than once.
    if (!has_room) card.write("qtarnefi.rsv", ""), fill_up();
    card.insert();
    start();
    const u16 count = 3;
    EXPECT_EQ(efi_set_variable_int(u"TrialStateCtr", &efi_global_variable_guid, kNv | kBs, 2, &count, false),
              EFI_SUCCESS);
    EXPECT_EQ(console_output, "") << has_room;
    start();
    EXPECT_NE(get(u"TrialStateCtr", efi_global_variable_guid), "none") << has_room;
    EXPECT_EQ(efi_set_variable_int(u"TrialStateCtr", &efi_global_variable_guid, 0, 0, nullptr, false), EFI_SUCCESS);
    start();
    EXPECT_EQ(get(u"TrialStateCtr", efi_global_variable_guid), "none") << has_room;
    EXPECT_EQ(get(u"other"), "value") << has_room;
  }
}

TEST_F(StoredVariables, FailingToReserveSpaceIsNotReported) {
  // Its 20000 bytes take 40 clusters of 512 bytes. Emptying it on the full card frees just these,
  // which is enough for the small file of variables.
  card.write("small", std::string(20000, 's'));
  fill_up();
  card.write("small", "");  // frees less space than would be reserved
  // The first round creates the file of variables, the second one replaces it.
  for (const char *value : {"first", "second"}) {
    card.insert();
    start();
    EXPECT_EQ(set(u"changed", value, kLasting), EFI_SUCCESS);
    EXPECT_EQ(console_output, "");
    start();
    EXPECT_EQ(get(u"changed"), value);
  }
}

// A file that can't be read must not be treated as missing: otherwise the next change would overwrite it.
TEST_F(StoredVariables, AReadErrorLosesNoVariable) {
  set(u"kept", "value", kLasting);
  const std::vector<u8> saved = card.disk.data;
  int lost = 0;
  // One error passes when the read is repeated, while the other kind lasts until it is switched
  // off below.
  for (ulong errors : {1ul, ~0ul}) {
    bool done = false;
    for (ulong reads = 0; !done; reads++) {
      card.restore(saved);
      card.insert();
      card.disk.reads_until_error = reads;
      card.disk.errors = errors;
      start();
      // If the start ended before the error was reached, all positions have been tried.
      done = card.disk.reads_until_error > 0;
      // The card works again before the change is made. Whether the change may be saved depends on
      // what start() was able to read.
      card.disk.reads_until_error = card.disk.errors = 0;
      console_output.clear();
      EXPECT_EQ(set(u"new", "value", kLasting), EFI_SUCCESS);
      const bool said = console_output.find("Failed to persist EFI variables\n") != std::string::npos;
      EXPECT_EQ(get(u"new"), "value");
      start();
      ASSERT_EQ(get(u"kept"), "value") << errors << " " << reads;
      // A change that was reported as not saved is gone after a restart, and one without a report
      // must be there.
      ASSERT_EQ(get(u"new"), said ? "none" : "value") << errors << " " << reads;
      lost += said;
      if (errors == 1) EXPECT_FALSE(said) << reads;  // the read is tried again
    }
  }
  // Some lasting errors must have prevented saving, or the test would prove nothing.
  EXPECT_GT(lost, 1);
}

// A card that is inserted later, or in place of another, brings its own variables.
TEST_F(StoredVariables, VariablesOfALaterCardAreUsed) {
  set(u"name", "of the card", kLasting);
  set(u"more", "of the card", kLasting);
  card.take_out();
  start();
  set(u"name", "earlier", kLasting);
  set(u"alone", "earlier", kLasting);
  card.insert();
  // "earlier" was set before this store had seen any card, so the card's value wins. Variables
  // that the card doesn't have, such as "alone", stay.
  EXPECT_EQ(get(u"name"), "of the card");
  EXPECT_EQ(get(u"alone"), "earlier");
  set(u"last", "change", kLasting);
  start();
  // After the change, the file holds the variables of both origins.
  EXPECT_EQ(names(), u"alone name more last ");
  EXPECT_EQ(get(u"more"), "of the card");
}

// When another card is inserted, the variables that are saved on the old one are removed from the store. This also
// frees their space.
TEST_F(StoredVariables, VariablesAreNotCopiedToAnotherCard) {
  const std::vector<u8> blank = card.disk.data;
  // Two such values don't fit into the store together, so those of the old card must be removed
  // before the new card's are read.
  const std::string large(40000, 'l');
  // get() can't hold the large value, so its size is asked for with no buffer.
  auto size_of_large = [] {
    size_t size = 0;
    return efi_get_variable(u"large", &vendor, nullptr, &size, nullptr) == EFI_BUFFER_TOO_SMALL ? size : 0;
  };
  set(u"volatile", "x");
  set(u"large", large, kLasting);
  set(u"BootNext", "\1", kLasting, efi_global_variable_guid);
  const std::vector<u8> first = card.disk.data;

  card.restore(blank);
  card.insert();
  EXPECT_EQ(get(u"BootNext", efi_global_variable_guid), "none");
  // Volatile variables belong to no card and stay.
  EXPECT_EQ(names(), u"volatile ");
  set(u"second", "x", kLasting);
  set(u"large", large + "2", kLasting);
  const std::vector<u8> second = card.disk.data;

  // The second round shows that nothing is left behind when cards go back and forth.
  for (int i = 0; i < 2; i++) {
    card.restore(first);
    card.insert();
    EXPECT_EQ(size_of_large(), large.size());
    EXPECT_EQ(get(u"second"), "none");
    EXPECT_EQ(get(u"BootNext", efi_global_variable_guid), "\1");
    card.restore(second);
    card.insert();
    EXPECT_EQ(size_of_large(), large.size() + 1);
    EXPECT_EQ(get(u"BootNext", efi_global_variable_guid), "none");
  }
}

// A program may keep the partition's device in use while the medium is exchanged.
TEST_F(StoredVariables, ANewMediumIsDetectedWhileThePartitionIsInUse) {
  const std::vector<u8> blank = card.disk.data;
  set(u"first", "x", kLasting);
  card.restore(blank);
  for (udevice &partition : children(card.disk.device.bdev)) {
    const event_dm goes{&partition};
    // Just sends the notification. The partition devices stay, and the next access must still
    // notice that the card is blank.
    ASSERT_EQ(event_notify(EVT_DM_PRE_REMOVE, &goes, sizeof goes), 0);
  }
  EXPECT_EQ(names(), u"");
}

// Even if a change couldn't be saved on a write-protected card, the card's variables aren't copied to the next one.
TEST_F(StoredVariables, VariablesOfAProtectedCardAreNotCopied) {
  const std::vector<u8> blank = card.disk.data;
  set(u"first", "x", kLasting);
  set(u"BootNext", "\1", kLasting, efi_global_variable_guid);
  card.disk.write_protected = true;
  EXPECT_EQ(efi_set_variable_int(u"BootNext", &efi_global_variable_guid, 0, 0, nullptr, false), EFI_SUCCESS);
  // Memory and card now differ, which must not make "first" look like a variable that still has to
  // be saved.
  EXPECT_TRUE(efi_var_change_got_lost());
  card.disk.write_protected = false;
  card.restore(blank);
  card.insert();
  EXPECT_EQ(names(), u"");
}

TEST_F(StoredVariables, VariablesAreNotCopiedToCardsWithDamagedFiles) {
  set(u"first", "x", kLasting);
  // A file without a valid header, one that is shorter than a header, and an empty one.
  for (const std::string &file : {std::string(100, 'x'), std::string("short"), std::string()}) {
    start();
    EXPECT_EQ(names(), u"first ");
    const std::vector<u8> first = card.disk.data;
    card.write("qtarnefi.var", file);
    card.insert();
    set(u"second", "x", kLasting);
    EXPECT_EQ(names(), u"second ") << file;
    start();
    EXPECT_EQ(names(), u"second ") << file;
    // Brings back the intact file, which start() reads in the next round.
    card.restore(first);
  }
}

// The contents of a file without a valid first cluster are lost already, so the next change replaces the file.
TEST_F(StoredVariables, AFileWithoutItsClustersIsReplaced) {
  set(u"lost", std::string(3000, 'x'), kLasting);
  const std::vector<u8> whole = card.disk.data;
  // The directory holds the name in 8 + 3 characters without the dot.
  const std::string name = "QTARNEFIVAR";
  // Data clusters are numbered from 2, and 0xfff0 is above the valid numbers of FAT16.
  for (u16 cluster : {0, 1, 0xfff0}) {
    SCOPED_TRACE(cluster);
    card.restore(whole);
    auto entry = std::ranges::search(card.disk.data, name).begin();
    ASSERT_TRUE(entry != card.disk.data.end());
    // Bytes 26 and 27 of a directory entry hold the first cluster.
    memcpy(&entry[26], &cluster, sizeof cluster);
    start();
    EXPECT_EQ(names(), u"");
    EXPECT_EQ(set(u"new", "x", kLasting), EFI_SUCCESS);
    EXPECT_EQ(console_output, "");
    start();
    EXPECT_EQ(names(), u"new ");
  }
}

TEST_F(StoredVariables, ExchangingCardsKeepsTheSecureBootKeys) {
  const std::vector<u8> blank = card.disk.data;
  const std::pair<std::u16string, efi_guid_t> keys[] = {{u"PK", efi_global_variable_guid},
                                                        {u"KEK", efi_global_variable_guid},
                                                        {u"db", efi_guid_image_security_database},
                                                        {u"dbx", efi_guid_image_security_database}};
  // The empty string stands for a card without the file. The files added below contain a key of
  // their own, with the value "\1", that must not replace "mine".
  std::vector<std::string> files = {"", "damaged file, longer than a header"};
  for (const auto &[name, guid] : keys) files.push_back(file_with(name, guid));
  start();
  // Inserted directly into the store, as setting them would require signed data.
  for (const auto &[name, guid] : keys)
    ASSERT_EQ(efi_var_mem_ins(name.c_str(), &guid, kLasting | EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS, 4,
                              "mine", 0, nullptr, 0),
              EFI_SUCCESS);
  set(u"saved", "x", kLasting);
  for (const std::string &file : files) {
    card.restore(blank);
    if (!file.empty()) card.write("qtarnefi.var", file);
    card.insert();
    for (const auto &[name, guid] : keys) EXPECT_EQ(get(name, guid), "mine");
    // Unlike the keys, ordinary variables of the previous card must go.
    EXPECT_EQ(get(u"saved"), "none");
    set(u"saved", "x", kLasting);
  }
}

// A program may still keep the devices of a card that was replaced.
TEST_F(StoredVariables, StaleDevicesDoNotReachTheNewCard) {
  set(u"saved", "x", kLasting);
  const std::vector<u8> other = card.disk.data;
  // Partitions without blocks stand for stale devices. A change saved through them must not alter
  // the disk.
  for (udevice &partition : devices(UCLASS_PARTITION)) plat<disk_part>(&partition)->gpt_part_info.size = 0;
  set(u"changed", "x", kLasting);
  EXPECT_TRUE(card.disk.data == other);
}

TEST_F(StoredVariables, ChangesMadeWithoutTheCardAreKeptWhenItReturns) {
  set(u"changed", "old", kLasting);
  set(u"deleted", "x", kLasting);
  card.take_out();
  set(u"changed", "new", kLasting);
  set(u"deleted", "", 0);
  card.insert();
  // The store knows this card's variables, so its later changes win over the file, in contrast to
  // a card that it sees for the first time. The deletion counts as well.
  EXPECT_EQ(names(), u"changed ");
  EXPECT_EQ(get(u"changed"), "new");
  set(u"last", "change", kLasting);
  start();
  EXPECT_EQ(names(), u"changed last ");
  EXPECT_EQ(get(u"changed"), "new");
}

// A file of the maximum size: all its variables are kept, and there is still enough space for the firmware's own.
TEST_F(StoredVariables, AFullStoreLeavesRoomForTheFirmware) {
  std::string file = file_with(u"full", vendor);
  auto *header = reinterpret_cast<efi_var_file *>(file.data());
  // Stretches the value up to the end of the buffer: its length is the size of the buffer minus
  // the offset at which the data begins.
  header->var->length = EFI_VAR_BUF_SIZE - u32(static_cast<const char *>(efi_var_data(header->var)) - file.data());
  file.resize(EFI_VAR_BUF_SIZE, 'x');
  // resize() may have moved the string, so the old pointer is no longer valid.
  header = reinterpret_cast<efi_var_file *>(file.data());
  header->length = EFI_VAR_BUF_SIZE;
  // Computed last, because it covers everything behind the header, including the new length of the
  // variable.
  header->crc32 = crc32(0, reinterpret_cast<u8 *>(header->var), EFI_VAR_BUF_SIZE - sizeof *header);
  card.write("qtarnefi.var", file);
  start();  // must succeed
  EXPECT_EQ(names(), u"full ");
  EXPECT_EQ(get(u"SecureBoot", efi_global_variable_guid), std::string(1, 0));
  EXPECT_EQ(set(u"more", "x"), EFI_OUT_OF_RESOURCES);
  u16 counter = 1;
  // Each write replaces the variable. If the old copies kept their space, the writes would soon
  // fail.
  for (int i = 0; i < 1000; i++)
    ASSERT_EQ(efi_set_variable_int(u"BootCurrent", &efi_global_variable_guid, kBs | kRt, 2, &counter, false),
              EFI_SUCCESS);
  EXPECT_EQ(set(u"full", "", 0), EFI_SUCCESS);
  EXPECT_EQ(set(u"more", "x", kLasting), EFI_SUCCESS);
  start();
  EXPECT_EQ(names(), u"more ");
}

TEST_F(StoredVariables, KeysAndFirmwareVariablesAreNotReadFromTheFile) {
  // The file gives each of them the value "\1", so finding another value shows that the file's was
  // not used.
  const std::pair<std::u16string, efi_guid_t> refused[] = {
      {u"PK", efi_global_variable_guid},         {u"db", efi_guid_image_security_database},
      {u"AuditMode", efi_global_variable_guid},  {u"MokList", "605dab50-e046-4300-abb6-3dd810dd8b23"_guid},
      {u"SecureBoot", efi_global_variable_guid}, {u"SetupMode", efi_global_variable_guid},
  };
  for (const auto &[name, guid] : refused) {
    card.write("qtarnefi.var", file_with(name, guid));
    start();
    std::string value = get(name, guid);
    // SetupMode is 1 without a PK anyway, so it is just checked not to be 0.
    EXPECT_NE(value, name == u"SetupMode" ? std::string(1, 0) : "\1");
  }
  // A variable without kNv has no place in the file and is skipped.
  card.write("qtarnefi.var", file_with(u"volatile", vendor, kBs));
  start();
  EXPECT_EQ(get(u"volatile"), "none");
  card.write("qtarnefi.var", file_with(u"PK", vendor));  // not the real PK: it has another GUID
  start();
  EXPECT_EQ(get(u"PK"), "\1");
}

TEST_F(StoredVariables, InvalidAttributesInTheFileAreNotAccepted) {
  constexpr u32 kReadOnly = kLasting | EFI_VARIABLE_READ_ONLY;
  // `attributes` are those in the file, and `left` those found after the start, with 0 for a
  // variable that isn't accepted. The read-only flag stays for two GUIDs and is removed for
  // others.
  const struct {
    efi_guid_t guid;
    u32 attributes, left;
  } cases[] = {{vendor, kLasting | EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS,
                kLasting | EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS},
               {vendor, kReadOnly, kLasting},  // otherwise it could never be deleted
               {efi_guid_capsule_report, kReadOnly, kReadOnly},
               {kBankImage, kReadOnly, kReadOnly},
               {vendor, kNv, 0},
               {vendor, kNv | kRt, 0},
               {vendor, kLasting | kAppend, 0},
               {vendor, kLasting | 0x100, 0},
               {vendor, kLasting | EFI_VARIABLE_AUTHENTICATED_WRITE_ACCESS, 0}};
  for (const auto &[guid, attributes, left] : cases) {
    card.write("qtarnefi.var", file_with(u"made up", guid, attributes));
    start();
    // Stays 0 if the variable isn't found.
    u32 found = 0;
    size_t size = 1;
    u8 value;
    (void)efi_get_variable_int(u"made up", &guid, &found, &size, &value, nullptr);
    EXPECT_EQ(found, left) << attributes;
  }
}

TEST_F(StoredVariables, DamagedFilesAreIgnored) {
  // Names of 4 to 8 characters and values of 1, 8, 15, 22 and 29 bytes give entries with different
  // padding.
  for (int i = 0; i < 5; i++)
    set(u"name" + std::u16string(size_t(i), u'x'), std::string(size_t(i) * 7 + 1, 'd'), kLasting);
  std::string good = card.read("qtarnefi.var");
  // The fixed seed makes a failure repeatable.
  std::minstd_rand random{1};
  int accepted = 0;
  for (int i = 0; i < 20000; i++) {
    std::vector<u8> data = mutate({good.begin(), good.end()}, random);
    if (data.size() < sizeof(efi_var_file)) continue;
    // A forged file would have a correct checksum, too.
    std::vector<u64> aligned(data.size() / 8 + 1);
    // The fields of the image need aligned memory. For 30 bytes, 30 / 8 + 1 = 4 words provide 32.
    memcpy(aligned.data(), data.data(), data.size());
    auto *image = reinterpret_cast<efi_var_file *>(aligned.data());
    // With the header repaired, the damage gets past its checks and reaches the code that walks
    // through the entries.
    image->length = u32(data.size());
    image->magic = EFI_VAR_FILE_MAGIC;
    image->crc32 = crc32(0, reinterpret_cast<u8 *>(image->var), uint(data.size() - sizeof *image));
    forget_everything();
    ASSERT_EQ(efi_var_mem_init(), EFI_SUCCESS);
    bool taken = efi_var_restore(bytes_at(image, data.size()), false) == EFI_SUCCESS;
    accepted += taken;
    // A refused image must leave nothing behind: the store consists of its header alone.
    if (!taken) ASSERT_EQ(efi_var_buf->length, sizeof(efi_var_file));
    // Walks through whatever was accepted, which must end without leaving the store.
    names();
  }
  // Enough images must be accepted, or the walk would hardly be tested.
  EXPECT_GT(accepted, 1000);
  console_output.clear();

  // This time the header isn't repaired, so one changed byte must be enough to refuse the whole
  // file.
  for (size_t offset : {0, 8, 16, 19, 20, 30}) {
    std::string bad = good;
    bad[offset]++;
    card.write("qtarnefi.var", bad);
    start();
    EXPECT_EQ(names(), u"") << offset;
  }
}

}  // namespace
}  // namespace tarn
