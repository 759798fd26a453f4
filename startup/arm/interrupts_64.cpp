// The crash dump: any exception prints where it happened and with which registers, then resets the board.
#include <algorithm>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/arm/cpu/armv8/system_registers.h"
#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/panic/panic.h"
#include "common/text/format.h"
#include "efi/efi_loader.h"
#include "memory_map/ram.h"

namespace tarn {
namespace {

// Prints a crash dump for an exception and ends in panic(). Each handler calls begin_dump(),
// prints a line with its name and the syndrome register, and passes the saved registers to
// crash(), which shows them with the code at the fault and the EFI images. The global data pointer
// is restored before the first output, because the interrupted code may have changed the register
// that holds it.
void begin_dump() {
  efi_restore_gd();
  begin_fatal_message();
}

void show_regs(const pt_regs *regs) {
  // After relocation, addresses are also shown less the offset, so that they can be looked up in
  // the symbols of the program as linked.
  if (gd->flags & GD_FLG_RELOC)
    printf("elr: %016lx lr : %016lx (reloc)\n", regs->elr - gd->reloc_off, regs->regs[30] - gd->reloc_off);
  printf("elr: %016lx lr : %016lx\n", regs->elr, regs->regs[30]);
  // x30 was already shown as lr, so the last pair is x28 and x29.
  for (int i = 0; i < 30; i += 2) printf("x%-2d: %016lx x%-2d: %016lx\n", i, regs->regs[i], i + 1, regs->regs[i + 1]);
  printf("\n");
}

void show_code(ulong elr) {
  const u32 *code = reinterpret_cast<const u32 *>(elr & ~3ul);
  printf("Code: ");
  // The memory before this page may not be mapped. memory_at() describes the final translation tables, which are only
  // used after relocation.
  constexpr ulong kPage = 4096;
  // Counts the whole instructions between the start of the page and elr, up to four: page offset 8
  // gives two, offset 0x40 gives four.
  int before = int(std::min((elr & (kPage - 1)) / sizeof *code, 4ul));
  if (gd->flags & GD_FLG_RELOC && memory_at(ulong(code - 4)) >= 16) before = 4;
  for (int i = -before; i < 0; i++) printf("%08x ", code[i]);
  printf("(%08x) \n", code[0]);
}

// The classes for which the processor fills in the fault address register. Those ending in Lower
// were taken from a lower exception level.
enum exception_class : uint {
  kInstructionAbortLower = 0x20,
  kInstructionAbort = 0x21,
  kPcAlignment = 0x22,
  kDataAbortLower = 0x24,
  kDataAbort = 0x25,
  kWatchpointLower = 0x34,
  kWatchpoint = 0x35,
};

// The class is in bits 26 to 31 of the syndrome: 0x96000045 gives 0x25, a data abort at the
// current level.
uint class_of(const pt_regs *regs) { return regs->esr >> 26 & 0x3f; }

bool has_fault_address(uint exception) {
  switch (exception) {
    case kInstructionAbortLower:
    case kInstructionAbort:
    case kPcAlignment:
    case kDataAbortLower:
    case kDataAbort:
    case kWatchpointLower:
    case kWatchpoint: return true;
  }
  return false;
}

[[noreturn]] void crash(const pt_regs *regs) {
  show_regs(regs);
  // If an instruction couldn't be fetched, reading it here would fault again.
  uint exception = class_of(regs);
  if (exception != kInstructionAbort && exception != kInstructionAbortLower) show_code(regs->elr);
  efi_print_image_infos(reinterpret_cast<void *>(regs->elr));
  panic("Resetting CPU ...\n");
}

}  // namespace

extern "C" {

[[noreturn]] void do_sync(const pt_regs *regs) {
  begin_dump();
  printf("\"Synchronous Abort\" handler, esr 0x%08lx", regs->esr);
  // For other classes the register holds no meaningful address. Each level has its own register,
  // and reading that of EL2 from EL1 would fault again.
  if (has_fault_address(class_of(regs)) && current_el() < 3)
    printf(", far 0x%lx", current_el() == 1 ? READ_SYSREG(far_el1) : READ_SYSREG(far_el2));
  printf("\n");
  crash(regs);
}

// `first_line` must be a string literal, because it is joined to the format when compiled.
#define EXCEPTION_HANDLER(handler, first_line)       \
  [[noreturn]] void handler(const pt_regs *regs) {   \
    begin_dump();                                    \
    printf(first_line ", esr 0x%08lx\n", regs->esr); \
    crash(regs);                                     \
  }

EXCEPTION_HANDLER(do_bad_sync, "Bad mode in \"Synchronous Abort\" handler")
EXCEPTION_HANDLER(do_bad_irq, "Bad mode in \"Irq\" handler")
EXCEPTION_HANDLER(do_bad_fiq, "Bad mode in \"Fiq\" handler")
EXCEPTION_HANDLER(do_bad_error, "Bad mode in \"Error\" handler")
EXCEPTION_HANDLER(do_irq, "\"Irq\" handler")
EXCEPTION_HANDLER(do_fiq, "\"Fiq\" handler")
EXCEPTION_HANDLER(do_error, "\"Error\" handler")

}  // extern "C"

}  // namespace tarn
