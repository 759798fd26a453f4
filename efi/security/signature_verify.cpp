// Compares programs and signed messages with the signature databases.
#include <algorithm>

#include "common/heap/owner.h"
#include "efi/crypto/pkcs7.h"
#include "efi/security/signature_store.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

using Certificate = ObjectPtr<x509_certificate>;

// Ties the type of a signature list to the name of a digest. `bits` is the digest's width, which
// algo_to_len() turns into bytes.
struct guid_to_hash_map {
  efi_guid_t guid;
  const char *algo;
  u32 bits;
};
constexpr guid_to_hash_map guid_to_hash[] = {
    {efi_guid_cert_x509_sha256, "sha256", 256},
    {efi_guid_sha256, "sha256", 256},
    {efi_guid_cert_x509_sha384, "sha384", 384},
    {efi_guid_cert_x509_sha512, "sha512", 512},
};
// List types that efi_signature_lookup_digest() can't compare, as it hashes the program with
// SHA-256 alone.
constexpr efi_guid_t unsupported_digests[] = {efi_guid_sha1, efi_guid_sha224, efi_guid_sha384, efi_guid_sha512};

bool is_empty(const efi_signature_store *store) { return !store || !store->sig_data_list; }

// Hashes only the part of the certificate that its issuer signed. The signature itself isn't part
// of the input.
bool digest_certificate(const x509_certificate &cert, const char *algo, u8 (&digest)[kLargestDigest]) {
  image_region tbs{cert.tbs.data(), int(cert.tbs.size())};
  return signature_digest(algo, &tbs, 1, digest);
}

// Calls `check` for the certificates of a database until it returns true.
template <class Check>
bool any_certificate(const efi_signature_store *db, Check check) {
  for (; db; db = db->next) {
    if (db->sig_type != efi_guid_cert_x509) continue;
    for (const efi_sig_data *entry = db->sig_data_list; entry; entry = entry->next) {
      x509_certificate *parsed = x509_cert_parse(entry->data, entry->size);
      // An entry that can't be parsed is skipped, so that the entries after it are still examined.
      if (is_error(parsed)) continue;
      // The certificate is freed at the end of each pass, so `check` must not keep a pointer to
      // it.
      Certificate owner{parsed};
      if (check(*parsed)) return true;
    }
  }
  return false;
}

// Certificates count as equal if the SHA-256 digests of their signed parts agree. `wanted` is
// computed once, `digest` again for each certificate of the database.
bool holds_certificate(const efi_signature_store *db, const x509_certificate &cert) {
  u8 wanted[kLargestDigest], digest[kLargestDigest];
  constexpr size_t size = 32;
  return digest_certificate(cert, "sha256", wanted) && any_certificate(db, [&](const x509_certificate &other) {
           return digest_certificate(other, "sha256", digest) && !memcmp(digest, wanted, size);
         });
}

// Whether a certificate of the database has signed this one, and isn't revoked. Only the first match counts.
bool has_issuer(const efi_signature_store *db, const x509_certificate &cert, pkcs7_signed_info *info,
                efi_signature_store *dbx) {
  bool trusted = false;
  any_certificate(db, [&](x509_certificate &issuer) {
    // Zero means that the issuer's key fits the signature. Returning true then ends the search
    // even for a revoked issuer, so the answer is passed in `trusted` and the result of
    // any_certificate() is ignored.
    if (public_key_verify_signature(&issuer.pub, &cert.sig)) return false;
    trusted = efi_signature_check_revocation(info, &issuer, dbx);
    return true;
  });
  return trusted;
}

// Whether any certificate of the chain is revoked, from the signer's up to `end`, the one that was found to be trusted.
bool is_chain_revoked(pkcs7_signed_info *info, x509_certificate *end, efi_signature_store *dbx) {
  // For a signer A, issued by B, issued by `end`, the loop checks A and B, and the return
  // statement checks `end`.
  x509_certificate *cert = info->signer;
  while (cert && cert != end && efi_signature_check_revocation(info, cert, dbx)) cert = cert->signer;
  // Stopping anywhere else means that a certificate is revoked or that the chain breaks off before
  // `end`. Both count as revoked.
  return cert != end || !efi_signature_check_revocation(info, end, dbx);
}

}  // namespace

const char *guid_to_sha_str(const efi_guid_t *guid) {
  auto *row = std::ranges::find(guid_to_hash, *guid, &guid_to_hash_map::guid);
  return row == std::end(guid_to_hash) ? nullptr : row->algo;
}

// Returns bytes, so "sha256" gives 256 / 8 = 32. An unknown name gives 0.
int algo_to_len(const char *algo) {
  for (const auto &row : guid_to_hash)
    if (!strcmp(row.algo, algo)) return int(row.bits / 8);
  return 0;
}

