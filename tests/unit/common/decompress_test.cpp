// Decompresses the output of the usual host tools. Damaged streams must be rejected without writing outside the output
// buffer.
#include "common/decompress/decompress.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <random>
#include <string>
#include <unistd.h>
#include <vector>

#include <gtest/gtest.h>

#include "fake_disk.h"
#include "lib/error_codes.h"
#include "storage/gzwrite.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

// About three quarters of the bytes follow a repeating text and the others are random, so packed
// streams contain both repetitions and literal bytes. The fixed seed gives the same data in each
// run.
Bytes sample(size_t size) {
  std::mt19937 random{7};
  Bytes data(size);
  for (size_t i = 0; i < size; i++) data[i] = random() % 4 ? u8("kernel image "[i % 13]) : u8(random());
  return data;
}

// Feeds data through a shell command.
Bytes through(const std::string &command, const Bytes &data) {
  // The input goes through a temporary file because popen() connects only one direction.
  char name[] = "/tmp/decompressXXXXXX";
  int file = mkstemp(name);
  EXPECT_EQ(write(file, data.data(), data.size()), ssize_t(data.size()));
  close(file);
  FILE *pipe = popen((command + " < " + name).c_str(), "r");
  Bytes result;
  for (int c; (c = fgetc(pipe)) != EOF;) result.push_back(u8(c));
  // The exit status shows a tool that is missing or has failed, which would otherwise look like a
  // decoder error.
  EXPECT_EQ(pclose(pipe), 0) << command;
  unlink(name);
  return result;
}

using Decoder = std::function<int(const Bytes &in, u8 *out, size_t *length)>;
// Gives all decoders one signature. `length` holds the space in `out` before the call and the size
// of the result after it, and 0 means success.
struct Format {
  const char *name, *command;
  Decoder decode;
};

int unpack_lzma(const Bytes &in, u8 *out, size_t *length) {
  return lzmaBuffToBuffDecompress(out, length, in.data(), in.size());
}

int unpack_lz4(const Bytes &in, u8 *out, size_t *length) { return ulz4fn(in.data(), in.size(), out, length); }

const Format formats[] = {
    {"gzip", "gzip -c",
     [](const Bytes &in, u8 *out, size_t *length) {
       // gunzip() uses one variable for the input size and then for the output size, so the
       // available space is saved and passed separately.
       ulong size = in.size(), room = *length;
       int ret = gunzip(out, room, in.data(), &size);
       *length = size;
       return ret;
     }},
    {"lzma", "xz --format=lzma -c", unpack_lzma},
    {"lzma_for_words", "xz --format=lzma --lzma1=lc=1,lp=2,pb=3 -c", unpack_lzma},
    {"lzop", "lzop -c",
     [](const Bytes &in, u8 *out, size_t *length) { return lzop_decompress(in.data(), in.size(), out, length); }},
    {"lz4", "lz4 -q -c -B4 --content-size", unpack_lz4},
    {"lz4_with_checksums", "lz4 -q -c -B4 -BX", unpack_lz4},
};

class Decompress : public testing::TestWithParam<Format> {};
// The names become part of the test names, so they may contain only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Formats, Decompress, testing::ValuesIn(formats),
                         [](const auto &info) { return std::string{info.param.name}; });

TEST_P(Decompress, UnpacksFilesOfHostTools) {
  for (size_t size : {size_t{1}, size_t{100}, size_t{3000000}}) {
    Bytes data = sample(size), packed = through(GetParam().command, data), out(size), small;
    size_t length = size;
    ASSERT_EQ(GetParam().decode(packed, out.data(), &length), 0) << size;
    EXPECT_EQ(length, size);
    EXPECT_EQ(out, data);

    small.reserve(size);  // so that data() isn't null even if it is empty
    small.resize(size - 1);
    // The decoder must report failure when a single byte doesn't fit, and must not claim more than
    // the space it was given.
    length = small.size();
    EXPECT_NE(GetParam().decode(packed, small.data(), &length), 0) << "output buffer one byte too small";
    EXPECT_LE(length, small.size());
  }
}

