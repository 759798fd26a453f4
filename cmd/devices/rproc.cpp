// The "rproc" command: loads, starts and stops the SoC's auxiliary processors.
#include "cmd/memory_operand.h"
#include "common/console/console.h"
#include "common/text/format.h"
#include "drivers/core/device.h"
#include "drivers/remoteproc/remoteproc.h"
#include "shell/command.h"
#include "shell/numbers.h"

namespace tarn {
namespace {

int do_rproc_init(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (rproc_is_initialized()) {
    puts("\tRemote Processors are already initialized\n");
    return CMD_RET_FAILURE;
  }
  if (argc > 2) return CMD_RET_FAILURE;
  if (argc == 1) {
    if (!rproc_init()) return CMD_RET_SUCCESS;
    puts("Few Remote Processors failed to be initialized\n");
    return CMD_RET_FAILURE;
  }
  Numbers numbers{argc, argv};
  int id = numbers.decimal(1);
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (!rproc_dev_init(id)) return CMD_RET_SUCCESS;
  printf("Remote Processor %d failed to be initialized\n", id);
  return CMD_RET_FAILURE;
}

int do_remoteproc_list(const cmd_tbl *, int, int argc, char *const argv[]) {
  uclass *uc;
  if (uclass_get(UCLASS_REMOTEPROC, &uc)) {
    puts("Cannot find Remote processor class\n");
    return CMD_RET_FAILURE;
  }
  for (udevice &dev : devices(uc)) {
    if (!device_active(&dev)) continue;
    auto data = uclass_plat<dm_rproc_uclass_pdata>(&dev);
    auto ops = driver_ops<dm_rproc_ops>(&dev);
    printf("%d - Name:'%s' type:'%s' supports: %s%s%s%s%s%s\n", dev_seq(&dev), data->name,
           data->mem_type == RPROC_INTERNAL_MEMORY_MAPPED ? "internal memory mapped" : "unknown",
           ops->load ? "load " : "", ops->start ? "start " : "", ops->stop ? "stop " : "", ops->reset ? "reset " : "",
           ops->is_running ? "is_running " : "", ops->ping ? "ping " : "");
  }
  return CMD_RET_SUCCESS;
}

int do_remoteproc_load(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc != 4) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  int id = numbers.decimal(1);
  ulong address = numbers.hex(2), size = numbers.hex(3);
  if (numbers.refused()) return CMD_RET_FAILURE;
  if (!size) {
    puts("\t Expect some size??\n");
    return CMD_RET_USAGE;
  }
  if (!check_memory(address, size)) return CMD_RET_FAILURE;
  int error = rproc_load(id, address, size);
  printf("Load Remote Processor %d with data@addr=0x%08lx %lu bytes:%s\n", id, address, size,
         error ? " Failed!" : " Success!");
  return error ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

// For operations that answer a question: the messages for the results 0 (yes) and 1 (no).
struct Answers {
  const char *yes, *no;
};

int operate(int argc, char *const argv[], int (*operation)(int id), Answers answers = {}) {
  if (argc != 2) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  int id = numbers.decimal(1);
  if (numbers.refused()) return CMD_RET_FAILURE;
  int result = operation(id);
  if (result < 0) printf("Operation Failed with error (%d)\n", result);
  if (answers.yes && (result == 0 || result == 1)) {
    puts(result ? answers.no : answers.yes);
    return CMD_RET_SUCCESS;
  }
  return result ? CMD_RET_FAILURE : CMD_RET_SUCCESS;
}

int do_rproc_start(const cmd_tbl *, int, int argc, char *const argv[]) { return operate(argc, argv, rproc_start); }
int do_rproc_stop(const cmd_tbl *, int, int argc, char *const argv[]) { return operate(argc, argv, rproc_stop); }
int do_rproc_reset(const cmd_tbl *, int, int argc, char *const argv[]) { return operate(argc, argv, rproc_reset); }

int do_rproc_is_running(const cmd_tbl *, int, int argc, char *const argv[]) {
  return operate(argc, argv, rproc_is_running, {"Remote processor is Running\n", "Remote processor is NOT Running\n"});
}

int do_rproc_ping(const cmd_tbl *, int, int argc, char *const argv[]) {
  return operate(argc, argv, rproc_ping, {"Remote processor responds 'Pong'\n", "No response from Remote processor\n"});
}

constexpr cmd_tbl rproc_commands[] = {
    {.name = "init", .cmd = do_rproc_init},
    {.name = "list", .cmd = do_remoteproc_list},
    {.name = "load", .cmd = do_remoteproc_load},
    {.name = "start", .cmd = do_rproc_start},
    {.name = "stop", .cmd = do_rproc_stop},
    {.name = "reset", .cmd = do_rproc_reset},
    {.name = "is_running", .cmd = do_rproc_is_running},
    {.name = "ping", .cmd = do_rproc_ping},
};

int do_remoteproc(const cmd_tbl *cmdtp, int flag, int argc, char *const argv[]) {
  return cmd_run_simple_subcommand(cmdtp, rproc_commands, flag, argc, argv);
}

}  // namespace

COMMAND(rproc) = {
    .name = "rproc",
    .maxargs = 5,
    .cmd_rep = cmd_always_repeatable,
    .cmd = do_remoteproc,
    .usage = "Control operation of remote processors in an SoC",
    .help =
        "init [id] - initialize all remote processors, or the one with this id\n"
        "rproc list - list the initialized remote processors\n"
        "rproc load id addr size - load the firmware of size bytes at addr\n"
        "rproc start id - start the remote processor\n"
        "rproc stop id - stop it\n"
        "rproc reset id - reset it\n"
        "rproc is_running id - show whether it is running\n"
        "rproc ping id - check whether it responds",
};

}  // namespace tarn
