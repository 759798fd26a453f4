// The strings and keyboard layouts that the self-test registers.
#pragma once

#include "efi/api/hii.h"

namespace tarn {

inline constexpr efi_guid_t kLayoutGuid11 = "8d40e495-e2aa-4c6f-8970-688509eec7d2"_guid;
extern const efi_hii_package_list_header &packagelist1, &packagelist2;

}  // namespace tarn
