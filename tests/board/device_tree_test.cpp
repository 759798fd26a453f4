// Device trees in the memory of the board.
#include "tests/board/session.h"

namespace tarn {

namespace {

// Trees inside images may be aligned to only 4 bytes.
TEST(DeviceTree, CanBeMovedWithFourByteAlignment) {
  Session session = Session::booted();
  session.run_ok("cp.b $fdtcontroladdr 90000004 20000");
  session.run_ok("fdt addr 90000004");
  EXPECT_EQ(session.run_ok("fdt move 90000004 91000004 40000"), "Working FDT set to 91000004\n");
  session.run_ok("fdt set /chosen answer <7>");
  EXPECT_EQ(session.run_ok("fdt print /chosen answer"), "answer = <0x00000007>\n");
}

}  // namespace

}  // namespace tarn
