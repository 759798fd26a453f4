// Applies the capsules that an operating system has stored on the boot disk, records the result of each, and resets the
// board.
#include "common/console/log.h"
#include "common/text/charset.h"
#include "drivers/core/device.h"
#include "drivers/sysreset/sysreset.h"
#include "efi/boot_manager/boot_manager.h"
#include "efi/capsule/capsule.h"
#include "efi/capsule/on_disk.h"
#include "efi/core/bracket.h"
#include "efi/fwu/metadata.h"
#include "efi/runtime/runtime.h"
#include "efi/variable/file.h"
#include "efi/variable/variable.h"
#include "lib/text/text.h"

namespace tarn {
namespace {

constexpr uint kNoIndex = 0xffff;

using CapsuleName = char16_t[sizeof "Capsule0000"];
constexpr size_t kStoredNameSize = sizeof(CapsuleName) - sizeof(char16_t);  // without a terminator

// The index in a variable whose value is a name such as Capsule000F; kNoIndex if it is missing or invalid.
uint get_capsule_index(const char16_t *variable_name) {
  CapsuleName name{};
  size_t size = kStoredNameSize;
  if (efi_get_variable_int(variable_name, &efi_guid_capsule_report, nullptr, &size, name, nullptr) != EFI_SUCCESS ||
      size != kStoredNameSize || u16_strncmp(name, u"Capsule", 7))
    return kNoIndex;
  uint index = 0;
  for (int i = 7; i < 11; i++) {
    int digit = name[i] < 0x80 ? hex_digit_value(char(name[i])) : -1;
    if (digit < 0) return kNoIndex;
    index = index << 4 | uint(digit);
  }
  return index;
}

void report(const CapsuleName &name, efi_status_t status) {
  if (status != EFI_SUCCESS) log_err(LOGC_EFI, "Setting %ls failed\n", name);
}

void set_capsule_result(uint index, const efi_capsule_header &capsule, efi_status_t status) {
  efi_capsule_result_variable_header result{
      .variable_total_size = sizeof result, .capsule_guid = capsule.capsule_guid, .capsule_status = status};
  if (efi_call(efi_runtime_services_table.get_time, &result.capsule_processed, nullptr) != EFI_SUCCESS)
    result.capsule_processed = {};
  CapsuleName name;
  efi_create_indexed_name(name, sizeof name, "Capsule", index);
  report(name, efi_set_variable_int(name, &efi_guid_capsule_report, kLastingVariable, sizeof result, &result, false));
  report(u"CapsuleLast", efi_set_variable_int(u"CapsuleLast", &efi_guid_capsule_report,
                                              EFI_VARIABLE_READ_ONLY | kLastingVariable, kStoredNameSize, name, false));
}

// Whether the operating system has requested that capsules are applied. Clears the request, which is for one boot only.
bool take_request() {
  u64 indications;
  u32 attributes;
  size_t size = sizeof indications;
  constexpr char16_t kName[] = u"OsIndications";
  if (efi_get_variable_int(kName, &efi_global_variable_guid, &attributes, &size, &indications, nullptr) !=
          EFI_SUCCESS ||
      size != sizeof indications || !(indications & EFI_OS_INDICATIONS_FILE_CAPSULE_DELIVERY_SUPPORTED))
    return false;
  indications &= ~EFI_OS_INDICATIONS_FILE_CAPSULE_DELIVERY_SUPPORTED;
  if (efi_set_variable_int(kName, &efi_global_variable_guid, attributes, size, &indications, false) == EFI_SUCCESS &&
      !efi_var_change_got_lost())
    return true;
  // Don't apply anything if the request can't be cleared: every boot could update and reset the board again.
  log_err(LOGC_EFI, "Setting %ls failed\n", kName);
  return false;
}

struct Outcome {
  bool all_applied = true, on_trial = false, ended_trial = false;
};

void apply_file(CapsuleFiles &files, size_t file, uint index, Outcome *outcome) {
  const char16_t *name = files.name(file);
  PoolPtr<efi_capsule_header> capsule;
  if (files.read(file, &capsule) != EFI_SUCCESS) {
    log_err(LOGC_EFI, "Reading capsule %ls failed\n", name);
    outcome->all_applied = false;
    return;
  }
  efi_status_t status = efi_capsule_update_firmware(capsule.get());
  if (status != EFI_SUCCESS) {
    log_err(LOGC_EFI, "Applying capsule %ls failed.\n", name);
    outcome->all_applied = false;
  } else {
    log_info(LOGC_EFI, "Applying capsule %ls succeeded.\n", name);
    if (fwu_empty_capsule(capsule.get())) outcome->ended_trial = true;
    if (capsule->flags & CAPSULE_FLAGS_ON_TRIAL) outcome->on_trial = true;
  }
  set_capsule_result(index, *capsule.get(), status);
}

Outcome apply_files(CapsuleFiles &files) {
  Outcome outcome;
  uint last = get_capsule_index(u"CapsuleMax"), index = get_capsule_index(u"CapsuleLast");
  for (size_t file = 0; file < files.count(); file++) {
    index = index >= last ? 0 : index + 1;
    apply_file(files, file, index, &outcome);
    if (files.remove(file) != EFI_SUCCESS) log_err(LOGC_EFI, "Deleting capsule %ls failed\n", files.name(file));
  }
  return outcome;
}

// Makes the updated bank the active one. Its state (on trial or accepted) is stored first, so that the bank is never
// booted with an outdated state.
void change_banks(const Outcome &outcome) {
  if (outcome.ended_trial) return;
  uint bank;
  if (!outcome.all_applied) {
    log_err(LOGC_EFI, "All capsules were not updated. Not updating FWU metadata\n");
  } else if (fwu_plat_get_update_index(&bank)) {
    log_err(LOGC_EFI, "Failed to get the FWU update_index value\n");
  } else if (fwu_state_machine_updates(outcome.on_trial, bank) || fwu_set_active_index(bank)) {
    log_err(LOGC_EFI, "Failed to update FWU metadata index values\n");
  }
}

}  // namespace

efi_status_t efi_launch_capsules() {
  if (!take_request()) return EFI_SUCCESS;
  efi_file_handle *volume;
  if (efi_status_t status = open_boot_volume(&volume); status != EFI_SUCCESS || !volume) return status;
  {
    CapsuleFiles files{volume};
    if (!files.list() || !files.count()) return EFI_SUCCESS;
    change_banks(apply_files(files));
  }
  log_info(LOGC_EFI, "Reboot after firmware update.\n");
  sysreset_walk_halt(SYSRESET_COLD);
}

}  // namespace tarn
