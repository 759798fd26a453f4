// Tests certificates and signed messages that openssl has made.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

#include "driver_model.h"
#include "efi/crypto/pkcs7.h"
#include "host_tools.h"
#include "lib/error_codes.h"
#include "mutations.h"
#include "platform.h"

namespace tarn {
namespace {

using Bytes = std::vector<u8>;
// Lets unique_ptr release parsed certificates through the library's own function, which also frees
// what belongs to them.
struct FreeCertificate {
  void operator()(x509_certificate *cert) const { x509_free_certificate(cert); }
};
struct FreeMessage {
  void operator()(pkcs7_message *message) const { pkcs7_free_message(message); }
};
using Certificate = std::unique_ptr<x509_certificate, FreeCertificate>;
using Message = std::unique_ptr<pkcs7_message, FreeMessage>;

// The keys are made once for all tests.
class Signatures : public DriverModelTest {
 protected:
  // Creates a self-signed root and a leaf that the root has signed, all in a temporary folder
  // where the later commands run too.
  static void SetUpTestSuite() {
    // mkdtemp() replaces the X characters in place, so this must be a writable array.
    char name[] = "/tmp/keysXXXXXX";
    folder = mkdtemp(name);
    shell(
        "openssl req -new -x509 -newkey rsa:2048 -nodes -sha256 -days 3650 -subj '/O=Board Makers/CN=Root' "
        "-keyout root.key -out root.crt");
    shell("openssl req -new -newkey rsa:2048 -nodes -subj /CN=Leaf -keyout leaf.key -out leaf.csr");
    // The leaf names its issuer in two ways, by key and by name with serial number, so that both
    // entries of auth_ids are filled.
    shell("printf 'subjectKeyIdentifier=hash\\nauthorityKeyIdentifier=keyid,issuer:always\\n' > extensions");
    shell(
        "openssl x509 -req -in leaf.csr -CA root.crt -CAkey root.key -set_serial 77 -days 3650 -extfile extensions "
        "-out leaf.crt");
    shell("printf 'the content' > content");
  }
  static void TearDownTestSuite() { std::filesystem::remove_all(folder); }
  void SetUp() override { start(""); }

  static void shell(const std::string &command) {
    ASSERT_EQ(std::system(("cd " + folder + " && (" + command + ") >/dev/null 2>&1").c_str()), 0) << command;
  }
  static Bytes output_of(const std::string &command) { return through_tool("cd " + folder + " && " + command); }
  static Bytes der(const std::string &name) { return output_of("openssl x509 -outform DER -in " + name + ".crt"); }
  // Signs with the leaf. Without -nodetach the message doesn't contain the content, and verify()
  // has to supply its digest.
  static Bytes sign(const std::string &options) {
    return output_of("openssl cms -sign -binary -outform DER -md sha256 -in content -signer leaf.crt -inkey leaf.key " +
                     options + " 2>/dev/null");
  }
  // The data must outlive the result.
  static Certificate parse(const Bytes &data) {
    // Failures come back as an error code inside the pointer. It is moved to error and replaced by
    // null, since the deleter would otherwise be called with an address that isn't one.
    auto *cert = x509_cert_parse(data.data(), data.size());
    error = is_error(cert) ? pointer_error(cert) : 0;
    return Certificate{error ? nullptr : cert};
  }
  static Message parse_message(const Bytes &data) {
    auto *message = pkcs7_parse_message(data.data(), data.size());
    error = is_error(message) ? pointer_error(message) : 0;
    return Message{error ? nullptr : message};
  }
  // Checks the first signer of the message and leaves the last certificate of the chain in signer.
  // The content argument matters only for detached messages, which must have been signed with
  // SHA-256.
  static int verify(pkcs7_message *message, const std::string &content = "the content") {
    pkcs7_signed_info *info = message->signed_infos;
    if (!message->data) {
      Bytes digest = host_digest("sha256", {content.begin(), content.end()});
      memcpy(info->sig.digest, digest.data(), digest.size());
      info->sig.digest_size = u8(digest.size());
    }
    // Clears the result of an earlier call, so that a test can't mistake it for the signer of this
    // message.
    signer = nullptr;
    return pkcs7_verify_one(message, info, &signer);
  }

