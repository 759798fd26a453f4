// Flash contents that UBI never writes: damaged ones, and forged ones with correct checksums.
#include "lib/error_codes.h"
#include "ubi_flash.h"

namespace tarn {
namespace {

// Checks how attaching copes with flash contents that are wrong in one chosen place. The
// constructor writes a dynamic volume "a" (ID 0) and a static volume "b" (ID 1), notes which PEBs
// hold them and the volume table, detaches, and saves the flash in `before`. A test then changes
// bytes directly or through the forge functions, which correct the checksum so that the check
// behind it is reached. expect() attaches the result, compares the output, and puts `before` back,
// so each change starts from the same healthy flash.
struct UbiDamage : UbiTest {
  UbiDamage() {
    attach();
    try_run("ubi create a 30000; ubi create b 30000 s");
    // The 150,000 bytes fill LEB 0 with 126,976 and leave 23,024 for LEB 1. So peb_b, which holds
    // LEB 1 of "b", is the last and partly filled one.
    write("a", content);
    write("b", content);
    peb_a = peb_of("a");
    peb_b = peb_of("b", 1);
    // Entry 128 follows the 128 user volumes and is the internal layout volume. Its two LEBs each
    // hold a copy of the volume table.
    for (int copy = 0; copy < 2; copy++) layout[copy] = ubi_current_device()->volumes[128]->eba_tbl[copy];
    ubi_detach();
    before = flash.data;
  }
  // Attaches the changed flash, and restores it afterwards. `message` is part of what must be printed. If it is "",
  // attaching must succeed, and both volumes are read. `what` describes the change.
  void expect(const char *message, const char *what) {
    take_output();
    bool attached = attach();
    EXPECT_EQ(attached, !*message) << what;
    std::string output = take_output();
    // An empty message is found in any output, so only the result of attaching counts then.
    EXPECT_NE(output.find(message), std::string::npos) << what << ":\n" << output;
    for (const char *volume : {"a", "b"}) {
      // The contents don't matter here. Reading just has to cope with the changed flash.
      if (attached) read(volume);
    }
    ubi_detach();
    flash.data = before;
  }

