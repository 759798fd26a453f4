// Console listings of devices, classes and drivers.
#pragma once

namespace tarn {

void dm_dump_tree(bool sort);
void dm_dump_uclass();
void dm_dump_driver_compat();
void dm_dump_drivers();
void dm_dump_static_driver_info();

}  // namespace tarn
