// Raw NAND flash. No controller is driven yet.
#include "drivers/mtd/nand.h"

namespace tarn {

void nand_init() {}
ulong nand_size() { return 0; }

}  // namespace tarn
