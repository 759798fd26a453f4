// Tests that UEFI services write nothing beyond the end of an application's buffer or of the screen.
#include "device_tree.h"
#include "drivers/video/screen.h"
#include "efi/api/graphics_output.h"
#include "efi/api/network.h"
#include "efi/core/object.h"
#include "efi/graphics/graphics.h"
#include "efi/network/network.h"
#include "efi/setup/dt_fixup.h"
#include "efi/uefi_memory.h"
#include "net/network.h"

namespace tarn {
namespace {

// New objects are expected at the tail of efi_obj_list, so this must be called directly after a
// registration, before another handle is created.
efi_handle_t newest_handle() { return container_of<&efi_object::link>(efi_obj_list.prev); }

TEST_F(DisplayTest, DrawingOutsideTheScreenIsRejected) {
  light(40, 30, VIDEO_BPP32);
  ASSERT_EQ(efi_gop_register(), EFI_SUCCESS);
  efi_handle_t handle = newest_handle();
  auto *graphics = efi_interface<efi_gop>(handle, efi_gop_guid);
  ASSERT_TRUE(graphics);
  efi_gop_pixel pixels[2] = {};
  // Draws a block two pixels wide and one high, with its top left corner at x, y.
  auto draw = [&](size_t x, size_t y) {
    return graphics->blt(graphics, pixels, EFI_BLT_BUFFER_TO_VIDEO, 0, 0, x, y, 2, 1, 0);
  };
  EXPECT_EQ(draw(38, 29), EFI_SUCCESS);
  // 39 + 2 = 41 exceeds the width of 40, and row 30 is the first below the screen. ~0 + 2 wraps
  // around to 1, so a check that simply adds position and width would accept it.
  for (auto [x, y] : {std::pair{39ul, 29ul}, {0, 30}, {~0ul, 0}}) EXPECT_EQ(draw(x, y), EFI_INVALID_PARAMETER);
  efi_delete_handle(handle);
}

TEST_F(NetworkTest, ProgramsGetNoFrameThatIsLargerThanTheirBuffer) {
  UefiMemory::forget_everything();
  ASSERT_EQ(efi_net_register(), EFI_SUCCESS);
  efi_handle_t handle = newest_handle();
  auto *network = efi_interface<efi_simple_network>(handle, efi_net_guid);
  ASSERT_TRUE(network && !network->start(network) && !network->initialize(network, 0, 0));
  const Bytes frame(60, 'x');
  port().deliver(frame, 0);
  Bytes buffer(59);
  size_t size = buffer.size();
  EXPECT_EQ(network->receive(network, nullptr, &size, buffer.data(), nullptr, nullptr, nullptr), EFI_BUFFER_TOO_SMALL);
  // The refused call has stored the needed 60 bytes in size and has kept the frame, so the second
  // call still receives it.
  buffer.resize(size);
  EXPECT_EQ(network->receive(network, nullptr, &size, buffer.data(), nullptr, nullptr, nullptr), EFI_SUCCESS);
  EXPECT_EQ(buffer, frame);
  efi_net_end_use();
  EXPECT_EQ(efi_withdraw_handle(handle), EFI_SUCCESS);
}

TEST(DeviceTreeFixup, ABufferThatIsTooSmallIsReported) {
  std::vector<u64> tree = compile_tree("");
  // States exactly the memory that the tree occupies, which leaves no room for what the fixup
  // adds. The call replaces size with the larger one that it needs.
  size_t size = tree.size() * sizeof tree[0];
  auto fix = [&] { return efi_dt_fixup_prot.fixup(&efi_dt_fixup_prot, tree.data(), &size, EFI_DT_APPLY_FIXUPS); };
  EXPECT_EQ(fix(), EFI_BUFFER_TOO_SMALL);
  EXPECT_GT(size, tree.size() * sizeof tree[0]);
}

}  // namespace
}  // namespace tarn
