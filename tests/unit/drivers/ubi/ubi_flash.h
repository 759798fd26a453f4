// A flash memory with a UBI partition, used through the "ubi" command.
#pragma once

#include "driver_model.h"
#include "drivers/mtd/ubi/ubi_device.h"
#include "fake_flash.h"

namespace tarn {

constexpr FakeFlash::Geometry kNand{.blocks = 40};
constexpr FakeFlash::Geometry kNor{.type = MTD_NORFLASH, .block = 64 * 1024, .page = 1, .blocks = 40};

class UbiTest : public DriverModelTest {
 protected:
  explicit UbiTest(FakeFlash::Geometry geometry = kNand);
  ~UbiTest() override;

  // What a command prints; `status` is its result.
  std::string run(const std::string &command);
  int try_run(const std::string &command);
  int write(const std::string &volume, const std::vector<u8> &content);
  // Empty when the volume cannot be read.
  std::vector<u8> read(const std::string &volume);
  // As at the next start of the board: nothing is remembered.
  bool attach();
  static std::vector<u8> noise(size_t size, u32 seed = 1);

  // Puts what ubinize makes of `configuration` at the start of the flash. @NAME@ in it stands for a file with that
  // content.
  void load_image(std::string configuration, const std::map<std::string, std::vector<u8>> &files,
                  const std::string &options = "");

  FakeFlash flash;
  int status = 0;
};

}  // namespace tarn
