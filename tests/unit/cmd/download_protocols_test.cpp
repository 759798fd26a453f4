// Tests the parsers of the serial download protocols with prepared input. Whole transfers from real programs are in the
// board tests.
#include <random>

#include <gtest/gtest.h>

#include "cmd/load/kermit.h"
#include "cmd/load/s_record.h"
#include "cmd/load/xyz_modem.h"
#include "common/hash/checksum.h"
#include "platform.h"

namespace tarn {
namespace {

TEST(SRecord, Decodes) {
  // The last byte of a record is the complement of the sum before it: 07 + 80 + 12 + 34 = cd gives
  // 32, so the same line ending in 2F is refused. The count covers address, data and checksum: 06
  // with a two-byte address leaves three data bytes. A refused line reports no data but may still
  // report its address.
  struct {
    const char *line;
    int type, count;
    ulong address;
  } cases[] = {
      {"S00600004844521B", SREC_HEADER, 3, 0},
      {"noise S1051000AABB85", SREC_DATA2, 2, 0x1000},
      {"S2061234565a5bB2", -3, 0, 0x123456},
      {"S307800000001234", SREC_E_NOSREC, 0, 0x80000000},
      {"S3078000000012342F", -3, 0, 0x80000000},
      {"S30780000000123432", SREC_DATA4, 2, 0x80000000},
      {"S1030000FC", SREC_DATA2, 0, 0},
      {"S1010000FE", SREC_E_BADCHKS, 0, 0},  // shorter than its own address
      {"S1", SREC_E_NOSREC, 0, 0},
      {"S4030000FC", SREC_E_BADTYPE, 0, 0},
      {"S9031234B6", SREC_END2, 0, 0x1234},
      {"", SREC_EMPTY, 0, 0},
  };
  for (auto &[line, type, count, address] : cases) {
    u8 data[SREC_MAXBINLEN];
    int found_count;
    ulong found_address;
    EXPECT_EQ(srec_decode(line, &found_count, &found_address, data), type) << line;
    EXPECT_EQ(found_count, count) << line;
    EXPECT_EQ(found_address, address) << line;
  }
}

// Numbers are sent plus 32 to be printable. The length counts sequence, type, data and checksum.
// For an empty 'B' packet with sequence 2 the sum is 35 + 34 + 66 = 135. Adding its bits 6 and 7,
// here 2, gives 137, whose lower six bits are 9, sent as ')'.
std::string kermit_packet(int sequence, char type, const std::string &data) {
  std::string packet = {char(3 + data.size() + 32), char(sequence + 32), type};
  packet += data;
  uint sum = 0;
  for (char c : packet) sum += u8(c);
  return '\x01' + packet + char(((sum + (sum >> 6 & 3)) & 0x3f) + 32) + '\r';
}

std::string receive_kermit(const std::string &input) {
  std::string memory(input.size() + 1, '.');
  console_output.clear();
  // The Ctrl-C characters end a transfer whose input has no end packet.
  console_input = input + "\x03\x03\x03";
  memory.resize(kermit_receive(ulong(memory.data())));
  return memory;
}

TEST(Kermit, StoresEachPacketOnce) {
  std::string damaged = kermit_packet(3, 'D', "three ");
  damaged[2] ^= 1;  // now it claims to be packet 2
  // Packet 3 arrives damaged and then twice intact, but is stored once. "#" announces a character
  // that is sent with bit 6 flipped: "#J" is a newline and "#?" is 0x7f, while "##" is "#" itself.
  std::string file =
      receive_kermit(kermit_packet(0, 'S', "~* @-#N1") + kermit_packet(1, 'D', "#J##one ") +
                     kermit_packet(2, 'D', "two ") + damaged + kermit_packet(3, 'D', "three ") +
                     kermit_packet(3, 'D', "three ") + kermit_packet(4, 'D', "#?") + kermit_packet(5, 'B', ""));
  EXPECT_EQ(file, "\n#one two three \x7f");
  EXPECT_TRUE(console_output.starts_with(kermit_packet(0, 'Y', "~! @-#N1")));
  EXPECT_NE(console_output.find(kermit_packet(3, 'N', "")), std::string::npos);
}

// The first transfer breaks off directly after the prefix of a quoted character.
TEST(Kermit, AFileSentAgainReplacesWhatCameBefore) {
  // The new start packet must also clear the open "#", or the J of "Jim" would turn into a
  // newline.
  EXPECT_EQ(receive_kermit(kermit_packet(0, 'S', "") + kermit_packet(1, 'D', "long piece #") +
                           kermit_packet(0, 'S', "") + kermit_packet(1, 'D', "Jim") + kermit_packet(2, 'B', "")),
            "Jim");
}

TEST(Kermit, AFileCancelledAtTheSenderIsDiscarded) {
  EXPECT_EQ(receive_kermit(kermit_packet(0, 'S', "") + kermit_packet(1, 'D', "half a fi") + kermit_packet(2, 'Z', "D") +
                           kermit_packet(3, 'B', "")),
            "");
}

// Shorter data is filled up to 128 bytes with 0x1a. The number is followed by its complement, 0x01
// by 0xfe, and the CRC goes out high byte first.
std::string xmodem_block(int number, std::string data) {
  data.resize(128, '\x1a');
  u16 crc = crc16_ccitt(0, data.data(), data.size());
  return std::string{'\x01', char(number), char(~number)} + data + char(crc >> 8) + char(crc);
}

// Receives a file from a sender that cancels the transfer at the end of `input`.
int receive_modem(const std::string &input, int mode, std::string &file) {
  console_input = input + "\x18\x18\x18";
  connection_info_t info{.mode = mode};
  int error;
  if (xyzModem_stream_open(&info, &error)) return error;
  // 100 doesn't divide 128, so reads also cross the borders between blocks.
  char block[100];
  while (int length = xyzModem_stream_read(block, sizeof block, &error)) file.append(block, length);
  return error;
}

TEST(XModem, PaddingIsRemovedOnlyAtTheEndOfTheFile) {
  // These eight padding bytes and the whole second block are kept because more data follows them.
  // Block 2 is sent twice and must be stored once.
  std::string first = std::string(120, 'a') + std::string(8, '\x1a');
  std::string padding(128, '\x1a');
  std::string file;
  console_output.clear();
  EXPECT_EQ(receive_modem(xmodem_block(1, first) + xmodem_block(2, padding) + xmodem_block(2, padding) +
                              xmodem_block(3, "end") + xmodem_block(4, ""),
                          xyzModem_xmodem, file),
            xyzModem_cancel);
  EXPECT_EQ(file, first + padding + "end");
  // 'C' asks for blocks with a CRC, and each 0x06 acknowledges one of the five blocks, the
  // repeated one included.
  EXPECT_EQ(console_output, "C\x06\x06\x06\x06\x06");
}

TEST(Downloads, SurviveHostileInput) {
  std::mt19937 random{1};
  // Makes one to five changes, each removing at most three bytes. The shortest text passed in has
  // 18 characters, so it can't become empty, which would make the remainder by its size undefined.
  auto mutate = [&](std::string text) {
    for (int i = random() % 5; i >= 0; --i) {
      size_t position = random() % text.size();
      if (random() % 2) text[position] = random();
      else text.erase(position, 1 + random() % 3);
    }
    return text;
  };
  std::string kermit = kermit_packet(0, 'S', "~* @-#N1\" ~~") + kermit_packet(1, 'D', "#J##one ") +
                       std::string("\x01 \"D!%") + std::string(60, 'x') + kermit_packet(2, 'B', "");
  // The literal is split because "\0200" would be read as the octal escape \020 followed by a 0.
  std::string ymodem = xmodem_block(0, std::string("name\0"
                                                   "200 ",
                                                   9)) +
                       xmodem_block(1, "x") + xmodem_block(2, "y") + "\x04";
  for (int i = 0; i < 2000; ++i) {
    receive_kermit(mutate(kermit));
    u8 data[SREC_MAXBINLEN];
    int count;
    ulong address;
    (void)srec_decode(mutate("S30780000000123432").c_str(), &count, &address, data);
  }
  for (int i = 0; i < 100; ++i) {
    std::string file;
    receive_modem(mutate(ymodem), 1 + i % 2, file);
    EXPECT_LE(file.size(), ymodem.size());
  }
}

}  // namespace
}  // namespace tarn
