// The logging core: builds the record of a message and hands it to every log device whose filters let it through.
#include "common/console/log.h"

#include <cstdarg>
#include <cstring>
#include <string_view>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

constexpr size_t kLongestMessage = 1024;

constexpr const char *log_level_name[LOGL_COUNT] = {
    "EMERG", "ALERT", "CRIT", "ERR", "WARNING", "NOTICE", "INFO", "DEBUG", "CONTENT", "IO",
};

constexpr const char *log_cat_name[LOGC_COUNT - LOGC_NONE] = {
    "none",    "arch",     "board",  "core", "driver-model", "device-tree", "efi", "alloc",
    "sandbox", "bloblist", "devres", "acpi", "boot",         "event",       "fs",  "expo",
};

auto log_devices() { return list_range<&log_device::sibling_node>(&gd->log_head); }
auto filters(const log_device *ldev) { return list_range<&log_filter::sibling_node>(&ldev->filter_head); }

bool filter_matches(const log_filter &filter, const log_rec &rec) {
  bool level_matches = filter.flags & LOGFF_LEVEL_MIN ? rec.level >= filter.level : rec.level <= filter.level;
  if (!level_matches) return false;
  if (filter.flags & LOGFF_HAS_CAT && !log_has_cat(filter.cat_list, rec.cat)) return false;
  return !filter.file_list || log_has_file(filter.file_list, rec.file);
}

bool log_passes_filters(const log_device *ldev, const log_rec &rec) {
  if (rec.flags & LOGRECF_FORCE_DEBUG) return true;
  if (list_empty(&ldev->filter_head)) return rec.level <= gd->default_log_level;
  for (const log_filter &filter : filters(ldev)) {
    if (filter_matches(filter, rec)) return !(filter.flags & LOGFF_DENY);
  }
  return false;
}

// Formats the message only if a device accepts it.
void log_dispatch(log_rec *rec, const char *fmt, va_list args) {
  char text[kLongestMessage];
  for (log_device &ldev : log_devices()) {
    if (!(ldev.flags & LOGDF_ENABLE) || !log_passes_filters(&ldev, *rec)) continue;
    if (!rec->msg) {
      int length = vscnprintf(text, sizeof(text), fmt, args);
      rec->msg = text;
      gd->log_cont = length > 0 && text[length - 1] != '\n';
    }
    ldev.drv->emit(&ldev, rec);
  }
}

}  // namespace

int _log_unchecked(log_category_t cat, int level, const char *file, int line, const char *func, const char *fmt, ...) {
  if (!gd) return -ENOSYS;
  if (cat == LOGC_CONT) cat = log_category_t(gd->logc_prev);
  if (level == LOGL_CONT) level = gd->logl_prev;

  log_rec rec{.cat = cat, .level = log_level_t(level & LOGL_LEVEL_MASK), .line = u16(line), .file = file, .func = func};
  if (level & LOGL_FORCE_DEBUG) rec.flags |= LOGRECF_FORCE_DEBUG;
  if (gd->log_cont) rec.flags |= LOGRECF_CONT;

  va_list args;
  if (!(gd->flags & GD_FLG_LOG_READY)) {
    gd->log_drop_count++;
    if (rec.level <= LOGL_INFO || rec.flags & LOGRECF_FORCE_DEBUG) {
      char text[kLongestMessage];
      va_start(args, fmt);
      vscnprintf(text, sizeof(text), fmt, args);
      va_end(args);
      puts(text);
    }
    return -ENOSYS;
  }

  // Messages that a log device itself causes are dropped: logging them would never end.
  if (gd->processing_msg) return 0;
  gd->processing_msg = true;
  va_start(args, fmt);
  log_dispatch(&rec, fmt, args);
  va_end(args);
  gd->processing_msg = false;
  gd->logc_prev = cat;
  gd->logl_prev = level;
  return 0;
}

