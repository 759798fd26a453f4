// Prints the keys that the user presses.
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

// Set by set_up_ex and used by execute_ex and tear_down_ex. notify clears efi_running to end the
// loop in execute_ex.
efi_simple_text_input_ex_protocol *con_in_ex;
void *notify_handle;
bool efi_running;

// Keeps the watchdog from restarting the board while the user types slowly.
void rewind_watchdog() { efi_st.boot->set_watchdog_timer(300, 0, 0, nullptr); }

// Echoes each key until x or X is typed. The reset comes first so that earlier key presses can't
// spoil the check that an empty buffer gives EFI_NOT_READY.
int execute() {
  if (efi_st.con_in->reset(efi_st.con_in, true)) return efi_st_error("Reset failed\n");
  efi_input_key key{};
  if (efi_st.con_in->read_key_stroke(efi_st.con_in, &key) != EFI_NOT_READY)
    return efi_st_error("Empty buffer not reported\n");
  efi_st_printf("Waiting for your input\n");
  efi_st_printf("To terminate type 'x'\n");
  // The key is examined after it has been printed, so the final x is shown too.
  do {
    size_t index;
    if (efi_st.boot->wait_for_event(1, &efi_st.con_in->wait_for_key, &index))
      return efi_st_error("WaitForEvent failed\n");
    if (efi_st.con_in->read_key_stroke(efi_st.con_in, &key)) return efi_st_error("ReadKeyStroke failed\n");
    // Done after each key, so the user has 300 seconds for the next one.
    rewind_watchdog();
    efi_st_printf("Unicode char %u (%ps), scan code %u (%ps)\n", key.unicode_char,
                  efi_st_translate_char(key.unicode_char), key.scan_code, efi_st_translate_code(key.scan_code));
  } while (key.unicode_char != u'x' && key.unicode_char != u'X');
  return 0;
}

// Called by the firmware when the registered key combination is pressed. It only sets a flag, and
// the loop in execute_ex finishes its current round before seeing it.
efi_status_t notify(efi_key_data *) {
  efi_running = false;
  return EFI_SUCCESS;
}

// Registers CTRL+x as the key that ends the test. Both the handle and the flag are reset first, so
// that a repeated run doesn't start with the values of the last one.
int set_up_ex() {
  notify_handle = nullptr;
  efi_running = true;
  con_in_ex = efi_st_locate<efi_simple_text_input_ex_protocol>(efi_guid_text_input_ex_protocol);
  if (!con_in_ex) return efi_st_error("Extended text input protocol is not available.\n");
  // 0x18 is the control character for CTRL+x: x is the 24th letter. The shift state names the left
  // control key.
  efi_key_data control_x{.key = {.unicode_char = 0x18},
                         .key_state = {EFI_SHIFT_STATE_VALID | EFI_LEFT_CONTROL_PRESSED, 0}};
  if (!con_in_ex->register_key_notify(con_in_ex, &control_x, notify, &notify_handle)) return 0;
  // Makes sure that tear_down_ex doesn't try to unregister something that was never registered.
  notify_handle = nullptr;
  return efi_st_error("Notify function could not be registered.\n");
}

// Prints a prefix for the modifiers, left and right alike: with the left control and left shift
// keys held down it gives "SHIFT+CTRL+". Nothing is printed unless the firmware marks the state as
// valid, and a lone "+" means valid but without any modifier.
void print_shift_state(u32 state) {
  if (!(state & EFI_SHIFT_STATE_VALID)) return;
  if (state & (EFI_LEFT_SHIFT_PRESSED | EFI_RIGHT_SHIFT_PRESSED)) efi_st_printf("SHIFT+");
  if (state & (EFI_LEFT_ALT_PRESSED | EFI_RIGHT_ALT_PRESSED)) efi_st_printf("ALT+");
  if (state & (EFI_LEFT_CONTROL_PRESSED | EFI_RIGHT_CONTROL_PRESSED)) efi_st_printf("CTRL+");
  if (state & (EFI_LEFT_LOGO_PRESSED | EFI_RIGHT_LOGO_PRESSED)) efi_st_printf("META+");
  if (state == EFI_SHIFT_STATE_VALID) efi_st_printf("+");
}

int execute_ex() {
  if (!con_in_ex) {
    efi_st_printf("Setup failed\n");
    return 1;
  }
  if (con_in_ex->reset(con_in_ex, true)) return efi_st_error("Reset failed\n");
  efi_key_data data{};
  if (con_in_ex->read_key_stroke_ex(con_in_ex, &data) != EFI_NOT_READY)
    return efi_st_error("Empty buffer not reported\n");
  efi_st_printf("Waiting for your input\n");
  efi_st_printf("To terminate type 'CTRL+x'\n");
  // The letter x alone doesn't end this loop, unlike the one in execute; only the notification
  // does.
  while (efi_running) {
    size_t index;
    if (efi_st.boot->wait_for_event(1, &con_in_ex->wait_for_key_ex, &index))
      return efi_st_error("WaitForEvent failed\n");
    if (con_in_ex->read_key_stroke_ex(con_in_ex, &data)) return efi_st_error("ReadKeyStroke failed\n");
    rewind_watchdog();
    efi_st_printf("Unicode char %u (%ps), scan code %u (", data.key.unicode_char,
                  efi_st_translate_char(data.key.unicode_char), data.key.scan_code);
    print_shift_state(data.key_state.key_shift_state);
    efi_st_printf("%ps)\n", efi_st_translate_code(data.key.scan_code));
  }
  return 0;
}

int tear_down_ex() {
  // A handle that isn't null implies that set_up_ex found the protocol, so con_in_ex can be used
  // here.
  if (notify_handle && con_in_ex->unregister_key_notify(con_in_ex, notify_handle))
    return efi_st_error("Notify function could not be unregistered.\n");
  return 0;
}

}  // namespace

// Both units wait for a person at the keyboard, so they run on request only.
EFI_UNIT_TEST(textinput) = {
    .name = "text input", .setup = efi_st_nothing_to_do, .execute = execute, .on_request = true};
EFI_UNIT_TEST(textinputex) = {.name = "extended text input",
                              .setup = set_up_ex,
                              .execute = execute_ex,
                              .teardown = tear_down_ex,
                              .on_request = true};

}  // namespace tarn