// If `*hash` is null, a buffer is allocated, which the caller owns after success. Otherwise
// `*hash` must have room for the whole digest. `len` may be null.
bool efi_hash_regions(image_region *regs, int count, void **hash, const char *hash_algo, int *len) {
  size_t size = hash_algo ? signature_digest_size(hash_algo) : 0;
  if (!size) return false;
  HeapPtr<u8> created;
  if (!*hash) {
    created = HeapPtr<u8>::zeroed(size);
    if (!created) return false;
  }
  if (!signature_digest(hash_algo, regs, count, created ? created.get() : static_cast<u8 *>(*hash))) return false;
  // The buffer is handed over only once it holds the digest. After a failure it is freed and
  // `*hash` is still null.
  if (created) *hash = created.release();
  if (len) *len = int(size);
  return true;
}

bool efi_signature_lookup_digest(efi_image_regions *regs, efi_signature_store *db, bool dbx) {
  if (!regs || is_empty(db)) return false;
  u8 digest[kLargestDigest];
  void *place = digest;
  int size = 0;
  bool found = false;
  for (; db; db = db->next) {
    // A forbidden digest of an unsupported type might be this program's, so it counts as a match.
    if (dbx && std::ranges::find(unsupported_digests, db->sig_type) != std::end(unsupported_digests)) found = true;
    if (db->sig_type != efi_guid_sha256) continue;
    // The program is hashed at the first SHA-256 list. From then on `size` is 32, and later lists
    // reuse the digest.
    if (!size && !efi_hash_regions(regs->reg, regs->num, &place, "sha256", &size)) break;
    for (const efi_sig_data *entry = db->sig_data_list; entry; entry = entry->next)
      if (entry->size == size_t(size) && !memcmp(entry->data, digest, entry->size)) return true;
  }
  return found;
}

// Returns true if the certificate is not revoked, which is also the answer for missing arguments
// or an empty database. It can be listed in `dbx` as a whole or by its digest.
bool efi_signature_check_revocation(pkcs7_signed_info *sinfo, x509_certificate *cert, efi_signature_store *dbx) {
  if (!sinfo || !cert || is_empty(dbx)) return true;
  if (holds_certificate(dbx, *cert)) return false;
  for (; dbx; dbx = dbx->next) {
    const char *algo = guid_to_sha_str(&dbx->sig_type);
    if (!algo) continue;
    u8 digest[kLargestDigest];
    // If the digest can't be computed, the list might contain this certificate.
    if (!digest_certificate(*cert, algo, digest)) return false;
    // An entry has to hold at least 8 bytes after the digest. For SHA-256 that makes 40, so an
    // entry with just the 32 bytes of a digest never matches here.
    size_t size = size_t(algo_to_len(algo));
    for (const efi_sig_data *entry = dbx->sig_data_list; entry; entry = entry->next)
      if (entry->size >= size + sizeof(u64) && !memcmp(entry->data, digest, size)) return false;
  }
  return true;
}

// One acceptable signature is enough. A signer that isn't trusted or is revoked only moves the
// search to the next signature.
bool efi_signature_verify(efi_image_regions *regs, pkcs7_message *msg, efi_signature_store *db,
                          efi_signature_store *dbx) {
  if (!regs || !msg || is_empty(db)) return false;
  for (pkcs7_signed_info *info = msg->signed_infos; info; info = info->next) {
    // A message without content of its own signs the program, whose digest has to be in place
    // before pkcs7_verify_one() runs.
    if (!msg->data) {
      void *digest = info->sig.digest;
      int size;
      if (!efi_hash_regions(regs->reg, regs->num, &digest, "sha256", &size)) return false;
      info->sig.digest_size = u8(size);
    }
    x509_certificate *signer = nullptr;
    int error = pkcs7_verify_one(msg, info, &signer);
    // This signature uses an algorithm that isn't available, but another one may still be
    // verifiable. Other errors reject the whole message.
    if (error == -ENOPKG) continue;
    if (error || !signer) return false;
    // The database must hold the signer or its issuer. A self-signed certificate has no other
    // issuer, so it must be in the database itself.
    if (!holds_certificate(db, *signer) && (signer->self_signed || !has_issuer(db, *signer, info, dbx))) continue;
    if (!is_chain_revoked(info, signer, dbx)) return true;
  }
  return false;
}

// Looks at the signers' own certificates, not at their issuers. Signatures without a known signer
// are passed over.
bool efi_signature_check_signers(pkcs7_message *msg, efi_signature_store *dbx) {
  if (!msg || !dbx) return true;
  for (pkcs7_signed_info *info = msg->signed_infos; info; info = info->next)
    if (info->signer && !efi_signature_check_revocation(info, info->signer, dbx)) return false;
  return true;
}

}  // namespace tarn
