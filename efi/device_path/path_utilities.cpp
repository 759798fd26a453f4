// The protocol by which applications work with device paths.
#include "efi/core/bracket.h"
#include "efi/device_path/device_path.h"

namespace tarn {
namespace {

size_t get_device_path_size(const efi_device_path *dp) { return dp ? efi_dp_size(dp) + sizeof *dp : 0; }

}  // namespace

constinit const efi_device_path_utilities_protocol efi_device_path_utilities = {
    .get_device_path_size = efi_service<get_device_path_size>,
    .duplicate_device_path = efi_service<efi_dp_dup>,
    .append_device_path = efi_service<efi_dp_append>,
    .append_device_node = efi_service<efi_dp_append_node>,
    .append_device_path_instance = efi_service<efi_dp_append_instance>,
    .get_next_device_path_instance = efi_service<efi_dp_get_next_instance>,
    .is_device_path_multi_instance = efi_service<efi_dp_is_multi_instance>,
    .create_device_node = efi_service<efi_dp_create_device_node>,
};

}  // namespace tarn
