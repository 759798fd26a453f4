// The driver model with made-up drivers, on device trees compiled by dtc.
#include "driver_model.h"

#include <map>
#include <regex>
#include <sstream>

#include "arch/global_data.h"
#include "devicetree/ofnode.h"
#include "drivers/core/device.h"
#include "drivers/core/dm_dump.h"
#include "lib/error_codes.h"
#include "shell/command.h"

namespace tarn {
namespace {

// The calls of the test drivers' hooks, and what the hooks return.
std::vector<std::string> calls;
std::map<std::string, int> answers;  // the hooks' results by call, such as "probe a"; missing ones are 0
// Makes bind_widget() request a probe right after binding. It has to be set before start(), which
// does the binding.
bool probe_after_bind;

// Notes the call as "hook device" and returns the result a test has prepared for it, so one table
// scripts failures of every hook that uses it.
int answer(const char *hook, udevice *dev) {
  std::string call = std::string(hook) + " " + dev->name;
  calls.push_back(call);
  return answers.contains(call) ? answers[call] : 0;
}

int probe(udevice *dev) { return answer("probe", dev); }
int remove(udevice *dev) { return answer("remove", dev); }
int unbind(udevice *dev) { return answer("unbind", dev); }

// Binds the child nodes before it gives its own answer. A scripted failure therefore strikes when
// children already exist, which is what makes orphans possible. An error of the scan takes
// precedence.
int bind_below(udevice *dev) {
  int err = dm_scan_fdt_dev(dev);
  int wanted = answer("bind", dev);
  return err ? err : wanted;
}

int bind_widget(udevice *dev) {
  if (probe_after_bind) dev->flags_ |= DEVF_PROBE_AFTER_BIND;
  return 0;
}

// Probes its children from its own probe, as a storage controller does with the media it finds.
int probe_with_children(udevice *dev) {
  // A child's failure doesn't stop the bus. The bus notes its own probe afterwards, so the
  // children come first in calls.
  for (udevice &child : children(dev)) (void)device_probe(&child);
  return answer("probe", dev);
}

// The second value is the driver data, which shows later which of the two strings matched.
constexpr udevice_id widget_ids[] = {{"test,widget", 7}, {"test,gadget", 8}, {}};
constexpr udevice_id picky_ids[] = {{"test,picky"}, {}};
constexpr udevice_id bus_ids[] = {{"test,bus"}, {}};
constexpr udevice_id firmware_ids[] = {{"test,firmware"}, {}};

}  // namespace

// A class's name is the first part of its aliases: "mmc1" belongs to the class "mmc".
UCLASS_DRIVER(test_aliased) = {.name = "widget", .id = UCLASS_TEST, .per_device_auto = 24, .flags = UCF_SEQ_ALIAS};
// Each child of a bus gets 16 bytes of private data from this class, visible as parent_priv_.
UCLASS_DRIVER(test_bus) = {.name = "testbus", .id = UCLASS_TEST_BUS, .per_child_auto = 16};

DRIVER(test_widget) = {.name = "test_widget",
                       .id = UCLASS_TEST,
                       .of_match = widget_ids,
                       .bind = bind_widget,
                       .probe = probe,
                       .remove = remove,
                       .unbind = unbind,
                       .priv_auto = 100,
                       .plat_auto = 8,
                       .flags = DRVF_DMA_PRIV};
// Without a match list it can be bound just by name. The flag marks its devices for the selective
// removal before an operating system starts.
DRIVER(test_os_prepare) = {.name = "test_os_prepare", .id = UCLASS_TEST, .remove = remove, .flags = DRVF_OS_PREPARE};
// Refuses every device with -ENODEV, so that the search has to go on with the next compatible
// string.
DRIVER(test_picky) = {
    .name = "test_picky", .id = UCLASS_TEST, .of_match = picky_ids, .bind = [](udevice *) { return -ENODEV; }};
DRIVER(test_firmware) = {.name = "test_firmware", .id = UCLASS_FIRMWARE, .of_match = firmware_ids};
// The flag lets a bus be bound before relocation although its node carries no mark.
DRIVER(test_bus) = {.name = "test_bus",
                    .id = UCLASS_TEST_BUS,
                    .of_match = bus_ids,
                    .bind = bind_below,
                    .probe = probe_with_children,
                    .remove = remove,
                    .unbind = unbind,
                    .priv_auto = 8,
                    .flags = DRVF_PRE_RELOC};

namespace {

class DriverModel : public DriverModelTest {
 protected:
  // Clears what the previous test left. The tree is not started here, so a test can first prepare
  // answers that take effect during binding.
  void SetUp() override {
    calls.clear();
    answers.clear();
    probe_after_bind = false;
  }
  // Looks in the two test classes without probing anything; null means that no such device was
  // bound.
  udevice *bound(const char *name) {
    udevice *dev = nullptr;
    (void)uclass_find_device_by_name(UCLASS_TEST, name, &dev);
    if (!dev) (void)uclass_find_device_by_name(UCLASS_TEST_BUS, name, &dev);
    return dev;
  }
};

// Skips the first lines given by headings. Each of the others must match the pattern from
// beginning to end, and the first that doesn't is returned as the failure's text.
testing::AssertionResult every_line_matches(const std::string &text, int headings, const char *pattern) {
  std::istringstream lines(text);
  std::regex expected(pattern);
  std::string line;
  for (int number = 0; std::getline(lines, line); number++) {
    if (number >= headings && !std::regex_match(line, expected)) return testing::AssertionFailure() << line;
  }
  return testing::AssertionSuccess();
}

constexpr char kTwoBuses[] = R"(
  bus@1 { compatible = "test,bus"; a { compatible = "test,widget"; }; b { compatible = "test,gadget"; }; };
  bus@2 { compatible = "test,bus"; c { compatible = "test,widget"; }; };
)";

TEST_F(DriverModel, ProbesParentsFirstAndRemovesChildrenFirst) {
  start(kTwoBuses);
  udevice *a = bound("a"), *bus = bound("bus@1");
  ASSERT_TRUE(a && bus);
  EXPECT_EQ(a->parent, bus);
  EXPECT_EQ(dev_get_driver_data(bound("b")), 8u);
  // An inactive device can be unbound, whereas the active one below is refused.
  EXPECT_EQ(device_unbind(bound("c")), 0);
  // Binding has filled the list already; from here on it shows probes.
  calls.clear();

  // Probing a starts its parent first. The parent probes both children from its own probe, so a is
  // already active when control returns to the outer call.
  EXPECT_EQ(device_probe(a), 0);
  EXPECT_EQ(calls, (std::vector<std::string>{"probe a", "probe b", "probe bus@1"}))
      << "the bus probes its children itself; none of them is probed twice";
  // The driver asks for private data fit for DMA, which must begin at a multiple of 64.
  EXPECT_EQ(ulong(a->priv_) % 64, 0u);
  EXPECT_TRUE(a->parent_priv_ && a->uclass_priv_);
  EXPECT_EQ(device_unbind(a), -EINVAL) << "still active";

  calls.clear();
  EXPECT_EQ(device_remove(bus, DM_REMOVE_NORMAL), 0);
  EXPECT_EQ(calls, (std::vector<std::string>{"remove a", "remove b", "remove bus@1"}));
  // Private data lives while a device is active. Platform data belongs to the binding and survives
  // the removal.
  EXPECT_FALSE(a->priv_ || a->parent_priv_ || a->uclass_priv_);
  EXPECT_TRUE(a->plat_);
}

TEST_F(DriverModel, FailedProbeStopsTheChildrenItStarted) {
  start(kTwoBuses);
  udevice *a = bound("a"), *bus = bound("bus@1");
  answers["probe bus@1"] = -EIO;
  calls.clear();
  EXPECT_EQ(device_probe(bus), -EIO);
  // The children are stopped again in the same order. The bus itself gets no remove call, since
  // its probe failed.
  EXPECT_EQ(calls, (std::vector<std::string>{"probe a", "probe b", "probe bus@1", "remove a", "remove b"}));
  EXPECT_FALSE(device_active(bus) || device_active(a));
  EXPECT_FALSE(bus->priv_ || a->priv_);
  EXPECT_EQ(device_probe(a), -EIO) << "the parent's error";
  answers.clear();
  EXPECT_EQ(device_probe(a), 0) << "a failed device can be tried again";
}

TEST_F(DriverModel, FailedBindLeavesNoOrphans) {
  // Binding takes place inside try_start(), so the answer must be there before it.
  answers["bind bus@1"] = -EIO;
  EXPECT_EQ(try_start(kTwoBuses), -EIO);
  EXPECT_FALSE(bound("bus@1"));
  EXPECT_FALSE(bound("a") || bound("b")) << "children of a device that was never bound";
  EXPECT_TRUE(bound("bus@2") && bound("c")) << "an error does not end the scan";
}

TEST_F(DriverModel, SelectiveRemovalReachesGrandchildren) {
  start(kTwoBuses);
  udevice *a = bound("a"), *deep;
  // Puts a device two levels below the bus, under a widget that isn't marked for removal itself.
  ASSERT_EQ(device_bind_driver(a, "test_os_prepare", "deep", &deep), 0);
  ASSERT_EQ(device_probe(deep), 0);
  calls.clear();
  // The root doesn't qualify for selective removal and says so with -EKEYREJECTED. That must not
  // keep the walk from reaching a marked device far below.
  EXPECT_EQ(device_remove(dm_root(), DM_REMOVE_ACTIVE_ALL), -EKEYREJECTED);
  EXPECT_EQ(calls, std::vector<std::string>{"remove deep"});
  EXPECT_TRUE(device_active(a) && device_active(dm_root()) && !device_active(deep));
}

TEST_F(DriverModel, AFailedRemovalDoesNotKeepOthersActiveBeforeBoot) {
  start(kTwoBuses);
  udevice *first, *second, *a = bound("a");
  ASSERT_EQ(device_bind_driver(a, "test_os_prepare", "first", &first), 0);
  ASSERT_EQ(device_bind_driver(a, "test_os_prepare", "second", &second), 0);
  // The single | evaluates both calls, so the second device is probed whatever the first returns.
  ASSERT_EQ(device_probe(first) | device_probe(second), 0);
  answers["remove first"] = -EIO;
  // A normal removal gives up at the first failure, which leaves the second device running.
  EXPECT_EQ(device_remove(a, DM_REMOVE_NORMAL), -EIO);
  EXPECT_TRUE(device_active(second)) << "the other devices may still be needed";
  // Before boot the walk continues past the failure and still reports it at the end.
  EXPECT_EQ(device_remove(dm_root(), DM_REMOVE_ACTIVE_ALL), -EIO);
  EXPECT_FALSE(device_active(second));
  answers.clear();  // so that the devices can be removed after the test
}

TEST_F(DriverModel, ChoosesTheDriverOfTheFirstUsableCompatible) {
  // For the first node one string has no driver and the next one's driver declines, so the third
  // decides. A status other than "okay" disables a node, and "ok" is such a value. The children of
  // chosen are bound although that node has no compatible string.
  start(R"(
    declined { compatible = "test,unknown", "test,picky", "test,gadget"; };
    off { compatible = "test,widget"; status = "ok"; };
    plain { };
    chosen { inside { compatible = "test,widget"; }; };
  )");
  ASSERT_TRUE(bound("declined"));
  EXPECT_STREQ(bound("declined")->driver->name, "test_widget");
  EXPECT_EQ(bound("declined")->driver_data, 8u);
  EXPECT_FALSE(bound("off"));
  ASSERT_TRUE(bound("inside"));
  EXPECT_EQ(bound("inside")->parent, dm_root());
  EXPECT_EQ(dm_init(false), -EINVAL) << "a second start would lose the devices";
}

TEST_F(DriverModel, ADamagedNodeIsReportedAsAnError) {
  start("bad { length = <0x11223344>; compatible = \"test,picky\"; };");
  ofnode bad = ofnode_path("/bad");
  // Finds the property's value, stored big-endian in the tree. Before it lie the offset of the
  // name and, two words back, the length. Little-endian 0x7f there reads as 0x7f000000 bytes.
  auto *word = static_cast<u32 *>(gd->fdt_blob);
  while (*word != __builtin_bswap32(0x11223344)) word++;
  word[-2] = 0x7f;  // the property's value now reaches far beyond the tree
  udevice *dev;
  // This is libfdt's code for a bad structure. Taking the damaged node for one without a matching
  // driver would hide the problem.
  EXPECT_EQ(lists_bind_fdt(dm_root(), bad, &dev, nullptr, false), -11);
}

TEST_F(DriverModel, BeforeRelocationOnlyMarkedNodesAreBound) {
  // Has to be cleared before start(), because binding looks at it to decide which nodes count.
  gd->flags &= ~GD_FLG_RELOC;
  start(R"(
    early { compatible = "test,widget"; bootph-all; };
    old { compatible = "test,widget"; q-tarn,dm-pre-reloc; };
    late { compatible = "test,widget", "test,bus"; };
    bus { compatible = "test,bus"; child { compatible = "test,widget"; }; };
  )");
  EXPECT_TRUE(bound("early") && bound("old") && bound("bus"));
  // The first matching string of late leads to the widget driver, which lacks the early flag; the
  // bus string behind it doesn't help. A bus that is bound early doesn't bring along an unmarked
  // child.
  EXPECT_FALSE(bound("late") || bound("child"));
  // Records that a node used the old form of the mark, as old does here.
  EXPECT_TRUE(gd->flags & GD_FLG_OF_TAG_MIGRATE);
}

TEST_F(DriverModel, AliasNumbersAreReserved) {
  // Runs once with the flat tree and once with the live one, which must give the same numbers.
  for (bool live : {false, true}) {
    start(R"(
      aliases { widget0 = "/a"; widget2 = "/c"; };
      a { compatible = "test,widget"; };
      b { compatible = "test,widget"; };
      c { compatible = "test,widget"; };
    )",
          live);
    EXPECT_EQ(dev_seq(bound("a")), 0);
    // A device without an alias is numbered after the highest alias, 2, so it gets 3 and not the
    // unused 1.
    EXPECT_EQ(dev_seq(bound("b")), 3);
    EXPECT_EQ(dev_seq(bound("c")), 2);
    udevice *dev;
    EXPECT_EQ(uclass_get_device_by_seq(UCLASS_TEST, 2, &dev), 0);
    EXPECT_EQ(dev, bound("c"));
    // -1 stands for no number and must not match a device.
    EXPECT_EQ(uclass_get_device_by_seq(UCLASS_TEST, -1, &dev), -ENODEV);
  }
}

