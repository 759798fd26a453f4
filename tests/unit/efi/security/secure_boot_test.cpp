// Tests secure boot with keys, signed variables and signed programs that are made by the usual host tools.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include <gtest/gtest.h>

#include "driver_model.h"
#include "efi/image/image.h"
#include "efi/image/pe.h"
#include "efi/security/auth_variable.h"
#include "efi/security/signature_store.h"
#include "efi/uefi_memory.h"
#include "efi/variable/variable.h"
#include "host_tools.h"
#include "mutations.h"
#include "platform.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;

constexpr u32 kKey = EFI_VARIABLE_NON_VOLATILE | EFI_VARIABLE_BOOTSERVICE_ACCESS | EFI_VARIABLE_RUNTIME_ACCESS |
                     EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS;

// Keeps the host tools' files in one folder for the whole suite and sets up fresh UEFI variables
// for each test. PK, KEK, db and other each have a key, a certificate and a signature list, so a
// test can sign with the right or the wrong key. Files such as `signed` and `signed.efi` are
// overwritten when the next one is made, so they have to be read before that.
class SecureBoot : public DriverModelTest {
 protected:
  static void SetUpTestSuite() {
    char name[] = "/tmp/keysXXXXXX";
    folder = mkdtemp(name);
    for (std::string key : {"PK", "KEK", "db", "other"}) {
      shell("openssl req -new -x509 -newkey rsa:2048 -nodes -sha256 -days 3650 -subj /CN=" + key + " -keyout " + key +
            ".key -out " + key + ".crt");
      shell("cert-to-efi-sig-list " + key + ".crt " + key + ".esl");
    }
    // When signed, an empty list deletes a variable, or leaves it unchanged if it is appended.
    shell(": > empty.esl");
  }
  static void TearDownTestSuite() { std::filesystem::remove_all(folder); }
  void SetUp() override {
    start("");
    UefiMemory::forget_everything();
    ASSERT_EQ(efi_init_variables(), EFI_SUCCESS);
  }

  void TearDown() override {
    UefiMemory::forget_everything();
    (void)efi_init_variables();  // removes the keys, because other tests load unsigned programs
    UefiMemory::forget_everything();
    DriverModelTest::TearDown();
  }

  // A failed command ends only this function, and the caller goes on with missing or old files.
  // The inner parentheses send the output of all commands in the line to /dev/null, not just that
  // of the last.
  static void shell(const std::string &command) {
    ASSERT_EQ(std::system(("cd " + folder + " && (" + command + ") >/dev/null 2>&1").c_str()), 0) << command;
  }
  static void build_program() {
    shell("aarch64-linux-gnu-as -o program.o " + source_folder +
          "/tests/board/efi/program.s && "
          "aarch64-linux-gnu-ld -Ttext=0 -o program.elf program.o && "
          "aarch64-linux-gnu-objcopy -O binary program.elf program.efi");
  }
  // Returns the new value with its signature, as SetVariable expects it.
  static Bytes sign(const std::string &variable, const std::string &list, const std::string &key, int second = 0,
                    const std::string &options = "") {
    // The time stamp lies `second` seconds after 00:00:10, so 5 gives 00:00:15. Replacing a
    // variable needs a later stamp than the stored one, and `second` has to stay below 50 for a
    // valid time.
    shell("sign-efi-sig-list -t '2024-01-01 00:00:" + std::to_string(10 + second) + "' " + options + " -k " + key +
          ".key -c " + key + ".crt " + variable + " " + list + ".esl signed");
    return read("signed");
  }
  static Bytes read(const std::string &name) {
    std::ifstream file{folder + "/" + name, std::ios::binary};
    return {std::istreambuf_iterator<char>(file), {}};
  }
  static efi_status_t set(const std::u16string &variable, const Bytes &data, u32 attributes = kKey) {
    return efi_set_variable(variable.c_str(), efi_auth_var_get_guid(variable.c_str()), attributes, data.size(),
                            data.data());
  }
  // The PK comes last because it ends setup mode: afterwards, db and KEK signed by `other` would
  // be refused. All three carry second 0, so later changes have to start at 1.
  static void enrol() {
    ASSERT_EQ(set(u"db", sign("db", "db", "other")), EFI_SUCCESS);  // without a PK, the signer isn't checked
    ASSERT_EQ(set(u"KEK", sign("KEK", "KEK", "other")), EFI_SUCCESS);
    ASSERT_EQ(set(u"PK", sign("PK", "PK", "PK")), EFI_SUCCESS);
    ASSERT_TRUE(efi_secure_boot_enabled());
  }
  // A variable that can't be read leaves 0xff, which modes() shows as 255, so it isn't mistaken
  // for 0.
  static int mode(const char16_t *name) {
    u8 value = 0xff;
    size_t size = 1;
    (void)efi_get_variable(name, &efi_global_variable_guid, nullptr, &size, &value);
    return value;
  }
  // Gives one digit per variable, in the order of the list: 10010 means that secure boot and
  // deployed mode are on and the other three are off.
  static std::string modes() {
    std::string text;
    for (auto *name : {u"SecureBoot", u"SetupMode", u"AuditMode", u"DeployedMode", u"VendorKeys"})
      text += std::to_string(mode(name));
    return text;
  }

