// Drivers for services of the secure OS. They are bound if the secure OS reports that it offers the service. A driver
// registers with
//
//   OPTEE_SERVICE(optee_rng) = {"optee-rng", TA_HWRNG_UUID};
#pragma once

#include "drivers/tee/tee.h"
#include "lib/containers/linker_list.h"

namespace tarn {

struct optee_service {
  const char *driver_name;
  tee_optee_ta_uuid uuid;
};
LINKER_LIST(optee_service, optee_service)
#define OPTEE_SERVICE(entry) LINKER_LIST_ENTRY(::tarn::optee_service, optee_service, entry)

}  // namespace tarn
