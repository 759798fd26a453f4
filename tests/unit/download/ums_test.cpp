// Tests the board as a USB disk of the host.
#include <gtest/gtest.h>

#include "drivers/block/partitions/disk_fixture.h"
#include "drivers/block/partitions/part.h"
#include "lib/error_codes.h"
#include "usb_cable.h"

namespace tarn {
namespace {

// Copies the first bytes of the number as they lie in memory, so the result is little endian on a
// little-endian host. `bytes` can be 8 at most.
std::string little(u64 value, int bytes) { return {reinterpret_cast<const char *>(&value), size_t(bytes)}; }
// Reverses the bytes of little: big(600, 2) turns 58 02 into 02 58. The fields of a command are
// big endian, while those of its wrapper are little endian.
std::string big(u64 value, int bytes) {
  std::string text = little(value, bytes);
  return {text.rbegin(), text.rend()};
}

constexpr int kIn = 1, kOut = 2;

// Plays the host of a USB mass storage device. A command has up to three stages, which must follow
// each other in this order: the wrapper, the data if there is any, and the status. ask and give go
// through all of them, and a test that wants to break the order calls wrapper and finish itself.
class UmsTest : public DiskTest {
 protected:
  // `status` stays -1 if no complete status arrives, so a comparison with any real status then
  // fails.
  struct Answer {
    std::string data;
    int status = -1;
    u32 residue = 0;
  };

  // The host's part has to be handed over before the command line runs, because run returns only
  // when the command has ended. Checks of the disk that follow serve therefore see the final
  // state.
  void serve(const std::string &command, std::function<void()> host) {
    cable.plug_in([&, host] {
      cable.enumerate();
      host();
    });
    EXPECT_EQ(run(command), 0) << output;
  }

  // Builds 31 bytes: signature, tag and length of 4 bytes each, then direction, unit and command
  // length of 1 byte each, then the command padded to 16 bytes. The length byte holds the size
  // before padding. Each call takes a new tag, which finish expects back.
  std::string wrapper(const std::string &command, u32 length, bool to_host, u8 lun = 0) {
    std::string padded = command;
    padded.resize(16);
    return "USBC" + little(++tag, 4) + little(length, 4) + little(to_host ? 0x80 : 0, 1) + char(lun) +
           char(command.size()) + padded;
  }
  // The status has 13 bytes: signature, tag, residue and, at offset 12, the result. The tag is
  // compared with the latest one, so no other wrapper may be built between sending a command and
  // calling this.
  Answer finish(Answer answer) {
    std::string status = cable.receive(kIn, 13);
    EXPECT_EQ(status.substr(0, 8), "USBS" + little(tag, 4));
    if (status.size() != 13) return answer;
    memcpy(&answer.residue, status.data() + 8, 4);
    answer.status = status[12];
    return answer;
  }
  // Data and status arrive at the same endpoint, so the data must be fetched first. With a length
  // of 0 there is no data stage, and the status follows the wrapper directly.
  Answer ask(const std::string &command, u32 length = 0, u8 lun = 0) {
    EXPECT_TRUE(cable.send(kOut, wrapper(command, length, true, lun)));
    return finish({length ? cable.receive(kIn, length) : ""});
  }
  Answer give(const std::string &command, const std::string &data, u8 lun = 0) {
    EXPECT_TRUE(cable.send(kOut, wrapper(command, u32(data.size()), false, lun)));
    if (!data.empty()) {
      EXPECT_TRUE(cable.send(kOut, data));
    }
    return finish({});
  }
  // The layout is opcode, flags, 4 bytes of sector, a zero, 2 bytes of count and a zero: read10(3,
  // 600) is 28 00 00000003 00 0258 00.
  static std::string read10(u32 sector, u16 count) {
    return "\x28" + std::string(1, 0) + big(sector, 4) + '\0' + big(count, 2) + '\0';
  }
  static std::string write10(u32 sector, u16 count) { return "\x2a" + read10(sector, count).substr(1); }
  // Returns the sense key, the additional sense code and its qualifier as one number.
  u32 sense(u8 lun = 0) {
    // The 0x12 in the command is the allocation length, 18 bytes. Key 5 with code 0x21 and
    // qualifier 0 becomes 0x052100. Asking also clears the error, so a second call returns 0.
    std::string data = ask(std::string("\x03\0\0\0\x12\0", 6), 18, lun).data;
    return u32(u8(data[2]) << 16 | u8(data[12]) << 8 | u8(data[13]));
  }
  std::string on_disk(lbaint_t sector, lbaint_t count) {
    return {reinterpret_cast<char *>(disk.data.data()) + sector * 512, count * 512};
  }