  static inline std::string folder;
  static inline int error;
  static inline x509_certificate *signer;
};

TEST_F(Signatures, CertificatesTellOwnerIssuerAndTime) {
  Bytes root_data = der("root"), leaf_data = der("leaf");
  Certificate root = parse(root_data), leaf = parse(leaf_data);
  ASSERT_TRUE(root && leaf);
  EXPECT_STREQ(root->subject.get(), "Board Makers: Root");
  EXPECT_STREQ(leaf->issuer.get(), "Board Makers: Root");
  EXPECT_STREQ(leaf->subject.get(), "Leaf");
  EXPECT_TRUE(root->self_signed);
  EXPECT_FALSE(leaf->self_signed);
  EXPECT_NEAR(double(root->valid_to - root->valid_from), 3650 * 86400., 1);
  // The first identifier is made of issuer and serial number, the second of the key, so each is
  // compared with its counterpart in the root.
  EXPECT_TRUE(asymmetric_key_id_same(leaf->sig.auth_ids[0], root->id));
  EXPECT_TRUE(asymmetric_key_id_same(leaf->sig.auth_ids[1], root->skid));
  EXPECT_EQ(public_key_verify_signature(&root->pub, &leaf->sig), 0);
  // The leaf isn't self-signed, so its own key must not verify its signature.
  EXPECT_EQ(public_key_verify_signature(&leaf->pub, &leaf->sig), -EKEYREJECTED);
}

TEST_F(Signatures, OtherAlgorithmsAndFalseSelfSignaturesAreRefused) {
  shell(
      "openssl req -new -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=EC -keyout ec.key -out "
      "ec.crt");
  Bytes data = der("ec");
  EXPECT_FALSE(parse(data));
  EXPECT_EQ(error, -ENOPKG);
  data = der("root");
  // The last byte belongs to the signature. As the certificate names itself as issuer, parsing
  // already checks this signature and fails.
  data.back() ^= 1;
  EXPECT_FALSE(parse(data));
  EXPECT_EQ(error, -EKEYREJECTED);
  // The signature is still wrong, but the size is refused first, which shows in the different
  // error.
  data.resize(0x10000);
  EXPECT_FALSE(parse(data));
  EXPECT_EQ(error, -EMSGSIZE);
}

TEST_F(Signatures, AllMessageFormatsAreVerifiedUpToTheRoot) {
  // Combines detached and included content with and without signed attributes. With attributes,
  // the signature covers these and they contain the digest of the content, so verification takes
  // another path.
  const std::string sorts[] = {"", "-nodetach", "-noattr", "-noattr -nodetach", "-nosmimecap"};
  for (const std::string &options : sorts) {
    Bytes data = sign("-certfile root.crt " + options);
    Message message = parse_message(data);
    ASSERT_TRUE(message) << options << error;
    // The second round shows that verifying leaves the message intact and can be repeated.
    for (int again = 0; again < 2; again++) {
      EXPECT_EQ(verify(message.get()), 0) << options;
      ASSERT_TRUE(signer) << options;
      EXPECT_STREQ(signer->subject.get(), "Board Makers: Root");
      EXPECT_STREQ(message->signed_infos->signer->subject.get(), "Leaf");
    }
    // Messages that include their content ignore the argument, so another content can be tried
    // only with detached ones.
    if (!message->data) EXPECT_EQ(verify(message.get(), "other content"), -EKEYREJECTED) << options;
  }
}

TEST_F(Signatures, SeveralDigestAlgorithmsAreSupported) {
  // The certificate and the message both use the digest under test. The content is included,
  // because verify() supplies nothing but SHA-256 digests.
  for (std::string digest : {"sha1", "sha384", "sha512"}) {
    shell("openssl req -new -x509 -key root.key -" + digest + " -subj /CN=Long -out long.crt");
    Bytes data = der("long");
    Certificate cert = parse(data);
    ASSERT_TRUE(cert) << digest << error;
    EXPECT_TRUE(cert->self_signed) << digest;
    Bytes signature = output_of(
        "openssl cms -sign -binary -nodetach -outform DER -in content -signer long.crt -inkey "
        "root.key -md " +
        digest);
    Message message = parse_message(signature);
    ASSERT_TRUE(message) << digest;
    EXPECT_EQ(verify(message.get()), 0) << digest;
    EXPECT_TRUE(signer) << digest;
  }
}

TEST_F(Signatures, ChainsContainOnlyCertificatesOfTheMessage) {
  // The message brings along the leaf but not its issuer. The chain then ends at the leaf and the
  // result is still 0, so a caller has to look at signer to see how far it got.
  Bytes data = sign("");
  Message message = parse_message(data);
  ASSERT_TRUE(message);
  EXPECT_EQ(verify(message.get()), 0);
  ASSERT_TRUE(signer);
  EXPECT_STREQ(signer->subject.get(), "Leaf");

  // Anybody can name a trusted root as the issuer of their certificate, so its signature must be checked.
  data = sign("-certfile root.crt");
  // Damages the last byte of the leaf inside the message, which is part of the root's signature on
  // it. The signature on the content remains valid, so the failure comes from checking the chain.
  std::ranges::search(data, der("leaf")).end()[-1] ^= 1;
  message = parse_message(data);
  ASSERT_TRUE(message);
  EXPECT_EQ(verify(message.get()), -EKEYREJECTED);

  data = sign("-nocerts");
  message = parse_message(data);
  ASSERT_TRUE(message);
  EXPECT_EQ(verify(message.get()), 0);
  EXPECT_FALSE(signer);  // no certificate of the signer was found

  // Two certificates that are signed with each other's keys lead to no root. The search must still end.
  shell(
      "printf 'subjectKeyIdentifier=hash\\nauthorityKeyIdentifier=keyid\\n' > by-key && "
      "openssl req -new -key root.key -subj /CN=Other -out other.csr && "
      "openssl x509 -req -in other.csr -CA leaf.crt -CAkey leaf.key -set_serial 78 -extfile by-key -out other.crt && "
      "openssl x509 -req -in leaf.csr -CA other.crt -CAkey root.key -set_serial 79 -extfile by-key -out round.crt");
  // round.crt names Other as its issuer and other.crt names Leaf, the subject of round.crt.
  // Following the issuers would thus go back and forth between the two.
  data = output_of(
      "openssl cms -sign -binary -outform DER -md sha256 -in content -signer round.crt -inkey leaf.key -certfile "
      "other.crt");
  message = parse_message(data);
  ASSERT_TRUE(message);
  EXPECT_EQ(verify(message.get()), 0);
  // The search ends at one of the two certificates, neither of which is self-signed.
  EXPECT_TRUE(signer && !signer->self_signed);
}

TEST_F(Signatures, SignersMustFitTheVersionOfTheMessage) {
  // Signers that are identified by their key need version 3 of the message format.
  Bytes data = sign("-keyid");
  Message message = parse_message(data);
  ASSERT_TRUE(message);
  EXPECT_EQ(message->version, 3);
  // Looks for the integer 3 in its encoded form 02 01 03 near the start of the message and turns
  // it into version 1, which doesn't permit a signer identified by key.
  for (size_t i = 20; i < 40; i++)  // the first match is the message's own version
    if (data[i] == 2 && data[i + 1] == 1 && data[i + 2] == 3) {
      data[i + 2] = 1;
      break;
    }
  EXPECT_FALSE(parse_message(data));
  EXPECT_EQ(error, -EBADMSG);
}

TEST_F(Signatures, ChangedContentIsNeverAccepted) {
  Bytes good = sign("-certfile root.crt -nodetach"), certificate = der("leaf");
  std::minstd_rand random{1};
  int verified = 0;
  for (int i = 0; i < 4000; i++) {
    // The result doesn't matter here. The damaged certificate must merely be parsed without an
    // invalid access.
    parse(mutate(certificate, random));
    Bytes data = mutate(good, random);
    Message message = parse_message(data);
    // Skips messages that are malformed, fail verification or lead to no certificate. What remains
    // counts as accepted.
    if (!message || verify(message.get()) || !signer) continue;
    verified++;  // the change hit something that isn't signed
    EXPECT_EQ((std::string{static_cast<const char *>(message->data), message->data_len}), "the content");
  }
  // Guards against a verifier that accepts too much: fewer than half of the 4000 changed messages
  // may pass.
  EXPECT_LT(verified, 2000);
  take_output();
}

struct Time {
  u8 tag;
  std::string_view text;
  s64 seconds;  // or an error
};

TEST(CertificateTime, FollowsTheCalendar) {
  // Hour 24 and second 60 are accepted and carried over: 86400 + 60 gives the 86460 added to 29
  // February 2024. Minute 60 is refused, and so is 29 February 2023, as that isn't a leap year.
  // The year 2030 must be written in the short form and 2050 in the long one.
  const Time times[] = {
      {ASN1_UTC_TIME, "300101000000Z", 1893456000},
      {ASN1_UTC_TIME, "700101000000Z", 0},
      {ASN1_UTC_TIME, "240229000000Z", 1709164800},
      {ASN1_UTC_TIME, "240229240060Z", 1709164800 + 86460},
      {ASN1_GENERALIZED_TIME, "20500101000000Z", 2524608000},
      {ASN1_GENERALIZED_TIME, "20300101000000Z", -EBADMSG},
      {ASN1_UTC_TIME, "230229000000Z", -EBADMSG},
      {ASN1_UTC_TIME, "240229006000Z", -EBADMSG},
      {ASN1_UTC_TIME, "241329000000Z", -EBADMSG},
      {ASN1_UTC_TIME, "240029000000Z", -EBADMSG},
      {ASN1_UTC_TIME, "500101000000Z", -EBADMSG},
      {ASN1_UTC_TIME, "3001010000+0Z", -EBADMSG},
      {ASN1_UTC_TIME, "3001010000000", -EBADMSG},
      {ASN1_UTC_TIME, "3001010000Z", -EBADMSG},
      {ASN1_OCTET_STRING, "300101000000Z", -EBADMSG},
  };
  for (const Time &time : times) {
    auto result = x509_decode_time({time.tag, {}, bytes_at(time.text.data(), time.text.size())});
    EXPECT_EQ(result ? *result : result.error(), time.seconds) << time.text;
  }
}

TEST(Asn1, InvalidLengthsAreRejected) {
  // Returns the length of the first element's value, or -1 if it can't be read.
  auto reads = [](std::initializer_list<u8> bytes) {
    Asn1Reader in{bytes_at(std::data(bytes), bytes.size())};
    auto element = in.take();
    return element ? int(element->value.size()) : -1;
  };
  EXPECT_EQ(reads({0x04, 2, 1, 2}), 2);
  EXPECT_EQ(reads({0x04, 0x81, 1, 1}), 1);
  // 0x80 starts an element of indefinite length that ends with two zero bytes. The outer value is
  // the inner element with its end marker, 2 + 3 + 2 = 7 bytes, without the outer marker.
  EXPECT_EQ(reads({0x30, 0x80, 0x30, 0x80, 4, 1, 7, 0, 0, 0, 0}), 7);
  // Only constructed elements can have an indefinite length, and an octet string with tag 0x04 is
  // primitive.
  EXPECT_EQ(reads({0x04, 0x80, 0, 0}), -1);
  // The end marker is cut after its first zero.
  EXPECT_EQ(reads({0x30, 0x80, 4, 1, 7, 0}), -1);
  EXPECT_EQ(reads({0x04, 0x83, 0, 0, 1, 1}), -1);
  // The low five bits of the tag are all set, which announces a tag number in further bytes.
  EXPECT_EQ(reads({0x1f, 1, 1}), -1);
  EXPECT_EQ(reads({0x04, 3, 1, 2}), -1);

  Bytes nested;
  // Makes eleven sequences inside each other with the lengths 20, 18 and so on down to 0. All are
  // well formed, yet entering stops after ten because the depth is limited.
  for (u8 level = 11; level--;) nested.insert(nested.end(), {0x30, u8(2 * level)});
  std::optional<Asn1Reader> in{bytes_at(nested.data(), nested.size())};
  int depth = 0;
  while ((in = in->enter(ASN1_SEQUENCE))) depth++;
  EXPECT_EQ(depth, 10);

  // Elements of indefinite length are parsed recursively, so their nesting must be limited.
  Bytes endless;
  for (int level = 0; level < 12; level++) endless.insert(endless.end(), {0x30, 0x80});
  // Appends 24 zero bytes, the end markers for all 12 levels, so that nothing but the nesting can
  // be the reason for the refusal.
  endless.resize(2 * endless.size());
  EXPECT_FALSE(Asn1Reader{bytes_at(endless.data(), endless.size())}.take());
}

TEST(ObjectIdentifiers, AreFoundAndPrinted) {
  const u8 sha256[] = {0x60, 0x86, 0x48, 0x01, 0x65, 0x03, 0x04, 0x02, 0x01};
  EXPECT_EQ(look_up_OID(sha256, sizeof sha256), OID_sha256);
  // Without its last byte the identifier is a mere prefix and must not match.
  EXPECT_EQ(look_up_OID(sha256, sizeof sha256 - 1), OID__NR);
  char text[30];
  // The first byte, 0x60 = 96, stands for 2 * 40 + 16 and gives "2.16". In 0x86 0x48 the high bit
  // marks a continuation: 6 * 128 + 72 = 840. The result is the length without the terminator.
  EXPECT_EQ(sprint_oid(sha256, sizeof sha256, text, sizeof text), 22);
  EXPECT_STREQ(text, "2.16.840.1.101.3.4.2.1");
  // The text has 22 characters, so the terminator no longer fits.
  EXPECT_EQ(sprint_oid(sha256, sizeof sha256, text, 22), -ENOBUFS);
  // Two bytes end in the middle of the number 840.
  EXPECT_EQ(sprint_oid(sha256, 2, text, sizeof text), -EBADMSG);
  EXPECT_STREQ(text, "(bad)");
}

}  // namespace
}  // namespace tarn
