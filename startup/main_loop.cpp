// The end of start-up: scripts that run on every boot, the countdown and the boot command, then the prompt.
#include <cstring>

#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "common/console/console.h"
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "common/time/timing.h"
#include "devicetree/ofnode.h"
#include "efi/efi_loader.h"
#include "env/env.h"
#include "shell/cli.h"
#include "shell/command.h"
#include "startup/run_steps.h"

namespace tarn {
namespace {

// Seconds; -1 is no automatic boot, any other negative value boots without looking at the keyboard.
int stored_bootdelay;

void set_version_variable() {
  char banner[200];
  display_options_get_banner(false, banner, sizeof banner);
  banner[strcspn(banner, "\n")] = 0;
  env_set("ver", banner);
}

// Sets a variable to the address of another part of the loaded image, if the control device tree has its offset.
void set_address_variable(const char *property, const char *variable) {
  int offset = ofnode_conf_read_int(property, 0);
  if (offset) env_set_hex(variable, kTextBase + offset);
}

// A break on the serial line, such as from a USB adapter that is switched on, arrives as 0. It isn't a key.
bool key_pressed() {
  while (tstc())
    if (getchar()) return true;
  return false;
}

bool countdown_aborted(int delay) {
  printf("Hit any key to stop autoboot: %2d ", delay);
  bool aborted = key_pressed();
  if (aborted) puts("\b\b\b 0");
  while (delay > 0 && !aborted) {
    ulong start = get_timer(0);
    do {
      aborted = key_pressed();
      if (aborted) break;
      udelay(10000);
    } while (get_timer(start) < 1000);
    delay = aborted ? 0 : delay - 1;
    printf("\b\b\b%2d ", delay);
  }
  putc('\n');
  return aborted;
}

const char *bootdelay_process() {
  const char *text = env_get("bootdelay");
  int delay = text ? int(simple_strtol(text, nullptr, 10)) : 1;
  delay = ofnode_conf_read_int("bootdelay", delay);
  set_address_variable("kernel-offset", "kernaddr");
  set_address_variable("rootdisk-offset", "rootaddr");
  stored_bootdelay = delay;
  return env_get("bootcmd");
}

bool cli_process_fdt(const char **cmdp) {
  if (const char *command = ofnode_conf_read_str("bootcmd")) *cmdp = command;
  return ofnode_conf_read_int("bootsecure", 0) != 0;
}

// Runs a single command without arguments, not through the shell. Ctrl-C is disabled, and the board hangs if the
// command returns.
void cli_secure_boot_cmd(const char *cmd) {
  if (!cmd) {
    puts("## Error: Secure boot command not specified\n");
    hang();
  }
  disable_ctrlc(1);
  const cmd_tbl *cmdtp = find_cmd(cmd);
  if (!cmdtp) {
    printf("## Error: \"%s\" not defined\n", cmd);
    hang();
  }
  char *const argv[] = {const_cast<char *>(cmd), nullptr};
  int result = cmdtp->cmd(cmdtp, 0, 1, argv);
  printf("## Error: \"%s\" returned (code %d)\n", cmd, result);
  hang();
}

void autoboot_command(const char *cmd) {
  if (!cmd || stored_bootdelay == -1) return;
  if (stored_bootdelay >= 0 && countdown_aborted(stored_bootdelay)) {
    gd->flags &= ~GD_FLG_SILENT;
    return;
  }
  (void)run_command_list(cmd, -1, 0);  // the prompt follows anyway
}

}  // namespace

void main_loop() {
  bootstage_mark_name(BOOTSTAGE_ID_MAIN_LOOP, "main_loop");
  set_version_variable();
  cli_init();
  if (const char *preboot = env_get("preboot")) (void)run_command_list(preboot, -1, 0);  // the prompt follows anyway
  if (efi_init_obj_list() == EFI_SUCCESS) (void)efi_launch_capsules();  // results are printed for each capsule
  const char *command = bootdelay_process();
  if (cli_process_fdt(&command)) cli_secure_boot_cmd(command);
  autoboot_command(command);
  cli_loop();
}

}  // namespace tarn
