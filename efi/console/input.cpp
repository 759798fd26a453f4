// Keyboard input for applications. One key is buffered; applications that registered for it are notified before
// anything can read it.
#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "efi/api/device_path.h"
#include "efi/console/console.h"
#include "efi/console/members.h"
#include "efi/core/bracket.h"
#include "efi/core/event.h"
#include "efi/core/object.h"
#include "efi/device_path/device_path.h"
#include "efi/memory/given_up.h"
#include "lib/containers/list.h"

namespace tarn {
namespace {

efi_key_data next_key;
bool key_available;

// --- Notifications of certain keys ---

struct efi_cin_notify_function {
  list_head link;
  efi_key_data key;
  efi_status_t (*function)(efi_key_data *key);
  bool removed;  // freed as soon as nothing iterates over the list
};
constinit list_head cin_notify_functions = {&cin_notify_functions, &cin_notify_functions};
int walkers;

bool matches(const efi_key_data &wanted, const efi_key_data &key) {
  bool any_key = !wanted.key.scan_code && !wanted.key.unicode_char;
  if (!any_key && (wanted.key.scan_code != key.key.scan_code || wanted.key.unicode_char != key.key.unicode_char))
    return false;
  u32 shift = wanted.key_state.key_shift_state;
  return !shift || shift == key.key_state.key_shift_state;
}

void free_removed() {
  if (walkers) return;
  for (efi_cin_notify_function &entry : list_range<&efi_cin_notify_function::link>(&cin_notify_functions)) {
    if (!entry.removed) continue;
    list_del(&entry.link);
    free(&entry);
  }
}

void notify_applications() {
  walkers++;
  for (efi_cin_notify_function &entry : list_range<&efi_cin_notify_function::link>(&cin_notify_functions))
    if (!entry.removed && matches(entry.key, next_key)) efi_call(entry.function, &next_key);
  walkers--;
  free_removed();
}

efi_status_t efi_cin_register_key_notify(efi_simple_text_input_ex_protocol *self, efi_key_data *key,
                                         efi_status_t (*function)(efi_key_data *key), void **handle) {
  if (!self || !key || !function || !handle) return EFI_INVALID_PARAMETER;
  auto *entry = static_cast<efi_cin_notify_function *>(calloc(1, sizeof(efi_cin_notify_function)));
  if (!entry) return EFI_OUT_OF_RESOURCES;
  entry->key = *key;
  entry->function = function;
  list_add_tail(&entry->link, &cin_notify_functions);
  *handle = entry;
  return EFI_SUCCESS;
}

efi_status_t efi_cin_unregister_key_notify(efi_simple_text_input_ex_protocol *self, void *handle) {
  if (!self || !handle) return EFI_INVALID_PARAMETER;
  for (efi_cin_notify_function &entry : list_range<&efi_cin_notify_function::link>(&cin_notify_functions)) {
    if (&entry != handle || entry.removed) continue;
    entry.removed = true;
    free_removed();
    return EFI_SUCCESS;
  }
  return EFI_INVALID_PARAMETER;
}

// --- Reading ---

void efi_cin_empty_buffer() {
  while (tstc()) getchar();
  key_available = false;
}

efi_status_t efi_cin_reset(efi_simple_text_input_protocol *self, bool) {
  if (!self) return EFI_INVALID_PARAMETER;
  efi_cin_empty_buffer();
  return EFI_SUCCESS;
}
efi_status_t efi_cin_reset_ex(efi_simple_text_input_ex_protocol *self, bool) {
  if (!self) return EFI_INVALID_PARAMETER;
  efi_cin_empty_buffer();
  return EFI_SUCCESS;
}

bool take_key(efi_key_data *key) {
  efi_timer_check();
  efi_cin_check();
  if (!key_available) return false;
  *key = next_key;
  key_available = false;
  efi_con_in.wait_for_key->is_signaled = false;
  return true;
}

efi_status_t efi_cin_read_key_stroke(efi_simple_text_input_protocol *self, efi_input_key *key) {
  if (!self || !key) return EFI_INVALID_PARAMETER;
  efi_key_data data;
  if (!take_key(&data)) return EFI_NOT_READY;
  *key = data.key;
  return EFI_SUCCESS;
}

// Converts a control character to the character that is typed together with the control key.
char16_t letter_of(const efi_key_data &data) {
  constexpr u32 kShift = EFI_LEFT_SHIFT_PRESSED | EFI_RIGHT_SHIFT_PRESSED;
  char16_t c = data.key.unicode_char;
  bool letter = (c >= 0x01 && c <= 0x07) || c == 0x0b || c == 0x0c || (c >= 0x0e && c <= 0x1a);
  if (c >= 0x1c && c <= 0x1f) return char16_t(c + 0x40);
  if (!letter) return c;
  bool shift = data.key_state.key_shift_state & kShift, caps = data.key_state.key_toggle_state & EFI_CAPS_LOCK_ACTIVE;
  return char16_t(c + (shift == caps ? 0x60 : 0x40));
}

efi_status_t efi_cin_read_key_stroke_ex(efi_simple_text_input_ex_protocol *self, efi_key_data *key) {
  if (!self || !key) return EFI_INVALID_PARAMETER;
  if (!take_key(key)) {
    *key = {};
    return EFI_NOT_READY;
  }
  key->key.unicode_char = letter_of(*key);
  return EFI_SUCCESS;
}

efi_status_t efi_cin_set_state(efi_simple_text_input_ex_protocol *, const u8 *) { return EFI_UNSUPPORTED; }

// --- Events and handles ---

void efi_key_notify(efi_event *, void *) { efi_cin_check(); }

// The serial console gets a handle of its own, which only has a device path.
efi_status_t register_uart() {
  static efi_handle_t uart_obj;
  efi_device_path *path = efi_dp_from_uart();
  efi_status_t status = path ? efi_install_multiple_protocol_interfaces(&uart_obj, &efi_guid_device_path, path, nullptr)
                             : EFI_OUT_OF_RESOURCES;
  if (status != EFI_SUCCESS) printf("ERROR: Out of memory\n");
  return status;
}

efi_status_t register_events() {
  constexpr u64 kEvery5Us = 50;
  efi_status_t status = efi_create_event(EVT_NOTIFY_WAIT, TPL_CALLBACK, efi_service<efi_key_notify>, nullptr, nullptr,
                                         &efi_con_in.wait_for_key);
  if (status != EFI_SUCCESS) {
    printf("ERROR: Failed to register WaitForKey event\n");
    return status;
  }
  efi_con_in_ex.wait_for_key_ex = efi_con_in.wait_for_key;
  efi_event *console_timer_event;
  status = efi_create_event(EVT_TIMER | EVT_NOTIFY_SIGNAL, TPL_CALLBACK, efi_service<efi_key_notify>, nullptr, nullptr,
                            &console_timer_event);
  if (status != EFI_SUCCESS) {
    printf("ERROR: Failed to register console event\n");
    return status;
  }
  status = efi_set_timer(console_timer_event, EFI_TIMER_PERIODIC, kEvery5Us);
  if (status != EFI_SUCCESS) printf("ERROR: Failed to set console timer\n");
  return status;
}

}  // namespace

constinit efi_simple_text_input_protocol efi_con_in = {efi_service<efi_cin_reset>,
                                                       efi_service<efi_cin_read_key_stroke>};
constinit efi_simple_text_input_ex_protocol efi_con_in_ex = {
    .reset = efi_service<efi_cin_reset_ex>,
    .read_key_stroke_ex = efi_service<efi_cin_read_key_stroke_ex>,
    .set_state = efi_service<efi_cin_set_state>,
    .register_key_notify = efi_service<efi_cin_register_key_notify>,
    .unregister_key_notify = efi_service<efi_cin_unregister_key_notify>,
};

void efi_cin_check() {
  if (!key_available && tstc()) {
    std::optional<efi_key_data> key = read_key();
    if (!key) return;
    next_key = *key;
    key_available = true;
    notify_applications();
  }
  if (key_available) efi_signal_event(efi_con_in.wait_for_key);
}

void efi_forget_keys(const GivenUpMemory &memory) {
  for (efi_cin_notify_function &entry : list_range<&efi_cin_notify_function::link>(&cin_notify_functions))
    if (memory.holds(reinterpret_cast<const void *>(entry.function))) entry.removed = true;
  free_removed();
}

efi_status_t efi_console_register() {
  efi_status_t status = efi_install_multiple_protocol_interfaces(
      &efi_root, &efi_guid_text_output_protocol, &efi_con_out, &efi_guid_text_input_protocol, &efi_con_in,
      &efi_guid_text_input_ex_protocol, &efi_con_in_ex, nullptr);
  if (status == EFI_SUCCESS) status = register_uart();
  return status == EFI_SUCCESS ? register_events() : status;
}

}  // namespace tarn
