// Trials of new firmware: boots are counted, and after too many without acceptance the previous bank becomes active
// again.
#include "common/console/log.h"
#include "drivers/core/device.h"
#include "drivers/core/uclass.h"
#include "efi/fwu/bank_state.h"
#include "efi/fwu/metadata.h"
#include "efi/setup/setup.h"
#include "efi/variable/file.h"
#include "efi/variable/variable.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr u16 kMostTrials = 3;
constexpr char16_t kCounter[] = u"TrialStateCtr";

bool in_trial, boottime_check;

// Null deletes the counter.
int trial_counter_update(const u16 *trial_state_ctr) {
  u32 attributes = trial_state_ctr ? EFI_VARIABLE_NON_VOLATILE | EFI_VARIABLE_BOOTSERVICE_ACCESS : 0;
  efi_status_t status = efi_set_variable_int(kCounter, &efi_global_variable_guid, attributes,
                                             trial_state_ctr ? sizeof *trial_state_ctr : 0, trial_state_ctr, false);
  return status == EFI_SUCCESS || (!trial_state_ctr && status == EFI_NOT_FOUND) ? 0 : -1;
}

int fwu_trial_state_ctr_start() {
  const u16 none = 0;
  int error = trial_counter_update(&none);
  if (error) log_err(LOGC_NONE, "Unable to initialise TrialStateCtr\n");
  return error;
}

void revert_bank(const char *reason) {
  log_info(LOGC_NONE, "%s. Revert back to previous_active_index\n", reason);
  if (fwu_revert_boot_index()) log_err(LOGC_NONE, "Unable to revert active_index\n");
}

int revert(const char *reason) {
  revert_bank(reason);
  return trial_counter_update(nullptr);
}

int fwu_trial_count_update() {
  u16 count = 0;
  size_t size = sizeof count;
  efi_status_t status = efi_get_variable_int(kCounter, &efi_global_variable_guid, nullptr, &size, &count, nullptr);
  // If the system partition was formatted, the counter is gone, and counting starts again.
  if (status != EFI_NOT_FOUND && (status != EFI_SUCCESS || size != sizeof count)) {
    log_err(LOGC_NONE, "Unable to read TrialStateCtr variable\n");
    return -EIO;
  }
  if (++count > kMostTrials) return revert("Trial State count exceeded");
  log_info(LOGC_NONE, "Trial State count: attempt %d out of %d\n", count, kMostTrials);
  int error = trial_counter_update(&count);
  if (error) log_err(LOGC_NONE, "Unable to increment TrialStateCtr variable\n");
  if (!error && !efi_var_change_got_lost()) return 0;
  // A trial whose boots can't be counted would never end.
  const int reverted = revert("Trial State count can't be saved");
  return error ? error : reverted;
}

// The previous boot stage may have had a reason to start another bank than the active one. That bank becomes active.
int follow_boot_index() {
  uint boot = fwu_get_data()->boot_index, active;
  if (boot >= kFwuBanks) {
    log_err(LOGC_NONE, "Received incorrect value of boot_index\n");
    return -EINVAL;
  }
  if (int error = fwu_get_active_index(&active)) {
    log_err(LOGC_NONE, "Unable to read active_index\n");
    return error;
  }
  if (boot == active) return 0;
  log_info(LOGC_NONE, "Boot idx %u is not matching active idx %u, changing active_idx\n", boot, active);
  return fwu_set_active_index(boot);
}

}  // namespace

int fwu_state_machine_updates(bool trial_state, uint update_index) {
  if (trial_state)
    if (int error = fwu_trial_state_ctr_start()) return error;
  return fwu_bank_state_update(trial_state, update_index);
}

int fwu_boottime_checks(void *, event *) {
  boottime_check = false;
  udevice *dev;
  if (int error = uclass_first_device_err(UCLASS_FWU_MDATA, &dev)) return error;
  if (int error = fwu_init(dev)) return error;
  if (int error = follow_boot_index()) return error;
  in_trial = fwu_get_data()->trial_state;
  if (efi_init_obj_list() != EFI_SUCCESS) {
    // Without variables, boots can't be counted, and no operating system could ever accept this firmware.
    if (in_trial) revert_bank("UEFI doesn't start");
    return 0;
  }
  boottime_check = !(in_trial ? fwu_trial_count_update() : trial_counter_update(nullptr));
  return 0;
}

bool fwu_update_checks_pass() { return boottime_check && !in_trial; }
bool fwu_empty_capsule_checks_pass() { return boottime_check && in_trial; }

EVENT_LISTENER(EVT_MAIN_LOOP, fwu_boottime_checks);

}  // namespace tarn
