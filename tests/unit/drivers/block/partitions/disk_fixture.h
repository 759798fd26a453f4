// A disk that the host's ordinary tools and the loader's commands use in turn.
#pragma once

#include <filesystem>
#include <string>
#include <unistd.h>

#include "arch/global_data.h"
#include "driver_model.h"
#include "env/env.h"
#include "fake_disk.h"
#include "platform.h"

namespace tarn {

class DiskTest : public DriverModelTest {
 protected:
  static constexpr lbaint_t kBlocks = 4 * 2048;

  explicit DiskTest(const std::string &tree = {}) : started{try_start(tree)} {
    EXPECT_EQ(started, 0);
    (void)hcreate_r(40, &env_htab);
    gd->flags |= GD_FLG_ENV_READY;
    console_output.clear();
  }
  ~DiskTest() override {
    hdestroy_r(&env_htab);
    gd->flags &= ~GD_FLG_ENV_READY;
    std::filesystem::remove(file);
  }

  // Runs a shell command on the host, with the disk as the file $disk. Returns what it prints.
  std::string host(const std::string &command, FakeDisk &disk);
  std::string host(const std::string &command) { return host(command, disk); }
  // Returns what the partition tools of a Linux system complain about, or "".
  std::string problems();

  // Runs a command line of the loader and returns its result. What it prints is in `output`.
  int run(const std::string &line);

  const int started;
  const std::string file = testing::TempDir() + "disk_test." + std::to_string(getpid());
  FakeDisk disk{"mmc", 0, kBlocks};
  std::string output;
};

}  // namespace tarn
