// GPIO lines: requests through the device tree, logical levels with both kinds of drivers, and names.
#include "drivers/gpio/gpio.h"

#include "common/text/format.h"
#include "driver_model.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

// The electrical state of the lines. All banks share it.
struct Line {
  // The level is electrical: an active-low line that is logically on has the level false.
  bool output, level;
  ulong flags;
  // Remembers a high level even if it was driven for a moment only, which the final level wouldn't
  // show.
  bool was_high;
} lines[16];

// The comma operator makes the assignment and then returns 0 for success. The level stays as it
// was.
int direction_input(udevice *, uint offset) { return lines[offset].output = false, 0; }
int direction_output(udevice *, uint offset, int value) {
  lines[offset].output = true;
  // Collects the values instead of replacing them, so a later low level doesn't hide an earlier
  // high one.
  lines[offset].was_high |= value;
  return lines[offset].level = value, 0;
}
int get_value(udevice *, uint offset) { return lines[offset].level; }
int set_value(udevice *, uint offset, int value) { return lines[offset].level = value, 0; }
int get_function(udevice *, uint offset) { return lines[offset].output ? GPIOF_OUTPUT : GPIOF_INPUT; }
int set_flags(udevice *, uint offset, ulong flags) {
  // GDF_OUT_ACTIVE is taken as electrically high, so the class must have applied the active-low
  // inversion before the call. The member that isn't listed, was_high, becomes false.
  lines[offset] = {bool(flags & GDF_OUT), bool(flags & GDF_OUT_ACTIVE), flags};
  return 0;
}

constexpr dm_gpio_ops simple_ops = {
    .direction_input = direction_input,
    .direction_output = direction_output,
    .get_value = get_value,
    .set_value = set_value,
    .get_function = get_function,
};
// Without functions for direction and value, this driver can be controlled through set_flags
// alone, which makes the class take its other path.
constexpr dm_gpio_ops flags_ops = {.get_value = get_value, .get_function = get_function, .set_flags = set_flags};
// Has no functions at all, so that requests on such a bank show how the class reports a missing
// operation.
constexpr dm_gpio_ops no_ops = {};

int probe_bank(udevice *dev) {
  auto *bank = uclass_priv<gpio_dev_priv>(dev);
  bank->bank_name = dev->name;
  // With 16 lines in each bank, PA has the global numbers 0 to 15, PB 16 to 31 and PC 32 to 47.
  // The lookup test relies on this.
  bank->gpio_count = 16;
  return 0;
}

constexpr udevice_id simple_ids[] = {{"test,gpio-simple"}, {}}, flags_ids[] = {{"test,gpio-flags"}, {}},
                     bare_ids[] = {{"test,gpio-bare"}, {}}, user_ids[] = {{"test,gpio-user"}, {}};

}  // namespace

DRIVER(test_gpio_simple) = {
    .name = "test_gpio_simple", .id = UCLASS_GPIO, .of_match = simple_ids, .probe = probe_bank, .ops = &simple_ops};
DRIVER(test_gpio_flags) = {
    .name = "test_gpio_flags", .id = UCLASS_GPIO, .of_match = flags_ids, .probe = probe_bank, .ops = &flags_ops};
DRIVER(test_gpio_bare) = {
    .name = "test_gpio_bare", .id = UCLASS_GPIO, .of_match = bare_ids, .probe = probe_bank, .ops = &no_ops};
DRIVER(test_gpio_user) = {.name = "test_gpio_user", .id = UCLASS_NOP, .of_match = user_ids};

