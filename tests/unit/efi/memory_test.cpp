/*
 * Tests the allocation of pages and pool blocks, and the memory map that results from it. One test
 * compares the map with a model after random operations, the others check single rules: which
 * address is chosen, what is padded, rejected or reported. They work on the kPages pages from
 * start() on and count many expected addresses down from their end, so each test gives back what
 * it has allocated.
 */
#include <algorithm>
#include <random>

#include "arch/global_data.h"
#include "efi/core/event.h"
#include "efi/image/image.h"
#include "efi/memory/held_pages.h"
#include "efi/memory/memory_map.h"
#include "memory_map/lmb.h"
#include "platform.h"
#include "uefi_memory.h"

namespace tarn {
namespace {

using Allocator = UefiMemory;
constexpr u64 kPagesPer64KiB = 16;  // UEFI's pages have 4 KiB, those of operating systems up to 64 KiB

// Compares the memory map with a simple model, which has an entry for each page, after random operations.
TEST_F(Allocator, TheMemoryMapIsCorrectForEveryPage) {
  // The seed is fixed, so a failure can be repeated.
  std::minstd_rand random{7};
  auto below = [&](u64 limit) { return random() % limit; };
  std::vector<int> model(kPages, EFI_CONVENTIONAL_MEMORY);
  for (int step = 0; step < 3000; ++step) {
    // The range may extend beyond the last page. Such requests must fail, and range() must not be
    // called for them, which is why `inside` is tested first everywhere.
    u64 first = below(kPages), pages = 1 + below(20), address = start() + first * EFI_PAGE_SIZE;
    bool inside = first + pages <= kPages;
    auto range = [&] { return std::span{model}.subspan(first, pages); };
    auto all = [&](int type) { return std::ranges::all_of(range(), [&](int t) { return t == type; }); };
    if (inside && !below(8)) {  // run-time services in the range keep their type
      // `from` and `cut` together stay below one page, so the bytes begin in the first page and
      // end in the last one, and rounding to whole pages gives exactly `pages`. For one page, from
      // = 4000 and cut = 95 leave a single byte.
      const u64 from = below(EFI_PAGE_SIZE), cut = below(EFI_PAGE_SIZE - from);
      ASSERT_EQ(efi_reserve_memory(address + from, pages * EFI_PAGE_SIZE - from - cut, EFI_RESERVED_MEMORY_TYPE),
                EFI_SUCCESS);
      std::ranges::replace_if(
          range(), [](int type) { return type != EFI_RUNTIME_SERVICES_DATA; }, EFI_RESERVED_MEMORY_TYPE);
    } else if (below(2)) {
      int type = int(below(2)) ? EFI_LOADER_DATA : EFI_RUNTIME_SERVICES_DATA;
      // An allocation at a fixed address succeeds only if every page of it is free. Any other
      // result must leave the map unchanged.
      bool expected = inside && all(EFI_CONVENTIONAL_MEMORY);
      ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ADDRESS, type, pages, &address) == EFI_SUCCESS, expected);
      if (expected) std::ranges::fill(range(), type);
    } else if (inside && model[first] != EFI_CONVENTIONAL_MEMORY) {
      // Only the first page is known to be allocated. The range may continue over other types and
      // free pages, and all of it is free afterwards.
      ASSERT_EQ(efi_free_pages(address, pages), EFI_SUCCESS);
      std::ranges::fill(range(), EFI_CONVENTIONAL_MEMORY);
    }
    size_t page = 0;
    int previous = -1;
    // The entries must follow each other without gaps, in ascending order, and cover all pages.
    for (const efi_mem_desc &entry : map()) {
      ASSERT_EQ(entry.physical_start, start() + page * EFI_PAGE_SIZE);
      ASSERT_NE(int(entry.type), previous) << "adjacent ranges of the same type must be merged";
      previous = int(entry.type);
      for (u64 i = 0; i < entry.num_pages; ++i) ASSERT_EQ(model[page++], previous);
    }
    ASSERT_EQ(page, kPages);
  }
  (void)efi_add_memory_map(start(), memory().size(), EFI_CONVENTIONAL_MEMORY);
}

