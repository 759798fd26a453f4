// The architecture's lines of the "bdinfo" command.
#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "arch/image_layout.h"
#include "cmd/system/bdinfo.h"
#include "common/text/format.h"

namespace tarn {

// Adds the ARM lines from the global data in the shared layout, then the early heap's use against
// its fixed length, both in hex.
void arch_print_bdinfo() {
  bdinfo_print_num_l("arch_number", gd->bd->bi_arch_number);
  bdinfo_print_num_l("TLB addr", gd->arch.tlb_addr);
  bdinfo_print_num_l("irq_sp", gd->irq_sp);
  bdinfo_print_num_l("sp start ", gd->start_addr_sp);
  printf("Early malloc usage: %lx / %lx\n", gd->malloc_ptr, kEarlyHeapLength);
}

}  // namespace tarn
