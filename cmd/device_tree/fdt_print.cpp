// See fdt_print.h.
#include "fdt_print.h"

#include <libfdt.h>

#include "common/console/console.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "fdt_values.h"
#include "shell/command.h"

namespace tarn {
namespace {

void indent(int level) {
  while (level-- > 0) puts("\t");
}

int print_node(int node, int depth) {
  int level = 0;
  for (int offset = node, next;; offset = next) {
    u32 tag = fdt_next_tag(working_fdt, offset, &next);
    if (tag == FDT_END_NODE) level--;
    bool shown = level <= depth;
    switch (tag) {
      case FDT_BEGIN_NODE: {
        const char *name = fdt_get_name(working_fdt, offset, nullptr);
        if (shown) {
          indent(level);
          printf("%s {\n", !name ? "/* NULL pointer error */" : *name ? name : "/");
        }
        if (++level < kDeepestFdtLevel) break;
        printf("Nested too deep, aborting.\n");
        return CMD_RET_FAILURE;
      }
      case FDT_END_NODE:
        if (shown) {
          indent(level);
          puts("};\n");
        }
        if (level == 0) return CMD_RET_SUCCESS;
        break;
      case FDT_PROP: {
        const char *name;
        int length;
        const void *value = fdt_getprop_by_offset(working_fdt, offset, &name, &length);
        if (!value) return report_fdt_error("fdt_getprop", length);
        if (!shown) break;
        indent(level);
        puts(name);
        if (length) {
          puts(" = ");
          print_property_value(bytes_at(value, size_t(length)));
        }
        puts(";\n");
        if (had_ctrlc()) return CMD_RET_FAILURE;
        break;
      }
      case FDT_NOP:
        if (!shown) break;
        indent(level);
        puts("/* NOP */\n");
        break;
      case FDT_END: return CMD_RET_FAILURE;
      default: printf("Unknown tag 0x%08X\n", tag); return CMD_RET_FAILURE;
    }
  }
}

}  // namespace

int report_fdt_error(const char *function, int error) {
  printf("libfdt %s(): %s\n", function, fdt_strerror(error));
  return CMD_RET_FAILURE;
}

int find_fdt_node(const char *path) {
  int node = fdtdec_path_offset(working_fdt, path);
  if (node < 0) printf("libfdt fdt_path_offset() returned %s\n", fdt_strerror(node));
  return node;
}

int print_fdt(Arguments args, int depth) {
  const char *path = args.empty() ? "/" : args[0];
  int node = find_fdt_node(path);
  if (node < 0) return CMD_RET_FAILURE;
  if (args.size() < 2) return print_node(node, depth);

  int length;
  const void *value = fdt_getprop(working_fdt, node, args[1], &length);
  if (!value) return report_fdt_error("fdt_getprop", length);
  if (length == 0) {
    printf("%s %s\n", path, args[1]);
  } else {
    printf("%s = ", args[1]);
    print_property_value(bytes_at(value, size_t(length)));
    puts("\n");
  }
  return CMD_RET_SUCCESS;
}

}  // namespace tarn
