// Secure boot as seen by a user: keys made by ordinary tools are enrolled at the console, and programs are started or
// rejected.
#include <fstream>
#include <iterator>

#include "tests/board/efi/memory_map.h"
#include "tests/board/efi/system_partition.h"
#include "tests/images.h"

namespace tarn {
namespace {

class SecureBoot : public testing::Test {
 protected:
  static constexpr uint64_t kPlace = 0x90000000;
  static constexpr char kStarted[] = "r = 42\n";  // the program's return value

  SecureBoot() {
    medium.insert_into(session);
    medium.run("cp " GUEST_PROGRAMS "/program.bin plain.efi");
    for (std::string key : {"PK", "KEK", "db", "other"}) {
      medium.run("openssl req -new -x509 -newkey rsa:2048 -nodes -sha256 -days 3650 -subj /CN=" + key + " -keyout " +
                 key + ".key -out " + key + ".crt && cert-to-efi-sig-list " + key + ".crt " + key + ".esl");
      medium.run("sbsign --key " + key + ".key --cert " + key + ".crt --output " + key + ".efi plain.efi");
    }
  }

  std::string file(const std::string &name) {
    std::ifstream in{medium.folder + "/" + name, std::ios::binary};
    return {std::istreambuf_iterator<char>(in), {}};
  }
  std::string start(const std::string &program, uint64_t place = kPlace, const char *tree = "") {
    session.write_memory(place, program);
    char command[50];
    std::snprintf(command, sizeof command, "bootefi %lx:%zx%s", place, program.size(), tree);
    return session.run_command(command);
  }
  bool starts(const std::string &program) { return start(program).find(kStarted) != std::string::npos; }
  // Writes a list of keys or digests into a variable, signed by a key.
  std::string enrol(const std::string &variable, const std::string &list, const std::string &key) {
    medium.run("sign-efi-sig-list -t '2024-01-01 00:00:" + std::to_string(10 + changes_++) + "' -k " + key +
               ".key -c " + key + ".crt " + variable + " " + list + ".esl auth");
    std::string data = file("auth");
    session.write_memory(kPlace, data);
    char command[100];
    std::snprintf(command, sizeof command, "env set -e -nv -bs -rt -at -i %lx:%zx %s", kPlace, data.size(),
                  variable.c_str());
    return session.run_command(command);
  }
  void enrol_owner() {
    EXPECT_EQ(enrol("db", "db", "KEK"), "");
    EXPECT_EQ(enrol("KEK", "KEK", "PK"), "");
    EXPECT_EQ(enrol("PK", "PK", "PK"), "");
  }

  SystemPartition medium;
  Session session = Session::booted();

 private:
  int changes_ = 0;
};

TEST_F(SecureBoot, OnlySignedProgramsStart) {
  const std::string plain = file("plain.efi"), good = file("db.efi");
  EXPECT_TRUE(starts(plain));
  enrol_owner();
  EXPECT_TRUE(starts(good));
  EXPECT_FALSE(starts(plain));
  EXPECT_FALSE(starts(file("other.efi")));
  EXPECT_FALSE(starts(file("KEK.efi")));  // its key signs databases, not programs

  // A changed program with the original signature: the file's size and headers are still the same.
  std::string borrowed = good;
  borrowed[0x1000] ^= 0x20;  // returns another number
  EXPECT_EQ(start(borrowed).find("failed, r = "), std::string::npos);

  constexpr size_t kCheckSum = 152;  // no signature covers this field
  std::string allowed;
  for (size_t at = 0; at < plain.size(); at += at < 0x200 ? 61 : 1021) {
    std::string changed = good;
    changed[at] ^= 0x10;
    if (at / 4 != kCheckSum / 4 && starts(changed)) allowed += std::to_string(at) + " ";
  }
  EXPECT_EQ(allowed, "");
}

// The size of the certificate table isn't signed, so the file can be made to reach into the memory that its program is
// copied to.
TEST_F(SecureBoot, ALargeProgramIsNotCopiedOverItsFile) {
  constexpr size_t kSizeOfCertificates = 236, kSizeOfData = 296;  // in the program's headers
  constexpr uint32_t kSize = 32 << 20;
  std::string plain = file("plain.efi");
  put_little_endian(plain, kSizeOfData, kSize);
  std::ofstream{medium.folder + "/large", std::ios::binary} << plain;
  medium.run("sbsign --key db.key --cert db.crt --output signed large");
  std::string program = file("signed");
  put_little_endian(program, kSizeOfCertificates, uint32_t(kSize / 2 - plain.size()));
  program.resize(kSize / 2);

  session.run_ok("bootefi hello $fdtcontroladdr");  // so that the next tree would overlap the end of the file
  enrol_owner();
  const uint64_t place = end_of_free_memory(session) - program.size();
  EXPECT_NE(start(program, place, " $fdtcontroladdr").find(kStarted), std::string::npos);
}

TEST_F(SecureBoot, RevokedProgramsDontStart) {
  enrol_owner();
  const std::string good = file("db.efi");
  ASSERT_TRUE(starts(good));
  medium.run("hash-to-efi-sig-list plain.efi hash.esl && : > empty.esl");
  EXPECT_EQ(enrol("dbx", "hash", "KEK"), "");
  EXPECT_FALSE(starts(good));
  EXPECT_EQ(enrol("dbx", "empty", "KEK"), "");
  EXPECT_TRUE(starts(good));
  EXPECT_EQ(enrol("dbx", "db", "KEK"), "");
  EXPECT_FALSE(starts(good));
  EXPECT_EQ(enrol("dbx", "empty", "KEK"), "");
  EXPECT_TRUE(starts(good));

  // A digest in db allows a program without any signature.
  EXPECT_EQ(enrol("db", "hash", "KEK"), "");
  EXPECT_TRUE(starts(file("plain.efi")));
  EXPECT_EQ(enrol("db", "other", "other"), "## Failed to set EFI variable (validation failed)\n");
}

}  // namespace
}  // namespace tarn
