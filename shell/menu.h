// Text menus: a list of keys with data, chosen by typing a key, and the key reader of full-screen menus.
#pragma once

#include "lib/containers/list.h"
#include "lib/types.h"
#include "shell/cli.h"

namespace tarn {

struct menu_item {
  char *key;
  void *data;
  list_head list;
};

struct menu {
  menu_item *default_item;
  int timeout;  // seconds, for the first prompt only
  char *title;
  int prompt;
  void (*display_statusline)(menu *m);
  void (*item_data_print)(void *data);
  char *(*item_choice)(void *item_choice_data);
  void *item_choice_data;
  list_head items;
  int item_cnt;
};

menu *menu_create(const char *title, int timeout, int prompt, void (*display_statusline)(menu *m),
                  void (*item_data_print)(void *data), char *(*item_choice)(void *item_choice_data),
                  void *item_choice_data);
// These return 1 on success, else a negative errno.
[[nodiscard]] int menu_item_add(menu *m, const char *item_key, void *item_data);
[[nodiscard]] int menu_default_set(menu *m, const char *item_key);
[[nodiscard]] int menu_get_choice(menu *m, void **choice);
[[nodiscard]] int menu_default_choice(menu *m, void **choice);
int menu_destroy(menu *m);

enum bootmenu_key : int {
  BKEY_NONE,
  BKEY_UP,
  BKEY_DOWN,
  BKEY_SELECT,
  BKEY_QUIT,
  BKEY_PLUS,
  BKEY_MINUS,
  BKEY_SPACE,
  BKEY_SAVE,
};

struct bootmenu_data;

// Waits for a character; BKEY_NONE while an escape sequence is incomplete.
bootmenu_key bootmenu_loop(bootmenu_data *menu, cli_ch_state *cch);
bootmenu_key bootmenu_conv_key(int ichar);

}  // namespace tarn
