// Boards whose images and scripts must be signed FIT images: they run only their secure boot command ("bootsecure" in
// "/config"), and their device tree has a required key. Raw kernels can't be signed: "booti" and extlinux menus start
// them unchecked, but such a board uses these only if its own settings say so.
#pragma once

namespace tarn {

bool only_signed_images();

// Lifts the restriction while it exists: someone at the board with a host tool decides what runs.
class HostToolDecides {
 public:
  HostToolDecides();
  HostToolDecides(const HostToolDecides &) = delete;
  ~HostToolDecides();
};

// Whether hashes and signatures are checked. The variable "verify" can turn this off, except on these boards.
bool images_are_verified();
// Whether an image that is selected by its own name may be used: no configuration's signature covers it.
bool fit_image_may_stand_alone();

}  // namespace tarn
