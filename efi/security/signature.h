// Secure boot: whether it is enabled, and looking up signed messages and digests in its signature databases.
#pragma once

#include "efi/api/signature.h"
#include "efi/image/regions.h"

namespace tarn {

struct pkcs7_message;
struct pkcs7_signed_info;
struct x509_certificate;
struct efi_signature_store;

bool efi_secure_boot_enabled();

// Reads the database in a variable such as "db". Returns an empty store if there is no such variable, or null if it
// can't be read. The result is freed with efi_sigstore_free().
efi_signature_store *efi_sigstore_parse_sigdb(const char16_t *name);
void efi_sigstore_free(efi_signature_store *sigstore);

// If `dbx` is set, the database lists what is forbidden.
[[nodiscard]] bool efi_signature_lookup_digest(efi_image_regions *regs, efi_signature_store *db, bool dbx);
[[nodiscard]] bool efi_signature_verify(efi_image_regions *regs, pkcs7_message *msg, efi_signature_store *db,
                                        efi_signature_store *dbx);
// Returns false if a signer's certificate is revoked. The message must have been verified before.
[[nodiscard]] bool efi_signature_check_signers(pkcs7_message *msg, efi_signature_store *dbx);
[[nodiscard]] bool efi_signature_check_revocation(pkcs7_signed_info *sinfo, x509_certificate *cert,
                                                  efi_signature_store *dbx);

// The digest algorithm for this type of database entry, such as "sha256", or null for other types. The second function
// returns the length of a digest in bytes.
const char *guid_to_sha_str(const efi_guid_t *guid);
int algo_to_len(const char *algo);
// Hashes the regions, in order. If `*hash` is null, it is set to new heap memory.
[[nodiscard]] bool efi_hash_regions(image_region *regs, int count, void **hash, const char *hash_algo, int *len);

}  // namespace tarn
