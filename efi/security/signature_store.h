// Parsed signature databases.
#pragma once

#include "common/heap/owner.h"
#include "efi/security/signature.h"

namespace tarn {

struct efi_sig_data {
  efi_sig_data *next;
  efi_guid_t owner;
  u8 *data;
  size_t size;
};

// A signature list of a database. An empty database is one list without entries.
struct efi_signature_store {
  efi_signature_store *next;
  efi_guid_t sig_type;
  efi_sig_data *sig_data_list;
};

// Takes ownership of `sig_list`, which must be heap memory. Returns null if the data is malformed.
efi_signature_store *efi_build_signature_store(void *sig_list, size_t size);

class SignatureStore {
 public:
  explicit SignatureStore(efi_signature_store *store) : store_{store} {}
  SignatureStore(const SignatureStore &) = delete;
  ~SignatureStore() { efi_sigstore_free(store_); }
  explicit operator bool() const { return store_; }
  efi_signature_store *get() const { return store_; }
  efi_signature_store *release() { return std::exchange(store_, nullptr); }

 private:
  efi_signature_store *store_;
};

}  // namespace tarn
