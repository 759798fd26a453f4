// The drivers of the EHCI and OHCI controllers. The test does the controller's part: it processes the lists that the
// driver puts into memory, and checks that the driver never writes back a cache line over the controller's changes.
#include <cstring>
#include <deque>
#include <map>
#include <set>

#include "common/time/timing.h"
#include "driver_model.h"
#include "drivers/phy/generic_phy.h"
#include "drivers/usb/host/usb_host.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

// Plain memory stands for the registers, so a write by the driver has no effect until run_ehci()
// or run_ohci() looks at it. Indexes count words: registers[4] is at byte offset 0x10.
alignas(64) u32 registers[64];
std::map<int, std::deque<std::vector<u8>>> reports;  // what the device will send, by endpoint
std::set<ulong> unseen;                              // cache lines written by the controller and not invalidated since

// The lists hold 32-bit addresses, so what the driver puts into them has to lie in the lowest 4
// GiB.
u32 *memory(u32 address) { return reinterpret_cast<u32 *>(ulong{address}); }

void written(const u32 *words) { unseen.insert(ulong(words) / 64); }

void look_at_maintenance(ulong start, ulong stop, bool fresh) {
  for (ulong line = start / 64; line * 64 < stop; line++) {
    if (fresh) unseen.erase(line);
    else EXPECT_FALSE(unseen.contains(line)) << "written back over a change by the controller";
  }
}

// Writes the endpoint's next report to a buffer of `size` bytes. Returns its length, or -1 if there is none.
int take_report(int endpoint, u32 address, u32 size) {
  auto &waiting = reports[endpoint];
  if (waiting.empty()) return -1;
  const std::vector<u8> report = std::move(waiting.front());
  waiting.pop_front();
  EXPECT_LE(report.size(), size);
  memcpy(memory(address), report.data(), report.size());
  written(memory(address));
  return int(report.size());
}

// Continues the transfers of a queue head, which is an array of words as in the EHCI standard.
void serve_ehci(u32 *qh) {
  constexpr u32 kActive = 0x80, kHalted = 0x40, kEnd = 1, kToggle = 1u << 31;
  u32 *overlay = qh + 4, &token = overlay[2];
  if (token & kHalted) return;
  // After a short transfer, bytes remain in the token, and a valid alternate pointer takes
  // precedence over the next one. This call only loads the descriptor; its data follows in a later
  // call.
  if (!(token & kActive)) {
    u32 following = token >> 16 & 0x7fff && !(overlay[1] & kEnd) ? overlay[1] : overlay[0];
    if (following & kEnd) return;
    const u32 toggle = token & kToggle;
    qh[3] = following;
    memcpy(overlay, memory(following), 32);
    if (!(qh[1] & 1 << 14)) token = (token & ~kToggle) | toggle;
    written(qh);
    return;
  }
  // Queue heads without a start mask, such as those of control transfers, get no answer and stay
  // active until the driver gives up.
  const int received = (qh[2] & 0xff) ? take_report(qh[1] >> 8 & 0xf, overlay[3], token >> 16 & 0x7fff) : -1;
  if (received < 0) return;
  // The length counts down: of 8 requested bytes, a report of 1 byte leaves 7 in bits 16 to 30.
  // Both the queue head and the descriptor it was loaded from receive the result.
  token = ((token & ~kActive) - (u32(received) << 16)) ^ kToggle;
  memory(qh[3])[2] = token;
  written(qh);
  written(memory(qh[3]));
}

void run_ehci() {
  u32 &command = registers[4], &status = registers[5];
  command &= ~2u;
  const bool doorbell = command & 1 << 6;
  command &= ~(1u << 6);
  // A changed status means that the driver has written to the register, which clears its events.
  static u32 last_status;
  // An event survives only while the register is untouched. If it was 0x8020 and the driver writes
  // 0x20 to acknowledge the event, the values differ, and the next status is 0x8000.
  const u32 advance = doorbell || status == last_status ? (status & 1 << 5) | u32(doorbell) << 5 : 0;
  last_status = status = u32(!(command & 1)) << 12 | (command & 1 << 4) << 10 | (command & 1 << 5) << 10 | advance;
  if (!(command & 1)) return;
  if (command & 1 << 4)
    for (u32 link = *memory(registers[9]); !(link & 1); link = *memory(link & ~0x1fu))
      serve_ehci(memory(link & ~0x1fu));
  if (command & 1 << 5) {
    const u32 *head = memory(registers[10]);
    // A head that links to itself is an idle list. Otherwise, only the queue head right after it
    // is served.
    if ((*head & ~0x1fu) != registers[10]) serve_ehci(memory(*head & ~0x1fu));
  }
}

void run_ohci() {
  registers[2] &= ~1u;  // reset is done
  if ((registers[1] >> 6 & 3) != 2) return;
  registers[15]++;  // the frame number
  // Only the periodic list is processed, so control transfers never complete here.
  if (!(registers[1] & 1 << 2)) return;
  for (u32 *ed = memory(*memory(registers[6])); ed; ed = memory(ed[3])) {
    const u32 first = ed[2] & ~0xfu;
    // Passes over endpoints that are skipped or halted, and those whose head equals their tail,
    // which means an empty list.
    if (ed[0] & 1 << 14 || ed[2] & 1 || first == ed[1]) continue;
    u32 *td = memory(first);
    // td[3] is the address of the last byte, hence the 1: a buffer from 0x1000 to 0x1007 has 8
    // bytes.
    const u32 size = td[3] + 1 - td[1];
    const int received = take_report(ed[0] >> 7 & 0xf, td[1], size);
    if (received < 0) continue;
    td[0] &= 0x0fffffff;
    // Zero means that the buffer was filled. After a short report, the address behind its last
    // byte remains, from which the length follows.
    td[1] = u32(received) == size ? 0 : td[1] + received;
    ed[2] = td[2] | ((ed[2] & 2) ^ 2);
    written(td);
    written(ed);
  }
}

