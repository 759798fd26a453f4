// The "fdt" command: looking at a flat device tree in memory and changing it.
#include <algorithm>
#include <cstring>

#include <libfdt.h>

#include "arch/global_data.h"
#include "board/board.h"
#include "boot/fit/fit.h"
#include "boot/fit/image_signature.h"
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "devicetree/fdt_support.h"
#include "devicetree/fdtdec.h"
#include "drivers/soc/soc.h"
#include "env/env.h"
#include "fdt_print.h"
#include "fdt_values.h"
#include "memory_map/fdt_check.h"
#include "memory_map/mapped_flash.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {

namespace {

Numbers numbers_in(Arguments args) { return {int(args.size()), args.data()}; }
void *as_tree(ulong address) { return reinterpret_cast<void *>(address); }

// Flash memory can be read like RAM, but not written.
bool can_be_changed(const void *tree) {
  if (!mapped_flash_at(ulong(tree))) return true;
  printf("The device tree is in flash memory; before changing it, copy it to RAM with \"fdt move\"\n");
  return false;
}

int show_address(bool control) {
  void *tree = control ? gd->fdt_blob : working_fdt;
  if (!tree || !fdt_valid(&tree)) return CMD_RET_FAILURE;
  printf("%s fdt: %08lx\n", control ? "Control" : "Working", control ? ulong(tree) : env_get_hex("fdtaddr", 0));
  return CMD_RET_SUCCESS;
}

int do_address(Arguments args) {
  bool control = false, quiet = false;
  for (; !args.empty() && args[0][0] == '-'; args = args.subspan(1)) {
    for (const char *option = args[0] + 1; *option; option++) {
      if (*option == 'c') control = true;
      else if (*option == 'q') quiet = true;
      else return CMD_RET_USAGE;
    }
  }
  if (args.empty()) return show_address(control);

  Numbers numbers = numbers_in(args);
  void *tree = as_tree(numbers.hex(0));
  ulong length = numbers.hex(1);
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (quiet ? fdt_check_readable_tree(tree) : !fdt_valid(&tree)) return CMD_RET_FAILURE;
  if (control) {
    gd->fdt_blob = tree;
  } else if (quiet) {
    working_fdt = tree;
    env_set_hex("fdtaddr", ulong(tree));
  } else {
    set_working_fdt_addr(ulong(tree));
  }
  if (args.size() < 2) return CMD_RET_SUCCESS;

  if (length < fdt_totalsize(tree)) {
    if (!quiet) printf("New length %d < existing length %d, ignoring\n", int(length), int(fdt_totalsize(tree)));
  } else if (!can_be_changed(tree)) {
    return CMD_RET_FAILURE;
  } else if (ulong size = fdt_totalsize(tree); !check_target(ulong(tree) + size, length - size)) {
    return CMD_RET_FAILURE;
  } else if (int error = fdt_open_into(tree, tree, int(length)); error && !quiet) {
    (void)report_fdt_error("fdt_open_into", error);  // the address is set anyway, without the extra space
  }
  return CMD_RET_SUCCESS;
}

int do_move(Arguments args) {
  if (args.size() < 2) return CMD_RET_USAGE;
  Numbers numbers = numbers_in(args);
  void *source = as_tree(numbers.hex(0)), *target = as_tree(numbers.hex(1));
  ulong length = numbers.hex(2);
  if (numbers.refused()) return CMD_RET_FAILURE;
  working_fdt = source;
  if (!fdt_valid(&working_fdt)) return CMD_RET_FAILURE;
  ulong size = fdt_totalsize(working_fdt);
  if (args.size() < 3) length = size;
  if (length < size) {
    printf("New length 0x%X < existing length 0x%X, aborting.\n", uint(length), uint(size));
    return CMD_RET_FAILURE;
  }
  if (!check_target(ulong(target), length)) return CMD_RET_FAILURE;
  if (int error = fdt_open_into(working_fdt, target, int(length))) return report_fdt_error("fdt_open_into", error);
  set_working_fdt_addr(ulong(target));
  return CMD_RET_SUCCESS;
}

int do_system_setup(Arguments) {
  int error = ft_system_setup(working_fdt, gd->bd);
  if (error) printf("Failed to add system information to FDT: %s\n", fdt_strerror(error));
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_board_setup(Arguments) {
  int error = ft_board_setup(working_fdt, gd->bd);
  if (error) printf("Failed to update board information in FDT: %s\n", fdt_strerror(error));
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_make_node(Arguments args) {
  if (args.size() < 2) return CMD_RET_USAGE;
  int parent = find_fdt_node(args[0]);
  if (parent < 0) return CMD_RET_FAILURE;
  int node = fdt_add_subnode(working_fdt, parent, args[1]);
  return node < 0 ? report_fdt_error("fdt_add_subnode", node) : CMD_RET_SUCCESS;
}

int do_set(Arguments args) {
  alignas(4) static std::byte scratch[1024];
  if (args.size() < 2) return CMD_RET_USAGE;
  int node = find_fdt_node(args[0]);
  if (node < 0) return CMD_RET_FAILURE;

  int length = 0;
  if (args.size() > 2) {
    const void *old = fdt_getprop(working_fdt, node, args[1], &length);
    if (old && length > int(sizeof scratch)) {
      printf("prop (%d) doesn't fit in scratchpad!\n", length);
      return CMD_RET_FAILURE;
    }
    if (old) memcpy(scratch, old, size_t(length));
    length = parse_property_value(args.subspan(2), scratch);
    if (length < 0) return CMD_RET_FAILURE;
  }
  fdt_keep_chosen(args[1]);
  int error = fdt_setprop(working_fdt, node, args[1], scratch, length);
  return error < 0 ? report_fdt_error("fdt_setprop", error) : CMD_RET_SUCCESS;
}

int get_child_name(int parent, const char *variable, const char *index) {
  ulong wanted;
  if (!parse_number(index, &wanted)) return CMD_RET_FAILURE;
  int node = fdt_first_subnode(working_fdt, parent);
  while (node >= 0 && wanted--) node = fdt_next_subnode(working_fdt, node);
  if (node < 0) {
    printf("libfdt node not found\n");
    return CMD_RET_FAILURE;
  }
  return env_set(variable, fdt_get_name(working_fdt, node, nullptr)) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int count_children(int parent, const char *variable) {
  ulong count = 0;
  for (int node = fdt_first_subnode(working_fdt, parent); node >= 0; node = fdt_next_subnode(working_fdt, node))
    count++;
  return env_set_ulong(variable, count) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_get(Arguments args) {
  if (args.size() < 3 || (args.size() < 4 && args[0][0] != 's')) return CMD_RET_USAGE;
  char what = args[0][0];
  const char *variable = args[1];
  int node = find_fdt_node(args[2]);
  if (node < 0) return CMD_RET_FAILURE;
  if (what == 'n') return get_child_name(node, variable, args[3]);
  if (what == 's' && args.size() == 3) return count_children(node, variable);

  int length;
  const void *value = fdt_getprop(working_fdt, node, args[3], &length);
  if (!value) return report_fdt_error("fdt_getprop", length);
  switch (what) {
    case 'v': {
      Numbers numbers = numbers_in(args);
      int index = numbers.decimal(4, -1);
      if (numbers.refused()) return CMD_RET_FAILURE;
      return store_property_value(bytes_at(value, size_t(length)), variable, index);
    }
    case 'a': return env_set_hex(variable, ulong(value)) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
    case 's': return env_set_hex(variable, ulong(length)) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
    default: return CMD_RET_USAGE;
  }
}

int do_print(Arguments args) { return print_fdt(args, kDeepestFdtLevel); }
int do_list(Arguments args) { return print_fdt(args, 1); }

int do_remove(Arguments args) {
  if (args.empty()) return CMD_RET_USAGE;
  int node = find_fdt_node(args[0]);
  if (node < 0) return CMD_RET_FAILURE;
  if (args.size() > 1) {
    int error = fdt_delprop(working_fdt, node, args[1]);
    return error < 0 ? report_fdt_error("fdt_delprop", error) : CMD_RET_SUCCESS;
  }
  int error = fdt_del_node(working_fdt, node);
  return error < 0 ? report_fdt_error("fdt_del_node", error) : CMD_RET_SUCCESS;
}

// The names of the header's 32-bit fields, in order.
constexpr const char *fdt_member_table[] = {
    "magic",   "totalsize",         "off_dt_struct",   "off_dt_strings",  "off_mem_rsvmap",
    "version", "last_comp_version", "boot_cpuid_phys", "size_dt_strings", "size_dt_struct",
};

int get_header_member(const char *variable, const char *member) {
  auto found = std::find_if(std::begin(fdt_member_table), std::end(fdt_member_table),
                            [&](const char *name) { return !strcmp(name, member); });
  if (found == std::end(fdt_member_table)) return CMD_RET_FAILURE;
  u32 value = static_cast<const be32 *>(working_fdt)[found - fdt_member_table];
  return env_set_hex(variable, value) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_header(Arguments args) {
  if (args.size() == 3) return args[0][0] == 'g' ? get_header_member(args[1], args[2]) : CMD_RET_FAILURE;
  const void *fdt = working_fdt;
  u32 version = fdt_version(fdt);
  printf("magic:\t\t\t0x%x\n", fdt_magic(fdt));
  printf("totalsize:\t\t0x%x (%d)\n", fdt_totalsize(fdt), fdt_totalsize(fdt));
  printf("off_dt_struct:\t\t0x%x\n", fdt_off_dt_struct(fdt));
  printf("off_dt_strings:\t\t0x%x\n", fdt_off_dt_strings(fdt));
  printf("off_mem_rsvmap:\t\t0x%x\n", fdt_off_mem_rsvmap(fdt));
  printf("version:\t\t%d\n", version);
  printf("last_comp_version:\t%d\n", fdt_last_comp_version(fdt));
  if (version >= 2) printf("boot_cpuid_phys:\t0x%x\n", fdt_boot_cpuid_phys(fdt));
  if (version >= 3) printf("size_dt_strings:\t0x%x\n", fdt_size_dt_strings(fdt));
  if (version >= 17) printf("size_dt_struct:\t\t0x%x\n", fdt_size_dt_struct(fdt));
  printf("number mem_rsv:\t\t0x%x\n\n", fdt_num_mem_rsv(fdt));
  return CMD_RET_SUCCESS;
}

int do_boot_cpu(Arguments args) {
  if (args.size() != 1) return CMD_RET_USAGE;
  Numbers numbers = numbers_in(args);
  u32 cpu = u32(numbers.hex(0));
  if (numbers.refused()) return CMD_RET_FAILURE;
  fdt_set_boot_cpuid_phys(working_fdt, cpu);
  return CMD_RET_SUCCESS;
}

int do_memory(Arguments args) {
  if (args.size() != 2) return CMD_RET_USAGE;
  Numbers numbers = numbers_in(args);
  u64 start = numbers.hex(0), size = numbers.hex(1);
  return numbers.refused() ? CMD_RET_FAILURE : fdt_fixup_memory(working_fdt, start, size);
}

int print_reservations() {
  printf("index\t\t   start\t\t    size\n");
  printf("------------------------------------------------\n");
  int count = fdt_num_mem_rsv(working_fdt);
  for (int i = 0; i < count; i++) {
    uint64_t address, size;
    if (int error = fdt_get_mem_rsv(working_fdt, i, &address, &size)) {
      printf("libfdt fdt_get_mem_rsv():  %s\n", fdt_strerror(error));
      return error;
    }
    printf("    %x\t%08x%08x\t%08x%08x\n", i, u32(address >> 32), u32(address), u32(size >> 32), u32(size));
  }
  return CMD_RET_SUCCESS;
}

int do_reservations(Arguments args) {
  if (args.empty()) return CMD_RET_USAGE;
  char action = args[0][0];
  if (action == 'p') return print_reservations();
  if (!can_be_changed(working_fdt)) return CMD_RET_FAILURE;
  Numbers numbers = numbers_in(args);
  ulong first = numbers.hex(1), size = numbers.hex(2);
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (action == 'a' && args.size() > 2) {
    int error = fdt_add_mem_rsv(working_fdt, first, size);
    return error < 0 ? report_fdt_error("fdt_add_mem_rsv", error) : CMD_RET_SUCCESS;
  }
  if (action == 'd' && args.size() > 1) {
    int error = fdt_del_mem_rsv(working_fdt, int(first));
    return error < 0 ? report_fdt_error("fdt_del_mem_rsv", error) : CMD_RET_SUCCESS;
  }
  return CMD_RET_USAGE;
}

int do_chosen(Arguments args) {
  if (args.size() != 0 && args.size() != 2) return CMD_RET_USAGE;
  Numbers numbers = numbers_in(args);
  ulong start = numbers.hex(0), size = numbers.hex(1), end = start + size;
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (!args.empty()) fdt_keep_chosen("linux,initrd-");
  return fdt_chosen(working_fdt) < 0 || fdt_initrd(working_fdt, start, end) < 0 ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_check_signature(Arguments args) {
  Numbers numbers = numbers_in(args);
  void *keys = as_tree(numbers.hex(0, ulong(gd->fdt_blob)));
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (!fdt_valid(&keys)) return CMD_RET_FAILURE;
  gd->fdt_blob = keys;
  int configuration = fit_conf_get_node(working_fdt, nullptr);
  if (configuration < 0) {
    printf("Could not find configuration node: %s\n", fdt_strerror(configuration));
    return CMD_RET_FAILURE;
  }
  return fit_config_verify(working_fdt, configuration) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_apply(Arguments args) {
  if (args.size() != 1) return CMD_RET_USAGE;
  Numbers numbers = numbers_in(args);
  void *overlay = as_tree(numbers.hex(0));
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (!fdt_valid(&overlay) || !can_be_changed(overlay)) return CMD_RET_FAILURE;
  return fdt_overlay_apply_verbose(working_fdt, overlay) ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_resize(Arguments args) {
  constexpr ulong kRounding = 4096;
  Numbers numbers = numbers_in(args);
  ulong extra = numbers.hex(0);
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (!check_target(ulong(working_fdt) + fdt_totalsize(working_fdt), extra + kRounding)) return CMD_RET_FAILURE;
  return fdt_shrink_to_minimum(working_fdt, uint(extra)) < 0 ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

// Any word that begins with the prefix selects the sub-command; the first match counts.
struct SubCommand {
  const char *prefix;
  int (*run)(Arguments args);
  enum { kNeedsNoTree, kReadsTree, kChangesTree } use = kReadsTree;
};
constexpr SubCommand kSubCommands[] = {
    {"ad", do_address, SubCommand::kNeedsNoTree},
    {"mo", do_move, SubCommand::kNeedsNoTree},
    {"sys", do_system_setup, SubCommand::kChangesTree},
    {"mk", do_make_node, SubCommand::kChangesTree},
    {"se", do_set, SubCommand::kChangesTree},
    {"g", do_get},
    {"p", do_print},
    {"l", do_list},
    {"rm", do_remove, SubCommand::kChangesTree},
    {"h", do_header},
    {"boo", do_boot_cpu, SubCommand::kChangesTree},
    {"me", do_memory, SubCommand::kChangesTree},
    {"rs", do_reservations},
    {"boa", do_board_setup, SubCommand::kChangesTree},
    {"cho", do_chosen, SubCommand::kChangesTree},
    {"che", do_check_signature},
    {"ap", do_apply, SubCommand::kChangesTree},
    {"re", do_resize, SubCommand::kChangesTree},
};

int do_fdt(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  auto command = std::find_if(std::begin(kSubCommands), std::end(kSubCommands), [&](const SubCommand &entry) {
    return !strncmp(argv[1], entry.prefix, strlen(entry.prefix));
  });
  bool known = command != std::end(kSubCommands);
  const bool needs_tree = !known || command->use != SubCommand::kNeedsNoTree;
  if (!working_fdt && needs_tree) {
    puts(
        "No FDT memory address configured. Please configure\n"
        "the FDT address via \"fdt addr <address>\" command.\n"
        "Aborting!\n");
    return CMD_RET_FAILURE;
  }
  // The tree may have been overwritten since its address was set.
  void *tree = working_fdt;
  if (!known) return CMD_RET_USAGE;
  if (needs_tree && !fdt_valid(&tree)) return CMD_RET_FAILURE;
  if (command->use == SubCommand::kChangesTree && !can_be_changed(tree)) return CMD_RET_FAILURE;
  return command->run({argv + 2, size_t(argc - 2)});
}

constexpr char kHelp[] =
    "addr [-c] [-q] <addr> [<size>]  - Set the [control] fdt location to <addr>\n"
    "fdt apply <addr>                    - Apply overlay to the DT\n"
    "fdt boardsetup                      - Do board-specific set up\n"
    "fdt systemsetup                     - Do system-specific set up\n"
    "fdt move   <fdt> <newaddr> <length> - Copy the fdt to <addr> and make it active\n"
    "fdt resize [<extrasize>]            - Resize fdt to size + padding to 4k addr + some optional <extrasize> if "
    "needed\n"
    "fdt print  <path> [<prop>]          - Recursive print starting at <path>\n"
    "fdt list   <path> [<prop>]          - Print one level starting at <path>\n"
    "fdt get value <var> <path> <prop> [<index>] - Get <property> and store in <var>\n"
    "                                      In case of stringlist property, use optional <index>\n"
    "                                      to select string within the stringlist. Default is 0.\n"
    "fdt get name <var> <path> <index>   - Get name of node <index> and store in <var>\n"
    "fdt get addr <var> <path> <prop>    - Get start address of <property> and store in <var>\n"
    "fdt get size <var> <path> [<prop>]  - Get size of [<property>] or num nodes and store in <var>\n"
    "fdt set    <path> <prop> [<val>]    - Set <property> [to <val>]\n"
    "fdt mknode <path> <node>            - Create a new node after <path>\n"
    "fdt rm     <path> [<prop>]          - Delete the node or <property>\n"
    "fdt header [get <var> <member>]     - Display header info\n"
    "                                      get - get header member <member> and store it in <var>\n"
    "fdt bootcpu <id>                    - Set boot cpuid\n"
    "fdt memory <addr> <size>            - Add/Update memory node\n"
    "fdt rsvmem print                    - Show current mem reserves\n"
    "fdt rsvmem add <addr> <size>        - Add a mem reserve\n"
    "fdt rsvmem delete <index>           - Delete a mem reserves\n"
    "fdt chosen [<start> <size>]         - Add/update the /chosen branch in the tree\n"
    "                                        <start>/<size> - initrd start addr/size\n"
    "fdt checksign [<addr>]              - check FIT signature\n"
    "                                      <addr> - address of key blob\n"
    "                                               default gd->fdt_blob\n"
    "NOTE: Dereference aliases by omitting the leading '/', e.g. fdt print ethernet0.";

}  // namespace

COMMAND(fdt) = {
    .name = "fdt",
    .maxargs = 255,
    .cmd_rep = cmd_never_repeatable,
    .cmd = do_fdt,
    .usage = "flattened device tree utility commands",
    .help = kHelp,
};

}  // namespace tarn
