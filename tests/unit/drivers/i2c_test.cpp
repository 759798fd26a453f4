// I2C: the messages that the class creates for chip accesses, the command, and the controller's timing.
#include "drivers/i2c/i2c.h"

#include <cstdlib>
#include <cstring>
#include <map>
#include <vector>

#include "driver_model.h"
#include "drivers/i2c/vexa_i2c_timing.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "shell/cli.h"

namespace tarn {

namespace {

// One recorded message. For a read, the list of sent bytes stays empty.
struct Message {
  uint addr, flags, len;
  std::vector<u8> sent;
  // Lets a test compare whole transfers, with their nested vectors, in one expectation.
  bool operator==(const Message &) const = default;
};
// GoogleTest finds this function through the argument's namespace and uses it to print messages
// when a comparison fails.
void PrintTo(const Message &message, std::ostream *out) {
  *out << std::hex << message.addr << " flags " << message.flags << " len " << message.len << ":";
  // Without the conversion to int, a byte would be printed as a character.
  for (u8 byte : message.sent) *out << " " << int(byte);
}

// Has one entry for each call of the controller, with all messages of that call.
std::vector<std::vector<Message>> transfers;
int transfer_result;

// A chip at every address from 0x50 to 0x57, each with 256 bytes whose value is their offset.
int fake_xfer(udevice *, i2c_msg *msg, int nmsgs) {
  // The transfer is recorded before the address is checked, so transfers that fail are listed too.
  auto &transfer = transfers.emplace_back();
  for (int i = 0; i < nmsgs; i++) {
    bool is_read = msg[i].flags & I2C_MSG_RD;
    std::vector<u8> sent;
    if (!is_read) sent.assign(msg[i].buf, msg[i].buf + msg[i].len);
    // The last byte of the previous message is the chip's offset, so 0x12 0x34 reads from 0x34. A
    // read that isn't the first message must therefore follow a write of at least one byte. A read
    // that comes first starts at 0.
    u8 offset = i ? transfer[i - 1].sent.back() : 0;
    for (uint j = 0; is_read && j < msg[i].len; j++) msg[i].buf[j] = offset + j;
    transfer.push_back({msg[i].addr, msg[i].flags, msg[i].len, sent});
  }
  // Dividing by 8 ignores the lowest three bits, so 0x50 to 0x57 answer. A message with a 10-bit
  // address is accepted whatever the address is.
  if (msg->addr / 8 != 0x50 / 8 && !(msg->flags & I2C_MSG_10BIT)) return -EIO;
  return transfer_result;
}

constexpr dm_i2c_ops fake_ops = {.xfer = fake_xfer};
constexpr udevice_id fake_ids[] = {{"test,i2c"}, {}};

}  // namespace

DRIVER(fake_i2c) = {.name = "fake_i2c", .id = UCLASS_I2C, .of_match = fake_ids, .ops = &fake_ops};

namespace {

class I2cTest : public DriverModelTest {
 protected:
  void SetUp() override {
    start(
        "aliases { i2c3 = &bus; }; bus: i2c { compatible = \"test,i2c\"; #address-cells = <1>; #size-cells = <0>;"
        "eeprom@50 { compatible = \"i2c-chip\"; reg = <0x50>; q-tarn,i2c-offset-len = <2>; }; };");
    ASSERT_EQ(uclass_get_device_by_seq(UCLASS_I2C, 3, &bus_), 0);
    // The chip is already in the tree with two offset bytes. They win over the 1 passed here, as
    // the first transfer in the next test shows.
    ASSERT_EQ(i2c_get_chip(bus_, 0x50, 1, &chip_), 0);
    // Forgets whatever was sent while the bus and the chip were looked up.
    transfers.clear();
    transfer_result = 0;
  }
  // Returns what this command alone has printed, and keeps its result for the caller to check.
  std::string command(const char *text) {
    take_output();
    result_ = run_command(text, 0);
    return take_output();
  }

