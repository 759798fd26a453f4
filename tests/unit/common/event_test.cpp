// Events reach listeners declared with EVENT_LISTENER first, then those registered at run time. An error stops them.
#include "common/events/event.h"

#include <string>

#include <gtest/gtest.h>

#include "lib/error_codes.h"

namespace tarn {
namespace {

std::string heard;
// A test sets this to an error to make the static listener end the event before a dynamic one
// hears it.
int answer_of_static_listener;

int static_listener(void *context, event *event) {
  EXPECT_EQ(context, nullptr);
  EXPECT_STREQ(reinterpret_cast<const char *>(event->data.bytes), "data");
  heard += 's';
  return answer_of_static_listener;
}
EVENT_LISTENER(EVT_TEST, static_listener);

int dynamic_listener(void *context, event *) {
  char name = *static_cast<const char *>(context);
  heard += name;
  // Only "b" fails, so "c" must stay silent although it is registered.
  return name == 'b' ? -EBUSY : 0;
}

TEST(Event, ListenersRunInOrderUntilOneReturnsAnError) {
  (void)event_init();
  for (const char *name : {"a", "b", "c"}) {
    (void)event_register(name, EVT_TEST, dynamic_listener, const_cast<char *>(name));
  }
  heard.clear();
  // The size of 5 includes the terminating zero, which lets the listener compare the data as a
  // string.
  EXPECT_EQ(event_notify(EVT_TEST, "data", 5), -EBUSY);
  EXPECT_EQ(heard, "sab");

  // Now the first listener fails, so none of the three registered ones may run.
  answer_of_static_listener = -EIO;
  heard.clear();
  EXPECT_EQ(event_notify(EVT_TEST, "data", 5), -EIO);
  EXPECT_EQ(heard, "s");
  answer_of_static_listener = 0;

  // All three calls below must leave this empty: the first event has no listener here, and data of
  // a wrong size is refused before a listener sees it. A size of -1 must not slip through a signed
  // comparison.
  heard.clear();
  EXPECT_EQ(event_notify_null(EVT_FPGA_LOAD), 0);
  char too_much[25] = {};
  EXPECT_EQ(event_notify(EVT_TEST, too_much, sizeof(event_data) + 1), -E2BIG);
  EXPECT_EQ(event_notify(EVT_TEST, too_much, -1), -E2BIG);
  EXPECT_EQ(heard, "");
  (void)event_init();
}

}  // namespace
}  // namespace tarn
