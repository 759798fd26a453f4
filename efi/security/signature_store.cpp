// Reads signature databases from their variables. Applications write these, so every size is checked.
#include "efi/security/signature_store.h"

#include "efi/security/auth_variable.h"
#include "efi/variable/variable.h"

namespace tarn {
namespace {

// Turns the bytes of a signature database into a chain of lists, each with a chain of entries. The
// variable is read into a heap buffer and cut into lists, and each list into entries of one size.
// Entries are copied, so the buffer can be freed after parsing. New elements go to the front,
// which reverses the order of the data. An error in any list discards the whole store.
bool add_entry(efi_signature_store *list, ByteView entry) {
  auto record = HeapPtr<efi_sig_data>::zeroed();
  size_t size = entry.size() - sizeof(efi_signature_data);
  // The extra byte stays zero and isn't counted in the size; it also keeps the allocation from
  // being empty.
  auto data = HeapPtr<u8>::zeroed(size + 1);
  if (!record || !data) return false;
  memcpy(&record->owner, entry.data(), sizeof record->owner);
  memcpy(data.get(), entry.data() + sizeof(efi_signature_data), size);
  record->size = size;
  record->data = data.release();
  record->next = list->sig_data_list;
  list->sig_data_list = record.release();
  return true;
}

bool add_list(efi_signature_store **store, Reader &in) {
  ByteView all = in.rest();
  auto header = in.take<efi_signature_list>();
  if (!header) return false;
  // The sum is 64 bits wide, so a huge header size can't wrap around and pass the check below.
  u64 size = header->signature_list_size, start = u64{sizeof *header} + header->signature_header_size;
  u32 entry_size = header->signature_size;
  // With a 28-byte header, no extra header and entries of 48 bytes, a size of 76 holds one entry.
  // The minimum entry size keeps the subtraction in add_entry() from wrapping.
  if (size > all.size() || size <= start || entry_size < sizeof(efi_signature_data)) return false;

  auto list = HeapPtr<efi_signature_store>::zeroed();
  if (!list) return false;
  list->sig_type = header->signature_type;
  // The list joins the store before its entries are read, so the caller can free a partly filled
  // one.
  list->next = *store;
  *store = list.release();
  Reader entries{all.subspan(start, size - start)};
  while (entries.left()) {
    auto entry = entries.take(entry_size);
    if (!entry || !add_entry(*store, *entry)) return false;
  }
  // The header has already been taken from the reader, so only the rest is skipped to reach the
  // next list.
  return in.skip(size - sizeof *header);
}

}  // namespace

void efi_sigstore_free(efi_signature_store *sigstore) {
  while (efi_signature_store *list = sigstore) {
    sigstore = list->next;
    while (efi_sig_data *entry = list->sig_data_list) {
      list->sig_data_list = entry->next;
      free(entry->data);
      free(entry);
    }
    free(list);
  }
}

efi_signature_store *efi_build_signature_store(void *sig_list, size_t size) {
  HeapPtr<u8> owner{static_cast<u8 *>(sig_list)};
  efi_signature_store *store = nullptr;
  Reader in{bytes_at(owner.get(), size)};
  while (in.left()) {
    if (add_list(&store, in)) continue;
    efi_sigstore_free(store);
    return nullptr;
  }
  return store;
}

efi_signature_store *efi_sigstore_parse_sigdb(const char16_t *name) {
  const efi_guid_t *vendor = efi_auth_var_get_guid(name);
  size_t size = 0;
  // A missing database becomes one empty list, which callers can tell from the null of a failed
  // read.
  if (efi_get_variable_int(name, vendor, nullptr, &size, nullptr, nullptr) == EFI_NOT_FOUND)
    return HeapPtr<efi_signature_store>::zeroed().release();
  void *data = efi_get_var(name, vendor, &size);
  return data ? efi_build_signature_store(data, size) : nullptr;
}

}  // namespace tarn
