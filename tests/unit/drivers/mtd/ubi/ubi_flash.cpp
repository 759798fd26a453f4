/*
 * Connects UBI tests to a fake flash named "UBI" and to the shell. The constructor prepares an
 * empty environment, since commands store results in variables, and the destructor takes it down
 * after detaching. Tests change volumes through commands or the loader's functions, or have
 * ubinize build a whole image, which must be loaded before attach().
 */
#include "ubi_flash.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <random>

#include "arch/global_data.h"
#include "env/env.h"
#include "env/env_table.h"
#include "host_tools.h"
#include "shell/cli.h"

namespace tarn {

UbiTest::UbiTest(FakeFlash::Geometry geometry) : flash{"UBI", geometry} {
  if (geometry.type == MTD_NORFLASH) flash.mtd.writebufsize = 256;
  start("");
  (void)himport_r(&env_htab, "", 1, 0, 0, 0, 0, nullptr);
  gd->flags |= GD_FLG_ENV_READY;
}

UbiTest::~UbiTest() {
  // What the commands printed is shown only for a failed test.
  if (HasFailure()) std::cerr << take_output();
  ubi_detach();
  hdestroy_r(&env_htab);
  gd->flags &= ~GD_FLG_ENV_READY;
}

int UbiTest::try_run(const std::string &command) { return status = run_command(command.c_str(), 0); }

std::string UbiTest::run(const std::string &command) {
  // Drops older output, so that only this command's is returned.
  take_output();
  try_run(command);
  return take_output();
}

bool UbiTest::attach() {
  ubi_detach();
  return !ubi_part("UBI", nullptr);
}

int UbiTest::write(const std::string &volume, const std::vector<u8> &content) {
  return ubi_volume_write(volume.c_str(), content.data(), content.size());
}

std::vector<u8> UbiTest::read(const std::string &volume) {
  const ubi_volume *vol = ubi_find_volume(volume.c_str());
  std::vector<u8> content(vol ? size_t(vol->used_bytes) : 0);
  // Size 0 asks for the whole volume, for which the buffer was measured above.
  if (ubi_volume_read(volume.c_str(), content.data(), 0)) content.clear();
  return content;
}

std::vector<u8> UbiTest::noise(size_t size, u32 seed) {
  std::vector<u8> bytes(size);
  // The same seed gives the same bytes in every run.
  std::minstd_rand random{seed};
  for (u8 &byte : bytes) byte = u8(random() >> 8);
  return bytes;
}

int UbiTest::peb_of(const char *volume, int lnum) {
  const ubi_volume *vol = ubi_find_volume(volume);
  // An LEB without a PEB gives -1 too. `lnum` must lie within the volume.
  return vol ? vol->eba_tbl[lnum] : -1;
}

void UbiTest::load_image(std::string configuration, const std::map<std::string, std::vector<u8>> &files,
                         const std::string &options) {
  // mkdtemp() writes the folder's real name into this array.
  char name[] = "/tmp/ubiXXXXXX";
  std::string folder = mkdtemp(name);
  for (const auto &[file, content] : files) {
    std::string path = folder + "/" + file, word = "@" + file + "@";
    std::ofstream{path, std::ios::binary}.write(reinterpret_cast<const char *>(content.data()),
                                                ssize_t(content.size()));
    for (size_t at; (at = configuration.find(word)) != std::string::npos;) configuration.replace(at, word.size(), path);
  }
  std::ofstream{folder + "/configuration"} << configuration;
  std::string image_path = folder + "/image";
  // The messages of ubinize are discarded, because the image itself comes through the standard
  // output.
  auto image = through_tool("PATH=$PATH:/usr/sbin; ubinize -o " + image_path + " -p " +
                            std::to_string(flash.mtd.erasesize) + " -m " + std::to_string(flash.mtd.writesize) + " " +
                            options + " " + folder + "/configuration > /dev/null && cat " + image_path);
  std::filesystem::remove_all(folder);
  // A larger image would be copied beyond the end of the flash.
  ASSERT_LE(image.size(), flash.data.size());
  std::ranges::copy(image, flash.data.begin());
}

}  // namespace tarn
