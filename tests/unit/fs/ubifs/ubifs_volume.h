// A flash memory with one UBIFS volume that ordinary tools have made. The loader only reads: a write fails the test.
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
  // Paths that begin with "@" stand for symbolic links, whose text is the content.
  UbifsVolume(const Files &files, Shape shape);
  // A memory as somebody else has left it, with a volume 0.
  UbifsVolume(const std::string &image, FakeFlash::Geometry geometry);
  ~UbifsVolume();

  bool mount();  // anew
  // "(none)" without the file, "(unreadable)" after an error.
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