  static inline std::string folder;
};

TEST_F(SecureBoot, ModesFollowThePlatformKey) {
  EXPECT_EQ(modes(), "01000");
  enrol();
  EXPECT_EQ(modes(), "10000");
  const u8 on = 1;
  EXPECT_EQ(efi_set_variable(u"DeployedMode", &efi_global_variable_guid, 6, 1, &on), EFI_SUCCESS);
  EXPECT_EQ(set(u"PK", sign("PK", "PK", "PK", 1)), EFI_SUCCESS);
  EXPECT_EQ(modes(), "10010");
  EXPECT_EQ(efi_set_variable(u"DeployedMode", &efi_global_variable_guid, 6, 1, &on), EFI_WRITE_PROTECTED);
  EXPECT_EQ(set(u"PK", sign("PK", "empty", "PK", 2)), EFI_SUCCESS);
  EXPECT_EQ(modes(), "01000");
  EXPECT_FALSE(efi_secure_boot_enabled());
}

TEST_F(SecureBoot, OnlyTheRightKeysChangeKeys) {
  enrol();
  // Each pair is a variable and a key that may not change it. The time stamp 5 is newer than that
  // of enrol(), so an old stamp isn't the reason for the refusal.
  const std::pair<std::string, std::string> refused[] = {
      {"PK", "KEK"}, {"KEK", "KEK"}, {"db", "db"}, {"dbx", "db"}, {"dbt", "PK"}};
  for (const auto &[name, key] : refused)
    EXPECT_EQ(set({name.begin(), name.end()}, sign(name, "other", key, 5)), EFI_SECURITY_VIOLATION) << name;
  EXPECT_EQ(set(u"db", sign("db", "other", "KEK", 1)), EFI_SUCCESS);
  EXPECT_EQ(set(u"db", sign("db", "other", "PK", 2)), EFI_SUCCESS);
  EXPECT_EQ(set(u"KEK", sign("KEK", "other", "PK", 1)), EFI_SUCCESS);

  EXPECT_EQ(set(u"db", sign("db", "db", "PK", 2)), EFI_SECURITY_VIOLATION);  // the time stamp isn't newer
  Bytes good = sign("db", "db", "PK", 6);
  EXPECT_EQ(set(u"dbx", good), EFI_SECURITY_VIOLATION);  // signed for another variable
  EXPECT_EQ(set(u"db", good, kKey & ~EFI_VARIABLE_TIME_BASED_AUTHENTICATED_WRITE_ACCESS), EFI_INVALID_PARAMETER);
  EXPECT_EQ(set(u"db", {}, 0), EFI_INVALID_PARAMETER);
  // These bytes belong to the year, the minute, the length, the GUID of the certificate type, the
  // signature and the keys. Flipping the year's lowest bit turns 2024 into 2025, which is newer,
  // so only the signature can reveal it.
  for (size_t at : {0ul, 5ul, 16ul, 24ul, 200ul, good.size() - 1}) {
    Bytes changed = good;
    changed[at] ^= 1;
    EXPECT_EQ(set(u"db", changed), EFI_SECURITY_VIOLATION) << at;
  }
  // The unchanged data is accepted at last, so the refusals above were due to the changes and
  // didn't use up its time stamp.
  EXPECT_EQ(set(u"db", good), EFI_SUCCESS);
}

