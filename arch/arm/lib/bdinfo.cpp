// The architecture's lines of the "bdinfo" command.
#include "arch/arm/bdinfo.h"

#include "arch/arm/cpu/armv8/cpu.h"
#include "common/global_data.h"
#include "common/startup/init.h"
#include "lib/text/format.h"

namespace tarn {

void arch_print_bdinfo() {
  bdinfo_print_num_l("arch_number", gd->bd->bi_arch_number);
  bdinfo_print_num_l("TLB addr", gd->arch.tlb_addr);
  bdinfo_print_num_l("irq_sp", gd->irq_sp);
  bdinfo_print_num_l("sp start ", gd->start_addr_sp);
  printf("Early malloc usage: %lx / %lx\n", gd->malloc_ptr, kEarlyHeapLength);
}

}  // namespace tarn
