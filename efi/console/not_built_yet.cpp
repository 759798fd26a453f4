// Stands in for this folder until it is built: text goes out as it is, and no key is ever pressed.
#include "common/text/format.h"
#include "efi/console/console.h"
#include "efi/core/bracket.h"
#include "efi/core/event.h"
#include "efi/core/object.h"

namespace tarn {
namespace {

constinit simple_text_output_mode mode = {.max_mode = 1};

efi_status_t reset(efi_simple_text_output_protocol *, bool) { return EFI_SUCCESS; }
efi_status_t output_string(efi_simple_text_output_protocol *, const char16_t *text) {
  printf("%ls", text);
  return EFI_SUCCESS;
}
efi_status_t query_mode(efi_simple_text_output_protocol *, size_t, size_t *columns, size_t *rows) {
  *columns = 80;
  *rows = 25;
  return EFI_SUCCESS;
}
efi_status_t set(efi_simple_text_output_protocol *, size_t) { return EFI_SUCCESS; }
efi_status_t test(efi_simple_text_output_protocol *, const char16_t *) { return EFI_SUCCESS; }
efi_status_t clear(efi_simple_text_output_protocol *) { return EFI_SUCCESS; }
efi_status_t set_cursor(efi_simple_text_output_protocol *, size_t, size_t) { return EFI_SUCCESS; }
efi_status_t enable(efi_simple_text_output_protocol *, bool) { return EFI_SUCCESS; }
efi_status_t reset_input(efi_simple_text_input_protocol *, bool) { return EFI_SUCCESS; }
efi_status_t no_key(efi_simple_text_input_protocol *, efi_input_key *) {
  efi_timer_check();
  return EFI_NOT_READY;
}
efi_status_t reset_input_ex(efi_simple_text_input_ex_protocol *, bool) { return EFI_SUCCESS; }
efi_status_t no_key_ex(efi_simple_text_input_ex_protocol *, efi_key_data *) {
  efi_timer_check();
  return EFI_NOT_READY;
}
void nothing(efi_event *, void *) {}

}  // namespace

constinit efi_simple_text_output_protocol efi_con_out = {
    efi_service<reset>, efi_service<output_string>, efi_service<test>,       efi_service<query_mode>, efi_service<set>,
    efi_service<set>,   efi_service<clear>,         efi_service<set_cursor>, efi_service<enable>,     &mode};
constinit efi_simple_text_input_protocol efi_con_in = {efi_service<reset_input>, efi_service<no_key>};
constinit efi_simple_text_input_ex_protocol efi_con_in_ex = {efi_service<reset_input_ex>, efi_service<no_key_ex>};

efi_status_t efi_console_register() {
  if (efi_status_t status = efi_create_event(EVT_NOTIFY_WAIT, TPL_CALLBACK, efi_service<nothing>, nullptr, nullptr,
                                             &efi_con_in.wait_for_key))
    return status;
  efi_con_in_ex.wait_for_key_ex = efi_con_in.wait_for_key;
  return efi_install_multiple_protocol_interfaces(&efi_root, &efi_guid_text_output_protocol, &efi_con_out,
                                                  &efi_guid_text_input_protocol, &efi_con_in,
                                                  &efi_guid_text_input_ex_protocol, &efi_con_in_ex, nullptr);
}
void efi_setup_console_size() {}

}  // namespace tarn