  UsbCable cable;
  u32 tag = 100;
};

std::string pattern(size_t size) {
  std::string text(size, 0);
  // i * 7 alone would repeat in every sector, as 512 * 7 is a multiple of 256. Adding the sector
  // number makes neighbouring sectors differ, so that swapped or repeated sectors are noticed.
  for (size_t i = 0; i < size; i++) text[i] = char(i * 7 + i / 512);
  return text;
}

TEST_F(UmsTest, ReadsAndWritesWhatTheHostAsks) {
  std::string first = pattern(300 * 1024), second = pattern(512 * 3);
  serve("ums 0 mmc 0", [&] {
    EXPECT_EQ(*cable.control(0xa1, 0xfe, 0, 0, 1), std::string(1, 0)) << "the highest unit number";
    // The device reports its last sector, not the number of sectors: 8191 for 8192 sectors,
    // followed by the sector size.
    EXPECT_EQ(ask(std::string("\x25", 1) + std::string(9, 0), 8).data, big(kBlocks - 1, 4) + big(512, 4));
    EXPECT_EQ(ask(std::string(6, 0)).status, 0);
    EXPECT_EQ(give(write10(3, 600), first).status, 0);
    // These are the very last sectors, so an end check that is off by one would refuse them.
    EXPECT_EQ(give(write10(kBlocks - 3, 3), second).status, 0);
    Answer answer = ask(read10(3, 600), 300 * 1024);
    EXPECT_EQ(answer.data, first);
    EXPECT_EQ(answer.status, 0);
    EXPECT_EQ(answer.residue, 0u);
    // A count of 0 is a valid command that transfers nothing.
    EXPECT_EQ(ask(read10(0, 0)).status, 0);
  });
  EXPECT_EQ(on_disk(3, 600), first);
  EXPECT_EQ(on_disk(kBlocks - 3, 3), second);
  EXPECT_EQ(cable.requests_in_use, 0);
  EXPECT_NE(output.find("UMS: LUN 0, dev mmc 0, hwpart 0, sector 0x0, count 0x2000\n"), std::string::npos);
  EXPECT_NE(output.find("\rCTRL+C - Operation aborted\n"), std::string::npos);
}

TEST_F(UmsTest, NothingGoesBeyondThePartition) {
  // The first partition covers sectors 64 to 191. The second begins right after it at 192, so
  // anything written too far would show up there.
  host("printf '64,128\n192,128\n' | sfdisk -q $disk");
  part_changed(&disk.device);
  std::string before = on_disk(192, 128);
  serve("ums 0 mmc 0:1", [&] {
    EXPECT_EQ(ask(std::string("\x25", 1) + std::string(9, 0), 8).data, big(127, 4) + big(512, 4));
    std::string data = pattern(16 * 512);
    // Sectors 120 to 135 are asked for, but the partition ends after 127. The first 8 are written
    // and the other 8 are the residue.
    Answer written = give(write10(120, 16), data);
    EXPECT_EQ(written.status, 1);
    EXPECT_EQ(written.residue, 8 * 512u);
    EXPECT_EQ(sense(), 0x052100u);
    Answer read = ask(read10(120, 16), 16 * 512);
    // The 8 readable sectors are followed by zeros, so the host still gets the full length that it
    // announced.
    EXPECT_EQ(read.data, data.substr(0, 8 * 512) + std::string(8 * 512, 0));
    EXPECT_EQ(read.status, 1);
    EXPECT_EQ(read.residue, 8 * 512u);
    EXPECT_EQ(sense(), 0x052100u);
    // Sector 128 is the first one past the end, so not even a part of this can be written.
    EXPECT_EQ(give(write10(128, 1), pattern(512)).status, 1);
    EXPECT_EQ(sense(), 0x052100u);
  });
  EXPECT_EQ(on_disk(192, 128), before);
}

TEST_F(UmsTest, FailuresOfTheDiskReachTheHost) {
  disk.good_blocks = 300;
  serve("ums 0 mmc 0", [&] {
    Answer read = ask(read10(299, 8), 8 * 512);
    EXPECT_EQ(read.status, 1);
    EXPECT_EQ(sense(), 0x031100u);
    // All 600 sectors lie beyond the good ones. The device still has to take all the data before
    // it reports that none was written.
    Answer written = give(write10(400, 600), pattern(600 * 512));
    EXPECT_EQ(written.status, 1);
    EXPECT_EQ(written.residue, 600 * 512u);
    EXPECT_EQ(sense(), 0x030c02u);
    EXPECT_EQ(sense(), 0u) << "an error must be reported only once";
    // The command names sector 0x190, which is 400, and a count of 1.
    EXPECT_EQ(ask(std::string("\x2f\0\0\0\x01\x90\0\0\x01\0", 10)).status, 1) << "verifying a bad block must fail";
    EXPECT_EQ(ask(read10(0, 1), 512).status, 0);
    disk.error = -EIO;
    EXPECT_EQ(give(write10(0, 1), pattern(512)).status, 1);
  });
}

TEST_F(UmsTest, AnAbortedWriteChangesNoLaterBlocks) {
  std::string before = on_disk(2, 6);
  serve("ums 0 mmc 0", [&] {
    // Announces 8 sectors but sends only 2 before it waits for the status. The 6 missing ones are
    // the residue, and only the 2 that arrived may reach the disk.
    EXPECT_TRUE(cable.send(kOut, wrapper(write10(0, 8), 8 * 512, false)));
    EXPECT_TRUE(cable.send(kOut, pattern(2 * 512)));
    EXPECT_EQ(finish({}).residue, 6 * 512u);
  });
  EXPECT_EQ(on_disk(0, 2), pattern(2 * 512));
  EXPECT_EQ(on_disk(2, 6), before);
}

// The length and direction that the host announces may differ from those of its command.
TEST_F(UmsTest, MismatchedLengthsAndDirectionsAreReported) {
  serve("ums 0 mmc 0", [&] {
    // The answer has 36 bytes although 255 are allowed. The other 219 arrive as zeros and count as
    // residue.
    Answer inquiry = ask(std::string("\x12\0\0\0\xff\0", 6), 255);
    EXPECT_EQ(inquiry.data.substr(0, 36), std::string("\0\x80\x02\x02\x1f\0\0\0", 8) + "Linux   UMS disk 0      ffff");
    EXPECT_EQ(inquiry.data.substr(36), std::string(219, 0));
    EXPECT_EQ(inquiry.residue, 219u);

    // A status of 1 means that the command failed, and 2 that the wrapper and the command
    // contradict each other.
    struct Case {
      std::string command;
      u32 length;
      bool to_host;
      int status;
      u32 residue;
    };
    // The residue is the announced length less the useful bytes. With 700 bytes only one whole
    // sector fits, which leaves 700 - 512 = 188.
    for (const Case &c : std::initializer_list<Case>{
             {read10(0, 4), 700, true, 2, 188},                               // not a whole number of sectors
             {read10(0, 1), 2048, true, 0, 1536},                             // more than the command returns
             {read10(0, 1), 300 * 1024, true, 0, 300 * 1024 - 512},           // more than the buffer holds
             {write10(8, 1), 512, true, 2, 512},                              // wrong direction
             {write10(8, 2), 700, false, 2, 188},                             // not a whole number of sectors
             {std::string("\xa0", 1) + std::string(11, 0), 64, true, 1, 64},  // unknown command
             {std::string("\x9e\x10\0\0\0\0\0\0\0\0\0\0\0\x20\0\0", 16), 32, true, 1, 32},
             {std::string("\x28\0\0\0\0\0", 6), 512, true, 2, 512},  // command too short
             {std::string("\x12\x01\0\0\x24\0", 6), 36, true, 1, 36},
         }) {
      SCOPED_TRACE(int(u8(c.command[0])));
      Answer answer = c.to_host ? ask(c.command, c.length) : give(c.command, pattern(c.length));
      EXPECT_EQ(answer.status, c.status);
      EXPECT_EQ(answer.residue, c.residue);
      if (c.to_host) {
        EXPECT_EQ(answer.data.size(), c.length);
      }
    }
    // The last case of the table failed for another reason, so the unknown command is repeated to
    // get its own sense data.
    EXPECT_EQ(ask(std::string("\xa0", 1) + std::string(11, 0), 64).status, 1);
    EXPECT_EQ(sense(), 0x052000u);
  });
}

TEST_F(UmsTest, ModePages) {
  serve("ums 0 mmc 0", [&] {
    std::string page = std::string("\x08\x0a\x04\0\xff\xff\0\0\xff\xff\xff\xff", 12);
    // The first byte counts what follows it: 3 more header bytes and the page of 12 make 15, or
    // 0x0f. The 10-byte command below has a header of 8 bytes with a 2-byte length, hence 6 + 12 =
    // 0x12.
    EXPECT_EQ(ask(std::string("\x1a\0\x3f\0\xc0\0", 6), 192).data.substr(0, 16), std::string("\x0f\0\0\0", 4) + page);
    EXPECT_EQ(ask(std::string("\x5a\0\x08\0\0\0\0\0\x14\0", 10), 20).data, std::string("\0\x12\0\0\0\0\0\0", 8) + page);
    // The two upper bits of 0xc8 ask for the saved values of page 8, which the device doesn't
    // keep. Page 1 below is refused as an invalid field instead.
    EXPECT_EQ(ask(std::string("\x1a\0\xc8\0\xc0\0", 6), 192).status, 1);
    EXPECT_EQ(sense(), 0x053900u);
    EXPECT_EQ(ask(std::string("\x1a\0\x01\0\xc0\0", 6), 192).status, 1);
    EXPECT_EQ(sense(), 0x052400u);
  });
}

TEST_F(UmsTest, SeveralUnits) {
  FakeDisk second{"mmc", 1, 1000};
  console_output.clear();
  serve("ums 0 0,1", [&] {
    // With two units the highest number is 1.
    EXPECT_EQ(*cable.control(0xa1, 0xfe, 0, 0, 1), "\x01");
    EXPECT_EQ(ask(std::string("\x25", 1) + std::string(9, 0), 8, 1).data, big(999, 4) + big(512, 4));
    EXPECT_EQ(give(write10(5, 1), pattern(512), 1).status, 0);
    EXPECT_EQ(ask(std::string(6, 0), 0, 2).status, 1) << "no such unit";
    EXPECT_EQ(sense(2), 0x052500u);
    // An inquiry succeeds even for a unit that doesn't exist. Its first byte, 0x7f, tells the host
    // that there is nothing.
    Answer inquiry = ask(std::string("\x12\0\0\0\x24\0", 6), 36, 7);
    EXPECT_EQ(inquiry.data[0], 0x7f);
    EXPECT_EQ(inquiry.status, 0);
  });
  EXPECT_EQ(second.blocks_written, 1u);
  EXPECT_EQ(disk.blocks_written, 0u);
  for (const char *wrong :
       {"ums 0 mmc 7", "ums 0 mmc 0:9", "ums 0 mmc 0,0,0,0,0,0,0,0,0", "ums 1 mmc 0", "ums 0 mmc ,"}) {
    EXPECT_EQ(run(wrong), 1) << wrong;
    EXPECT_NE(output, "") << wrong;
  }
  FakeDisk large{"host", 0, 100, 4096};
  EXPECT_EQ(run("ums 0 host 0"), 1) << "only sectors of 512 bytes are supported";
}

// Resets and configuration changes at any time only abort the current command.
TEST_F(UmsTest, SurvivesInterruptions) {
  serve("ums 0 mmc 0", [&] {
    // The amount of data, the kind of interruption and the delay depend on remainders by 4, 3 and
    // 7. Any two of these meet in all combinations within 28 rounds.
    for (int when = 0; when < 40; when++) {
      SCOPED_TRACE(when);
      EXPECT_TRUE(cable.send(kOut, wrapper(write10(0, 1000), 1000 * 512, false)));
      // Sends 127, 255 or 383 of the 1000 announced sectors, or none, so the device is still
      // waiting for data when it is interrupted.
      if (when % 4) cable.send(kOut, pattern(512 * 128 * (when % 4) - 512));
      cable.let_pass(when % 7);
      if (when % 3 == 0) {
        cable.reset();
        cable.let_pass(when % 5);
        // A reset leaves the device without a configuration, so the host must choose one again
        // before it sends commands.
        EXPECT_TRUE(cable.control(0, 9, 1, 0, 0));
      } else if (when % 3 == 1) {
        EXPECT_TRUE(cable.control(0, 9, 1, 0, 0));
      } else {
        EXPECT_TRUE(cable.control(0x21, 0xff, 0, 0, 0)) << "the reset request of the mass storage class";
      }
      if (when % 3 < 2) cable.let_pass(2);  // after the reset request, the next command may follow at once
      EXPECT_EQ(ask(std::string(6, 0)).status, 0);
      EXPECT_EQ(ask(read10(0, 200), 200 * 512).data.size(), 200u * 512);
    }
    // The class requests are accepted only with a value of 0 and the interface number 0.
    EXPECT_FALSE(cable.control(0x21, 0xff, 1, 0, 0));
    EXPECT_FALSE(cable.control(0xa1, 0xfe, 0, 1, 1));
  });
}

TEST_F(UmsTest, AnInvalidCommandWrapperEndsTheUmsCommand) {
  std::string good = wrapper(read10(0, 1), 512, true);
  // Spoils in turn the signature, the direction, the unit and the command length. Place 31 is past
  // the end of the 31 bytes and stands for a wrapper that is one byte short.
  for (size_t place : {0, 12, 13, 14, 31}) {
    SCOPED_TRACE(place);
    std::string bad = good;
    if (place < bad.size()) bad[place] = 0x5a;
    else bad.pop_back();
    cable.plug_in([&] {
      cable.enumerate();
      cable.send(kOut, bad);
    });
    EXPECT_EQ(run("ums 0 mmc 0"), 0);
  }
}

}  // namespace
}  // namespace tarn
