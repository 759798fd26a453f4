// Digests are compared with those of openssl.
#include "common/hash/hash.h"

#include <vector>

#include <gtest/gtest.h>

#include "cmd/memory/hash_command.h"
#include "common/hash/sha512.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "platform.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

// The digest gets exactly the size that the algorithm states, so that it can be compared as a
// whole.
Bytes in_one_go(const char *name, const Bytes &data) {
  const hash_algo *algo;
  EXPECT_EQ(hash_lookup_algo(name, &algo), 0);
  Bytes digest(algo->digest_size);
  algo->hash_func_ws(data.data(), data.size(), digest.data(), 100);
  return digest;
}

// Hashes the data in pieces of growing size, so that the block buffer is filled to every possible level.
Bytes in_pieces(const char *name, const Bytes &data) {
  std::vector<image_region> regions;
  // Pieces have 0, 1, 2, 3 and more bytes, starting at 0, 0, 1 and 3, and the last one is
  // shortened to fit. Empty data still gives two empty regions, which matters because
  // hash_calculate() refuses a count of 0.
  for (size_t start = 0, size = 0; start <= data.size(); start += size++)
    regions.push_back({data.data() + start, int(std::min(size, data.size() - start))});
  // Large enough for any algorithm, and cut to the real size once that is known.
  Bytes digest(HASH_MAX_DIGEST_SIZE);
  EXPECT_EQ(hash_calculate(name, regions.data(), int(regions.size()), digest.data()), 0);
  const hash_algo *algo;
  EXPECT_EQ(hash_lookup_algo(name, &algo), 0);
  digest.resize(algo->digest_size);
  return digest;
}

TEST(Hash, DigestsAreThoseOfOpenssl) {
  // The sizes lie around the 64-byte block. With 55 bytes, the padding byte and the 8-byte length
  // just fill a block (55 + 1 + 8), while 56 bytes need another one.
  for (size_t size : {0, 1, 55, 56, 63, 64, 65, 119, 120, 128, 1000, 70000}) {
    Bytes data(size);
    for (size_t i = 0; i < size; i++) data[i] = u8(i * i >> 3);
    for (const char *name : {"md5", "sha1", "sha256"}) {
      Bytes expected = host_digest(name, data);
      EXPECT_EQ(in_one_go(name, data), expected) << name << " of " << size;
      if (name == std::string("md5")) continue;  // can't be hashed in pieces
      EXPECT_EQ(in_pieces(name, data), expected) << name << " of " << size;
    }
  }
}

TEST(Hash, LongDigestsAreThoseOfOpenssl) {
  // Here blocks have 128 bytes and the length takes 16, so 111 is the last size that fits with its
  // padding.
  for (size_t size : {0, 1, 111, 112, 127, 128, 129, 240, 1000}) {
    Bytes data(size, u8(size));
    // One class computes both, and the digest length given to it selects the algorithm.
    for (auto [name, length] : {std::pair{"sha384", kSha384Size}, {"sha512", kSha512Size}}) {
      Sha512 hash{length};
      // Splitting at a third leaves a partly filled block between the calls: 333 of 1000 bytes are
      // two blocks and 77 bytes.
      hash.update(data.data(), size / 3);
      hash.update(data.data() + size / 3, size - size / 3);
      Bytes digest(length);
      hash.finish(digest.data());
      EXPECT_EQ(digest, host_digest(name, data)) << name << " of " << size;
    }
  }
}

TEST(Hash, ChecksumsDifferInByteOrder) {
  const Bytes data{'a', 'b', 'c'};
  // The checksum is 0x352441c2. Hashing in one go stores the high byte first, hashing in pieces
  // the low byte first. Callers may depend on either order, so both are fixed here.
  EXPECT_EQ(in_one_go("crc32", data), (Bytes{0x35, 0x24, 0x41, 0xc2}));
  EXPECT_EQ(in_pieces("crc32", data), (Bytes{0xc2, 0x41, 0x24, 0x35}));
  EXPECT_EQ(in_one_go("crc16-ccitt", data), (Bytes{0x9d, 0xd6}));
  EXPECT_EQ(in_pieces("crc16-ccitt", data), (Bytes{0xd6, 0x9d}));
}

TEST(Hash, UnknownAlgorithmsAndWrongSizesAreRejected) {
  const hash_algo *algo;
  image_region region{"", 0};
  u8 digest[HASH_MAX_DIGEST_SIZE];
  // Names are compared with case.
  EXPECT_EQ(hash_lookup_algo("SHA256", &algo), -EPROTONOSUPPORT);
  // The algorithm is known, but it has no functions for hashing in pieces, which hash_calculate()
  // needs.
  EXPECT_EQ(hash_calculate("md5", &region, 1, digest), -EPROTONOSUPPORT);
  EXPECT_EQ(hash_calculate("sha1", &region, 0, digest), -EINVAL);

  ASSERT_EQ(hash_progressive_lookup_algo("sha256", &algo), 0);
  void *context;
  ASSERT_EQ(algo->hash_init(algo, &context), 0);
  // A SHA-256 digest needs 32 bytes, so a buffer of 20 must be refused before anything is written.
  EXPECT_EQ(algo->hash_finish(algo, context, digest, 20), -1);
  EXPECT_EQ(algo->hash_finish(algo, context, digest, 32), 0) << "the failed call must keep the context";
}

TEST(Hash, CommandPrintsAndStores) {
  const char data[] = "abc";
  u8 stored[4];
  // The words are taken by value because the command wants writable strings, which must live until
  // it returns.
  auto run = [](const char *algo, int flags, std::vector<std::string> words) {
    std::vector<char *> arguments;
    for (std::string &word : words) arguments.push_back(word.data());
    console_output.clear();
    return hash_command(algo, flags, nullptr, 0, int(arguments.size()), arguments.data());
  };
  auto hex = [](const void *address) {
    char text[20];
    std::snprintf(text, sizeof text, "%lx", ulong(address));
    return std::string(text);
  };
  EXPECT_EQ(run("crc32", 0, {hex(data), "3", hex(stored)}), 0);
  // The range is printed with its last byte, so three bytes end at data + 2.
  EXPECT_EQ(console_output, "crc32 for " + hex(data) + " ... " + hex(data + 2) + " ==> 352441c2\n");
  EXPECT_EQ(stored[0], 0x35);
  // With HASHF_ENV, a star marks the destination as an address and not a variable name. Two bytes
  // have another checksum than three, so a changed first byte proves that the result was stored.
  EXPECT_EQ(run("crc32", HASHF_ENV, {hex(data), "2", "*" + hex(stored)}), 0);
  EXPECT_NE(stored[0], 0x35);
  EXPECT_EQ(run("crc32", 0, {"90000000", "0"}), 0);
  // An empty range has no last byte, so the end printed is one below the start. The address is
  // arbitrary, as no data is read from it.
  EXPECT_EQ(console_output, "crc32 for 90000000 ... 8fffffff ==> 00000000\n");
  EXPECT_EQ(run("crc32", 0, {"90000000"}), CMD_RET_USAGE);
  EXPECT_EQ(run("crc31", 0, {"90000000", "0"}), -1);
  EXPECT_EQ(console_output, "Unknown hash algorithm 'crc31'\n");
}

}  // namespace
}  // namespace tarn
