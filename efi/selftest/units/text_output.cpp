// Output of text, its colours, and the position of the cursor.
#include "efi/selftest/unit_test.h"

namespace tarn {
namespace {

efi_status_t output(const char16_t *text) { return efi_st.con_out->output_string(efi_st.con_out, text); }
int column() { return efi_st.con_out->mode->cursor_column; }

// Prints a table of 16 rows, one per foreground colour, and 8 columns, one per background. The
// foreground takes the low four bits of the attribute and the background the next three, so 0x0a
// on 0x40 is shown as 0x4a in its own colours.
void print_palette() {
  efi_st_printf("\nColor palette\n");
  for (size_t foreground = 0; foreground < 0x10; ++foreground) {
    for (size_t background = 0; background < 0x80; background += 0x10) {
      efi_st.con_out->set_attribute(efi_st.con_out, foreground | background);
      efi_st_printf("%p", reinterpret_cast<void *>(foreground | background));
    }
    // Goes back to black on black, so that the line break isn't written with the last background
    // colour.
    efi_st.con_out->set_attribute(efi_st.con_out, 0);
    efi_st_printf("\n");
  }
}

// A line feed must only move the cursor down, and a carriage return must bring it to column 0.
// check_backspaces relies on that final column.
int check_line_ends() {
  if (output(u"Testing cursor column update\n")) return efi_st_error("OutputString failed for ANSI characters");
  int before = column();
  if (output(u"\n")) return efi_st_error("OutputString failed for line feed\n");
  if (column() != before) return efi_st_error("Cursor column changed by line feed\n");
  if (output(u"\r")) return efi_st_error("OutputString failed for carriage return\n");
  return column() ? efi_st_error("Cursor column not 0 at beginning of line\n") : 0;
}

int check_backspaces() {
  if (output(u"123")) return efi_st_error("OutputString failed for ANSI characters\n");
  if (column() != 3) return efi_st_error("Cursor column not incremented properly\n");
  // The cases build on each other: from column 3, one backspace leads to 2, two more to 0, and
  // another two must leave it at 0.
  constexpr struct {
    const char16_t *text;
    int column;
    const char *message;
  } cases[] = {{u"\b", 2, "Cursor column not decremented properly\n"},
               {u"\b\b", 0, "Cursor column not decremented properly\n"},
               {u"\b\b", 0, "Cursor column decremented past zero\n"}};
  for (const auto &c : cases) {
    if (output(c.text)) return efi_st_error("OutputString failed for backspace\n");
    if (column() != c.column) return efi_st_error("%s", c.message);
  }
  return 0;
}

// Each of the two characters lies above U+FFFF and takes two char16_t units, but must advance the
// cursor by one column. The count of 2 assumes a start at column 0, where check_backspaces ends.
// Output that is refused is only noted as a to-do.
int check_surrogate_pairs() {
  if (output(u"\U00011005\U00011022")) {
    efi_st_todo("Unicode output not fully supported\n");
  } else if (column() != 2) {
    efi_st_printf("Unicode not handled properly\n");
    return 1;
  }
  efi_st_printf("\n");
  return 0;
}

int execute() {
  print_palette();
  if (efi_st.con_out->test_string(efi_st.con_out, u" !\"#$%&'()*+,-./0-9:;<=>?@A-Z[\\]^_`a-z{|}~\n"))
    return efi_st_error("TestString failed for ANSI characters\n");
  // The order matters, as each check starts from the cursor column that the one before it leaves.
  return check_line_ends() || check_backspaces() || check_surrogate_pairs();
}

}  // namespace

EFI_UNIT_TEST(textoutput) = {.name = "text output", .execute = execute};

}  // namespace tarn
