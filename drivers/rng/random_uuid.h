// New UUIDs, seeded by the random number generator when there is one.
#pragma once

#include "lib/text/uuid.h"

namespace tarn {

void gen_rand_uuid(u8 *binary);
void gen_rand_uuid_str(char *text, int format);

}  // namespace tarn