// Without a PK, the signer isn't checked. The signature's length must be valid all the same, because the keys follow
// the signature.
TEST_F(SecureBoot, SignaturesWithInvalidLengthsAreRejected) {
  Bytes data = sign("db", "db", "other");
  // The length at offset 16 counts from there and includes 8 bytes of header and a GUID of 16, so
  // 24 is the least. After the time stamp, size - 16 bytes are left, so size - 15 is one too many.
  for (u32 length : {0u, 23u, u32(data.size()) - 15, ~0u}) {
    memcpy(&data[16], &length, sizeof length);
    EXPECT_EQ(set(u"db", data), EFI_SECURITY_VIOLATION) << length;
  }
  EXPECT_EQ(set(u"db", sign("db", "empty", "other")), EFI_NOT_FOUND) << "there is nothing to delete";
}

// A signed message with a content of its own must be rejected. Otherwise, anybody could take one that was signed for
// another purpose, and put it in front of their own keys.
TEST_F(SecureBoot, KeyChangesNeedADetachedSignature) {
  enrol();
  Bytes borrowed = through_tool("cd " + folder +
                                " && echo harmless | openssl cms -sign -binary -nodetach -outform DER -md sha256 "
                                "-signer PK.crt -inkey PK.key");
  Bytes data = sign("db", "db", "PK", 3);
  // Keeps the time stamp of 16 bytes and the certificate header of 24, and drops the signature and
  // keys after them. The new length covers the header and the borrowed message, so the list added
  // at the end takes the place of the keys.
  data.resize(40);
  u32 length = u32(24 + borrowed.size());
  memcpy(&data[16], &length, sizeof length);
  data.insert(data.end(), borrowed.begin(), borrowed.end());
  Bytes list = through_tool("cat " + folder + "/other.esl");
  data.insert(data.end(), list.begin(), list.end());
  EXPECT_EQ(set(u"db", data), EFI_SECURITY_VIOLATION);
}

// Every changed byte must make the signature invalid, except in the checksum and in what surrounds the signature.
TEST_F(SecureBoot, AByteChangedInAProgramIsNoticed) {
  build_program();
  shell("sbsign --key db.key --cert db.crt --output signed.efi program.efi");
  const Bytes plain = read("program.efi"), good = read("signed.efi");
  enrol();
  EXPECT_TRUE(efi_image_authenticate(good.data(), good.size()));
  EXPECT_FALSE(efi_image_authenticate(plain.data(), plain.size()));
  // The loop reaches the checksum's four bytes once, at 14 * 11 = 154, and 154 / 4 == 152 / 4.
  // From plain.size() on, the file holds the certificate table, where a few bytes may change
  // unnoticed.
  constexpr size_t kCheckSum = 152;
  size_t accepted = 0;
  for (size_t at = 0; at < good.size(); at += 11) {
    Bytes changed = good;
    changed[at] ^= 4;
    if (!efi_image_authenticate(changed.data(), changed.size())) continue;
    EXPECT_TRUE(at / 4 == kCheckSum / 4 || at >= plain.size()) << at;
    accepted++;
  }
  EXPECT_LT(accepted, 10);

  Bytes endless = good;
  memset(&endless[plain.size()], 0, 4);  // the length of the certificate
  EXPECT_FALSE(efi_image_authenticate(endless.data(), endless.size()));

  // Damaged files must cause no accesses outside the file.
  std::minstd_rand random{1};
  for (int i = 0; i < 2000; i++) {
    Bytes damaged = mutate(good, random);
    (void)efi_image_authenticate(damaged.data(), damaged.size());
  }
  take_output();
}