TEST_F(Allocator, ChoosesTheHighestFreeAddress) {
  // The limit lies 5 bytes inside the tenth page from the end. That page doesn't fit below it as a
  // whole, so the eleventh is the highest possible one.
  u64 end = start() + memory().size(), any, below_limit = end - 10 * EFI_PAGE_SIZE + 5;
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_CODE, 3, &any), EFI_SUCCESS);
  EXPECT_EQ(any, end - 3 * EFI_PAGE_SIZE);
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_MAX_ADDRESS, EFI_LOADER_CODE, 1, &below_limit), EFI_SUCCESS);
  EXPECT_EQ(below_limit, end - 11 * EFI_PAGE_SIZE);
  efi_free_pages(any, 3);
  efi_free_pages(below_limit, 1);

  // 5000 bytes take two pages.
  auto *aligned = static_cast<char *>(efi_alloc_aligned_pages(5000, EFI_LOADER_DATA, 64 * KiB));
  EXPECT_EQ(u64(aligned) % (64 * KiB), 0u);
  EXPECT_EQ(efi_free_pages(u64(aligned), 2), EFI_SUCCESS) << "the pages around the aligned ones must be free already";
}

TEST_F(Allocator, ChoosesTheHighestAddressOutsideHeldPages) {
  std::minstd_rand random{3};
  auto below = [&](u64 limit) { return random() % limit; };
  for (int step = 0; step < 500; ++step) {
    std::vector<bool> is_held(kPages);
    auto hold = [&] {
      // Counted in bytes, so the held range may begin and end in the middle of a page. Such a page
      // counts as held as a whole.
      const u64 first = below(memory().size()), size = 1 + below(memory().size() / 2);
      const u64 end = std::min(kPages, efi_size_in_pages(first + size));  // it may extend beyond the memory
      std::fill(is_held.begin() + long(first / EFI_PAGE_SIZE), is_held.begin() + long(end), true);
      return HeldPages{&memory()[first], size};
    };
    const HeldPages one = hold(), other = hold();
    // Covers all of the memory. If release() had no effect, no allocation below could succeed.
    HeldPages released{memory().data(), memory().size()};
    released.release();

    // Memory that stays in use at run time is handed out in units of 64 KiB, that is 16 pages,
    // other memory in single pages.
    const bool stays = below(2);
    const u64 unit = stays ? kPagesPer64KiB : 1, pages = unit * (1 + below(kPages / 4 / unit));
    // Searches from the top for the first place without a held page, in steps of one unit. A
    // negative result means that there is none.
    long first = long(align_down(kPages - pages, unit));
    while (first >= 0 && std::count(is_held.begin() + first, is_held.begin() + first + long(pages), true))
      first -= long(unit);
    u64 address;
    const efi_status_t status = efi_allocate_pages(
        EFI_ALLOCATE_ANY_PAGES, stays ? EFI_RUNTIME_SERVICES_DATA : EFI_LOADER_DATA, pages, &address);
    ASSERT_EQ(status, first < 0 ? EFI_OUT_OF_RESOURCES : EFI_SUCCESS) << step;
    if (status != EFI_SUCCESS) continue;
    ASSERT_EQ(address, start() + u64(first) * EFI_PAGE_SIZE) << step;
    efi_free_pages(address, pages);
  }
}

// Memory that is reserved in an lmb list is only avoided as long as there is other free memory.
TEST_F(Allocator, ReservedMemoryIsUsedOnlyAsALastResort) {
  lmb list;
  lmb_init(&list);
  // Reserves the upper half.
  ASSERT_EQ(lmb_reserve(&list, start() + kPages / 2 * EFI_PAGE_SIZE, kPages / 2 * EFI_PAGE_SIZE), 0);
  const HeldPages held{list};
  u64 small, large;
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, 1, &small), EFI_SUCCESS);
  // The highest page of the lower half, although the reserved pages above it are free in the
  // memory map.
  EXPECT_EQ(small, start() + (kPages / 2 - 1) * EFI_PAGE_SIZE);
  // The lower half has only kPages / 2 - 1 free pages left, one too few, so the reserved half is
  // used.
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, kPages / 2, &large), EFI_SUCCESS);
  EXPECT_EQ(large, start() + kPages / 2 * EFI_PAGE_SIZE);
  efi_free_pages(small, 1);
  efi_free_pages(large, kPages / 2);
}

