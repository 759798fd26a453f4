/*
 * Keeps the load address in step with "loadaddr": creating or overwriting it parses hex, and
 * deleting it keeps the last address.
 */
#include "env/load_address.h"

#include "arch/image_layout.h"
#include "common/text/format.h"
#include "env/env_attributes.h"

namespace tarn {

ulong image_load_addr = kTextBase;

static int on_loadaddr(const char *, const char *value, env_op op, int) {
  if (op == env_op_create || op == env_op_overwrite) image_load_addr = hextoul(value, nullptr);
  return 0;
}
ENV_CALLBACK(loadaddr, on_loadaddr);

}  // namespace tarn