// A boot menu may try to start a program that was rejected when it was loaded.
TEST_F(SecureBoot, ARefusedProgramCannotBeStarted) {
  build_program();
  Bytes program = read("program.efi");
  enrol();
  efi_handle_t menu, image = nullptr;
  ASSERT_EQ(efi_create_handle(&menu), EFI_SUCCESS);
  menu->type = EFI_OBJECT_TYPE_STARTED_IMAGE;
  EXPECT_EQ(efi_load_image(false, menu, nullptr, program.data(), program.size(), &image), EFI_SECURITY_VIOLATION);
  ASSERT_TRUE(image);
  EXPECT_EQ(efi_start_image(image, nullptr, nullptr), EFI_SECURITY_VIOLATION);
  EXPECT_EQ(efi_unload_image(image), EFI_SUCCESS);
  efi_delete_handle(menu);
  take_output();
}

// Linkers may omit the padding of the last section. Signing tools then put the signature at the next multiple of 8.
TEST_F(SecureBoot, TheLastSectionMayLackItsPadding) {
  build_program();
  enrol();
  // This is the file offset of the last section's header. The size in memory is at + 8 and the
  // size in the file at + 16, and both have to shrink with the file.
  constexpr size_t kLastSection = 288;
  const Bytes whole = read("program.efi");
  // Of the section's 512 bytes, 504, 499 and 12 remain. 504 needs no padding before the signature,
  // 499 is followed by 5 bytes of padding and 12 by 4.
  for (u32 missing : {8u, 13u, 500u}) {
    Bytes program{whole.begin(), whole.end() - missing};
    const u32 size = 512 - missing;
    memcpy(&program[kLastSection + 8], &size, sizeof size);
    memcpy(&program[kLastSection + 16], &size, sizeof size);
    std::ofstream{folder + "/short.efi", std::ios::binary}.write(reinterpret_cast<char *>(program.data()),
                                                                 std::streamsize(program.size()));
    shell("sbsign --key db.key --cert db.crt --output signed.efi short.efi");
    Bytes file = read("signed.efi");
    EXPECT_TRUE(efi_image_authenticate(file.data(), file.size())) << missing;
    file[program.size() - 1] ^= 1;
    EXPECT_FALSE(efi_image_authenticate(file.data(), file.size())) << missing;
  }
}

// The database contains the root certificate, which is also included in the signature.
TEST_F(SecureBoot, ARevokedCertificateBelowATrustedRootSignsNothing) {
  build_program();
  shell("printf 'subjectKeyIdentifier=hash\\nauthorityKeyIdentifier=keyid,issuer:always\\n' > extensions");
  const std::string issuers[][2] = {{"db", "middle"}, {"middle", "leaf"}};
  for (const auto &[issuer, name] : issuers)
    shell("openssl req -new -newkey rsa:2048 -nodes -subj /CN=" + name + " -keyout " + name +
          ".key -out request && openssl x509 -req -in request -CA " + issuer + ".crt -CAkey " + issuer +
          ".key -set_serial 7 -days 3650 -extfile extensions -out " + name + ".crt && cert-to-efi-sig-list " + name +
          ".crt " + name + ".esl");
  shell("cat middle.crt db.crt > chain.crt");
  shell("sbsign --key leaf.key --cert leaf.crt --addcert chain.crt --output signed.efi program.efi");
  const Bytes program = read("signed.efi");
  enrol();
  auto starts = [&] { return efi_image_authenticate(program.data(), program.size()); };
  EXPECT_TRUE(starts());
  int second = 0;
  shell("echo damaged > damaged.esl");  // a damaged list may have revoked any certificate
  // The revoked certificate is in the second list here, so the search must not end at the first.
  shell("cat other.esl leaf.esl > both.esl");
  for (std::string revoked : {"leaf", "middle", "both", "damaged"}) {
    ASSERT_EQ(set(u"dbx", sign("dbx", revoked, "KEK", ++second)), EFI_SUCCESS);
    EXPECT_FALSE(starts()) << revoked;
  }
  ASSERT_EQ(set(u"dbx", sign("dbx", "other", "KEK", ++second)), EFI_SUCCESS);
  EXPECT_TRUE(starts());
  // `other` was revoked just before. Its signature joins one that is still valid, which then no
  // longer suffices.
  shell("sbsign --key other.key --cert other.crt --output twice.efi signed.efi");
  const Bytes twice = read("twice.efi");
  EXPECT_FALSE(efi_image_authenticate(twice.data(), twice.size())) << "one of the two signatures is revoked";

  // Revokes the root certificate by its digest. The signature doesn't include this certificate.
  shell("sbsign --key middle.key --cert middle.crt --output signed.efi program.efi");
  const Bytes short_chain = read("signed.efi");
  EXPECT_TRUE(efi_image_authenticate(short_chain.data(), short_chain.size()));
  shell("cert-to-efi-hash-list db.crt root.esl");
  ASSERT_EQ(set(u"dbx", sign("dbx", "root", "KEK", ++second)), EFI_SUCCESS);
  EXPECT_FALSE(efi_image_authenticate(short_chain.data(), short_chain.size()));
}