  const std::vector<u8> content = noise(150'000);
  int peb_a, peb_b, layout[2];
  std::vector<u8> before;
};

TEST_F(UbiDamage, InvalidHeadersAreReported) {
  using Hdr = ubi_vid_hdr;
  // The changes apply to LEB 1 of "b", where used_ebs is 2. For "inconsistent used_ebs", lnum
  // becomes 2 as well, so that the header is valid by itself and only contradicts LEB 0. In the
  // last case the block poses as LEB 0, which was written just before it, so its sqnum less 1 is
  // the same, and its size must be that of a full LEB.
  const struct {
    const char *message;
    void (*change)(Hdr &hdr);
  } kCases[] = {
      {"bad copy_flag", [](Hdr &hdr) { hdr.copy_flag = 2; }},
      {"negative values", [](Hdr &hdr) { hdr.lnum = 0x80000000; }},
      {"bad vol_id", [](Hdr &hdr) { hdr.vol_id = 128; }},
      {"bad compat", [](Hdr &hdr) { hdr.compat = UBI_COMPAT_REJECT; }},
      {"bad data_pad", [](Hdr &hdr) { hdr.data_pad = 70'000; }},
      {"bad data_size", [](Hdr &hdr) { hdr.data_size = 0x7fffffff; }},
      {"too high lnum", [](Hdr &hdr) { hdr.lnum = 2; }},
      {"zero data_size", [](Hdr &hdr) { hdr.data_size = 0; }},
      {"inconsistent used_ebs", [](Hdr &hdr) { hdr.used_ebs = 3, hdr.lnum = 2; }},
      {"inconsistent vol_type", [](Hdr &hdr) { hdr.vol_id = 0; }},
      {"incompatible internal volume", [](Hdr &hdr) { hdr.vol_id = 0x7ffff000, hdr.compat = UBI_COMPAT_REJECT; }},
      {"", [](Hdr &hdr) { hdr.vol_id = 0x7ffff000, hdr.compat = UBI_COMPAT_PRESERVE; }},
      {"", [](Hdr &hdr) { hdr.vol_id = 0x7ffff000, hdr.compat = UBI_COMPAT_DELETE; }},
      {"", [](Hdr &hdr) { hdr.vol_id = 5; }},  // a volume that is not in the table
      {"two LEBs with same sequence number",
       [](Hdr &hdr) { hdr.lnum = 0, hdr.sqnum = hdr.sqnum - 1, hdr.data_size = 126'976; }},
  };
  for (const auto &[message, change] : kCases) {
    forge_vid_hdr(peb_b, change);
    expect(message, message);
  }
  // "a" has LEBs 0 and 1. The header alone looks valid, and the error shows only in comparison
  // with the volume table.
  forge_vid_hdr(peb_a, [](Hdr &hdr) { hdr.lnum = 2; });
  expect("bad attaching information, error 1", "a LEB right after the end of its volume");
  // An unfinished copy of a LEB, much longer than any LEB is.
  forge_vid_hdr(peb_a, [](Hdr &hdr) { hdr.copy_flag = 1, hdr.data_size = 0x7ffff000; });
  expect("bad data_size", "copy");
  forge_vid_hdr(layout[1], [](Hdr &hdr) { hdr.lnum = 0x12345; });
  expect("", "layout volume with a strange LEB");
  forge_ec_hdr(peb_b, [](ubi_ec_hdr &hdr) { hdr.ec = 0x80000000; });
  expect("bad erase counter 2147483648", "erase counter");
  forge_ec_hdr(peb_a, [](ubi_ec_hdr &hdr) { hdr.image_seq = 7; });
  expect("", "one image");
  // expect() has restored the flash, so the first number must be forged again.
  forge_ec_hdr(peb_a, [](ubi_ec_hdr &hdr) { hdr.image_seq = 7; });
  forge_ec_hdr(peb_b, [](ubi_ec_hdr &hdr) { hdr.image_seq = 8; });
  expect("bad image sequence number", "two images");
}

TEST_F(UbiDamage, InvalidVolumeTablesAreReportedOrRepaired) {
  using Record = ubi_vtbl_record;
  const struct {
    int error;
    void (*change)(Record &record);
  } kCases[] = {
      {2, [](Record &record) { record.reserved_pebs = 0; }},
      {3, [](Record &record) { record.reserved_pebs = 0x80000001; }},
      {4, [](Record &record) { record.alignment = 0; }},
      {5, [](Record &record) { record.alignment = 3000; }},
      {6, [](Record &record) { record.data_pad = 1; }},
      {7, [](Record &record) { record.vol_type = 3; }},
      {8, [](Record &record) { record.upd_marker = 2; }},
      {9, [](Record &record) { record.reserved_pebs = 41; }},
      {10, [](Record &record) { record.name_len = 128; }},
      {11, [](Record &record) { record.name[0] = 0; }},
      {12, [](Record &record) { record.name_len = 3; }},
  };
  // The table starts after the two header pages, at 4096. With records of 172 bytes, record 1 is
  // at 4268.
  auto record = [&](int copy, int id) { return at(layout[copy], 4096 + id * int(sizeof(Record))); };
  for (const auto &[error, change] : kCases) {
    // Both copies get the same change, so that no healthy one can take its place.
    for (int copy = 0; copy < 2; copy++) forge<Record>(record(copy, 1), change, &Record::crc);
    std::string message = "volume table check failed: record 1, error " + std::to_string(error) + "\n";
    expect(message.c_str(), message.c_str());
  }
  for (int copy = 0; copy < 2; copy++)
    forge<Record>(
        record(copy, 1), [](Record &r) { r.name[0] = 'a'; }, &Record::crc);
  expect("volumes 0 and 1 have the same name", "names");

  // One copy is enough, and the other is repaired.
  for (int copy = 0; copy < 2; copy++) {
    *record(copy, 1) ^= 1;
    ASSERT_TRUE(attach());
    EXPECT_TRUE(read("b") == content);
    // The first attach may report the damage. The second must print nothing, which shows that the
    // repair was written to the flash.
    take_output();
    ASSERT_TRUE(attach());
    EXPECT_EQ(take_output(), "");
    ubi_detach();
    flash.data = before;
  }
  *record(0, 1) ^= 1;
  *record(1, 0) ^= 1;
  // Different records are damaged in the two copies, but UBI doesn't combine the good halves.
  expect("both volume tables are corrupted", "both");
  *record(0, 1) ^= 1;
  std::fill_n(at(layout[1], 0), flash.mtd.erasesize, 0xff);
  expect("both volume tables are corrupted", "one, and the other is erased");
}

TEST_F(UbiDamage, DamagedAndForeignDataIsNotErased) {
  std::fill_n(at(peb_a, 2048), 64, 0x12);
  ASSERT_TRUE(attach());
  EXPECT_EQ(ubi_current_device()->corr_peb_count, 1);
  // Each write needs two PEBs, so 20 writes use 40, as many as the flash has. If the damaged block
  // counted as free, it would be reused.
  for (int i = 0; i < 20; i++) ASSERT_EQ(write("b", content), 0);
  EXPECT_TRUE(std::equal(content.begin(), content.begin() + 1000, at(peb_a, 4096)));

  // A static volume that has lost a part must not be taken for an empty one.
  std::fill_n(at(peb_of("b"), 0), 4096, 0xff);
  ASSERT_TRUE(attach());
  u8 byte;
  EXPECT_EQ(ubi_volume_read("b", &byte, 1), EIO);

  // Flash that contains anything other than UBI is never erased.
  ubi_detach();
  auto foreign = noise(flash.data.size());
  flash.data = foreign;
  EXPECT_FALSE(attach());
  // Foreign data now remains only in the first block of 131,072 bytes, and the other 39 look
  // erased.
  std::fill(foreign.begin() + 100'000, foreign.end(), 0xff);
  flash.data = foreign;
  EXPECT_FALSE(attach());
  EXPECT_TRUE(flash.data == foreign);
  // Flash that was written with another ECC isn't erased either.
  std::ranges::fill(flash.data, 0xff);
  // These are all pages of the first three blocks, named by their byte addresses.
  for (u64 page = 0; page < 3 * flash.mtd.erasesize; page += flash.mtd.writesize) flash.unreadable_pages.insert(page);
  EXPECT_FALSE(attach());
}

}  // namespace
}  // namespace tarn
