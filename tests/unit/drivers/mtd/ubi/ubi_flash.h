// A flash memory for UBI, used through the "ubi" command and the loader's functions.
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

  // Runs a command and returns what it prints. `status` is its result: 0 on success.
  std::string run(const std::string &command);
  int try_run(const std::string &command);
  int write(const std::string &volume, const std::vector<u8> &content);
  // Empty when the volume cannot be read.
  std::vector<u8> read(const std::string &volume);
  // Attaches the flash again, as at the next start of the board.
  bool attach();
  static std::vector<u8> noise(size_t size, u32 seed = 1);

  // Copies the image that ubinize makes from `configuration` to the start of the flash. @NAME@ in it stands for the
  // path of a file with the contents of `files[NAME]`.
  void load_image(std::string configuration, const std::map<std::string, std::vector<u8>> &files,
                  const std::string &options = "");

  static int peb_of(const char *volume, int lnum = 0);
  u8 *at(int pnum, int offset) { return &flash.data[size_t(pnum) * flash.mtd.erasesize + size_t(offset)]; }
  // Changes a record on the flash and corrects its checksum.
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