TEST_F(SecureBoot, AuthenticatedVariablesAreNotDeletedUnsigned) {
  const efi_guid_t vendor = "67029eb5-0af2-f6b1-da53-fcb566dd1ce6"_guid;
  Bytes data = sign("mine", "db", "other");
  ASSERT_EQ(efi_set_variable(u"mine", &vendor, kKey, data.size(), data.data()), EFI_SUCCESS);
  enrol();
  EXPECT_EQ(efi_set_variable(u"mine", &vendor, 7, 0, nullptr), EFI_SECURITY_VIOLATION);
  EXPECT_EQ(efi_set_variable(u"mine", &vendor, 0, 0, nullptr), EFI_SECURITY_VIOLATION);
}

TEST_F(SecureBoot, AppendingKeepsTheDatabase) {
  enrol();
  auto size = [] {
    size_t bytes;
    free(efi_get_var(u"db", &efi_guid_image_security_database, &bytes));
    return bytes;
  };
  size_t before = size();
  // The signature covers the attributes without EFI_VARIABLE_APPEND_WRITE.
  EXPECT_EQ(set(u"db", sign("db", "other", "KEK", 1), kKey | EFI_VARIABLE_APPEND_WRITE), EFI_SUCCESS);
  size_t after = size();
  // A certificate with a 2048-bit key takes more than 700 bytes, so the size shows that the list
  // was added. Replacing `db` by `other` would leave the size about the same.
  EXPECT_GT(after, before + 700);
  EXPECT_EQ(set(u"db", sign("db", "empty", "KEK", 2), kKey | EFI_VARIABLE_APPEND_WRITE), EFI_SUCCESS);
  EXPECT_EQ(size(), after);
}

// Signed changes remain on disks, in packages and on servers. Applying one again must not undo later changes.
TEST_F(SecureBoot, OldSignedChangesCannotBeAppliedAgain) {
  struct Change {
    std::u16string variable;
    Bytes data;
  };
  std::vector<Change> past;
  auto value = [](const std::u16string &name) {
    // A variable such as dbx may be missing. Then efi_get_var has to set the size to 0, so that
    // the result is empty.
    size_t size;
    HeapPtr data{static_cast<u8 *>(efi_get_var(name.c_str(), efi_auth_var_get_guid(name.c_str()), &size))};
    return Bytes(data.get(), data.get() + size);
  };
  // Applies a signed change, then tries all recorded ones again, including the new one, both as a
  // replacement and as an append. None may succeed or alter KEK, db or dbx. Before the PK exists,
  // nothing is tried again, because signers aren't checked yet.
  auto change = [&](const std::string &name, const std::string &list, const std::string &key, int second,
                    u32 attributes = kKey) {
    std::u16string variable(name.begin(), name.end());
    past.push_back({variable, sign(name, list, key, second)});
    ASSERT_EQ(set(variable, past.back().data, attributes), EFI_SUCCESS) << name << " " << second;
    if (!efi_secure_boot_enabled()) return;
    const Bytes keys[] = {value(u"KEK"), value(u"db"), value(u"dbx")};
    for (const Change &old : past)
      for (u32 append : {0u, EFI_VARIABLE_APPEND_WRITE})
        ASSERT_NE(set(old.variable, old.data, kKey | append), EFI_SUCCESS) << name << " " << second;
    ASSERT_TRUE(keys[0] == value(u"KEK") && keys[1] == value(u"db") && keys[2] == value(u"dbx"));
  };
  change("db", "other", "KEK", 1);
  change("db", "db", "KEK", 2);
  // This append is older than the change before it and is accepted, but must not set the stored
  // time back from second 2 to 0. Otherwise, the two changes above would be valid again once the
  // PK exists.
  ASSERT_EQ(set(u"db", sign("db", "other", "KEK", 0, "-a"), kKey | EFI_VARIABLE_APPEND_WRITE), EFI_SUCCESS);
  change("KEK", "KEK", "PK", 1);
  change("PK", "PK", "PK", 1);
  int second = 3;
  // Each variable is replaced and extended, then twice deleted and created again. The time stamp
  // has to outlive the deletion, or old changes could bring back what was deleted. The values of
  // `second` run from 3 to 20.
  for (std::string name : {"db", "dbx", "KEK"}) {
    const std::string signer = name == "KEK" ? "PK" : "KEK";
    change(name, "other", signer, second++);
    change(name, "db", signer, second++, kKey | EFI_VARIABLE_APPEND_WRITE);
    change(name, "empty", signer, second++);
    change(name, "KEK", signer, second++);
    change(name, "empty", signer, second++);
    change(name, "KEK", signer, second++);
  }
}