TEST_F(DriverModel, LookupsSkipOrReportFailingDevices) {
  start(R"(
    a { compatible = "test,widget"; };
    b { compatible = "test,widget"; };
    c: c { compatible = "test,widget"; };
    user { compatible = "test,bus"; link = <&c>; nothing = <0>; };
  )");
  answers["probe a"] = answers["probe b"] = -EIO;
  udevice *dev;
  // Steps over the two devices whose probe fails and stops at the first that works.
  uclass_first_device(UCLASS_TEST, &dev);
  EXPECT_EQ(dev, bound("c"));
  uclass_next_device(&dev);
  EXPECT_FALSE(dev);
  std::string all, working;
  // The first loop lists all bound devices, working or not; the second probes them and leaves out
  // those that fail.
  for (const udevice &each : devices(UCLASS_TEST)) all += each.name;
  for (const udevice &each : probed_devices(UCLASS_TEST)) working += each.name;
  EXPECT_EQ(all, "abc");
  EXPECT_EQ(working, "c");
  for (const udevice &each : devices(UCLASS_TEST_ACPI)) ADD_FAILURE() << each.name << " of a class without a driver";
  // Unlike the search above, this one looks at the first device alone and hands it over along with
  // its error.
  EXPECT_EQ(uclass_first_device_check(UCLASS_TEST, &dev), -EIO);
  EXPECT_EQ(dev, bound("a"));
  EXPECT_EQ(uclass_first_device_err(UCLASS_TEST, &dev), -EIO);
  EXPECT_EQ(uclass_get_device(UCLASS_TEST, 1, &dev), -EIO);
  EXPECT_FALSE(dev);
  // The class has three devices, so index 3 is past the end. That differs from a device that
  // exists but fails.
  EXPECT_EQ(uclass_get_device(UCLASS_TEST, 3, &dev), -ENODEV);

  udevice *user = bound("user");
  EXPECT_EQ(uclass_get_device_by_phandle(UCLASS_TEST, user, "link", &dev), 0);
  EXPECT_EQ(dev, bound("c"));
  // A phandle of 0 refers to nothing and is treated like a missing property.
  EXPECT_EQ(uclass_get_device_by_phandle(UCLASS_TEST, user, "nothing", &dev), -ENOENT);
  EXPECT_EQ(uclass_get_device_by_phandle(UCLASS_TEST, user, "missing", &dev), -ENOENT);

  uclass *uc;
  EXPECT_EQ(uclass_get(UCLASS_TEST_ACPI, &uc), -EPFNOSUPPORT);
  EXPECT_EQ(uclass_get_by_name("testbus"), UCLASS_TEST_BUS);
  // Names must match as a whole; the beginning of "testbus" is not enough.
  EXPECT_EQ(uclass_get_by_name("test"), UCLASS_INVALID);
}

