// The address space of the SoC as the MMU maps it.
#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/image_layout.h"

namespace tarn {

static constinit mm_region vexor2_mem_map[4 + kDramPieces + 1] = {
    {0x0a000000, 0x0a000000, 2 * MiB, kDeviceMemory},
    {0x10000000, 0x10000000, 256 * MiB, kDeviceMemory},
    {0x40000000, 0x40000000, 256 * MiB, kDeviceMemory},
    {0x60000000, 0x60000000, 512 * MiB, kDeviceMemory},
    // From the loader's image to the end of the largest possible DRAM. The memory below the image may already be in use
    // by firmware or other processors, so it is left out. plan_dram_map() replaces this entry later.
    {kTextBase, kTextBase, 0xf6800000, kNormalMemory},
};

constinit mm_region *mem_map = vexor2_mem_map;

}  // namespace tarn
