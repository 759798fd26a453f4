// The address space of the SoC as the MMU maps it. DRAM below the load address is shared with the secure world and
// other processors: it is mapped only where something is put there (dram_make_usable).
#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/image_layout.h"

namespace tarn {

static constinit mm_region vexor2_mem_map[] = {
    {0x0a000000, 0x0a000000, 2 * MiB, kDeviceMemory},
    {0x10000000, 0x10000000, 256 * MiB, kDeviceMemory},
    {0x40000000, 0x40000000, 256 * MiB, kDeviceMemory},
    {0x60000000, 0x60000000, 512 * MiB, kDeviceMemory},
    // Up to the end of the largest memory; cut down to the memory found when the final tables are built.
    {kTextBase, kTextBase, 0xf6800000, kNormalMemory},
    {},
};

constinit mm_region *mem_map = vexor2_mem_map;

}  // namespace tarn
