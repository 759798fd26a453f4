// Tests the services for standalone programs, with fake block devices.
#include <cstring>
#include <map>

#include <gtest/gtest.h>

#include "api/application_interface.h"
#include "arch/global_data.h"
#include "common/hash/checksum.h"
#include "drivers/sysreset/sysreset.h"
#include "env/env.h"
#include "fake_disk.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "shell/command.h"

namespace tarn {

namespace {

// Passes the address of `result` ahead of the call's own arguments. `syscall` returns 1 for a
// number that it knows, and the outcome of the service is in `result`. It starts as -1, so a
// service that doesn't set it is not taken for a success.
template <class... Args>
int call(api_call number, Args... args) {
  int result = -1;
  EXPECT_EQ(syscall(number, &result, args...), 1);
  return result;
}

// Provides an environment, because api_init() publishes the signature's address there as a
// hexadecimal variable. The table and its flag therefore have to be ready before that call.
struct Api : testing::Test {
  Api() {
    (void)hcreate_r(20, &env_htab);
    gd->flags |= GD_FLG_ENV_READY;
    EXPECT_EQ(api_init(), 0);
    signature = reinterpret_cast<api_signature *>(env_get_hex("api_address", 0));
    // Tests compare the whole output, so whatever was printed during the setup is removed.
    console_output.clear();
  }
  ~Api() {
    free(signature);
    hdestroy_r(&env_htab);
    gd->flags &= ~GD_FLG_ENV_READY;
  }
  api_signature *signature;
};

TEST_F(Api, SignatureCanBeChecked) {
  ASSERT_TRUE(signature);
  EXPECT_EQ(memcmp(signature->magic, "QTarnAPI", 8), 0);
  api_signature copy = *signature;
  // The checksum was calculated with its own field set to zero.
  copy.checksum = 0;
  EXPECT_EQ(crc32(0, &copy, sizeof(copy)), signature->checksum);
}

TEST_F(Api, UnknownCallsAreIgnored) {
  // An unusual value, to show that unknown calls leave the result alone.
  int result = 77;
  for (int number : {-1, 0, 20}) EXPECT_EQ(syscall(number, &result), 0);
  EXPECT_EQ(result, 77);
  EXPECT_EQ(call(API_PUTS, "text"), 0);
  EXPECT_EQ(call(API_PUTS, nullptr), API_EINVAL);
  EXPECT_EQ(console_output, "text");
}

TEST_F(Api, ServesConsoleAndClock) {
  console_input = "k";
  int waiting = 0, key = 0;
  char answer = '!';
  EXPECT_EQ(call(API_TSTC, &waiting) + call(API_GETC, &key) + call(API_PUTC, &answer), 0);
  EXPECT_TRUE(waiting);
  EXPECT_EQ(key, 'k');
  EXPECT_EQ(console_output, "!");
  ulong zero = 0, pause_us = 5000, start, passed;
  EXPECT_EQ(call(API_GET_TIMER, &start, &zero) + call(API_UDELAY, &pause_us) + call(API_GET_TIMER, &passed, &start), 0);
  // The timer counts milliseconds, so 5000 microseconds make 5.
  EXPECT_EQ(passed, 5u);
}

TEST_F(Api, EnumeratesStorageAndReportsWhatWasTransferred) {
  // The USB stick is created last but found first. The card reader without a card is left out.
  FakeDisk no_card{"mmc", 0, 0}, small{"mmc", 1, 100}, large{"mmc", 2, 200}, stick{"usb", 3, 300, 4096};
  no_card.device.type = DEV_TYPE_UNKNOWN;

  device_info info{};
  // The handle in `info` tells the service where to go on. A null handle after a successful call
  // is the end of the list.
  std::vector<std::pair<int, ulong>> found;
  while (call(API_DEV_ENUM, &info) == 0 && info.cookie) found.emplace_back(info.type, info.stor.block_count);
  EXPECT_EQ(found, (std::vector<std::pair<int, ulong>>{{0x42, 300}, {0x82, 100}, {0x82, 200}}));
  EXPECT_EQ(console_output, "");

  // The handle is null again after the loop, so this starts over and finds the first device, the
  // stick.
  call(API_DEV_ENUM, &info);
  EXPECT_EQ(call(API_DEV_OPEN, &info), 0);
  EXPECT_EQ(call(API_DEV_OPEN, &info), API_EBUSY);
  // Room for 8 of the stick's blocks, which have 4096 bytes each.
  char buffer[8 * 4096] = "first";
  ulong count = 8, start = 0, done = 99;
  EXPECT_EQ(call(API_DEV_WRITE, &info, buffer, &count, &start), 0);
  // Only 6 of 8 blocks can be transferred now. A write then counts as failed, but a read succeeds
  // and reports the number in `done`.
  stick.good_blocks = 6;
  EXPECT_EQ(call(API_DEV_WRITE, &info, buffer, &count, &start), API_EIO);
  EXPECT_EQ(call(API_DEV_READ, &info, buffer, &count, &start, &done), 0);
  EXPECT_EQ(done, 6u);
  // A negative error from the driver must not appear as a number of blocks, so `done` is 0.
  stick.error = -ENOSYS;
  EXPECT_EQ(call(API_DEV_WRITE, &info, buffer, &count, &start), API_EIO);
  EXPECT_EQ(call(API_DEV_READ, &info, buffer, &count, &start, &done), 0);
  EXPECT_EQ(done, 0u);
  EXPECT_EQ(call(API_DEV_CLOSE, &info), 0);

  // The program's handle is only compared with those of the devices, and never dereferenced.
  device_info forged{.type = 0x82, .cookie = buffer};
  EXPECT_EQ(call(API_DEV_OPEN, &forged), API_ENODEV);
  EXPECT_EQ(call(API_DEV_WRITE, &forged, buffer, &count, &start), API_EIO);
}

TEST_F(Api, EnumeratesVariables) {
  // Long enough to show that values aren't cut to a small buffer.
  const std::string longest(5000, 'x');
  call(API_ENV_SET, "long", longest.c_str());
  call(API_ENV_SET, "short", "1");
  std::map<std::string, bool> seen;
  // Null asks for the first variable. After that, each text that was returned is passed in to get
  // the next one.
  const char *text = nullptr;
  while (call(API_ENV_ENUM, text, &text) == 0 && text) seen[text] = true;
  // The third is api_address, which api_init() has set.
  EXPECT_EQ(seen.size(), 3u);
  EXPECT_TRUE(seen["long=" + longest] && seen["short=1"]);
  const char *value = nullptr;
  EXPECT_EQ(call(API_ENV_GET, "short", &value), 0);
  EXPECT_STREQ(value, "1");
  EXPECT_EQ(call(API_ENV_ENUM, "unknown", &text), API_EINVAL);
  EXPECT_EQ(text, nullptr);
}

}  // namespace
}  // namespace tarn