// Interrupted downloads leave truncated files.
TEST_P(Decompress, TruncatedFilesAreRejected) {
  constexpr size_t kTrailer = 8;  // gzip's checksum and size, which gunzip() ignores
  const Bytes data = sample(100000), packed = through(GetParam().command, data);
  // Tries about twenty lengths. The step must not be zero or the loop would never end, so the
  // packed sample needs at least 20 bytes.
  for (size_t size = 1; size < packed.size() - kTrailer; size += packed.size() / 20) {
    const Bytes part(packed.begin(), packed.begin() + ptrdiff_t(size));
    Bytes out(data.size());
    size_t length = out.size();
    EXPECT_NE(GetParam().decode(part, out.data(), &length), 0) << size << " of " << packed.size();
  }
}

// The memory after the result may contain other data.
TEST_P(Decompress, NothingIsWrittenAfterTheResult) {
  // The results end 1 to 57 bytes after a multiple of 65536, the block size that -B4 selects for
  // lz4, so the last block is a short one.
  for (size_t blocks : {0, 1, 3}) {
    for (size_t rest = 1; rest < 60; rest += 7) {
      Bytes data(blocks * 65536 + rest);
      for (size_t i = 0; i < data.size(); i++) data[i] = u8("a word that repeats "[i % 20]);
      const Bytes packed = through(GetParam().command, data);
      // The 200 extra bytes are offered to the decoder as usable space, so only its own care about
      // the end of the result keeps them at 0xee.
      Bytes out(data.size() + 200, 0xee);
      size_t length = out.size();
      ASSERT_EQ(GetParam().decode(packed, out.data(), &length), 0);
      ASSERT_EQ(length, data.size());
      EXPECT_EQ(std::count(out.begin() + length, out.end(), 0xee), 200) << data.size();

      // The vector itself is still larger, so a decoder that disregarded `length` would succeed
      // here and be noticed.
      length--;  // a truncated result is an error
      EXPECT_NE(GetParam().decode(packed, out.data(), &length), 0) << data.size();
    }
  }
}

TEST_P(Decompress, DamagedStreamsStayInBounds) {
  Bytes data = sample(20000), packed = through(GetParam().command, data);
  std::mt19937 random{3};
  for (int round = 0; round < 2000; round++) {
    Bytes damaged = packed;
    // Every second stream is also cut, possibly to nothing, which is why the loop below checks for
    // an empty one before it takes a remainder.
    if (round % 2) damaged.resize(random() % damaged.size());
    // Changes one to four bytes. About half of them fall within the first 40, where the headers
    // are, since changes spread evenly would seldom hit those.
    for (int i = random() % 4; i >= 0 && !damaged.empty(); i--)
      damaged[random() % (random() % 2 ? damaged.size() : std::min<size_t>(damaged.size(), 40))] = u8(random());
    damaged.shrink_to_fit();  // so that the sanitizer detects reads beyond its end
    Bytes out(data.size());
    size_t length = out.size();
    // The result is ignored because a changed byte may still give a valid stream. Only the bounds
    // matter.
    GetParam().decode(damaged, out.data(), &length);
    ASSERT_LE(length, out.size());
  }
}

TEST(Lzma, NeedsNoEndMarkIfTheSizeIsKnown) {
  // The header has 13 bytes: one for the properties, four for the dictionary size and eight for
  // the unpacked size, low byte first, here 10. The 17 zeros after it are the compressed data.
  Bytes ten_zeros{0x5d, 0, 0, 1, 0, 10};
  ten_zeros.resize(30);
  Bytes out(20, 0xee);
  // One byte less than the header announces. The call must fail before it writes even the first
  // byte.
  size_t length = 9;
  EXPECT_EQ(unpack_lzma(ten_zeros, out.data(), &length), 7);
  EXPECT_EQ(out[0], 0xee);
  length = out.size();
  EXPECT_EQ(unpack_lzma(ten_zeros, out.data(), &length), 0);
  EXPECT_EQ(length, 10u);
  EXPECT_EQ(std::ranges::count(out, 0), 10);
}

TEST(Gunzip, InvalidHeadersAreRejected) {
  // Sets a flag bit that the gzip format reserves.
  u8 reserved_flag[20] = {0x1f, 0x8b, 8, 0x20};
  // The flag 0x08 announces a name, but no zero ends it within the 20 bytes, so the search has to
  // stop at the end of the buffer.
  u8 endless_name[20] = {0x1f, 0x8b, 8, 0x08, 0, 0, 0, 0, 0, 3, 'x', 'x', 'x', 'x', 'x', 'x', 'x', 'x', 'x', 'x'};
  EXPECT_EQ(gzip_parse_header(reserved_flag, sizeof reserved_flag), -1);
  EXPECT_EQ(gzip_parse_header(endless_name, sizeof endless_name), -1);
  EXPECT_EQ(gzip_parse_header(reserved_flag, 3), -1);
}

