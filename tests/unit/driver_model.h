// A fixture that starts the driver model with a device tree, and stops it again.
#pragma once

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "drivers/core/device.h"
#include "lib/types.h"

namespace tarn {

// Removes the devices, their classes and the tree, if they exist.
void stop_driver_model();

class DriverModelTest : public testing::Test {
 protected:
  DriverModelTest();
  ~DriverModelTest() override { stop(); }

  // `tree` is the body of the root node. `live` also builds the live tree.
  int try_start(const std::string &tree, bool live = false);
  void start(const std::string &tree, bool live = false) { ASSERT_EQ(try_start(tree, live), 0); }
  void stop() { stop_driver_model(); }
  std::string take_output();  // what was printed since the last call

 private:
  std::vector<u64> blob_;
};

}  // namespace tarn
