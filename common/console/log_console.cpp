// The log device that prints on the console.
#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/text/format.h"

namespace tarn {
namespace {

// Names are padded on the left to this width: a function called "main" gets 16 spaces before it. A
// longer name is printed whole, not cut.
constexpr int kFunctionNameWidth = 20;

void print_prefix(const log_rec &rec, int fmt) {
  if (fmt & 1 << LOGF_LEVEL) printf("%s.", log_get_level_name(rec.level));
  if (fmt & 1 << LOGF_CAT) printf("%s,", log_get_cat_name(rec.cat));
  if (fmt & 1 << LOGF_FILE) printf("%s:", rec.file);
  if (fmt & 1 << LOGF_LINE) printf("%d-", rec.line);
  if (fmt & 1 << LOGF_FUNC) printf("%*s()", kFunctionNameWidth, rec.func);
}

int log_console_emit(log_device *, log_rec *rec) {
  int fmt = gd->log_fmt;
  // A format of LOGF_DEFAULT shows just the message, so it gets neither the prefix nor the space
  // after it. The continuation of an unfinished line gets none either, so that its text joins what
  // is already on the console.
  bool prefix = !(rec->flags & LOGRECF_CONT) && fmt != LOGF_DEFAULT;
  if (prefix) print_prefix(*rec, fmt);
  if (fmt & 1 << LOGF_MSG) printf("%s%s", prefix ? " " : "", rec->msg);
  return 0;
}

}  // namespace

LOG_DRIVER(console) = {.name = "console", .emit = log_console_emit, .flags = LOGDF_ENABLE};

}  // namespace tarn
