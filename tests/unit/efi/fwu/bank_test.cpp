// Tests updates of firmware in two banks. New firmware may be on trial: if the operating system doesn't accept it
// within three starts, the old bank becomes active again. The fake storage for the banks' metadata can lose its power
// and its contents.
#include <algorithm>
#include <functional>

#include <gtest/gtest.h>

#include "driver_model.h"
#include "efi/capsule/capsule.h"
#include "efi/fwu/fake_banks.h"
#include "efi/system_card.h"
#include "efi/uefi_memory.h"
#include "efi/variable/variable.h"
#include "lib/error_codes.h"

namespace tarn {

namespace {

// Starts each test with two intact copies of the metadata, bank 0 active and both banks accepted.
// The firmware has not read them yet: a test first calls FakeBanks::restart(), or begin_trial(),
// which does so.
class Banks : public DriverModelTest {
 protected:
  void SetUp() override {
    UefiMemory::forget_everything();
    start(kBankTree);
    // Done before and after the start of the driver model, so that neither an earlier test nor the
    // start itself leaves any UEFI state behind.
    UefiMemory::forget_everything();
    ASSERT_EQ(efi_init_variables(), EFI_SUCCESS);
    fake_banks.fill();
  }
  void TearDown() override {
    // The UEFI state goes first, while the devices below it still exist.
    UefiMemory::forget_everything();
    DriverModelTest::TearDown();
  }
  // Puts new firmware in bank 1 on trial. It runs from the next restart on.
  static void begin_trial() {
    ASSERT_TRUE(FakeBanks::restart());
    ASSERT_TRUE(fwu_update_checks_pass());
    // The state of bank 1 is stored before the bank becomes active. If the power fails in between,
    // the metadata still names the old bank as active.
    ASSERT_EQ(fwu_state_machine_updates(true, 1), 0);
    ASSERT_EQ(fwu_set_active_index(1), 0);
    // The previous boot stage follows the metadata and starts bank 1 from now on. restart() would
    // otherwise see bank 0 running while bank 1 is active.
    fake_banks.started = 1;
  }
  // Returns -1 if the counter doesn't exist or can't be read into 16 bits, which keeps this apart
  // from a count of 0.
  static int trials() {
    u16 count = 0;
    size_t size = sizeof count;
    return efi_get_variable_int(u"TrialStateCtr", &efi_global_variable_guid, nullptr, &size, &count, nullptr) ==
                   EFI_SUCCESS
               ? count
               : -1;
  }
};

TEST_F(Banks, ADamagedMetadataCopyIsRestoredFromTheOther) {
  const auto good = fake_banks.copies[0];
  // None of these changes renews the checksum, so each must count as damage to the one copy, which
  // can be repaired from the other. A wrong size in the copy must not mislead the check either.
  const std::function<void(std::vector<u8> &)> damages[] = {
      [](auto &copy) { copy[50] ^= 1; },
      [](auto &copy) { std::ranges::fill(copy, u8(0xff)); },
      [](auto &copy) { std::ranges::fill(copy, u8(0)); },
      [](auto &copy) { copy[16] = 3; },  // the stated size
      [](auto &copy) { copy[16] = 200; },
      [](auto &copy) { copy[18] = 0xff; },
  };
  for (int copy = 0; copy < 2; copy++) {
    for (const auto &damage : damages) {
      damage(fake_banks.copies[copy]);
      EXPECT_TRUE(FakeBanks::restart());
      // Compares only the metadata and not the whole copy: some damages overwrite everything, but
      // a repair need not restore the bytes behind the metadata.
      EXPECT_TRUE(std::equal(good.begin(), good.begin() + sizeof(fwu_mdata), fake_banks.copies[copy].begin()));
      EXPECT_TRUE(std::equal(good.begin(), good.begin() + sizeof(fwu_mdata), fake_banks.copies[!copy].begin()));
    }
  }
  // Now both copies are damaged, at different places, and neither can repair the other.
  fake_banks.copies[0][50] ^= 1;
  fake_banks.copies[1][51] ^= 1;
  const auto damaged = fake_banks.copies[0];
  // Drops the messages of the repairs above, so that the comparison below sees only those of the
  // next start.
  take_output();
  EXPECT_FALSE(FakeBanks::restart());
  EXPECT_EQ(take_output(), "No valid FWU metadata of version 2\n");
  EXPECT_TRUE(fake_banks.copies[0] == damaged);  // without a valid copy, nothing is written
}

TEST_F(Banks, UnsupportedMetadataIsRejected) {
  const std::pair<std::function<void(fwu_mdata &)>, const char *> changes[] = {
      {[](fwu_mdata &m) { m.version = 1; }, "FWU metadata version 1. Expected value of 2\n"},
      {[](fwu_mdata &m) { m.desc_offset = 0x28; }, "Descriptor Offset(0x28)"},
      {[](fwu_mdata &m) { m.desc_offset = 0; }, "Image information expected"},
      {[](fwu_mdata &m) { m.fw_desc.num_banks = 3; }, "Number of Banks(3)"},
      {[](fwu_mdata &m) { m.fw_desc.num_images = 2; }, "Number of Images(2)"},
  };
  const auto good = fake_banks.copies[0];
  for (const auto &[change, message] : changes) {
    for (int copy = 0; copy < 2; copy++) {
      // Starts from the intact metadata each time, or the changes would add up and an earlier one
      // might cause the message.
      fake_banks.copies[copy] = good;
      change(fake_banks.mdata(copy));
      // The checksum is right, so the copy counts as intact and must be rejected for its contents.
      // Both copies get the change, because a good one could otherwise be used instead.
      FakeBanks::seal(fake_banks.copies[copy]);
    }
    EXPECT_FALSE(FakeBanks::restart());
    EXPECT_NE(take_output().find(message), std::string::npos) << message;
  }
}

TEST_F(Banks, AnUpdateThatIsNotAcceptedInTimeIsReverted) {
  begin_trial();
  for (int start = 1; start <= 3; start++) {
    EXPECT_TRUE(FakeBanks::restart());
    EXPECT_EQ(trials(), start);
    // During a trial, no further update is accepted, only the empty capsules that accept or revert
    // the new firmware.
    EXPECT_FALSE(fwu_update_checks_pass());
    EXPECT_TRUE(fwu_empty_capsule_checks_pass());
    EXPECT_EQ(fake_banks.mdata(0).active_index, 1);
  }
  // The fourth start still runs bank 1, but makes bank 0 the active one and deletes the counter.
  EXPECT_TRUE(FakeBanks::restart());  // one start too many
  EXPECT_EQ(trials(), -1);
  EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
  EXPECT_EQ(fake_banks.mdata(0).previous_active_index, 1);
  // From here on, the previous boot stage starts bank 0. With the trial over, updates are possible
  // again.
  fake_banks.started = 0;
  EXPECT_TRUE(FakeBanks::restart());
  EXPECT_TRUE(fwu_update_checks_pass());
}

TEST_F(Banks, ALostTrialCounterRestartsAndAnInvalidOneFails) {
  begin_trial();
  EXPECT_TRUE(FakeBanks::restart());
  EXPECT_TRUE(FakeBanks::restart());
  // Size 0 together with attributes 0 deletes the variable. Otherwise it gets `size` bytes of the
  // string, which has enough of them for up to 3.
  auto set_counter = [](size_t size) {
    return efi_set_variable_int(u"TrialStateCtr", &efi_global_variable_guid, size ? 3 : 0, size, "\1\0\0", false);
  };
  EXPECT_EQ(set_counter(0), EFI_SUCCESS);
  // Two starts were already counted, but without the variable the count begins at 1 again.
  for (int start = 1; start <= 3; start++) {
    EXPECT_TRUE(FakeBanks::restart());
    EXPECT_EQ(trials(), start);
  }
  // The counter has 16 bits, so sizes of 1 and 3 bytes are both invalid. The start then accepts no
  // capsules, but it leaves bank 1 active.
  for (size_t size : {1, 3}) {
    EXPECT_EQ(set_counter(size), EFI_SUCCESS);
    EXPECT_FALSE(FakeBanks::restart());
    EXPECT_EQ(fake_banks.mdata(0).active_index, 1);
  }
  EXPECT_EQ(set_counter(0), EFI_SUCCESS);
  // Once the invalid counter is deleted, the trial takes its usual course: three counted starts,
  // and the fourth goes back to bank 0.
  for (int start = 1; start <= 4; start++) EXPECT_TRUE(FakeBanks::restart());
  EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
}

TEST_F(Banks, ATrialThatCannotBeCountedEndsAtOnce) {
  SystemCard card;
  // Brings back intact metadata and reads the variables again, so that the cases don't affect each
  // other.
  auto begin_counted_trial = [&] {
    fake_banks.fill();
    ASSERT_EQ(efi_init_variables(), EFI_SUCCESS);
    begin_trial();
  };
  // Reads the variables from the card first, as a real start does. The result of restart() is
  // ignored, as only the active bank matters here.
  auto active_after_restart = [&] {
    EXPECT_EQ(efi_init_variables(), EFI_SUCCESS);
    FakeBanks::restart();
    return fake_banks.mdata(0).active_index;
  };
  // With a working card, the trial lasts three starts and ends in the fourth. The cases below end
  // in the first one.
  begin_counted_trial();
  for (int start = 1; start <= 3; start++) EXPECT_EQ(active_after_restart(), 1);
  EXPECT_EQ(active_after_restart(), 0);

  begin_counted_trial();
  card.disk.power_lasts = 1;  // the card can be read until the first block is written
  // If its starts can't be counted, a trial would never end, so the first start already returns to
  // bank 0.
  EXPECT_EQ(active_after_restart(), 0);
  card.disk.power_lasts = ~0ul;

  begin_counted_trial();
  // Deletes the variable and creates it with other attributes. Then the firmware can't change it.
  for (u32 attributes : {0, 7})
    EXPECT_EQ(efi_set_variable_int(u"TrialStateCtr", &efi_global_variable_guid, attributes, 2, "\1", false),
              EFI_SUCCESS);
  EXPECT_EQ(active_after_restart(), 0);

  begin_counted_trial();
  card.disk.error = -EIO;
  EXPECT_EQ(active_after_restart(), 0);
  card.disk.error = 0;
}

// The operating system's answer may arrive in the start that ends the trial, after the loader has gone back to the old
// bank.
TEST_F(Banks, FirmwareCanBeAcceptedAfterTheTrialHasEnded) {
  // The answer, then the active bank and the state of bank 1 that it must lead to.
  struct {
    efi_guid_t answer;
    uint active;
    u8 state;
  } cases[] = {{fwu_guid_os_request_fw_accept, 1, FWU_BANK_ACCEPTED},
               {fwu_guid_os_request_fw_revert, 0, FWU_BANK_VALID}};
  for (const auto &row : cases) {
    fake_banks.fill();
    begin_trial();
    // Three starts are counted, and the fourth ends the trial with bank 0 active.
    for (int start = 1; start <= 4; start++) EXPECT_TRUE(FakeBanks::restart());
    EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
    struct {
      efi_capsule_header header;
      efi_guid_t image = kBankImage;
    } capsule{{row.answer, sizeof(efi_capsule_header), 0, sizeof capsule}};
    if (row.answer == fwu_guid_os_request_fw_accept) {  // an answer for other firmware is rejected
      auto other = capsule;
      // A GUID that the metadata doesn't list as an image.
      other.image = efi_global_variable_guid;
      EXPECT_NE(efi_capsule_update_firmware(&other.header), EFI_SUCCESS);
      EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
    }
    // The same answer may come twice. The second one must succeed too and change nothing.
    for (int i = 0; i < 2; i++) {
      EXPECT_EQ(efi_capsule_update_firmware(&capsule.header), EFI_SUCCESS);
      EXPECT_EQ(fake_banks.mdata(0).active_index, row.active);
    }
    EXPECT_EQ(fake_banks.mdata(0).bank_state[1], row.state);
  }
}

// A request to revert that was left on some disk must not bring back old firmware.
TEST_F(Banks, OnlyFirmwareOnTrialCanBeReverted) {
  ASSERT_TRUE(FakeBanks::restart());
  // Unlike an acceptance, this capsule names no image and consists of its header only.
  efi_capsule_header revert{fwu_guid_os_request_fw_revert, sizeof revert, 0, sizeof revert};
  EXPECT_NE(efi_capsule_update_firmware(&revert), EFI_SUCCESS);
  EXPECT_EQ(fake_banks.mdata(0).active_index, 0);

  begin_trial();
  ASSERT_TRUE(FakeBanks::restart());
  // If no metadata can be written, the capsule must report an error, since bank 1 is still the
  // active one.
  fake_banks.writes_left = 0;
  EXPECT_NE(efi_capsule_update_firmware(&revert), EFI_SUCCESS) << "the new firmware stays active";
  // Exactly enough for a revert: one write for each copy.
  fake_banks.writes_left = 2;
  EXPECT_EQ(efi_capsule_update_firmware(&revert), EFI_SUCCESS);
  EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
}

TEST_F(Banks, InvalidBanksAreNeverActivated) {
  // The previous bank is either no bank at all or bank 1, which is invalid. Neither may be chosen
  // when a trial runs out.
  for (u32 previous : {~0u, 1u}) {
    fake_banks.fill();
    for (int copy = 0; copy < 2; copy++) {
      fake_banks.mdata(copy).previous_active_index = previous;
      // Valid but not accepted, which makes the running bank look like one on trial.
      fake_banks.mdata(copy).bank_state[0] = FWU_BANK_VALID;
      fake_banks.mdata(copy).bank_state[1] = FWU_BANK_INVALID;
      FakeBanks::seal(fake_banks.copies[copy]);
    }
    // Nine starts are well beyond the three that a trial may take, but there is no bank to go back
    // to.
    for (int start = 1; start <= 9; start++) {
      FakeBanks::restart();
      EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
    }
  }
}

// The factory may have accepted a bank's images without setting the bank's state.
TEST_F(Banks, AFailedTrialReturnsToABankWithoutAState) {
  for (int copy = 0; copy < 2; copy++) {
    // The reverse of what fill() writes: the state is missing, but the image is marked as
    // accepted.
    fake_banks.mdata(copy).bank_state[0] = FWU_BANK_INVALID;
    fake_banks.mdata(copy).fw_desc.img_entry[0].img_bank_info[0].accepted = 1;
    FakeBanks::seal(fake_banks.copies[copy]);
  }
  begin_trial();
  for (int start = 1; start <= 4; start++) EXPECT_TRUE(FakeBanks::restart());
  EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
  // Going back makes the bank active without touching the state that the factory left.
  EXPECT_EQ(fake_banks.mdata(0).bank_state[0], FWU_BANK_INVALID);
}

// The factory may have neither set the banks' states nor accepted their images. The running bank is obviously bootable,
// but the other one may still be empty.
TEST_F(Banks, ATrialOnAFactoryFreshBoardEnds) {
  for (int copy = 0; copy < 2; copy++) {
    std::ranges::fill(fake_banks.mdata(copy).bank_state, FWU_BANK_INVALID);
    FakeBanks::seal(fake_banks.copies[copy]);
  }
  ASSERT_TRUE(FakeBanks::restart());
  // Bank 1 may be empty, so there is nothing to revert to yet.
  EXPECT_NE(fwu_revert_boot_index(), 0);
  // Taken after the first start, so it includes what that start may have stored.
  const auto fresh = fake_banks.copies[0];
  // The power may fail between any two writes of the metadata, and the previous boot stage may then start the new bank.
  for (int writes = 0; writes <= 4; writes++) {
    SCOPED_TRACE(writes);
    fake_banks.copies[0] = fake_banks.copies[1] = fresh;
    fake_banks.started = 0;
    ASSERT_TRUE(FakeBanks::restart());
    // The update needs four writes: the state and the active index, each in two copies. With
    // fewer, one of the two calls below fails, and the second is only made if the first succeeded.
    fake_banks.writes_left = writes;
    const bool done = !fwu_state_machine_updates(true, 1) && !fwu_set_active_index(1);
    EXPECT_EQ(done, writes == 4);
    fake_banks.writes_left = 1000;
    ASSERT_TRUE(FakeBanks::restart());
    // A half-finished update must never make the new bank look accepted.
    EXPECT_NE(fake_banks.mdata(0).bank_state[1], FWU_BANK_ACCEPTED);
    // The state of bank 1 didn't get stored before the power failed, so there is no trial that
    // could end.
    if (fake_banks.mdata(0).bank_state[1] == FWU_BANK_INVALID) continue;
    // The new bank is started here even if the metadata doesn't name it as active yet. The trial
    // must end nevertheless, and bank 0 must then accept updates again.
    fake_banks.started = 1;
    for (int start = 1; start <= 4; start++) EXPECT_TRUE(FakeBanks::restart());
    EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
    fake_banks.started = 0;
    EXPECT_TRUE(FakeBanks::restart());
    EXPECT_TRUE(fwu_update_checks_pass());
  }
}

TEST_F(Banks, FirmwareWhoseUefiFailsIsReverted) {
  begin_trial();
  fake_banks.uefi = EFI_OUT_OF_RESOURCES;
  // The very first start goes back to bank 0, without using up the three starts of the trial.
  EXPECT_FALSE(FakeBanks::restart());
  EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
  fake_banks.started = 0;
  // The failure persists in bank 0. It must not lead back to bank 1, which would make the board
  // alternate between the banks.
  EXPECT_FALSE(FakeBanks::restart());
  EXPECT_EQ(fake_banks.mdata(0).active_index, 0);
  fake_banks.uefi = EFI_SUCCESS;
  EXPECT_TRUE(FakeBanks::restart());
}

// A read error only ends a trial early if it is permanent.
TEST_F(Banks, ASingleReadErrorEndsNoTrial) {
  SystemCard card;
  ASSERT_EQ(efi_init_variables(), EFI_SUCCESS);
  begin_trial();
  // The card's contents before any start was counted.
  const std::vector<u8> saved = card.disk.data;
  bool done = false;
  for (ulong reads = 0; !done; reads++) {
    // Each pass repeats the same first start. Otherwise the counter would grow with each pass and
    // end the trial by itself.
    card.restore(saved);
    card.disk.reads_until_error = reads;
    card.disk.errors = 1;
    EXPECT_EQ(efi_init_variables(), EFI_SUCCESS);
    EXPECT_TRUE(FakeBanks::restart());
    // Read before it is reset: if something is left, the start needed fewer reads than that, so
    // each of its reads has failed once.
    done = card.disk.reads_until_error > 0;
    card.disk.reads_until_error = ~0ul;
    card.disk.errors = 0;
    ASSERT_EQ(fake_banks.mdata(0).active_index, 1) << reads;
  }
}

TEST_F(Banks, TheBankThatWasStartedIsTheActiveOne) {
  // The metadata names bank 0, but the previous boot stage has started bank 1. The metadata is
  // corrected, also in the second copy.
  fake_banks.started = 1;
  EXPECT_TRUE(FakeBanks::restart());
  EXPECT_EQ(fake_banks.mdata(1).active_index, 1);
  EXPECT_EQ(fake_banks.mdata(1).previous_active_index, 0);
  // There are only banks 0 and 1.
  fake_banks.started = 2;
  EXPECT_FALSE(FakeBanks::restart());
  EXPECT_EQ(fwu_accept_image(&efi_global_variable_guid, 0), -ENOENT);
  EXPECT_EQ(fwu_accept_image(&kBankImage, 1), 0);
  EXPECT_EQ(fake_banks.mdata(0).fw_desc.img_entry[0].img_bank_info[1].accepted, 1);
  EXPECT_EQ(fwu_clear_accept_image(&kBankImage, 1), 0);
  EXPECT_EQ(fake_banks.mdata(0).fw_desc.img_entry[0].img_bank_info[1].accepted, 0);
}

TEST_F(Banks, APowerCutLeavesTheOldOrTheNewBank) {
  for (int writes = 0; writes <= 2; writes++) {
    // Each pass needs the untouched metadata again.
    SetUp();
    ASSERT_TRUE(FakeBanks::restart());
    fake_banks.writes_left = writes;
    // Setting the bank takes two writes, one for each copy, and only counts as done after both.
    // After just one, the copies may differ until the next start makes them equal.
    EXPECT_EQ(fwu_set_active_index(1) == 0, writes == 2);
    uint active;
    EXPECT_EQ(fwu_get_active_index(&active), 0);
    EXPECT_EQ(active, writes == 2 ? 1 : 0);  // the value in memory is the one that the next start finds
    fake_banks.writes_left = 1000;
    fake_banks.started = active;
    EXPECT_TRUE(FakeBanks::restart());
    EXPECT_EQ(fake_banks.mdata(0).active_index, active);
    EXPECT_EQ(fake_banks.copies[0], fake_banks.copies[1]);
  }
}

}  // namespace
}  // namespace tarn
