// UEFI programs change files on a card, and ordinary tools check the result.
#include "tests/board/efi/system_partition.h"

namespace tarn {
namespace {

// The program on the card does the changes, and the tools then look at the card from outside, so a
// fault shared by the firmware's reading and writing can't hide.
TEST(EfiFiles, AreWrittenReadAndDeletedByPrograms) {
  SystemPartition card;
  card.run("echo old > old.txt && cp " BUILD_DIRECTORY "/firmware/efi_applications/files.efi .");
  for (const char *name : {"old.txt", "files.efi"}) card.put(name, name);
  card.put("old.txt", "EFI/kept.txt");
  for (const char *name : {"f\u00fcr.txt", "\u0142\u00f3d\u017a.txt"})
    card.put("old.txt", std::string{"foreign/"} + name);
  Session session = Session::booted();
  card.insert_into(session);
  std::string output = session.run_command("load mmc 0:1 90000000 files.efi; bootefi 90000000");
  EXPECT_NE(output.find("file files.efi\n"), std::string::npos) << output;
  EXPECT_NE(output.find("folder EFI\n"), std::string::npos) << output;
  EXPECT_EQ(output.find("failed"), std::string::npos) << output;

  // 26 letters times 12000 are cut to 300000 bytes, 13 of them are overwritten in the middle, and
  // 10 are appended: 300010 in all.
  EXPECT_EQ(card.tool("mtype {} '::/EFI/New Folder/large file.bin' | "
                      "python3 -c 'import sys; data = sys.stdin.buffer.read(); "
                      "expected = bytearray((bytes(range(97, 123)) * 12000)[:300000]); "
                      "expected[150000:150013] = b\"IN THE MIDDLE\"; "
                      "print(data == expected + b\"at the end\")'"),
            "True\n");
  EXPECT_EQ(card.tool("mtype {} ::/EFI/kept.txt"), "old\n");
  EXPECT_EQ(card.tool("mdir -b {} ::/foreign"), "");
  // Three letters in a file of 100001 bytes: the rest must be zeros or spaces, which tr removes.
  EXPECT_EQ(card.tool("mtype {} '::/\u00dcbung' | tr -d '\\0' "), "abc");
  EXPECT_EQ(card.tool("mtype {} '::/\u00dcbung' | wc -c"), "100001\n");
  EXPECT_EQ(card.tool("mdir -b {} ::/").find("old.txt"), std::string::npos);
  // fsck needs the file system alone, which starts at 1 MiB and has 40 MiB.
  EXPECT_EQ(card.tool("dd if=now of=volume bs=1M skip=1 count=40 status=none; PATH=$PATH:/usr/sbin fsck.vfat -n volume"
                      " > check; echo $?"),
            "0\n")
      << card.tool("cat check");
}

}  // namespace
}  // namespace tarn
