// Starting what has been loaded. These return only if that fails, after printing a message, or when a standalone
// program has ended.
#pragma once

namespace tarn {

// Hexadecimal addresses as strings: "90000000", with "#configuration" or ":image" for a part of a FIT image, or with
// the size of a raw ramdisk, as in "88000000:3f0000". Null if there is none, or if it comes with the image.
struct ImageRequest {
  const char *image = nullptr;  // null: at the load address
  const char *ramdisk = nullptr;
  const char *device_tree = nullptr;
};

[[nodiscard]] int start_image(const ImageRequest &request);         // a legacy, FIT or Android image
[[nodiscard]] int start_arm64_kernel(const ImageRequest &request);  // "Image", compressed or not
[[nodiscard]] int start_arm_kernel(const ImageRequest &request);    // "zImage"

}  // namespace tarn
