// Tests the environment in UBI volumes, with a power cut before every single write or erase.
#include <algorithm>

#include "arch/global_data.h"
#include "drivers/mtd/ubi/ubi_flash.h"
#include "env/env.h"
#include "env/env_table.h"
#include "lib/error_codes.h"
#include "storage/environment/environment.h"

namespace tarn {

// UBI is the only location, so env_save() can't fall back to another one.
env_location env_get_location(env_operation, int prio) { return prio ? ENVL_UNKNOWN : ENVL_UBI; }

namespace {

// Each test starts with two new volumes for the copies of the environment, one dynamic and one
// static.
struct UbiStorage : UbiTest {
  UbiStorage() : UbiTest{{.blocks = 16}} {
    run("ubi part UBI");
    run("ubi create qtarn_config 2000; ubi create qtarn_config_r 2000 static");
    driver = std::ranges::find(env_driver_entries(), ENVL_UBI, &env_driver::location).base();
  }
  ~UbiStorage() override { gd->env_valid = ENV_INVALID; }
  // Detaching first drops what UBI keeps in memory, so the volumes are read from the flash again,
  // as after a restart.
  std::string loaded_version() {
    ubi_detach();
    hdestroy_r(&env_htab);
    gd->env_valid = ENV_INVALID;
    driver->load();
    const char *version = env_get("version");
    return version ? version : "(default)";
  }
  int save(const char *version) {
    env_set("version", version);
    return driver->save();
  }
  const env_driver *driver;
};

TEST_F(UbiStorage, APowerCutLeavesOldOrNewSettings) {
  EXPECT_EQ(loaded_version(), "(default)");
  ASSERT_EQ(save("1"), 0);
  // The second save gives both volumes a valid copy before the power cuts begin.
  ASSERT_EQ(save("2"), 0);
  const auto before = flash.data;
  flash.operations = 0;
  ASSERT_EQ(save("3"), 0);
  const long operations = flash.operations;
  EXPECT_EQ(loaded_version(), "3");
  for (long cut = 0; cut < operations; cut++) {
    flash.data = before;
    EXPECT_EQ(loaded_version(), "2");
    flash.operations_left = cut;
    // The result doesn't matter here, only what the next start finds.
    save("3");
    flash.operations_left = -1;
    std::string version = loaded_version();
    EXPECT_TRUE(version == "2" || version == "3") << version << " after " << cut;
    ASSERT_EQ(save("later"), 0);
    EXPECT_EQ(loaded_version(), "later");
  }
}

// The counter of saved copies wraps around. If failed saves incremented it, the older copy could seem to be the newer
// one.
TEST_F(UbiStorage, AFailedSaveDoesNotCount) {
  // env_save() chooses the driver itself and needs this bit, while save() calls the driver
  // directly.
  gd->env_has_init |= 1ul << ENVL_UBI;
  ASSERT_EQ(save("1"), 0);
  auto counter_of = [](const void *block) { return static_cast<const environment_s *>(block)->flags; };
  const u8 stored = counter_of(read("qtarn_config").data());
  // Power is lost before the first write or erase.
  flash.operations_left = 0;
  EXPECT_EQ(env_save(), -ENODEV);
  flash.operations_left = -1;
  environment_s next;
  ASSERT_EQ(env_export(&next), 0);
  // The export takes the next number, which shows that the failed save used none. The cast lets
  // 255 be followed by 0.
  EXPECT_EQ(counter_of(&next), u8(stored + 1));
}

}  // namespace
}  // namespace tarn