TEST(SignatureLists, UnsupportedDigestsRevokeEveryProgram) {
  efi_sig_data digest{};
  efi_signature_store list{.sig_type = efi_guid_sha384, .sig_data_list = &digest};
  efi_image_regions program{};
  EXPECT_TRUE(efi_signature_lookup_digest(&program, &list, true));
  EXPECT_FALSE(efi_signature_lookup_digest(&program, &list, false)) << "such a digest must not allow anything either";
}

// The sizes in the header are independent of the real amount of data, so that a test can make them
// contradict each other. The data itself is zero.
Bytes list(u32 list_size, u32 header_size, u32 entry_size, size_t data) {
  Bytes bytes(28 + data);
  memcpy(&bytes[0], &efi_guid_sha256, 16);
  memcpy(&bytes[16], &list_size, 4);
  memcpy(&bytes[20], &header_size, 4);
  memcpy(&bytes[24], &entry_size, 4);
  return bytes;
}

TEST(SignatureLists, DamagedOnesAreRefused) {
  auto accepts = [](const Bytes &bytes) {
    void *copy = malloc(bytes.size());
    memcpy(copy, bytes.data(), bytes.size());
    SignatureStore store{efi_build_signature_store(copy, bytes.size())};
    return bool(store);
  };
  // Each entry has 48 bytes, 16 for the owner's GUID and 32 for the digest, so 96 bytes hold two.
  EXPECT_TRUE(accepts(list(28 + 96, 0, 48, 96)));
  EXPECT_TRUE(accepts(list(28 + 100, 4, 48, 100)));
  EXPECT_FALSE(accepts(list(28, 0, 48, 0)));
  EXPECT_FALSE(accepts(list(28 + 4, 4, 48, 4)));
  EXPECT_FALSE(accepts(list(28 + 97, 0, 48, 97)));
  // With an entry size of 0, the number of entries can't be computed, and 15 is too short for the
  // owner's GUID.
  EXPECT_FALSE(accepts(list(28 + 96, 0, 0, 96)));
  EXPECT_FALSE(accepts(list(28 + 96, 0, 15, 96)));
  // 28 + 0xfffffff0 wraps to 12 in 32 bits, so a sum of the sizes could look valid.
  EXPECT_FALSE(accepts(list(28 + 96, 0xfffffff0, 48, 96)));
  EXPECT_FALSE(accepts(list(28 + 97, 0, 48, 96)));
  EXPECT_FALSE(accepts(Bytes(27)));
  std::minstd_rand random{1};
  for (int i = 0; i < 20000; i++) {
    Bytes damaged = mutate(list(28 + 96, 0, 48, 96), random);
    // An empty list is left out, because malloc(0) may return null. The results don't matter here,
    // only that damaged sizes cause no access outside the copy.
    if (!damaged.empty()) accepts(damaged);
  }
}

}  // namespace
}  // namespace tarn