constexpr phy_ops silent_phy_ops = {};
constexpr udevice_id silent_phy_ids[] = {{"test,silent-phy"}, {}};

// `nobody_answers` is what submit_int_msg() returns if the endpoint stays silent. With OHCI this
// is 0, and only the device's status tells of the failure.
struct Controller {
  const char *name;
  void (*run)();
  u32 first_register;
  int nobody_answers;
};
constexpr Controller kControllers[] = {
    {"ehci", run_ehci, 0x01000010, -ETIMEDOUT},
    {"ohci", run_ohci, 0x10, 0},
};

class HostControllers : public DriverModelTest, public testing::WithParamInterface<Controller> {
 protected:
  HostControllers() {
    heap_is_low = true;
    clock_step_us = 20;
    memset(registers, 0, sizeof registers);
    registers[0] = GetParam().first_register;
    reports.clear();
    unseen.clear();
    // The registers and hooks have to be set before the driver is probed below, because a reset
    // that it requests ends only when `run` is called.
    on_clock = GetParam().run;
    on_cache_maintenance = look_at_maintenance;
    char tree[300];
    snprintf(tree, sizeof tree, R"(#address-cells = <1>; #size-cells = <1>;
      phy: phy { compatible = "test,silent-phy"; #phy-cells = <0>; };
      usb@0 { compatible = "generic-%s"; reg = <%#lx 0x100>; phys = <&phy>; };)",
             GetParam().name, ulong(registers));
    start(tree);
    EXPECT_EQ(uclass_get_device(UCLASS_USB, 0, &bus), 0) << console_output;
    device.controller_dev = bus;
    for (int endpoint : {0, 1, 2}) device.epmaxpacketin[endpoint] = device.epmaxpacketout[endpoint] = 8;
  }
  ~HostControllers() override {
    // The driver is stopped while its controller still works. The hooks and the clock step are
    // global, so they would otherwise affect later tests.
    stop();
    on_clock = nullptr;
    on_cache_maintenance = nullptr;
    clock_step_us = 1;
  }

  udevice *bus;
  usb_device device{.devnum = 5, .speed = USB_SPEED_HIGH};
};
INSTANTIATE_TEST_SUITE_P(, HostControllers, testing::ValuesIn(kControllers),
                         [](const auto &info) { return std::string(info.param.name); });

TEST_P(HostControllers, InterruptTransfersEndInTheirOrder) {
  const auto *ops = driver_ops<dm_usb_ops>(bus);
  u8 buffer[24] = {}, single[4] = {};
  int_queue *queue = ops->create_int_queue(bus, &device, usb_rcvintpipe(&device, 1), 3, 8, buffer, 10);
  ASSERT_TRUE(queue);
  auto poll = [&] {
    udelay(2000);
    return ops->poll_int_queue(bus, &device, queue);
  };
  EXPECT_EQ(poll(), nullptr);
  reports[1] = {{1, 2, 3, 4, 5, 6, 7, 8}, {9}};
  EXPECT_EQ(poll(), buffer);
  EXPECT_EQ(device.act_len, 8);
  EXPECT_EQ(buffer[7], 8);
  EXPECT_EQ(poll(), buffer + 8);
  EXPECT_EQ(device.act_len, 1);
  EXPECT_EQ(buffer[8], 9);
  EXPECT_EQ(poll(), nullptr);

  // Another endpoint is used in the meantime.
  reports[2] = {{7, 6}};
  EXPECT_EQ(submit_int_msg(&device, usb_rcvintpipe(&device, 2), single, 4, 10, false), 0);
  EXPECT_EQ(device.act_len, 2);
  EXPECT_EQ(single[1], 6);
  EXPECT_EQ(submit_int_msg(&device, usb_rcvintpipe(&device, 2), single, 4, 10, false), GetParam().nobody_answers);
  EXPECT_TRUE(device.status || GetParam().nobody_answers);

  // The queue's third and last buffer is still waiting, although endpoint 2 was used and stayed
  // silent in between. After it, the queue has nothing more to return.
  reports[1] = {{5}};
  EXPECT_EQ(poll(), buffer + 16);
  EXPECT_EQ(device.status, 0u);
  EXPECT_EQ(poll(), nullptr);
  EXPECT_EQ(ops->destroy_int_queue(bus, &device, queue), 0);
  EXPECT_EQ(device.toggle[0], 1u << 1 | 1u << 2) << "an odd number of transfers on each endpoint";
  reports[1] = {{1}};
  udelay(2000);
  EXPECT_EQ(reports[1].size(), 1u) << "the endpoint is no longer polled";
}

TEST_P(HostControllers, GoOnAfterADeviceThatNeverAnswers) {
  alignas(64) static devrequest setup;
  setup = {USB_DIR_IN, USB_REQ_GET_STATUS, 0, 0, 0};
  // The second round shows that the transfer abandoned in the first one doesn't block the driver.
  // The return codes are ignored; only the status has to show the failure.
  for (int i = 0; i < 2; i++) {
    device.status = USB_ST_NOT_PROC;
    (void)submit_control_msg(&device, usb_rcvctrlpipe(&device), nullptr, 0, &setup);
    EXPECT_NE(device.status, 0u);
  }
}

}  // namespace

DRIVER(silent_phy) = {.name = "silent_phy", .id = UCLASS_PHY, .of_match = silent_phy_ids, .ops = &silent_phy_ops};

}  // namespace tarn
