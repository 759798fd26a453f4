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

  // What a command prints; `status` is then 0 when it has succeeded.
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

  static int peb_of(const char *volume, int lnum = 0);
  u8 *at(int pnum, int offset) { return &flash.data[size_t(pnum) * flash.mtd.erasesize + size_t(offset)]; }
  // Changes something on flash that has a checksum, and mends that.
  template <class Record, class Change>
  void forge(u8 *place, Change change, be32 Record::*crc) {
    auto *record = reinterpret_cast<Record *>(place);
    change(*record);
    record->*crc = crc32_le(~0u, record, size_t(reinterpret_cast<u8 *>(&(record->*crc)) - place));
  }
  template <class Change>
  void forge_ec_hdr(int pnum, Change change) {
    forge<ubi_ec_hdr>(at(pnum, 0), change, &ubi_ec_hdr::hdr_crc);
  }
  template <class Change>
  void forge_vid_hdr(int pnum, Change change) {
    forge<ubi_vid_hdr>(at(pnum, int(flash.mtd.writesize)), change, &ubi_vid_hdr::hdr_crc);
  }

  FakeFlash flash;
  int status = 0;
};

}  // namespace tarn
