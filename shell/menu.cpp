// Menus: choosing an item by typing its key, with a default after a time-out.
#include "shell/menu.h"

#include <cstring>

#include "common/console/console.h"
#include "common/heap/heap.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "common/time/cyclic.h"
#include "common/time/timing.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

auto items(const menu *m) { return list_range<&menu_item::list>(&m->items); }

menu_item *find_item(const menu *m, const char *key) {
  for (menu_item &item : items(m)) {
    if (strcmp(item.key, key) == 0) return &item;
  }
  return nullptr;
}

void show(menu *m) {
  if (m->title) {
    puts(m->title);
    putc('\n');
  }
  if (m->display_statusline) m->display_statusline(m);
  for (menu_item &item : items(m)) {
    if (m->item_data_print) {
      m->item_data_print(item.data);
    } else {
      puts(item.key);
      putc('\n');
    }
  }
}

int ask(menu *m, void **choice) {
  char line[CLI_BUFFER_SIZE];
  for (;;) {
    show(m);
    const menu_item *chosen = nullptr;
    if (m->item_choice) {
      const char *key = m->item_choice(m->item_choice_data);
      if (key) chosen = find_item(m, key);
    } else {
      line[0] = 0;
      int length = cli_readline_into_buffer("Enter choice: ", line, m->timeout);
      if (length == -1) {
        puts("<INTERRUPT>\n");
        return -EINTR;
      }
      if (length < 0) return menu_default_choice(m, choice);
      if (!line[0] && m->default_item) return menu_default_choice(m, choice);
      chosen = find_item(m, line);
      if (!chosen) printf("%s not found\n", line);
    }
    if (chosen) {
      *choice = chosen->data;
      return 1;
    }
    m->timeout = 0;  // the user is present
  }
}

}  // namespace

menu *menu_create(const char *title, int timeout, int prompt, void (*display_statusline)(menu *m),
                  void (*item_data_print)(void *data), char *(*item_choice)(void *item_choice_data),
                  void *item_choice_data) {
  auto m = HeapPtr<menu>::zeroed();
  if (!m) return nullptr;
  if (title && !(m->title = strdup(title))) return nullptr;
  m->timeout = timeout;
  m->prompt = prompt;
  m->display_statusline = display_statusline;
  m->item_data_print = item_data_print;
  m->item_choice = item_choice;
  m->item_choice_data = item_choice_data;
  INIT_LIST_HEAD(&m->items);
  return m.release();
}

int menu_item_add(menu *m, const char *item_key, void *item_data) {
  if (!m) return -EINVAL;
  if (menu_item *item = find_item(m, item_key)) {
    item->data = item_data;
    return 1;
  }
  auto item = HeapPtr<menu_item>::zeroed();
  if (!item || !(item->key = strdup(item_key))) return -ENOMEM;
  item->data = item_data;
  list_add_tail(&item.release()->list, &m->items);
  ++m->item_cnt;
  return 1;
}

int menu_default_set(menu *m, const char *item_key) {
  if (!m) return -EINVAL;
  menu_item *item = find_item(m, item_key);
  if (!item) return -ENOENT;
  m->default_item = item;
  return 1;
}

int menu_default_choice(menu *m, void **choice) {
  if (!m) return -EINVAL;
  if (!m->default_item) return -ENOENT;
  *choice = m->default_item->data;
  return 1;
}

int menu_get_choice(menu *m, void **choice) {
  if (!m || !choice) return -EINVAL;
  if (!m->item_cnt) return -ENOENT;
  return m->prompt ? ask(m, choice) : menu_default_choice(m, choice);
}

int menu_destroy(menu *m) {
  if (!m) return -EINVAL;
  for (menu_item &item : items(m)) {
    free(item.key);
    free(&item);
  }
  free(m->title);
  free(m);
  return 1;
}

bootmenu_key bootmenu_conv_key(int ichar) {
  switch (ichar) {
    case control_key('C'):
    case kEscapeKey: return BKEY_QUIT;
    case '\n': return BKEY_SELECT;
    case control_key('N'): return BKEY_DOWN;
    case control_key('P'): return BKEY_UP;
    case control_key('S'): return BKEY_SAVE;
    case ' ': return BKEY_SPACE;
    case '+': return BKEY_PLUS;
    case '-': return BKEY_MINUS;
    default: return BKEY_NONE;
  }
}

bootmenu_key bootmenu_loop(bootmenu_data *, cli_ch_state *cch) {
  int key = cli_ch_process(cch, 0);
  // If nothing follows an ESC within 10 ms, it was the Escape key itself.
  while (!key && !tstc()) {
    schedule();
    mdelay(10);
    if (!tstc()) key = cli_ch_process(cch, -ETIMEDOUT);
  }
  if (!key) key = cli_ch_process(cch, getchar());
  return bootmenu_conv_key(key);
}

}  // namespace tarn
