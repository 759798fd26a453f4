// New UUIDs, with a random-number device, a broken one and none.
#include "drivers/rng/random_uuid.h"

#include <cstring>
#include <set>

#include "driver_model.h"
#include "drivers/rng/rng.h"
#include "lib/error_codes.h"

namespace tarn {
namespace {

// Creates UUIDs with a random-number device that delivers constant bytes, so that repeated or
// differing results tell where the seed came from.
int rng_error;

// Fills the buffer even when it reports an error, so a caller that ignored the error would get the
// same UUID again.
constexpr dm_rng_ops rng_ops = {.read = [](udevice *, void *data, size_t size) {
  memset(data, 0x5a, size);
  return rng_error;
}};
constexpr udevice_id rng_ids[] = {{"test,rng"}, {}};

}  // namespace

DRIVER(test_rng) = {.name = "test_rng", .id = UCLASS_RNG, .of_match = rng_ids, .ops = &rng_ops};

namespace {

class RandomUuid : public DriverModelTest {
 protected:
  std::string create() {
    char text[UUID_STR_LEN + 1];
    gen_rand_uuid_str(text, UUID_STR_FORMAT_STD);
    EXPECT_TRUE(uuid_str_valid(text));
    EXPECT_EQ(text[14], '4') << "the version of random UUIDs";
    EXPECT_TRUE(strchr("89ab", text[19])) << text;
    return text;
  }
};

TEST_F(RandomUuid, IsSeededByTheDeviceOrElseByTheTime) {
  start(R"(rng { compatible = "test,rng"; };)");
  rng_error = 0;
  std::string from_device = create();
  // The same seed must give the same UUID.
  EXPECT_EQ(create(), from_device);

  std::set<std::string> seen{from_device};
  rng_error = -EIO;
  for (int i = 0; i < 3; i++) seen.insert(create());
  start("");
  for (int i = 0; i < 3; i++) seen.insert(create());
  // One from the device, three after its errors and three without a device, with no repetition
  // among them.
  EXPECT_EQ(seen.size(), 7u);
}

}  // namespace
}  // namespace tarn
