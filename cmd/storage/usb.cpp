// The commands "usb" and "usbboot".
#include <cstring>
#include <string_view>

#include "common/text/format.h"
#include "common/time/bootstage.h"
#include "disk_commands.h"
#include "drivers/usb/host/usb_hub.h"
#include "drivers/usb/host/usb_storage.h"
#include "shell/command.h"
#include "shell/numbers.h"
#include "usb_description.h"

namespace tarn {
namespace {

int usb_stor_curr_dev = 0;  // for the sub-commands that read and write blocks

int do_usb_start() {
  bootstage_mark_name(BOOTSTAGE_ID_ALLOC, "usb_start");
  if (usb_init() < 0) return CMD_RET_FAILURE;
  usb_stor_curr_dev = usb_stor_scan(1);
  return CMD_RET_SUCCESS;
}

int start() {
  if (usb_started) return CMD_RET_SUCCESS;
  printf("starting USB...\n");
  return do_usb_start();
}

int reset() {
  printf("resetting USB...\n");
  usb_stop();
  return do_usb_start();
}

int stop() {
  printf("stopping USB..\n");
  usb_stop();
  return CMD_RET_SUCCESS;
}

int info(int argc, char *const argv[]) {
  if (argc == 2) {
    usb_show_all();
    return CMD_RET_SUCCESS;
  }
  Numbers numbers{argc, argv};
  int number = numbers.decimal(2);
  if (numbers.refused()) return CMD_RET_FAILURE;
  printf("config for device %d\n", number);
  if (usb_device *udev = usb_find_device(number)) usb_display_device(udev);
  else printf("*** No device available ***\n");
  return CMD_RET_SUCCESS;
}

// --- Test signals on a port ---

constexpr struct TestMode {
  char letter;
  u8 selector;
  const char *name;
} kTestModes[] = {{'J', 1, "Test_J"},
                  {'K', 2, "Test_K"},
                  {'S', 3, "Test_SE0_NAK"},
                  {'P', 4, "Test_Packet"},
                  {'F', 5, "Test_Force_Enable"}};

const TestMode *find_test_mode(const char *text) {
  for (const TestMode &mode : kTestModes)
    if ((text[0] & ~0x20) == mode.letter) return &mode;
  printf("Unrecognized test mode: %s\nAvailable modes: J, K, S[E0_NAK], P[acket], F[orce_Enable]\n", text);
  return nullptr;
}

int set_test_mode(usb_device *udev, int port, const TestMode &mode) {
  printf("Setting %s mode", mode.name);
  if (port) printf(" on downstream facing port %d...\n", port);
  else printf(" on upstream facing port...\n");
  int result = usb_control_msg(
      udev, usb_sndctrlpipe(udev), USB_REQ_SET_FEATURE, port ? USB_RT_PORT : u8{USB_RECIP_DEVICE},
      port ? u16{USB_PORT_FEAT_TEST} : u16{USB_DEVICE_TEST_MODE}, u16(mode.selector << 8 | port), nullptr, 0, 100);
  if (result < 0) {
    printf("Error during SET_FEATURE.\n");
    return CMD_RET_FAILURE;
  }
  printf("Test mode successfully set. Use 'usb start' to return to normal operation.\n");
  return CMD_RET_SUCCESS;
}

int test(int argc, char *const argv[]) {
  if (argc != 5) return CMD_RET_USAGE;
  Numbers numbers{argc, argv};
  int number = numbers.decimal(2), port = numbers.decimal(3);
  if (numbers.refused()) return CMD_RET_FAILURE;
  usb_device *udev = usb_find_device(number);
  if (!udev) {
    printf("Device %d does not exist.\n", number);
    return CMD_RET_FAILURE;
  }
  if (port > udev->maxchild) {
    printf("Device is no hub or does not have %d ports.\n", port);
    return CMD_RET_FAILURE;
  }
  const TestMode *mode = find_test_mode(argv[4]);
  return mode ? set_test_mode(udev, port, *mode) : CMD_RET_FAILURE;
}

int do_usb(const cmd_tbl *, int, int argc, char *const argv[]) {
  if (argc < 2) return CMD_RET_USAGE;
  std::string_view word = argv[1];
  if (word.starts_with("start")) return start();
  if (word.starts_with("reset")) return reset();
  if (word.starts_with("stop")) return stop();
  if (!usb_started) {
    printf("USB is stopped. Please issue 'usb start' first.\n");
    return CMD_RET_FAILURE;
  }
  if (word.starts_with("tree")) {
    printf("USB device tree:\n");
    usb_show_tree();
    return CMD_RET_SUCCESS;
  }
  if (word.starts_with("inf")) return info(argc, argv);
  if (word.starts_with("test")) return test(argc, argv);
  if (word.starts_with("stor")) return usb_stor_info();
  return blk_common_cmd(argc, argv, UCLASS_USB, &usb_stor_curr_dev);
}

int do_usbboot(const cmd_tbl *, int, int argc, char *const argv[]) { return common_diskboot("usb", argc, argv); }

}  // namespace

COMMAND(usb) = {.name = "usb",
                .maxargs = 5,
                .cmd_rep = cmd_always_repeatable,
                .cmd = do_usb,
                .usage = "USB sub-system",
                .help =
                    "start - start (scan) USB controller\n"
                    "usb reset - reset (rescan) USB controller\n"
                    "usb stop [f] - stop USB [f]=force stop\n"
                    "usb tree - show USB device tree\n"
                    "usb info [dev] - show available USB devices\n"
                    "usb test [dev] [port] [mode] - set USB 2.0 test mode\n"
                    "    (specify port 0 to indicate the device's upstream port)\n"
                    "    Available modes: J, K, S[E0_NAK], P[acket], F[orce_Enable]\n"
                    "usb storage - show details of USB storage devices\n"
                    "usb dev [dev] - show or set current USB storage device\n"
                    "usb part [dev] - print partition table of one or all USB storage    devices\n"
                    "usb read addr blk# cnt - read `cnt' blocks starting at block `blk#'\n"
                    "    to memory address `addr'\n"
                    "usb write addr blk# cnt - write `cnt' blocks starting at block `blk#'\n"
                    "    from memory address `addr'"};

COMMAND(usbboot) = {.name = "usbboot",
                    .maxargs = 3,
                    .cmd_rep = cmd_always_repeatable,
                    .cmd = do_usbboot,
                    .usage = "boot from USB device",
                    .help = "loadAddr dev:part"};

}  // namespace tarn