int log_init() {
  INIT_LIST_HEAD(&gd->log_head);
  for (const log_driver &drv : log_driver_entries()) {
    auto ldev = HeapPtr<log_device>::zeroed();
    if (!ldev) return -ENOMEM;
    INIT_LIST_HEAD(&ldev->filter_head);
    ldev->drv = &drv;
    ldev->flags = drv.flags;
    list_add_tail(&ldev.release()->sibling_node, &gd->log_head);
  }
  gd->flags |= GD_FLG_LOG_READY;
  if (!gd->default_log_level) gd->default_log_level = LOGL_INFO;
  gd->log_fmt = LOGF_DEFAULT;
  gd->logc_prev = LOGC_NONE;
  gd->logl_prev = LOGL_INFO;
  return 0;
}

log_device *log_device_find_by_name(const char *drv_name) {
  for (log_device &ldev : log_devices()) {
    if (!strcmp(drv_name, ldev.drv->name)) return &ldev;
  }
  return nullptr;
}

int log_add_filter_flags(const char *drv_name, const log_category_t *cat_list, log_level_t max_level,
                         const char *file_list, int flags) {
  log_device *ldev = log_device_find_by_name(drv_name);
  if (!ldev) return -ENOENT;
  auto filter = HeapPtr<log_filter>::zeroed();
  if (!filter) return -ENOMEM;

  filter->flags = flags;
  if (cat_list) {
    filter->flags |= LOGFF_HAS_CAT;
    for (int i = 0;; i++) {
      if (i == LOGF_MAX_CATEGORIES) return -ENOSPC;
      filter->cat_list[i] = cat_list[i];
      if (cat_list[i] == LOGC_END) break;
    }
  }
  filter->level = max_level;
  if (file_list) {
    filter->file_list = strdup(file_list);
    if (!filter->file_list) return -ENOMEM;
  }
  filter->filter_num = ldev->next_filter_num++;

  // Deny filters are examined first, so that they win over any filter that lets a message pass.
  list_head *link = &filter->sibling_node;
  if (flags & LOGFF_DENY) list_add(link, &ldev->filter_head);
  else list_add_tail(link, &ldev->filter_head);
  return filter.release()->filter_num;
}

int log_remove_filter(const char *drv_name, int filter_num) {
  log_device *ldev = log_device_find_by_name(drv_name);
  if (!ldev) return -ENOENT;
  for (log_filter &filter : filters(ldev)) {
    if (filter.filter_num != filter_num) continue;
    list_del(&filter.sibling_node);
    free(const_cast<char *>(filter.file_list));
    free(&filter);
    return 0;
  }
  return -ENOENT;
}

const char *log_get_cat_name(log_category_t cat) {
  if (uint(cat) >= uint(LOGC_COUNT)) return "<invalid>";
  if (cat >= LOGC_NONE) return log_cat_name[cat - LOGC_NONE];
  for (const log_classes &classes : log_classes_entries())
    if (const char *name = classes.name(cat)) return name;
  return "<missing>";
}

log_category_t log_get_cat_by_name(const char *name) {
  for (int cat = LOGC_NONE; cat < LOGC_COUNT; cat++) {
    if (!strcmp(name, log_cat_name[cat - LOGC_NONE])) return log_category_t(cat);
  }
  for (const log_classes &classes : log_classes_entries())
    if (int category = classes.find(name); category >= 0) return log_category_t(category);
  return LOGC_NONE;
}

const char *log_get_level_name(int level) { return uint(level) < uint(LOGL_COUNT) ? log_level_name[level] : "INVALID"; }

log_level_t log_get_level_by_name(const char *name) {
  for (int level = 0; level < LOGL_COUNT; level++) {
    if (!strcasecmp(log_level_name[level], name)) return log_level_t(level);
  }
  return LOGL_NONE;
}

bool log_has_cat(const log_category_t *cat_list, log_category_t cat) {
  for (int i = 0; i < LOGF_MAX_CATEGORIES && cat_list[i] != LOGC_END; i++) {
    if (cat_list[i] == cat) return true;
  }
  return false;
}

bool log_has_file(const char *file_list, const char *file) {
  std::string_view entries = file_list, name = file;
  for (;;) {
    size_t comma = entries.find(',');
    if (name.ends_with(entries.substr(0, comma))) return true;
    if (comma == entries.npos) return false;
    entries.remove_prefix(comma + 1);
  }
}

}  // namespace tarn
