// Secure boot: whether it is on, and what its signature databases say about a signed message or a digest.
#pragma once

#include "efi/api/signature.h"
#include "efi/image/regions.h"

namespace tarn {

struct pkcs7_message;
struct pkcs7_signed_info;
struct x509_certificate;
struct efi_signature_store;

bool efi_secure_boot_enabled();

// The database in a variable such as "db". A missing variable is an empty store; null: it can't be read.
efi_signature_store *efi_sigstore_parse_sigdb(const char16_t *name);
void efi_sigstore_free(efi_signature_store *sigstore);

// `dbx` tells that the store lists what is forbidden.
[[nodiscard]] bool efi_signature_lookup_digest(efi_image_regions *regs, efi_signature_store *db, bool dbx);
[[nodiscard]] bool efi_signature_verify(efi_image_regions *regs, pkcs7_message *msg, efi_signature_store *db,
                                        efi_signature_store *dbx);
// False when a certificate that signed is revoked; it must have been verified before.
[[nodiscard]] bool efi_signature_check_signers(pkcs7_message *msg, efi_signature_store *dbx);
[[nodiscard]] bool efi_signature_check_revocation(pkcs7_signed_info *sinfo, x509_certificate *cert,
                                                  efi_signature_store *dbx);

// The digest that a type of entry stands for ("sha256"), null for other types, and its length in bytes.
const char *guid_to_sha_str(const efi_guid_t *guid);
int algo_to_len(const char *algo);
// Hashes the regions in order; a null `*hash` gets heap memory.
[[nodiscard]] bool efi_hash_regions(image_region *regs, int count, void **hash, const char *hash_algo, int *len);

}  // namespace tarn
