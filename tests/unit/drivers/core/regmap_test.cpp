// Register maps of ordinary memory, and the system controllers that own them.
#include "devicetree/ofnode.h"
#include "driver_model.h"
#include "drivers/core/syscon.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// The empty element ends the list.
constexpr udevice_id soc_block_ids[] = {{"test,soc-block"}, {}};

}  // namespace

UCLASS_DRIVER(test_soc_block) = {.name = "socblock", .id = UCLASS_TEST_DEVRES};
DRIVER(test_soc_block) = {.name = "test_soc_block", .id = UCLASS_TEST_DEVRES, .of_match = soc_block_ids};

namespace {

class RegisterMap : public DriverModelTest {
 protected:
  // The node supplies only the byte order, while the range comes from the caller's buffer. The
  // caller frees the map.
  regmap *map_of(const char *property, u8 *registers, int size) {
    regmap *map = nullptr;
    EXPECT_EQ(regmap_init_mem_range(ofnode_path(property), ulong(registers), size, &map), 0);
    return map;
  }
};

TEST_F(RegisterMap, AccessesFollowWidthOrderAndBounds) {
  start("native { }; big { big-endian; }; little { little-endian; };");
  alignas(8) u8 registers[16] = {0x12, 0x34, 0x56, 0x78};
  uint value = 0;
  regmap *big = map_of("/big", registers, 16), *little = map_of("/little", registers, 16);
  // The bytes 12 34 56 78 are read from the same memory by both maps, so only the byte order makes
  // the values differ.
  EXPECT_EQ(regmap_read(big, 0, &value), 0);
  EXPECT_EQ(value, 0x12345678u);
  EXPECT_EQ(regmap_read(little, 0, &value), 0);
  EXPECT_EQ(value, 0x78563412u);
  EXPECT_EQ(regmap_write(big, 12, 0xa1b2c3d4), 0);
  EXPECT_EQ(registers[12], 0xa1);
  // Four bytes from offset 13 would end at 17, past the 16 of the range.
  EXPECT_EQ(regmap_read(big, 13, &value), -ERANGE);
  // Offset 0xfffffffe plus 4 wraps round to 2 in 32 bits, so a bounds check on that sum would let
  // it through.
  EXPECT_EQ(regmap_read(big, ~0u - 1, &value), -ERANGE);

  // Offsets are now shifted left by 2, so register 3 is byte 12, where a1 b2 c3 d4 was written.
  little->reg_offset_shift = 2;
  EXPECT_EQ(regmap_read(little, 3, &value), 0);
  EXPECT_EQ(value, 0xd4c3b2a1u);

  regmap *native = map_of("/native", registers, 16);
  EXPECT_EQ(regmap_write(native, 4, 0x0f), 0);
  // Only the masked bits change: 0x0f keeps its low half and takes 0x50 from 0x5a, which makes
  // 0x5f. The field over bits 4 to 7 then reads 5.
  EXPECT_EQ(regmap_update_bits(native, 4, 0xf0, 0x5a), 0);
  regmap_field *field = devm_regmap_field_alloc(nullptr, native, {.reg = 4, .lsb = 4, .msb = 7});
  EXPECT_EQ(field->mask, 0xf0u);
  EXPECT_EQ(regmap_field_read(field, &value), 0);
  EXPECT_EQ(value, 5u);
  devm_regmap_field_free(nullptr, field);
  EXPECT_EQ(registers[4], 0x5f);
  native->width = REGMAP_SIZE_8;
  // An 8-bit write stores only the low byte 0x34 and leaves the next register alone.
  EXPECT_EQ(regmap_write(native, 5, 0x1234), 0);
  EXPECT_EQ(registers[5], 0x34);
  EXPECT_EQ(registers[6], 0);
  native->width = regmap_size_t(3);
  EXPECT_EQ(regmap_write(native, 5, 0), -EINVAL);
  for (regmap *map : {big, little, native}) free(map);
}

TEST_F(RegisterMap, ControllersAreSharedThroughPhandles) {
  for (bool live : {false, true}) {
    start(R"(
      #address-cells = <1>; #size-cells = <1>;
      both: block@1000 { compatible = "test,soc-block", "syscon"; reg = <0x1000 0x400>, <0x3000 0x10>; };
      plain: system@2000 { compatible = "syscon"; reg = <0x2000 0x100>; };
      none: other@4000 { compatible = "test,soc-block"; reg = <0x4000 0x100>; };
      user { compatible = "test,soc-block"; a = <&both>; b = <&plain>; c = <&none>; };
    )",
          live);
    udevice *user, *block;
    ASSERT_EQ(uclass_find_device_by_name(UCLASS_TEST_DEVRES, "user", &user), 0);
    ASSERT_EQ(uclass_find_device_by_name(UCLASS_TEST_DEVRES, "block@1000", &block), 0);
    regmap *map = syscon_regmap_lookup_by_phandle(user, "a");
    ASSERT_FALSE(is_error(map));
    // These addresses are only compared, never accessed, so they need not exist in memory.
    EXPECT_EQ(map->range_count, 2);
    EXPECT_EQ(regmap_get_range(map, 1), reinterpret_cast<void *>(0x3000));
    EXPECT_FALSE(regmap_get_range(map, 2));
    EXPECT_EQ(map->ranges[0].size, 0x400u);
    EXPECT_EQ(syscon_regmap_lookup_by_phandle(user, "a"), map) << "the controller must be bound only once";
    // The count is taken after two lookups of the same phandle, so a second binding would raise
    // it.
    EXPECT_EQ(device_get_decendent_count(block), 2);
    EXPECT_EQ(syscon_regmap_lookup_by_phandle(user, "b")->ranges[0].start, 0x2000u);
    // Node c refers to lacks the "syscon" compatible string, property d does not exist, and the
    // user device is not itself a controller, so each case has its own error.
    EXPECT_EQ(pointer_error(syscon_regmap_lookup_by_phandle(user, "c")), -ENODEV);
    EXPECT_EQ(pointer_error(syscon_regmap_lookup_by_phandle(user, "d")), -EINVAL);
    EXPECT_EQ(pointer_error(syscon_get_regmap(user)), -ENOEXEC);
    // Register maps are not freed with their controllers.
    for (udevice &controller : devices(uclass_find(UCLASS_SYSCON)))
      free(uclass_priv<syscon_uc_info>(&controller)->regmap);
  }
}

}  // namespace
}  // namespace tarn
