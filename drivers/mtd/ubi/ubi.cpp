// UBI volumes. There is no raw flash to attach yet.
#include "drivers/mtd/ubi/ubi.h"

#include "lib/error_codes.h"

namespace tarn {

int ubi_part(const char *, const char *) { return ENODEV; }
int ubi_detach() { return 0; }
ubi_device *ubi_current_device() { return nullptr; }
ubi_volume *ubi_find_volume(const char *) { return nullptr; }
int ubi_volume_read(const char *, void *, size_t) { return ENODEV; }
int ubi_volume_write(const char *, const void *, size_t) { return ENODEV; }
int ubi_volume_begin_write(const char *, const void *, size_t, size_t) { return ENODEV; }
int ubi_volume_continue_write(const char *, const void *, size_t) { return ENODEV; }
int ubi_create_volume(ubi_device *, ubi_mkvol_req *) { return -ENODEV; }

int ubi_get_device_info(int, ubi_device_info *) { return -ENODEV; }
void ubi_get_volume_info(const ubi_volume_desc *, ubi_volume_info *) {}
ubi_volume_desc *ubi_open_volume(int, int, int) { return error_pointer<ubi_volume_desc>(-ENODEV); }
ubi_volume_desc *ubi_open_volume_nm(int, const char *, int) { return error_pointer<ubi_volume_desc>(-ENODEV); }
void ubi_close_volume(ubi_volume_desc *) {}
int ubi_leb_read(ubi_volume_desc *, int, void *, int, int, int) { return -ENODEV; }
int ubi_leb_unmap(ubi_volume_desc *, int) { return -ENODEV; }
int ubi_is_mapped(ubi_volume_desc *, int) { return -ENODEV; }

}  // namespace tarn
