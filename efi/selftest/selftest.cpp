// The application itself: which units run, in which order, and what the user is told.
#include "efi/selftest/selftest.h"

#include <algorithm>

#include "efi/api/image.h"
#include "efi/selftest/unit_test.h"

namespace tarn {

// Filled in by efi_selftest() before anything is printed, as the output functions use its console.
SelfTest efi_st;

namespace {

// Bits that can be combined, so that a phase can run its setup in one pass and the rest in a later
// one.
enum Step : unsigned { kSetup = 1, kExecute = 2, kTeardown = 4 };

// The result of each unit's setup, in the units' order. In run-time memory, as it is still used after ExitBootServices.
int *setup_status;

// The messages printed before and after a step.
struct StepWords {
  const char *doing, *error, *success;
};
constexpr StepWords kSettingUp{"\nSetting up '%s'\n", "Setting up '%s' failed\n", "Setting up '%s' succeeded\n"},
    kExecuting{"\nExecuting '%s'\n", "Executing '%s' failed\n", "Executing '%s' succeeded\n"},
    kTearingDown{"\nTearing down '%s'\n", "Tearing down '%s' failed\n", "Tearing down '%s' succeeded\n"};

// A missing step counts as successful and prints nothing. A failure is counted here, and the
// result tells the caller whether to go on.
int run_step(const StepWords &words, const char *name, int (*step)(), u32 &failures) {
  if (!step) return 0;
  efi_st_printc(EFI_LIGHTBLUE, runtime_format(words.doing), name);
  int result = step();
  if (result) {
    efi_st_error(runtime_format(words.error), name);
    ++failures;
  } else {
    efi_st_printc(EFI_LIGHTGREEN, runtime_format(words.success), name);
  }
  return result;
}

// A name given by the user selects exactly one name, including that of a unit that otherwise runs
// only on request.
bool is_selected(const efi_unit_test &unit, const char16_t *testname) {
  return testname ? !efi_st_strcmp_16_8(testname, unit.name) : !unit.on_request;
}

void efi_st_do_tests(const char16_t *testname, efi_test_phase phase, unsigned steps, u32 &failures) {
  int *status = setup_status;
  for (const efi_unit_test &unit : efi_unit_test_entries()) {
    // Moves on for skipped units as well, so that each unit keeps the same element in every pass.
    int &prepared = *status++;
    if (unit.phase != phase || !is_selected(unit, testname)) continue;
    // The result is stored for a later call that runs only the other steps. That call must use the
    // same name and phase, as elements of units that weren't set up are never initialized.
    if (steps & kSetup) prepared = run_step(kSettingUp, unit.name, unit.setup, failures);
    if (steps & kExecute && !prepared) run_step(kExecuting, unit.name, unit.execute, failures);
    // Runs even if the setup failed, so a teardown has to cope with a setup that stopped halfway.
    if (steps & kTeardown) run_step(kTearingDown, unit.name, unit.teardown, failures);
  }
}

void list_all_tests() {
  efi_st_printf("\nAvailable tests:\n");
  for (const efi_unit_test &unit : efi_unit_test_entries())
    efi_st_printf("'%s'%s\n", unit.name, unit.on_request ? " - on request" : "");
}

bool exists(const char16_t *testname) {
  return std::ranges::any_of(efi_unit_test_entries(),
                             [&](const efi_unit_test &unit) { return !efi_st_strcmp_16_8(testname, unit.name); });
}

// Without a name, all units of the table count, even those that only run on request.
bool needs_exit_of_boot_services(const char16_t *testname) {
  return std::ranges::any_of(efi_unit_test_entries(), [&](const efi_unit_test &unit) {
    return unit.phase != EFI_EXECUTE_BEFORE_BOOTTIME_EXIT && (!testname || !efi_st_strcmp_16_8(testname, unit.name));
  });
}

// The setups of both phases run while boot services can still be called. Afterwards the phases go
// in the order of the array, which puts the units that change the address map last.
void run_beyond_boot_services(const char16_t *testname, u32 &failures) {
  constexpr efi_test_phase phases[] = {EFI_SETUP_BEFORE_BOOTTIME_EXIT, EFI_SETTING_VIRTUAL_ADDRESS_MAP};
  for (efi_test_phase phase : phases) efi_st_do_tests(testname, phase, kSetup, failures);
  efi_st_exit_boot_services();
  for (efi_test_phase phase : phases) efi_st_do_tests(testname, phase, kExecute | kTeardown, failures);
}

efi_status_t reset_after_key() {
  efi_st_printf("Preparing for reset. Press any key...\n");
  efi_st_get_key();
  static char16_t reason[] = u"Selftest completed";
  // If the reset works, this call doesn't return, so the lines below are reached only when it
  // failed. The size counts bytes with the terminator: 19 characters make 38.
  efi_st.runtime->reset_system(EFI_RESET_WARM, EFI_NOT_READY, sizeof reason, reason);
  efi_st_printf("\n");
  efi_st_error("Reset failed\n");
  return EFI_UNSUPPORTED;
}

}  // namespace

efi_status_t efi_selftest(efi_handle_t image, efi_system_table *system_table) {
  efi_st = {.image = image,
            .system = system_table,
            .boot = system_table->boottime,
            .runtime = system_table->runtime,
            .con_out = system_table->con_out,
            .con_in = system_table->con_in,
            .calculate_crc32 = system_table->boottime->calculate_crc32};
  void *loaded_image;
  // The name of a test arrives as the load options of the image. Null stands for a run of all
  // units that aren't on request.
  if (efi_status_t status = efi_st.boot->handle_protocol(image, &efi_guid_loaded_image, &loaded_image)) {
    efi_st_error("Cannot open loaded image protocol\n");
    return status;
  }
  auto *testname = static_cast<const char16_t *>(static_cast<efi_loaded_image *>(loaded_image)->load_options);
  // Asking for the list and misspelling a name both end here without running a unit, and both
  // return success. Only the misspelled name gets the extra message.
  if (testname && (!efi_st_strcmp_16_8(testname, "list") || !exists(testname))) {
    if (efi_st_strcmp_16_8(testname, "list")) efi_st_printf("\nTest '%ps' not found\n", testname);
    list_all_tests();
    return EFI_SUCCESS;
  }

  size_t units = efi_unit_test_entries().size();
  efi_st_printc(EFI_WHITE, "\nTesting EFI API implementation\n");
  if (testname) efi_st_printc(EFI_WHITE, "\nSelected test: '%ps'\n", testname);
  else efi_st_printc(EFI_WHITE, "\nNumber of tests to execute: %u\n", u32(units));
  void *buffer;
  if (efi_status_t status = efi_st.boot->allocate_pool(EFI_RUNTIME_SERVICES_DATA, sizeof(int) * units, &buffer)) {
    efi_st_error("Allocate pool failed\n");
    return status;
  }
  setup_status = static_cast<int *>(buffer);

  u32 failures = 0;
  // These units need boot services, so they go through all their steps before the others take
  // those services away.
  efi_st_do_tests(testname, EFI_EXECUTE_BEFORE_BOOTTIME_EXIT, kSetup | kExecute | kTeardown, failures);
  // If every selected unit is finished by now, boot services stay and the application can return
  // to its caller.
  bool beyond = needs_exit_of_boot_services(testname);
  if (beyond) run_beyond_boot_services(testname, failures);
  efi_st_printc(EFI_WHITE, "\nSummary: %u failures\n\n", failures);
  // After boot services have ended there is no loader to return to, so the machine is reset. The
  // number of failures is then visible only in the summary.
  if (beyond) return reset_after_key();
  return failures ? EFI_PROTOCOL_ERROR : EFI_SUCCESS;
}

}  // namespace tarn