  udevice *bus_, *chip_;
  int result_;
};

TEST_F(I2cTest, OffsetsBecomeMessages) {
  u8 data[80] = {1, 2, 3};
  EXPECT_EQ(dm_i2c_read(chip_, 0x1234, data, 2), 0);
  // Offset and read are two messages of one transfer, so that nothing can come between them. The
  // offset's high byte goes first.
  EXPECT_EQ(transfers.back(), (std::vector<Message>{{0x50, 0, 2, {0x12, 0x34}}, {0x50, I2C_MSG_RD, 2, {}}}));
  EXPECT_EQ(data[1], 0x35);

  // Bits of the offset that don't fit into the offset bytes are sent in the chip's address.
  *parent_plat<dm_i2c_chip>(chip_) = {.chip_addr = 0x50, .offset_len = 1, .chip_addr_offset_mask = 7};
  // Of 0x2ab, the low byte goes into the message and 0x2ab >> 8 = 2, within the mask 7, into the
  // address: 0x50 | 2 = 0x52.
  EXPECT_EQ(dm_i2c_write(chip_, 0x2ab, data, 1), 0);
  EXPECT_EQ(transfers.back(), (std::vector<Message>{{0x52, 0, 2, {0xab, data[0]}}}));
  udevice *same;
  // With the mask 7, the chip also owns the addresses up to 0x57, so no second device may be
  // created for 0x53.
  EXPECT_EQ(i2c_get_chip(bus_, 0x53, 1, &same), 0);
  EXPECT_EQ(same, chip_);

  *parent_plat<dm_i2c_chip>(chip_) = {.chip_addr = 0x50, .offset_len = 0, .flags = DM_I2C_CHIP_10BIT};
  // Without offset bytes there is nothing to write first, and the read is a single message.
  EXPECT_EQ(dm_i2c_read(chip_, 0, data, 1), 0);
  EXPECT_EQ(transfers.back(), (std::vector<Message>{{0x50, I2C_MSG_RD | I2C_MSG_10BIT, 1, {}}}));
  EXPECT_EQ(dm_i2c_write(chip_, 0, data, sizeof data), 0);
  EXPECT_EQ(transfers.back()[0].len, sizeof data);

  *parent_plat<dm_i2c_chip>(chip_) = {.chip_addr = 0x50, .offset_len = 100};  // a mistake in the device tree
  // The length must be checked before that many offset bytes are put into a message.
  EXPECT_EQ(dm_i2c_read(chip_, 0, data, 1), -EINVAL);
  EXPECT_EQ(dm_i2c_write(chip_, 0, data, 1), -EINVAL);

  *parent_plat<dm_i2c_chip>(chip_) = {
      .chip_addr = 0x50, .offset_len = 1, .flags = DM_I2C_CHIP_RD_ADDRESS | DM_I2C_CHIP_WR_ADDRESS};
  transfers.clear();
  // The flags ask for a new offset with every byte, so three bytes take three transfers, the last
  // one at 0x10 + 2 = 0x12. Writes are split in the same way.
  EXPECT_EQ(dm_i2c_read(chip_, 0x10, data, 3), 0);
  EXPECT_EQ(transfers.size(), 3u);
  EXPECT_EQ(transfers[2], (std::vector<Message>{{0x50, 0, 1, {0x12}}, {0x50, I2C_MSG_RD, 1, {}}}));
  EXPECT_EQ(dm_i2c_write(chip_, 0x20, data, 2), 0);
  EXPECT_EQ(transfers.back(), (std::vector<Message>{{0x50, 0, 2, {0x21, data[1]}}}));
}

// The commands build on each other: a bus must be selected before a chip can be reached, and the
// selection stays for the commands that follow.
TEST_F(I2cTest, TheCommandReachesChips) {
  EXPECT_EQ(command("i2c md 50 0"), "No I2C bus selected\n");
  EXPECT_EQ(command("i2c dev 3"), "Setting bus to 3\n");
  EXPECT_EQ(command("i2c probe"), "Valid chip addresses: 50 51 52 53 54 55 56 57\n");
  // Finding no chip is a failure of the command, although the line is still printed.
  EXPECT_EQ(command("i2c probe 20"), "Valid chip addresses:\n");
  EXPECT_EQ(result_, 1);
  // Numbers are hexadecimal: 12 means 18 bytes, a full row of 16 and a rest of 2. The suffix .1
  // sets one offset byte.
  EXPECT_EQ(command("i2c md 50 40.1 12"),
            "0040: 40 41 42 43 44 45 46 47 48 49 4a 4b 4c 4d 4e 4f    @ABCDEFGHIJKLMNO\n0050: 50 51    PQ\n");
  // The tree gave this chip two offset bytes. The .1 of the command above is still in effect.
  EXPECT_EQ(command("i2c olen 50"), "1\n");
  EXPECT_NE(command("i2c md 50 0.4").find("Usage:"), std::string::npos);
  EXPECT_EQ(command("i2c reset"), "Error: Not supported by the driver\n");

  transfers.clear();
  // Letters in place of digits must stop the command before it sends anything. A number parsed up
  // to the wrong letter would write to the wrong place.
  for (const char *mistyped :
       {"i2c mw 51 0 o1", "i2c mw 51 0 1 1O", "i2c mw 5l 0 1", "i2c mw 51 x 1", "i2c mw 51 0.1x 1"}) {
    command(mistyped);
    EXPECT_NE(result_, 0) << mistyped;
  }
  EXPECT_TRUE(transfers.empty());

  // The first line is the new value, the empty one keeps the next value, and x ends the input.
  console_input = "ab\n\nx\n";
  command("i2c mm.w 51 10");
  ASSERT_GE(transfers.size(), 2u);
  // The write is third from the end, because the values at the next two offsets are read after it.
  // The 16-bit value 0xab is sent with its high byte first.
  EXPECT_EQ(transfers[transfers.size() - 3], (std::vector<Message>{{0x51, 0, 3, {0x10, 0x00, 0xab}}}));
  EXPECT_NE(command("i2c mm.q 51 0").find("Usage:"), std::string::npos);
  EXPECT_NE(command("i2c nm.x 51 0").find("Usage:"), std::string::npos);

  // From here on even chips that exist report an error, which is -5.
  transfer_result = -EIO;
  EXPECT_EQ(command("i2c mw 51 0 0"), "Error writing the chip: -5\n");
}

// Searches all register values, as the reference for the driver's quicker search.
int search_timing(const vexa_i2c_setup &setup, int rise_max_mode, vexa_i2c_timings *best) {
  // The limits of one bus mode, with rates in Hz and times in ns.
  struct Spec {
    s64 rate_min, rate_max, vddat_max, sudat_min, l_min, h_min;
  };
  constexpr Spec specs[] = {{8000, 120000, 3450, 250, 4700, 4000},
                            {320000, 480000, 900, 100, 1300, 600},
                            {800000, 1200000, 450, 50, 500, 260}};
  const Spec &spec = specs[rise_max_mode];
  // Times are rounded to whole ns and the filter to whole cycles. At 64 MHz a cycle of 15.6 ns
  // counts as 16, and a filter of 40 ns is (40 + 8) / 16 = 3 cycles.
  s64 clk = (1000000000 + setup.clock_src / 2) / setup.clock_src, dnf = (setup.dnf_ns + clk / 2) / clk;
  s64 af_min = setup.analog_filter ? 50 : 0, af_max = setup.analog_filter ? 260 : 0;
  // The least and greatest data hold delay, after taking off what the filters and the
  // synchronization add anyway. Negative results become 0.
  s64 sdadel_min = std::max<s64>(0, s64(setup.fall_time) - af_min - (dnf + 3) * clk);
  s64 sdadel_max = std::max<s64>(0, spec.vddat_max - setup.rise_time - af_max - (dnf + 4) * clk);
  // The error starts at a whole bus period, so a timing must be closer to the wanted period than
  // that to count at all. At 400 kHz the period is 2500 ns.
  s64 bus = (1000000000 + setup.speed_freq / 2) / setup.speed_freq, error = bus, sync = af_min + (dnf + 2) * clk;
  bool found = false;
  for (s64 p = 0; p < 16; p++) {
    s64 tick = (p + 1) * clk, scldel = -1, sdadel = -1;
    // Takes the smallest setup delay that is long enough, and -1 means that none of the 16 values
    // is. The hold delay below is searched in the same way, but must also stay under its maximum.
    for (s64 l = 0; l < 16 && scldel < 0; l++)
      if ((l + 1) * tick >= s64(setup.rise_time) + spec.sudat_min) scldel = l;
    for (s64 a = 0; a < 16 && sdadel < 0; a++)
      if (a * tick + clk >= sdadel_min && a * tick + clk <= sdadel_max) sdadel = a;
    if (scldel < 0 || sdadel < 0) continue;
    for (s64 l = 0; l < 256; l++) {
      s64 low = (l + 1) * tick + sync;
      // Besides the mode's minimum, the clock period must be shorter than a quarter of the low
      // time without the filters.
      if (low < spec.l_min || clk >= (low - af_min - dnf * clk) / 4) continue;
      for (s64 h = 0; h < 256; h++) {
        s64 high = (h + 1) * tick + sync, sum = low + high + setup.rise_time + setup.fall_time;
        // The highest rate gives the shortest period and the lowest rate the longest: 480 kHz and
        // 320 kHz allow 2083 to 3125 ns.
        if (sum < 1000000000 / spec.rate_max || sum > 1000000000 / spec.rate_min || high < spec.h_min || high <= clk)
          continue;
        // An equal error doesn't replace an earlier result, so ties go to the smallest prescaler,
        // then the smallest low and high counts. The driver must break ties in the same way, as
        // the test compares all fields.
        if (std::abs(sum - bus) >= error) continue;
        error = std::abs(sum - bus);
        found = true;
        *best = {u8(p), u8(scldel), u8(sdadel), u8(h), u8(l), u8(dnf)};
      }
    }
  }
  return found ? 0 : -EPERM;
}

TEST(I2cTiming, MatchesAnExhaustiveSearch) {
  for (u32 clock : {8000000, 24000000, 64000000, 133000000, 200000000})
    for (int mode : {0, 1, 2})
      for (bool filter : {false, true}) {
        constexpr u32 speeds[] = {90000, 400000, 1000000};
        vexa_i2c_setup setup{speeds[mode], clock, 25, 10, filter ? 40u : 0u, filter};
        // Both start as zeros, so they can be compared even if no timing is found, provided that
        // the driver then leaves its result alone.
        vexa_i2c_timings quick{}, reference{};
        int result = vexa_i2c_compute_timing(setup, &quick);
        EXPECT_EQ(result, search_timing(setup, mode, &reference)) << clock << " " << mode << filter;
        EXPECT_EQ(memcmp(&quick, &reference, sizeof(quick)), 0) << clock << " " << mode << filter;
      }
  console_output.clear();
  vexa_i2c_timings timings;
  // Input out of range gives -EINVAL, unlike the -EPERM for a search without a result. Here it is
  // a rise time of 301 ns, and below a digital filter of 250 ns, which is 16 cycles at 64 MHz.
  EXPECT_EQ(vexa_i2c_compute_timing({400000, 64000000, 301, 10, 0, false}, &timings), -EINVAL);
  EXPECT_EQ(vexa_i2c_compute_timing({400000, 64000000, 25, 10, 250, false}, &timings), -EINVAL);
}

}  // namespace

}  // namespace tarn
