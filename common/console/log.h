// Diagnostics: every message has a category (the part of the system that it comes from) and a level, and is sent to the
// log devices whose filters let it through.
//
//   log_err(LOGC_BOARD, "no memory node\n");
//   log_warning(UCLASS_MMC, "voltage %d not supported\n", millivolts);
//   dev_err(dev, "failed to enable clock\n");       -> "serial_vexa serial@400e0000: failed to enable clock"
//
// dev_err() is declared in drivers/core/device.h.
//
// Debug messages are checked by the compiler, but not part of the image.
#pragma once

#include "common/text/checked_format.h"
#include "lib/containers/linker_list.h"
#include "lib/containers/list.h"
#include "lib/types.h"

namespace tarn {

enum log_level_t : int {
  LOGL_CONT = -1,  // same as the previous message
  LOGL_EMERG,
  LOGL_ALERT,
  LOGL_CRIT,
  LOGL_ERR,
  LOGL_WARNING,
  LOGL_NOTICE,
  LOGL_INFO,
  LOGL_DEBUG,
  LOGL_DEBUG_CONTENT,
  LOGL_DEBUG_IO,
  LOGL_COUNT,
  LOGL_NONE,
  LOGL_LEVEL_MASK = 0xf,
  LOGL_FORCE_DEBUG = 0x10,  // added to a level: pass all filters
};

// A device class is a category too: drivers log under their class.
enum log_category_t : int {
  LOGC_CONT = -1,   // same as the previous message
  LOGC_NONE = 136,  // lower numbers are device classes
  LOGC_ARCH,
  LOGC_BOARD,
  LOGC_CORE,
  LOGC_DM,
  LOGC_DT,
  LOGC_EFI,
  LOGC_ALLOC,
  LOGC_SANDBOX,
  LOGC_BLOBLIST,
  LOGC_DEVRES,
  LOGC_ACPI,
  LOGC_BOOT,
  LOGC_EVENT,
  LOGC_FS,
  LOGC_EXPO,
  LOGC_COUNT,
  LOGC_END,  // ends a list of categories
};

int _log_unchecked(log_category_t cat, int level, const char *file, int line, const char *func, const char *fmt, ...);
template <class... Arguments>
[[gnu::always_inline]] inline int _log(log_category_t cat, int level, const char *file, int line, const char *func,
                                       Format<Arguments...> format, Arguments... arguments) {
  return _log_unchecked(cat, level, file, line, func, format.text, arguments...);
}

#define log_message(category, level, ...) \
  ::tarn::_log(static_cast<::tarn::log_category_t>(category), level, __FILE__, __LINE__, __func__, __VA_ARGS__)
#define log_emerg(category, ...) log_message(category, ::tarn::LOGL_EMERG, __VA_ARGS__)
#define log_alert(category, ...) log_message(category, ::tarn::LOGL_ALERT, __VA_ARGS__)
#define log_crit(category, ...) log_message(category, ::tarn::LOGL_CRIT, __VA_ARGS__)
#define log_err(category, ...) log_message(category, ::tarn::LOGL_ERR, __VA_ARGS__)
#define log_warning(category, ...) log_message(category, ::tarn::LOGL_WARNING, __VA_ARGS__)
#define log_notice(category, ...) log_message(category, ::tarn::LOGL_NOTICE, __VA_ARGS__)
#define log_info(category, ...) log_message(category, ::tarn::LOGL_INFO, __VA_ARGS__)
#define log_debug(category, ...) ((void)(false && log_message(category, ::tarn::LOGL_DEBUG, __VA_ARGS__)))
#define log_continue(...) log_message(::tarn::LOGC_CONT, ::tarn::LOGL_CONT, __VA_ARGS__)

enum log_rec_flags : u8 {
  LOGRECF_FORCE_DEBUG = 0x1,
  LOGRECF_CONT = 0x2,  // the previous message did not end its line
};

struct log_rec {
  log_category_t cat;
  log_level_t level;
  u16 line;
  u8 flags;
  const char *file;
  const char *func;
  const char *msg;
};

// The fields that a log device shows, as bit numbers of global_data's `log_fmt`.
enum log_fmt : int {
  LOGF_CAT,
  LOGF_LEVEL,
  LOGF_FILE,
  LOGF_LINE,
  LOGF_FUNC,
  LOGF_MSG,
  LOGF_COUNT,
  LOGF_ALL = (1 << LOGF_COUNT) - 1,
  LOGF_DEFAULT = 1 << LOGF_MSG,
};

constexpr u16 LOGDF_ENABLE = 0x1;

struct log_device;

struct log_driver {
  const char *name;
  int (*emit)(log_device *ldev, log_rec *rec);
  u16 flags;  // initial flags of the log device
};
LINKER_LIST(log_driver, log_driver)
#define LOG_DRIVER(entry) LINKER_LIST_ENTRY(::tarn::log_driver, log_driver, entry)

struct log_device {
  u16 next_filter_num;
  u16 flags;
  const log_driver *drv;
  list_head filter_head;
  list_head sibling_node;
};

enum log_filter_flags : int {
  LOGFF_HAS_CAT = 0x1,
  LOGFF_DENY = 0x2,
  LOGFF_LEVEL_MIN = 0x4,  // the level is a minimum instead of a maximum
};

constexpr int LOGF_MAX_CATEGORIES = 5;

struct log_filter {
  int filter_num;
  int flags;
  log_category_t cat_list[LOGF_MAX_CATEGORIES];
  log_level_t level;
  const char *file_list;  // comma-separated ends of file names
  list_head sibling_node;
};

[[nodiscard]] int log_init();
[[nodiscard]] int log_add_filter_flags(const char *drv_name, const log_category_t *cat_list, log_level_t max_level,
                                       const char *file_list, int flags);
[[nodiscard]] int log_remove_filter(const char *drv_name, int filter_num);
log_device *log_device_find_by_name(const char *drv_name);

// Names the categories below LOGC_NONE, which are device classes.
struct log_classes {
  const char *(*name)(int category);  // null if it has none
  int (*find)(const char *name);      // -1 if there is none
};
LINKER_LIST(log_classes, log_classes)
#define LOG_CLASSES(entry) LINKER_LIST_ENTRY(::tarn::log_classes, log_classes, entry)

const char *log_get_cat_name(log_category_t cat);
log_category_t log_get_cat_by_name(const char *name);
const char *log_get_level_name(int level);
log_level_t log_get_level_by_name(const char *name);
bool log_has_cat(const log_category_t *cat_list, log_category_t cat);
bool log_has_file(const char *file_list, const char *file);

}  // namespace tarn