// Operating system loaders may choose any type from 0x80000000 on.
TEST_F(Allocator, PrivateTypesAreKeptAsTheyAre) {
  // This is negative as an int, so comparing it with the known types needs care.
  const int type = int(0x80000100);
  u64 upper, lower;
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, type, 2, &upper), EFI_SUCCESS);
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, 1, &lower), EFI_SUCCESS);
  ASSERT_EQ(lower + EFI_PAGE_SIZE, upper);
  EXPECT_EQ(map().back().type, u32(type));
  // The two ranges are adjacent. Freeing the lower one must stop where the other type begins.
  EXPECT_EQ(efi_free_pages(lower, 1), EFI_SUCCESS);
  EXPECT_EQ(efi_free_pages(upper, 2), EFI_SUCCESS) << "freed together with the pages before it";
}

// Operating systems map the firmware's runtime memory in whole pages, which may have 64 KiB.
TEST_F(Allocator, RuntimeMemorySharesNo64KiBPage) {
  u64 before, pages[4], behind;
  void *block;
  const int types[] = {EFI_RUNTIME_SERVICES_CODE, EFI_RUNTIME_SERVICES_DATA, EFI_ACPI_MEMORY_NVS,
                       EFI_RESERVED_MEMORY_TYPE};
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, 1, &before), EFI_SUCCESS);
  // These are 1, 8, 15 and 22 pages, which take up 16, 16, 16 and 32. The ordinary pages before
  // and behind them must not end up in the padding.
  for (int i = 0; i < 4; ++i)
    ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, types[i], 1 + i * 7, &pages[i]), EFI_SUCCESS);
  ASSERT_EQ(efi_allocate_pool(EFI_RUNTIME_SERVICES_DATA, 8, &block), EFI_SUCCESS);
  auto *aligned = efi_alloc_aligned_pages(5000, EFI_RUNTIME_SERVICES_CODE, 128 * KiB);
  EXPECT_EQ(u64(aligned) % (128 * KiB), 0u);
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, 1, &behind), EFI_SUCCESS);
  for (const efi_mem_desc &entry : map()) {
    if (entry.type == EFI_LOADER_DATA || entry.type == EFI_CONVENTIONAL_MEMORY) continue;
    EXPECT_EQ(entry.physical_start % (64 * KiB), 0u) << entry.type;
    EXPECT_EQ(entry.num_pages % kPagesPer64KiB, 0u) << entry.type;
  }
  efi_free_pages(before, 1);
  // Freed with the sizes that were requested, as a caller doesn't know about the padding.
  for (int i = 0; i < 4; ++i) efi_free_pages(pages[i], 1 + i * 7);
  efi_free_pool(block);
  efi_free_pages(u64(aligned), 2);
  efi_free_pages(behind, 1);
}

// Freeing pages also frees the padding after them, but no other allocated pages.
TEST_F(Allocator, FreesABlockInPieces) {
  // The 20 pages are padded to 32. Freeing the first 4 leaves 16 allocated ones and the 12 of the
  // padding, which go with the last call.
  u64 block;
  ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_RUNTIME_SERVICES_DATA, 20, &block), EFI_SUCCESS);
  const u64 rest = block + 4 * EFI_PAGE_SIZE;
  EXPECT_EQ(efi_free_pages(block, 4), EFI_SUCCESS);
  EXPECT_TRUE(efi_check_allocated(rest, true));
  EXPECT_EQ(efi_free_pages(rest, 16), EFI_SUCCESS);
}

