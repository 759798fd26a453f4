// "source": runs a script from an image in memory.
#include <cstring>

#include "arch/image_layout.h"
#include "boot/image.h"
#include "common/text/format.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int do_source(const cmd_tbl *, int, int argc, char *const argv[]) {
  const char *config = nullptr, *subimage = nullptr;
  ulong address = kTextBase;
  if (argc > 1) {
    // Look for a colon first: in "addr:image", the image's name may contain a "#".
    const char *colon = strchr(argv[1], ':'), *hash = colon ? nullptr : strchr(argv[1], '#');
    const char *separator = colon ? colon : hash;
    if (colon) subimage = colon + 1;
    if (hash) config = hash + 1;
    address = separator == argv[1] ? image_load_addr : leading_hex(argv[1]);
  }
  printf("## Executing script at %08lx\n", address);
  return cmd_source_script(address, subimage, config);
}

}  // namespace

COMMAND(source) = {.name = "source",
                   .maxargs = 2,
                   .cmd_rep = cmd_never_repeatable,
                   .cmd = do_source,
                   .usage = "run script from memory",
                   .help =
                       "[<addr>][:[<image>]|#[<config>]]\n"
                       "\t- Run script starting at addr\n"
                       "\t- A FIT config name or subimage name may be specified with : or #\n"
                       "\t  (like bootm). If the image or config name is omitted, the\n"
                       "\t  default is used."};

}  // namespace tarn
