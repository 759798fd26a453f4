// The "oem" commands, which configure the card with the loader's own commands. A parameter from the host is only put
// into a command line if it is a list of numbers.
#include <cstring>

#include "common/text/format.h"
#include "download/fastboot/fastboot.h"
#include "download/fastboot/fb_mmc.h"
#include "env/env.h"
#include "lib/text/text.h"
#include "shell/cli.h"

namespace tarn {
namespace {

constexpr size_t kCommandSize = 32;

bool is_list_of_numbers(const char *text) {
  for (; *text; text++)
    if (!is_hex_digit(*text) && *text != 'x' && *text != ' ') return false;
  return true;
}

// `format` has conversions for the card's number and the parameter.
void run_with_numbers(const char *format, char *parameter, const char *failure, char *response) {
  if (!parameter) {
    fastboot_fail("Expected command parameter", response);
    return;
  }
  char command[kCommandSize];
  size_t length = snprintf(command, sizeof(command), runtime_format(format), FASTBOOT_MMC_DEV, parameter);
  if (length >= sizeof(command) || !is_list_of_numbers(parameter)) {
    fastboot_fail(failure, response);
    return;
  }
  printf("Execute: %s\n", command);
  if (run_command(command, 0)) fastboot_fail(failure, response);
  else fastboot_okay(nullptr, response);
}

}  // namespace

void fastboot_oem_format(char *, char *response) {
  const char *partitions = env_get("partitions");
  if (!partitions) {
    fastboot_fail("partitions not set", response);
    return;
  }
  char command[kCommandSize];  // the shell expands $partitions
  snprintf(command, sizeof(command), "gpt write mmc %x $partitions", FASTBOOT_MMC_DEV);
  printf("Execute: %s\n", command);
  printf("with partitions: %s\n", partitions);
  if (run_command(command, 0)) fastboot_fail("Cannot write GPT", response);
  else fastboot_okay(nullptr, response);
}

void fastboot_oem_partconf(char *parameter, char *response) {
  run_with_numbers("mmc partconf %x %s 0", parameter, "Cannot set oem partconf", response);
}

void fastboot_oem_bootbus(char *parameter, char *response) {
  run_with_numbers("mmc bootbus %x %s", parameter, "Cannot set oem bootbus", response);
}

}  // namespace tarn
