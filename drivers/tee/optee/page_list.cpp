// See page_list.h.
#include "drivers/tee/optee/page_list.h"

namespace tarn {
namespace {

constexpr ulong kPage = 4096;
// 4096 / 8 - 1 = 511 buffer pages per list page.
constexpr ulong kEntries = kPage / sizeof(u64) - 1;  // the last entry of each page is the address of the next page

ulong offset_in_page(const tee_shm *shm) { return reinterpret_cast<ulong>(shm->addr) % kPage; }

}  // namespace

PageList make_page_list(const tee_shm *shm) {
  ulong first_page = reinterpret_cast<ulong>(shm->addr) - offset_in_page(shm);
  // Counts every page touched: 0x200 bytes at page offset 0xf00 span two.
  ulong pages = (offset_in_page(shm) + shm->size + kPage - 1) / kPage;
  // An empty buffer still gets a list page, so null can only mean out of memory.
  ulong list_pages = pages ? (pages + kEntries - 1) / kEntries : 1;
  PageList list{static_cast<u64 *>(memalign(kPage, list_pages * kPage))};
  if (!list) return list;

  u64 *entry = list.get();
  for (ulong page = 0; page < pages; page++) {
    // Before page 511 the entry is the last in its list page, so it links to the next one, which
    // is adjacent.
    if (page && page % kEntries == 0) {
      *entry = reinterpret_cast<u64>(entry + 1);
      entry++;
    }
    *entry++ = first_page + page * kPage;
  }
  return list;
}

void refer_to_pages(optee_msg_param *param, const tee_shm *shm, const PageList &list) {
  param->attr = u64{OPTEE_MSG_ATTR_TYPE_TMEM_OUTPUT} | OPTEE_MSG_ATTR_NONCONTIG;
  // The list is page-aligned, which leaves the low 12 bits free for the buffer's offset.
  param->tmem.buf_ptr = reinterpret_cast<u64>(list.get()) | offset_in_page(shm);
  param->tmem.size = shm->size;
  param->tmem.shm_ref = shm_handle(shm);
}

}  // namespace tarn
