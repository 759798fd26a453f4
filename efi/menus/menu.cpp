/*
 * Draws menus with escape sequences and runs their key loop. choose() alternates between draw()
 * and handle() until a key ends the menu, while move() keeps the selection inside the window of
 * visible entries. The number of rows for entries is shared by all menus, so eficonfig_init() must
 * have succeeded before one is shown.
 */
#include "efi/menus/menu.h"

#include <algorithm>
#include <cstring>

#include "common/console/console.h"
#include "common/text/charset.h"
#include "common/text/format.h"
#include "efi/console/console.h"
#include "efi/core/bracket.h"

namespace tarn {
namespace {

// With 25 rows, avail_row is 17: entries take rows 4 to 20, and the description is on row 22.
constexpr int kFirstRow = 4, kColumn = 7, kRowsAround = 8;  // kRowsAround: title and help
int avail_row;                                              // rows for entries

void go_to(int row, int column) { printf("\x1b[%d;%dH", row, column); }

}  // namespace

efi_simple_text_input_protocol *eficonfig_input() { return &efi_con_in; }

efi_status_t eficonfig_init() {
  // A positive value means that the size is known. After a failure it is not positive, so the next
  // call asks the console again.
  if (avail_row > 0) return EFI_SUCCESS;
  efi_setup_console_size();
  size_t columns, rows;
  if (efi_status_t status =
          efi_call(efi_con_out.query_mode, &efi_con_out, size_t(efi_con_out.mode->mode), &columns, &rows))
    return status;
  avail_row = int(rows) - kRowsAround;
  if (avail_row > 0) return EFI_SUCCESS;
  eficonfig_print_msg("Console size is too small!");
  return EFI_UNSUPPORTED;
}

// Keys typed earlier are dropped first, or they would dismiss the message at once.
void eficonfig_print_msg(const char *msg) {
  while (tstc()) getchar();
  printf("\x1b[?25l\x1b[2J\x1b[%d;%dH%s\n\n  Press any key to continue", 3, 4, msg);
  getchar();
}

Menu::~Menu() {
  for (Entry &entry : entries_) free(entry.title);
}

bool Menu::add(const char *title, u32 value, bool active) {
  HeapPtr<char> copy{strdup(title)};
  // The entry owns the copy only once it is in the list, hence the release afterwards.
  if (!copy || !entries_.add({copy.get(), value, active})) return false;
  copy.release();
  return true;
}

bool Menu::add(const char16_t *title, u32 value, bool active) {
  HeapPtr<char> text{utf16_utf8_strdup(title)};
  return text && add(text.get(), value, active);
}

void Menu::move(int by) {
  selected = std::clamp(selected + by, 0, last());
  // Scrolls just far enough: with 17 rows, selecting entry 17 while start_ is 0 clamps start_ to
  // between 1 and 17, which gives 1.
  start_ = std::clamp(start_, selected - avail_row + 1, selected);
}

void Menu::print_title(const Entry &entry) const { printf("%s", entry.title); }

void Menu::draw() const {
  go_to(1, 1);
  printf("\n%s\n", header_);
  go_to(avail_row + 4, 1);
  printf("\x1b[2K");
  go_to(avail_row + 5, 1);
  printf("\x1b[2K%s", description_);
  for (int i = start_; i <= std::min(last(), start_ + avail_row - 1); i++) {
    go_to(i - start_ + kFirstRow, kColumn);
    printf("\x1b[2K");
    if (i == selected) printf("\x1b[7m");
    print_title(entries_[size_t(i)]);
    if (i == selected) printf("\x1b[0m");
  }
}

bool Menu::handle(bootmenu_key key) {
  switch (key) {
    case BKEY_UP: move(-1); break;
    case BKEY_DOWN: move(1); break;
    case BKEY_SELECT: return true;
    // Selecting the last entry makes ESC look like "Quit" to choose().
    case BKEY_QUIT: selected = last(); return true;
    default: break;
  }
  return false;
}

std::optional<u32> Menu::choose() {
  selected = start_ = 0;
  printf("\x1b[?25l\x1b[2J");
  cli_ch_state keys{};
  bootmenu_key key;
  do {
    draw();
    while ((key = bootmenu_loop(nullptr, &keys)) == BKEY_NONE) {
    }
  } while (!handle(key));
  printf("\x1b[2J\x1b[1;1H\x1b[?25h");
  if (selected == last()) return {};
  return entries_[size_t(selected)].value;
}

}  // namespace tarn