TEST_F(Allocator, InvalidRequestsAreRejected) {
  const u64 kBelowAll = start();
  // 2^52 pages are 2^64 bytes, which is 0 in 64 bits. One page less still fits, but overflows as
  // soon as a start address is added. Type 3 follows the last valid one, and start() + 1 is not
  // the address of a page.
  struct {
    int type, memory_type;
    size_t pages;
    u64 address;
    efi_status_t status;
  } cases[] = {
      {EFI_ALLOCATE_ANY_PAGES, EFI_PERSISTENT_MEMORY_TYPE, 1, 0, EFI_INVALID_PARAMETER},
      {3, EFI_LOADER_DATA, 1, 0, EFI_INVALID_PARAMETER},
      {EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, kPages + 1, 0, EFI_OUT_OF_RESOURCES},
      {EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, (1ull << 52) - 1, 0, EFI_OUT_OF_RESOURCES},
      {EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, 1ull << 52, 0, EFI_OUT_OF_RESOURCES},
      {EFI_ALLOCATE_MAX_ADDRESS, EFI_LOADER_DATA, 1, kBelowAll, EFI_OUT_OF_RESOURCES},
      {EFI_ALLOCATE_ADDRESS, EFI_LOADER_DATA, 1, start() + 1, EFI_NOT_FOUND},
      {EFI_ALLOCATE_ADDRESS, EFI_LOADER_DATA, (1ull << 52) - 1, start(), EFI_OUT_OF_RESOURCES},
  };
  for (auto &c : cases)
    EXPECT_EQ(efi_allocate_pages(c.type, c.memory_type, c.pages, &c.address), c.status) << &c - cases;
  void *block;
  // The 64 bytes in front of each block would make this size wrap around to 48, which would seem
  // to fit in one page.
  EXPECT_EQ(efi_allocate_pool(EFI_LOADER_DATA, SIZE_MAX - 15, &block), EFI_OUT_OF_RESOURCES);
}

TEST_F(Allocator, InvalidFreesOfPoolBlocksAreRejected) {
  // A block has 64 bytes in front of it: 4032 bytes fill one page exactly, and 4033 need a second
  // one. A size of 0 still gives a block.
  for (auto [size, pages] : {std::pair{0, 1u}, {1, 1u}, {4032, 1u}, {4033, 2u}}) {
    void *block;
    ASSERT_EQ(efi_allocate_pool(EFI_LOADER_DATA, size_t(size), &block), EFI_SUCCESS);
    // The block was taken from the upper end of the memory, so it is the last entry of the map.
    EXPECT_EQ(map().back().num_pages, pages);
    console_output.clear();
    EXPECT_EQ(efi_free_pool(static_cast<char *>(block) + 8), EFI_INVALID_PARAMETER);
    EXPECT_EQ(console_output.find("efi_free_pool: illegal free 0x"), 0u);
    EXPECT_EQ(efi_free_pool(block), EFI_SUCCESS);
    // After the first call, the address no longer belongs to an allocated page.
    EXPECT_EQ(efi_free_pool(block), EFI_NOT_FOUND);
  }
}

TEST_F(Allocator, TellsWhenTheMapChanges) {
  static int changes;
  changes = 0;
  efi_event *event;
  ASSERT_EQ(efi_create_event(
                EVT_NOTIFY_SIGNAL, TPL_CALLBACK, [](efi_event *, void *) { ++changes; }, nullptr,
                &efi_guid_event_group_memory_map_change, &event),
            EFI_SUCCESS);
  size_t key = efi_memory_map_key;
  u64 page;
  (void)efi_allocate_pages(EFI_ALLOCATE_ANY_PAGES, EFI_LOADER_DATA, 1, &page);
  efi_free_pages(page, 1);
  // One change for the allocation, one for the freeing. The key counts them as well.
  EXPECT_EQ(changes, 2);
  EXPECT_EQ(efi_memory_map_key, key + 2);
  EXPECT_EQ(efi_exit_boot_services(nullptr, key), EFI_INVALID_PARAMETER) << "the key of an old map must be rejected";
  efi_close_event(event);
}

TEST_F(Allocator, ScatteredAllocationsAreReservedInLmb) {
  // Allocating every second page scatters the allocations as much as possible, since no two of
  // them can be merged into one range.
  for (u64 page = 1; page < kPages; page += 2) {
    u64 address = start() + page * EFI_PAGE_SIZE;
    ASSERT_EQ(efi_allocate_pages(EFI_ALLOCATE_ADDRESS, EFI_LOADER_DATA, 1, &address), EFI_SUCCESS);
  }
  bd_info board = {};
  board.bi_dram[0] = {start(), memory().size()};
  lmb list;
  lmb_init_and_reserve(&list, &board, nullptr);
  // Only page 0 is free before the first allocated page.
  EXPECT_EQ(lmb_get_free_size(&list, start()), EFI_PAGE_SIZE);
  for (u64 page = 1; page < kPages; page += 2) {
    u64 address = start() + page * EFI_PAGE_SIZE;
    // No allocated page may be missing in the list, however many separate ranges there are.
    EXPECT_EQ(lmb_get_free_size(&list, address), 0u) << page;
    efi_free_pages(address, 1);
  }
}

}  // namespace
}  // namespace tarn
