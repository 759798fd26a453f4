// The clocks, resets and supplies that the secure firmware's server manages, as they are when the loader starts. Device
// trees refer to them by their position in these lists.
#include "simboard/firmware/scmi_server.h"

namespace tarn::simboard {

namespace {

// Name, rate in Hz, input rate of its divider in Hz (0: the rate is fixed), on, needed by the secure world. Some
// numbers have no clock.
// clang-format off
const std::vector<ScmiState::Clock> kClocks = {
    {"bus_0", 400'000'000, 0, true, true},
    {"bus_1", 200'000'000, 0, true, true},
    {"bus_2", 600'000'000, 0, true, true},
    {"bus_3", 400'000'000, 0, true, true},
    {"bus_4", 300'000'000, 0, true, true},
    {"bus_5", 400'000'000, 0, true, true},
    {"bus_6", 600'000'000, 0, true, true},
    {"generator_7", 100'000'000, 1'200'000'000, false, false},
    {"generator_8", 64'000'000, 1'536'000'000, true, false},
    {"generator_9", 64'000'000, 1'536'000'000, false, false},
    {"generator_10", 64'000'000, 1'536'000'000, false, false},
    {"generator_11", 64'000'000, 1'536'000'000, false, false},
    {"generator_12", 64'000'000, 1'536'000'000, false, false},
    {"generator_13", 64'000'000, 1'536'000'000, false, false},
    {"generator_14", 64'000'000, 1'536'000'000, false, false},
    {"generator_15", 64'000'000, 1'536'000'000, false, false},
    {"generator_16", 100'000'000, 1'200'000'000, false, false},
    {"generator_17", 100'000'000, 1'200'000'000, false, false},
    {"generator_18", 100'000'000, 1'200'000'000, false, false},
    {"generator_19", 64'000'000, 1'536'000'000, false, false},
    {"generator_20", 64'000'000, 1'536'000'000, false, false},
    {"generator_21", 64'000'000, 1'536'000'000, false, false},
    {"generator_22", 64'000'000, 1'536'000'000, false, false},
    {"generator_23", 64'000'000, 1'536'000'000, false, false},
    {"generator_24", 64'000'000, 1'536'000'000, false, false},
    {"generator_25", 64'000'000, 1'536'000'000, false, false},
    {"generator_26", 64'000'000, 1'536'000'000, false, false},
    {"generator_27", 400'000'000, 1'200'000'000, false, false},
    {"generator_28", 64'000'000, 1'536'000'000, false, false},
    {"generator_29", 64'000'000, 1'536'000'000, false, false},
    {"generator_30", 100'000'000, 1'200'000'000, false, false},
    {"generator_31", 64'000'000, 1'536'000'000, false, false},
    {"generator_32", 64'000'000, 1'536'000'000, false, false},
    {"generator_33", 32'000'000, 1'536'000'000, false, false},
    {"generator_34", 100'000'000, 1'200'000'000, false, false},
    {"generator_35", 64'000'000, 1'536'000'000, false, false},
    {"generator_36", 64'000'000, 1'536'000'000, false, false},
    {"generator_37", 64'000'000, 1'536'000'000, false, false},
    {"generator_38", 100'000'000, 1'200'000'000, false, false},
    {"generator_39", 64'000'000, 1'536'000'000, false, false},
    {"generator_40", 64'000'000, 1'536'000'000, false, false},
    {"generator_41", 64'000'000, 1'536'000'000, false, false},
    {"generator_42", 64'000'000, 1'536'000'000, false, false},
    {"generator_43", 20'000'000, 1'200'000'000, false, false},
    {"generator_44", 64'000'000, 1'536'000'000, false, false},
    {"generator_45", 64'000'000, 1'536'000'000, false, false},
    {"generator_46", 100'000'000, 1'200'000'000, false, false},
    {"generator_47", 100'000'000, 1'200'000'000, false, false},
    {"generator_48", 200'000'000, 1'200'000'000, false, false},
    {"generator_49", 200'000'000, 1'200'000'000, false, false},
    {"generator_50", 64'000'000, 1'536'000'000, false, false},
    {"generator_51", 200'000'000, 1'200'000'000, false, false},
    {"generator_52", 200'000'000, 1'200'000'000, false, false},
    {"generator_53", 200'000'000, 1'200'000'000, false, false},
    {"generator_54", 125'000'000, 500'000'000, false, false},
    {"generator_55", 100'000'000, 1'200'000'000, false, false},
    {"generator_56", 25'000'000, 1'200'000'000, false, false},
    {"generator_57", 19'200'000, 1'536'000'000, false, false},
    {"generator_58", 19'200'000, 1'536'000'000, false, false},
    {"generator_59", 600'000'000, 1'200'000'000, false, false},
    {"generator_60", 125'000'000, 500'000'000, false, false},
    {"generator_61", 64'000'000, 1'536'000'000, false, false},
    {"generator_62", 32'000'000, 1'536'000'000, false, false},
    {"generator_63", 400'000'000, 1'200'000'000, false, false},
    {"bus_64", 200'000'000, 0, true, true},
    {"crystal", 40'000'000, 0, true, true},
    {"crystal_32k", 32'768, 0, true, true},
    {"oscillator_64m", 64'000'000, 0, true, true},
    {"oscillator_32k", 32'000, 0, true, true},
    {"oscillator_16m", 16'000'000, 0, true, true},
    {"crystal_half", 20'000'000, 0, true, true},
    {}, {}, {},
    {"pll_74", 800'000'000, 0, true, true},
    {"rtc", 100'000'000, 0, false, false},
    {"calendar", 32'768, 0, false, false},
    {"bus_77", 200'000'000, 0, true, true},
    {"bus_78", 200'000'000, 0, true, true},
    {"bus_79", 200'000'000, 0, true, true},
    {"bus_80", 100'000'000, 0, true, true},
    {"bus_81", 100'000'000, 0, true, true},
    {"timers_82", 400'000'000, 0, true, true},
    {"timers_83", 400'000'000, 0, true, true},
    {}, {}, {}, {},
    {"fmc", 266'000'000, 0, false, false},
    {"gpioa", 200'000'000, 0, false, false},
    {"gpiob", 200'000'000, 0, false, false},
    {"gpioc", 200'000'000, 0, false, false},
    {"gpiod", 200'000'000, 0, false, false},
    {"gpioe", 200'000'000, 0, false, false},
    {"gpiof", 200'000'000, 0, false, false},
    {"gpiog", 200'000'000, 0, false, false},
    {"gpioh", 200'000'000, 0, false, false},
    {"gpioi", 200'000'000, 0, false, false},
    {"gpioj", 200'000'000, 0, false, false},
    {"gpiok", 200'000'000, 0, false, false},
    {"gpioz", 200'000'000, 0, false, false},
    {}, {}, {}, {},
    {"ipcc", 200'000'000, 0, false, false},
    {}, {}, {}, {}, {}, {}, {}, {}, {}, {},
    {"ospi1", 200'000'000, 0, false, false},
    {"ospi2", 200'000'000, 0, false, false},
};
// clang-format on

const std::vector<ScmiState::ResetDomain> kResets = {
    {"cpu1"},  {"cpu2"},        {"cpu1_hold", false, true}, {"cpu2_hold"}, {"fmc"}, {"ospi1"}, {"ospi1_delay"},
    {"ospi2"}, {"ospi2_delay"},
};

// Each entry has a name, the voltages it can have in microvolts, and the one it starts with, which
// has to be among them. Only "sdcard-io" has a choice: SD cards begin signalling at 3.3 V and
// change to 1.8 V for the faster modes, so it starts at 3'300'000. The position counts from 0, so
// "sdcard-io" is 0 and "usb" is 4. A new supply belongs at the end: inserted before "emmc", it
// would take number 3, and a device tree that means "emmc" would get the new one instead.
const std::vector<ScmiState::Supply> kSupplies = {
    {"sdcard-io", {1'800'000, 3'300'000}, 3'300'000, true},
    {"emmc-io", {1'800'000}, 1'800'000, true},
    {"sdcard", {3'300'000}, 3'300'000, false},
    {"emmc", {3'300'000}, 3'300'000, true},
    {"usb", {3'300'000}, 3'300'000, false},
};

}  // namespace

// Replaces the whole state at once, so that no change made since the last reset survives:
// "generator_8" is back at 64 MHz, and "sdcard-io" at 3.3 V. The lists are constant, so each reset
// starts from the same values. Their order here has to follow the order of the members in
// `ScmiState`. The empty clock entries are passed on as well, since without them the clocks behind
// a gap would get lower numbers. The lists are filled during static initialization, so this must
// not be called from the constructor of a static object in another source file, which may run
// before that.
void ScmiServer::reset() { state = {kClocks, kResets, kSupplies}; }

}  // namespace tarn::simboard
