// A flash memory with one UBIFS volume, made by the usual host tools or by Linux. The loader only reads UBIFS: a test
// fails if it writes.
#pragma once

#include "fake_flash.h"
#include "fs/sample_files.h"

namespace tarn {

class UbifsVolume {
 public:
  struct Shape {
    FakeFlash::Geometry flash{};
    std::string mkfs_options;  // besides those for the geometry
  };
  // Paths that begin with "@" create symbolic links to the path in their contents.
  UbifsVolume(const Files &files, Shape shape);
  // Loads an image of a whole flash memory, which must have a volume 0.
  UbifsVolume(const std::string &image, FakeFlash::Geometry geometry);
  ~UbifsVolume();

  bool mount();  // unmounts the volume first if necessary
  // Returns "(none)" if the file doesn't exist, and "(unreadable)" after an error.
  std::string read(const std::string &path, loff_t offset = 0, loff_t size = 0);
  std::string list(const std::string &path);
  // The bytes of a logical eraseblock, for tests that damage them.
  u8 *leb(int lnum);
  int leb_size() const { return int(flash.mtd.erasesize) - header_size(); }
  int header_size() const;

  FakeFlash flash;

 private:
  void attach();
};

}  // namespace tarn