namespace {

class Gpio : public DriverModelTest {
 protected:
  void SetUp() override {
    // The lines are global and would otherwise keep their state from the test before.
    std::ranges::fill(lines, Line{});
    // Must come before start(), whose messages about the hogs are part of what a test checks.
    console_output.clear();
    start(R"(
      PA: PA { compatible = "test,gpio-simple"; #gpio-cells = <2>;
               vague { gpio-hog; gpios = <8 0>; };
               hog { gpio-hog; gpios = <9 1>; output-high; line-name = "power"; }; };
      PB: PB { compatible = "test,gpio-flags"; #gpio-cells = <2>; };
      PC: PC { compatible = "test,gpio-bare"; #gpio-cells = <2>; };
      phy { compatible = "test,gpio-user"; reset-gpios = <&PA 3 1>, <&PB 4 1>, <&PA 5 6>;
            far-gpios = <&PA 16 0>; bare-gpios = <&PC 0 0>; };
    )");
    // The device is found but not probed. The tests need it just as the owner of the GPIO
    // properties.
    ASSERT_EQ(uclass_find_device_by_name(UCLASS_NOP, "phy", &user), 0);
  }
  udevice *user = nullptr;
};

// Lines PA3 and PB4 are both active low. An inversion made by neither or by both of class and
// driver would show as a wrong electrical level.
TEST_F(Gpio, ActiveLowIsInvertedOnce) {
  for (int index : {0, 1}) {  // a simple driver, and one that takes flags
    SCOPED_TRACE(index);
    gpio_desc desc;
    ASSERT_EQ(gpio_request_by_name(user, "reset-gpios", index, &desc, GDF_OUT | GDF_OUT_ACTIVE), 0);
    const Line &line = lines[3 + index];
    // Logically active means electrically low, and reading inverts the level back to 1.
    EXPECT_TRUE(line.output && !line.level);
    EXPECT_EQ(dm_gpio_get_value(&desc), 1);
    EXPECT_EQ(dm_gpio_set_value(&desc, 0), 0);
    EXPECT_TRUE(line.level);
    // Output without GDF_OUT_ACTIVE means logically off, which is electrically high again.
    EXPECT_EQ(dm_gpio_set_dir_flags(&desc, GDF_OUT), 0);
    EXPECT_TRUE(line.level);
  }
}

TEST_F(Gpio, AnOpenDrainLineIsReleasedWhenHigh) {
  gpio_desc desc;
  ASSERT_EQ(gpio_request_by_name(user, "reset-gpios", 2, &desc, GDF_OUT), 0);
  // The flags value 6 in the device tree has become the open-drain flag.
  EXPECT_TRUE(desc.flags & GDF_OPEN_DRAIN);
  dm_gpio_set_value(&desc, 1);
  // For a high level the line turns into an input, so that an external pull-up can raise it. For a
  // low level it is driven.
  EXPECT_FALSE(lines[5].output);
  dm_gpio_set_value(&desc, 0);
  EXPECT_TRUE(lines[5].output && !lines[5].level);
  ulong before = desc.flags;
  // A line can't be open drain and open source at once. The refused change must leave the
  // descriptor's flags as they were.
  EXPECT_EQ(dm_gpio_clrset_flags(&desc, 0, GDF_OPEN_SOURCE), -EINVAL);
  EXPECT_EQ(desc.flags, before);
}

TEST_F(Gpio, LinesBelongToOneUser) {
  gpio_desc first, second;
  ASSERT_EQ(gpio_request_by_name(user, "reset-gpios", 1, &first, GDF_IN), 0);
  EXPECT_EQ(gpio_request_by_name(user, "reset-gpios", 1, &second, GDF_IN), -EBUSY);
  // After a failed request the descriptor must not look usable.
  EXPECT_FALSE(dm_gpio_is_valid(&second));
  const char *label;
  EXPECT_EQ(gpio_get_function(first.dev, 4, &label), GPIOF_INPUT);
  // The label is made of the device's name, the property and the index in it.
  EXPECT_STREQ(label, "phy.reset-gpios1");
  // The small buffer has room for 11 characters and the final zero, exactly "PB4: input:". A text
  // that doesn't fit is cut off without an error.
  char text[80], little[12];
  EXPECT_EQ(gpio_get_status(first.dev, 4, text, sizeof text), 0);
  // The value shown is the electrical level: it is 0, although the active-low line would logically
  // read as 1.
  EXPECT_STREQ(text, "PB4: input: 0 [x] phy.reset-gpios1");
  EXPECT_EQ(gpio_get_status(first.dev, 4, little, sizeof little), 0);
  EXPECT_STREQ(little, "PB4: input:");

  EXPECT_EQ(dm_gpio_free(nullptr, &first), 0);
  // Freeing twice is an error, but the descriptor keeps its line, so that the message below can
  // still name PB4.
  EXPECT_EQ(dm_gpio_free(nullptr, &first), -ENXIO);
  EXPECT_EQ(dm_gpio_get_value(&first), -EBUSY);
  EXPECT_TRUE(console_output.ends_with("PB: get_value: error: gpio PB4 not reserved\n")) << console_output;
  gpio_desc none{};
  EXPECT_EQ(dm_gpio_set_value(&none, 1), -EBUSY);
}

TEST_F(Gpio, ListsAreAsLongAsInTheDeviceTree) {
  gpio_desc list[8];
  // Returns the number of entries found, 3, and not the array's capacity of 8.
  EXPECT_EQ(gpio_request_list_by_name(user, "reset-gpios", list, 8, GDF_IN), 3);
  // The first call still holds the lines.
  EXPECT_EQ(gpio_request_list_by_name(user, "reset-gpios", list, 8, GDF_IN), -EBUSY);
  gpio_desc desc;
  // The lines of a bank are 0 to 15, so 16 is just beyond the end.
  EXPECT_EQ(gpio_request_by_name(user, "far-gpios", 0, &desc, GDF_IN), -EINVAL);
  EXPECT_EQ(gpio_request_by_name(user, "no-gpios", 0, &desc, GDF_IN), -ENOENT);
  EXPECT_EQ(gpio_request_by_name(user, "bare-gpios", 0, &desc, GDF_OUT), -ENOSYS);
  // A missing optional line is a null pointer and not an error.
  EXPECT_EQ(devm_gpiod_get_index_optional(user, "no", 0, GDF_IN), nullptr);
}

TEST_F(Gpio, NamesAndNumbersFindLines) {
  gpio_desc desc;
  // Upper and lower case are the same, and 19 is a global number: 19 - 16 = 3 on PB.
  for (const char *name : {"PB3", "pb3", "19"}) {
    ASSERT_EQ(dm_gpio_lookup_name(name, &desc), 0) << name;
    EXPECT_STREQ(desc.dev->name, "PB");
    EXPECT_EQ(desc.offset, 3u);
  }
  // These are a line past the bank's end, a name without a number, trailing text, an unknown bank,
  // no name, and the first number after the three banks, 3 * 16 = 48.
  for (const char *name : {"PB16", "PB", "PB3x", "PD1", "", "48"}) EXPECT_EQ(dm_gpio_lookup_name(name, &desc), -EINVAL);
  EXPECT_EQ(gpio_request(18, "number"), 0);
  EXPECT_EQ(gpio_direction_output(18, 1), 0);
  // The global number 18 is PB2, whose state is in lines[2].
  EXPECT_TRUE(lines[2].level);
  EXPECT_EQ(gpio_request(48, "number"), -ENOENT);
}

TEST_F(Gpio, HogsAreDrivenAtStartUp) {
  dm_probe_devices(dm_root(), false);
  // The hog's output-high is meant logically, and its line is active low, so the electrical level
  // must be low.
  EXPECT_TRUE(lines[9].output && !lines[9].level) << "active low";
  // Setting the output first and inverting it afterwards would end at the right level too, but
  // leave this mark.
  EXPECT_FALSE(lines[9].was_high) << "even a short pulse could switch a supply off";
  udevice *hog;
  EXPECT_EQ(uclass_find_device_by_name(UCLASS_NOP, "power", &hog), 0);
  // The hog "vague" has no state in the tree. It is reported, and the other hog is still set up.
  EXPECT_TRUE(console_output.starts_with("gpio_hog_of_to_plat: missing gpio-hog state.\n")) << console_output;
}

}  // namespace
}  // namespace tarn
