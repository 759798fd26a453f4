// The address space of the SoC as the MMU maps it.
#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/image_layout.h"

namespace tarn {

static constinit mm_region vexor2_mem_map[4 + kDramPieces + 1] = {
    {0x0a000000, 0x0a000000, 2 * MiB, kDeviceMemory},
    {0x10000000, 0x10000000, 256 * MiB, kDeviceMemory},
    {0x40000000, 0x40000000, 256 * MiB, kDeviceMemory},
    {0x60000000, 0x60000000, 512 * MiB, kDeviceMemory},
    // Up to the end of the largest memory, and nothing below, where others may have settled. The final tables have what
    // there is (plan_dram_map).
    {kTextBase, kTextBase, 0xf6800000, kNormalMemory},
};

constinit mm_region *mem_map = vexor2_mem_map;

}  // namespace tarn