TEST_F(DriverModel, BusesBindTheirChildNodes) {
  start(R"(
    soc { compatible = "simple-bus"; ranges = <0 0x40000000 0x1000>; a { compatible = "test,widget"; }; };
    group { compatible = "simple-mfd"; b { compatible = "test,widget"; }; };
    interface { compatible = "test,firmware"; c { compatible = "test,widget"; }; };
  )");
  // Mirrors how the bus class stores its address window. The order differs from the property,
  // which gives the bus address, the target and then the size.
  struct {
    u64 base, size, target;
  } window;
  ASSERT_TRUE(bound("a") && bound("b") && bound("c"));
  memcpy(&window, bound("a")->parent->uclass_plat_, sizeof window);
  EXPECT_EQ(window.target, 0x40000000u);
  EXPECT_EQ(window.size, 0x1000u);
}

TEST_F(DriverModel, ProbeAfterBindToleratesFailure) {
  // The failed probe of a must neither make the start fail nor keep b from being probed.
  answers["probe a"] = -EIO;
  probe_after_bind = true;
  start("a { compatible = \"test,widget\"; }; b { compatible = \"test,widget\"; };");
  EXPECT_FALSE(device_active(bound("a")));
  EXPECT_TRUE(device_active(bound("b")));
}

TEST_F(DriverModel, TagsHoldOnePointerEach) {
  start("");
  int value;
  void *found;
  EXPECT_EQ(dev_tag_set_ptr(dm_root(), DM_TAG_EFI, &value), 0);
  // A second pointer under the same tag is refused instead of replacing the first.
  EXPECT_EQ(dev_tag_set_ptr(dm_root(), DM_TAG_EFI, &value), -EEXIST);
  // The count is one past the last valid tag.
  EXPECT_EQ(dev_tag_set_ptr(dm_root(), DM_TAG_COUNT, &value), -EINVAL);
  EXPECT_EQ(dev_tag_get_ptr(dm_root(), DM_TAG_PLAT, &found), -ENOENT);
  EXPECT_EQ(dev_tag_get_ptr(dm_root(), DM_TAG_EFI, &found), 0);
  EXPECT_EQ(found, &value);
  EXPECT_EQ(dev_tag_del(dm_root(), DM_TAG_EFI), 0);
  EXPECT_EQ(dev_tag_del(dm_root(), DM_TAG_EFI), -ENOENT);
}