// Some tools add optional fields to the header.
TEST(Gunzip, OptionalHeaderFieldsAreSkipped) {
  const Bytes data = sample(1000);
  Bytes packed = through("gzip -c", data), out(data.size());
  // Announces a header checksum (0x02), extra data (0x04), a name (0x08) and a comment (0x10).
  packed[3] = 0x1e;
  // The extra data has a length of 6, low byte first, and covers "BC", another length of 2 and
  // "xx". The last two letters take the place of the header checksum, so the test passes only if
  // that isn't verified.
  const char fields[] = "\6\0BC\2\0xxname\0comment\0cc";
  // The fields belong directly after the ten fixed bytes. The - 1 leaves out the zero that ends
  // the literal.
  packed.insert(packed.begin() + 10, fields, std::end(fields) - 1);
  ulong size = packed.size();
  EXPECT_EQ(gunzip(out.data(), out.size(), packed.data(), &size), 0);
  EXPECT_EQ(out, data);
}

// Unpacks onto a disk filled with 0xee, so that each byte written by mistake shows. The content is
// 30 blocks and 100 bytes long and therefore occupies 31 blocks.
class GzWrite : public testing::Test {
 protected:
  static constexpr size_t kBlock = 512, kBlocks = 200;
  void SetUp() override { std::ranges::fill(disk.data, 0xee); }
  FakeDisk disk{"mmc", 0, kBlocks};
  Bytes content = sample(30 * kBlock + 100), packed = through("gzip -c", content);
};

TEST_F(GzWrite, FillsTheLastBlockWithZerosAndTouchesNothingElse) {
  ASSERT_EQ(gzwrite(packed.data(), packed.size(), &disk.device, 8 * kBlock, 2 * kBlock, 0), 0);
  Bytes expected(kBlock * kBlocks, 0xee);
  std::copy(content.begin(), content.end(), expected.begin() + 2 * kBlock);
  // The content starts at block 2 and takes 31 blocks, so the zeros reach up to block 33.
  std::fill(expected.begin() + 2 * kBlock + content.size(), expected.begin() + 33 * kBlock, 0);
  EXPECT_EQ(disk.data, expected);
}

TEST_F(GzWrite, FailsOnWriteErrorsAndInvalidInput) {
  // Fewer than the 31 blocks needed, so the disk fails in the middle of the content.
  disk.good_blocks = 20;
  EXPECT_EQ(gzwrite(packed.data(), packed.size(), &disk.device, 8 * kBlock, 0, 0), -1) << "short write";
  disk.good_blocks = kBlocks;
  EXPECT_EQ(gzwrite(packed.data(), packed.size(), &disk.device, 0x300, 0, 0), -1)
      << "buffer size not a multiple of the block size";
  EXPECT_EQ(gzwrite(packed.data(), packed.size(), &disk.device, 8 * kBlock, 100, 0), -1)
      << "offset not a multiple of the block size";
  // 190 + 31 blocks are more than the 200 of the disk.
  EXPECT_EQ(gzwrite(packed.data(), packed.size(), &disk.device, 8 * kBlock, 190 * kBlock, 0), -1) << "too large";
  EXPECT_EQ(gzwrite(packed.data(), 12, &disk.device, 8 * kBlock, 0, 0), -1) << "shorter than its trailer";
  Bytes wrong_crc = packed;
  // The last eight bytes are the checksum and then the size, so this changes the checksum alone.
  wrong_crc[wrong_crc.size() - 8] ^= 1;
  EXPECT_EQ(gzwrite(wrong_crc.data(), wrong_crc.size(), &disk.device, 8 * kBlock, 0, 0), -1);
}

TEST_F(GzWrite, NeverWritesBeyondTheExpectedSize) {
  Bytes lying = packed;
  // The trailer now claims 2048 bytes although the stream unpacks to 15460. The first byte after
  // the claimed size must keep its 0xee.
  u32 claimed = 4 * kBlock;
  memcpy(&lying[lying.size() - 4], &claimed, 4);
  EXPECT_EQ(gzwrite(lying.data(), lying.size(), &disk.device, kBlock, 0, 0), -1);
  EXPECT_EQ(disk.data[4 * kBlock], 0xee);
}

}  // namespace
}  // namespace tarn
