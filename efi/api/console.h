// The console: text output and keyboard input.
#pragma once

#include "efi/api/types.h"

namespace tarn {

// Lays out the tables of function pointers and the records through which an application prints
// UTF-16 text and reads keys. The protocol functions take the address of their own table as self.
// The output side publishes its mode and cursor through a record that the caller reads directly,
// while the input side has a plain form and an extended one that adds modifier and toggle keys.
// The GUIDs at the end identify the tables. Member order is part of the binary interface, so
// inserting or moving a member breaks existing applications.
struct efi_event;

struct simple_text_output_mode {
  // max_mode is a count, so with 3 modes the valid numbers are 0, 1 and 2.
  s32 max_mode, mode, attribute, cursor_column, cursor_row;
  bool cursor_visible;
};

struct efi_simple_text_output_protocol {
  efi_status_t (*reset)(efi_simple_text_output_protocol *self, bool extended_verification);
  efi_status_t (*output_string)(efi_simple_text_output_protocol *self, const char16_t *text);
  efi_status_t (*test_string)(efi_simple_text_output_protocol *self, const char16_t *text);
  efi_status_t (*query_mode)(efi_simple_text_output_protocol *self, size_t mode, size_t *columns, size_t *rows);
  efi_status_t (*set_mode)(efi_simple_text_output_protocol *self, size_t mode);
  efi_status_t (*set_attribute)(efi_simple_text_output_protocol *self, size_t attribute);
  efi_status_t (*clear_screen)(efi_simple_text_output_protocol *self);
  efi_status_t (*set_cursor_position)(efi_simple_text_output_protocol *self, size_t column, size_t row);
  efi_status_t (*enable_cursor)(efi_simple_text_output_protocol *self, bool enable);
  simple_text_output_mode *mode;
};

// A key without a character, such as an arrow, has unicode_char 0 and a non-zero scan_code; a
// printable key has scan_code 0.
struct efi_input_key {
  u16 scan_code;
  char16_t unicode_char;
};
struct efi_simple_text_input_protocol {
  efi_status_t (*reset)(efi_simple_text_input_protocol *self, bool extended_verification);
  efi_status_t (*read_key_stroke)(efi_simple_text_input_protocol *self, efi_input_key *key);
  efi_event *wait_for_key;
};

struct efi_key_state {
  u32 key_shift_state;
  u8 key_toggle_state;
};
struct efi_key_data {
  efi_input_key key;
  efi_key_state key_state;
};
struct efi_simple_text_input_ex_protocol {
  efi_status_t (*reset)(efi_simple_text_input_ex_protocol *self, bool extended_verification);
  efi_status_t (*read_key_stroke_ex)(efi_simple_text_input_ex_protocol *self, efi_key_data *key);
  efi_event *wait_for_key_ex;
  efi_status_t (*set_state)(efi_simple_text_input_ex_protocol *self, const u8 *toggle_state);
  // The handle stored through notify_handle is what unregister_key_notify needs later, so the
  // caller has to keep it.
  efi_status_t (*register_key_notify)(efi_simple_text_input_ex_protocol *self, efi_key_data *key,
                                      efi_status_t (*function)(efi_key_data *key), void **notify_handle);
  efi_status_t (*unregister_key_notify)(efi_simple_text_input_ex_protocol *self, void *notify_handle);
};

// The pressed bits mean something only together with EFI_SHIFT_STATE_VALID: left shift plus right
// control reads 0x80000006.
constexpr u32 EFI_SHIFT_STATE_INVALID = 0, EFI_RIGHT_SHIFT_PRESSED = 0x1, EFI_LEFT_SHIFT_PRESSED = 0x2,
              EFI_RIGHT_CONTROL_PRESSED = 0x4, EFI_LEFT_CONTROL_PRESSED = 0x8, EFI_RIGHT_ALT_PRESSED = 0x10,
              EFI_LEFT_ALT_PRESSED = 0x20, EFI_RIGHT_LOGO_PRESSED = 0x40, EFI_LEFT_LOGO_PRESSED = 0x80,
              EFI_SHIFT_STATE_VALID = 0x80000000;
constexpr u8 EFI_CAPS_LOCK_ACTIVE = 0x04;

inline constexpr efi_guid_t efi_guid_text_output_protocol = "387477c2-69c7-11d2-8e39-00a0c969723b"_guid;
inline constexpr efi_guid_t efi_guid_text_input_protocol = "387477c1-69c7-11d2-8e39-00a0c969723b"_guid;
inline constexpr efi_guid_t efi_guid_text_input_ex_protocol = "dd9e7534-7762-4698-8c14-f58517a625aa"_guid;

}  // namespace tarn