TEST_F(DriverModel, DumpsTheTree) {
  start(kTwoBuses);
  // The start also binds devices that aren't part of this test. They are collected first and
  // unbound afterwards, because unbinding changes the list of children being walked.
  std::vector<udevice *> always_there;
  for (udevice &child : children(dm_root()))
    if (device_get_uclass_id(&child) != UCLASS_TEST_BUS) always_there.push_back(&child);
  for (udevice *device : always_there) ASSERT_EQ(device_unbind(device), 0);
  (void)device_probe(bound("bus@2"));
  take_output();
  dm_dump_tree(false);
  EXPECT_EQ(take_output(), R"( Class     Index  Probed  Driver                Name
-----------------------------------------------------------
 root          0  [ + ]   root_driver           root_driver
 testbus       0  [   ]   test_bus              |-- bus@1
 widget        0  [   ]   test_widget           |   |-- a
 widget        1  [   ]   test_widget           |   `-- b
 testbus       1  [ + ]   test_bus              `-- bus@2
 widget        2  [ + ]   test_widget               `-- c
)");

  udevice *dev;
  // Bound last, yet shown first in the sorted dump. Device names don't decide the order, as "last"
  // follows "bus@1", nor do class names, as "widget" follows "testbus".
  ASSERT_EQ(device_bind_driver(dm_root(), "test_widget", "last", &dev), 0);
  dm_dump_tree(true);
  EXPECT_EQ(take_output(), R"( Class     Index  Probed  Driver                Name
-----------------------------------------------------------
 root          0  [ + ]   root_driver           root_driver
 widget        3  [   ]   test_widget           |-- last
 testbus       0  [   ]   test_bus              |-- bus@1
 widget        0  [   ]   test_widget           |   |-- a
 widget        1  [   ]   test_widget           |   `-- b
 testbus       1  [ + ]   test_bus              `-- bus@2
 widget        2  [ + ]   test_widget               `-- c
)");
}

TEST_F(DriverModel, DumpsClassesAndDrivers) {
  start(kTwoBuses);
  (void)device_probe(bound("a"));
  take_output();
  dm_dump_uclass();
  std::string classes = take_output();
  char expected[200];
  // Both lines have a star, because probing a starts the bus, which probes b as well. The
  // addresses vary from run to run, so the text is put together here.
  std::snprintf(expected, sizeof expected, "\nuclass %d: widget\n0   * a @ %08lx, seq 0\n1   * b @ %08lx, seq 1\n",
                UCLASS_TEST, ulong(bound("a")), ulong(bound("b")));
  EXPECT_NE(classes.find(expected), std::string::npos) << classes;
  EXPECT_TRUE(classes.starts_with("uclass 0: root\n0   * root_driver @ "));

  dm_dump_drivers();
  std::string drivers = take_output();
  EXPECT_TRUE(
      drivers.starts_with("Driver                    uid uclass               Devices\n"
                          "----------------------------------------------------------\n"));
  EXPECT_NE(drivers.find("\ntest_os_prepare           002 widget               <none>\n"), std::string::npos);
  // A second device goes on a line of its own, below the first: 25 + 1 + 3 + 1 + 20 + 1 columns
  // make the 51 spaces.
  EXPECT_NE(drivers.find("\ntest_widget               002 widget               a                        \n" +
                         std::string(51, ' ') + "b                        \n"),
            std::string::npos)
      << drivers;

  // Allows three forms of line: a driver with its first device or none, a further device, and a
  // driver whose class doesn't exist.
  EXPECT_TRUE(
      every_line_matches(drivers, 2, "(.{25} [0-9]{3} .{20}| {50}) (.{25}|<none>)|.{25} [0-9]{3} <no uclass> {10}"));

  dm_dump_driver_compat();
  std::string compatibles = take_output();
  // A name column of 20 characters, then at most one compatible string per line.
  EXPECT_TRUE(every_line_matches(compatibles, 2, ".{20}(  [^ ]+)?"));
  EXPECT_TRUE(compatibles.starts_with("Driver                Compatible\n--------------------------------\n"));
  EXPECT_NE(compatibles.find("\ntest_os_prepare     \n"), std::string::npos) << compatibles;
  EXPECT_NE(compatibles.find("\ntest_widget           test,widget\n                      test,gadget\n"),
            std::string::npos)
      << compatibles;
}

TEST_F(DriverModel, CommandChecksItsArguments) {
  start("");
  const cmd_tbl *command = find_cmd("dm");
  int repeatable = 0;
  auto run = [&](std::vector<const char *> words) {
    return command->cmd_rep(command, 0, words.size(), const_cast<char *const *>(words.data()), &repeatable);
  };
  // An unknown option is ignored, while an extra word after a valid one, as below, is an error.
  EXPECT_EQ(run({"dm", "tree", "-x"}), CMD_RET_SUCCESS);
  // The flag is set by the command, so that pressing Enter can run it again.
  EXPECT_TRUE(repeatable);
  EXPECT_TRUE(take_output().starts_with(" Class     Index"));
  EXPECT_EQ(run({"dm"}), CMD_RET_USAGE);
  EXPECT_EQ(run({"dm", "tree", "-s", "x"}), CMD_RET_USAGE);
  EXPECT_EQ(run({"dm", "forest"}), CMD_RET_USAGE);
}

}  // namespace
}  // namespace tarn
