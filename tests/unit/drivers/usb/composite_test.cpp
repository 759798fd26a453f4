// How the download gadget presents itself to the host, whichever function it has.
#include "drivers/usb/gadget/composite.h"

#include <cstring>

#include <gtest/gtest.h>

#include "download/g_dnl.h"
#include "lib/error_codes.h"
#include "platform.h"
#include "usb_cable.h"

namespace tarn {
namespace {

// The language identifier of US English. It travels with the low byte first, as 09 04.
constexpr u16 kEnglish = 0x0409;

// A function with one interface and one endpoint, which records its calls in `heard`.
constinit usb_interface_descriptor interface_descriptor = {
    .bLength = 9, .bDescriptorType = USB_DT_INTERFACE, .bNumEndpoints = 1, .bInterfaceClass = 0xff};
// The address has only a direction. Binding fills in the endpoint's number, which is why this
// isn't constant.
constinit usb_endpoint_descriptor endpoint_descriptor = {
    .bLength = 7, .bDescriptorType = USB_DT_ENDPOINT, .bEndpointAddress = USB_DIR_IN, .bmAttributes = 2};
constexpr const void *descriptors[] = {&interface_descriptor, &endpoint_descriptor, nullptr};
// The identifiers are assigned in bind. The empty entry ends the list.
usb_string texts[] = {{0, "Grüße"}, {0, "smile 😀"}, {}};
usb_gadget_strings table = {kEnglish, texts};
usb_gadget_strings *const tables[] = {&table, nullptr};
// Each callback appends a word and a space, so a comparison checks the order of the calls too.
std::string heard;
int bind_result;
bool at_super_speed;

int add_listener(usb_configuration *config) {
  // Static, because the gadget uses the function long after this returns. It is assigned anew each
  // time, so nothing of an earlier binding or speed stays in it.
  static usb_function function;
  function = {
      .name = "listener",
      .strings = tables,
      .descriptors = descriptors,
      .hs_descriptors = descriptors,
      .ss_descriptors = at_super_speed ? descriptors : nullptr,
      .bind =
          [](usb_configuration *config, usb_function *f) {
            texts[0].id = u8(usb_string_id(config->cdev));
            texts[1].id = u8(usb_string_id(config->cdev));
            EXPECT_GE(usb_interface_id(config, f), 0);
            EXPECT_TRUE(usb_ep_autoconfig(config->cdev->gadget, &endpoint_descriptor));
            // A failure is reported only after the identifiers and the endpoint were taken, so
            // there is something to undo.
            return bind_result;
          },
      .unbind = [](usb_configuration *, usb_function *) { heard += "unbind "; },
      .set_alt =
          [](usb_function *, uint, uint alt) {
            heard += "alt" + std::to_string(alt) + " ";
            // Alternate settings 0 and 1 exist. A refused one is still noted in `heard`.
            return alt > 1 ? -EINVAL : 0;
          },
      .disable = [](usb_function *) { heard += "disable "; },
      .setup =
          [](usb_function *f, const devrequest *ctrl) {
            heard += "setup" + std::to_string(ctrl->request) + " ";
            if (ctrl->request == 7) return -EOPNOTSUPP;
            memcpy(f->config->cdev->req->buf, "0123456789", 10);
            // Ten bytes are offered, and the answer is cut to what the host asked for: four of
            // them give "0123".
            return composite_answer(f->config->cdev, ctrl, 10);
          },
  };
  return usb_add_function(config, &function);
}
G_DNL_BIND_CALLBACK(test_listener, add_listener);

class CompositeTest : public testing::Test {
 protected:
  // These variables outlive a test, so each one starts by resetting them.
  CompositeTest() {
    heard.clear();
    bind_result = 0;
    at_super_speed = false;
    g_dnl_set_serialnumber(nullptr);
    console_output.clear();
  }
  // Plays `host` against a gadget that exists only during this call, so after it the calls made by
  // the gadget's end can be checked too. A failed ASSERT leaves only `host`; `done` is still set
  // and the loop ends.
  void run(std::function<void()> host) {
    DownloadGadget gadget{0};
    ASSERT_EQ(gadget.initialize(), 0);
    ASSERT_EQ(gadget.start("test_listener"), 0);
    bool done = false;
    cable.plug_in([&] {
      host();
      done = true;
    });
    while (!done) gadget.handle_events();
  }
  std::string text(int id) {
    auto answer = cable.descriptor(USB_DT_STRING, u8(id), 255, kEnglish);
    if (!answer) return "refused";
    std::string result;
    // After the length and type bytes, each character takes two bytes, the low one first. Those
    // above 0xff become a question mark.
    for (size_t i = 2; i < answer->size(); i += 2) result += (*answer)[i + 1] ? '?' : (*answer)[i];
    return result;
  }
  UsbCable cable;
};

TEST_F(CompositeTest, AnswersNoMoreThanTheHostAsksFor) {
  run([&] {
    cable.reset();
    std::string device = *cable.descriptor(USB_DT_DEVICE);
    ASSERT_EQ(device.size(), 18u);
    // The length is given explicitly because the text contains zero bytes. It says: 18 bytes, type
    // 1, USB 2.00, no class, packets of 64 bytes.
    EXPECT_EQ(device.substr(0, 8), std::string("\x12\x01\x00\x02\x00\x00\x00\x40", 8));
    EXPECT_EQ(device[17], 1);
    // All of these are shorter than both descriptors, so exactly the requested length must arrive.
    for (u16 length : {1, 8, 9, 17}) {
      EXPECT_EQ(cable.descriptor(USB_DT_DEVICE, 0, length)->size(), length);
      EXPECT_EQ(cable.descriptor(USB_DT_CONFIG, 0, length)->size(), length);
    }
    std::string config = *cable.descriptor(USB_DT_CONFIG);
    EXPECT_EQ(config.size(), 9u + 9 + 7);
    // Byte 2 is the low byte of the total length, which covers the interface and endpoint
    // descriptors as well.
    EXPECT_EQ(config[2], char(config.size()));
    EXPECT_EQ(cable.descriptor(USB_DT_OTHER_SPEED_CONFIG)->size(), config.size());
    EXPECT_EQ(cable.descriptor(USB_DT_DEVICE_QUALIFIER)->size(), 10u);
    EXPECT_FALSE(cable.descriptor(USB_DT_CONFIG, 1));
    EXPECT_FALSE(cable.descriptor(USB_DT_BOS)) << "belongs to super speed";
    EXPECT_FALSE(cable.descriptor(77));
  });
}

TEST_F(CompositeTest, Strings) {
  g_dnl_set_serialnumber("12345");
  run([&] {
    cable.reset();
    EXPECT_EQ(*cable.descriptor(USB_DT_STRING), std::string("\x04\x03\x09\x04"));
    EXPECT_EQ(text(1), "Corvanetics");
    EXPECT_EQ(text(2), "USB download gadget");
    EXPECT_EQ(text(3), "12345");
    // The literal is split because the "e" would otherwise be read as a third hexadecimal digit of
    // the escape.
    EXPECT_EQ(text(4),
              "Gr\xfc\xdf"
              "e");
    EXPECT_EQ(text(5), "refused") << "a character beyond 16 bits";
    EXPECT_EQ(text(99), "refused");
    EXPECT_EQ(text(0xee), "refused");
  });
  g_dnl_set_serialnumber(nullptr);
  std::string longest(200, 'x');
  g_dnl_set_product(longest.c_str());
  run([&] {
    cable.reset();
    EXPECT_EQ((*cable.descriptor(USB_DT_DEVICE))[16], 0) << "no serial number";
    // A descriptor's length is a single byte, so 126 characters fit: 2 + 2 * 126 = 254.
    EXPECT_EQ(text(2), std::string(126, 'x'));
  });
  // The constructor resets the serial number but not the product, so later tests would see the
  // long name.
  g_dnl_set_product(nullptr);
}

TEST_F(CompositeTest, ConfigurationAndInterfaces) {
  run([&] {
    cable.reset();
    auto configuration = [&] { return int(cable.control(USB_DIR_IN, USB_REQ_GET_CONFIGURATION, 0, 0, 1)->front()); };
    // A request for the function is refused before it reaches the listener, so `heard` below has
    // no "setup3" from it.
    EXPECT_FALSE(cable.control(0x21, 3, 0, 0, 0)) << "not configured yet";
    EXPECT_FALSE(cable.control(0, USB_REQ_SET_CONFIGURATION, 2, 0, 0));
    EXPECT_EQ(configuration(), 0);
    EXPECT_TRUE(cable.control(0, USB_REQ_SET_CONFIGURATION, 1, 0, 0));
    EXPECT_EQ(configuration(), 1);
    EXPECT_TRUE(cable.control(1, USB_REQ_SET_INTERFACE, 1, 0, 0));
    EXPECT_FALSE(cable.control(1, USB_REQ_SET_INTERFACE, 2, 0, 0));
    for (u16 nowhere : {1, 15, 16, 255}) EXPECT_FALSE(cable.control(1, USB_REQ_SET_INTERFACE, 0, nowhere, 0));
    // Choosing the configuration selects setting 0 by itself. The interfaces that don't exist
    // never reach the function.
    EXPECT_EQ(heard, "alt0 alt1 alt2 ");

    heard.clear();
    EXPECT_EQ(*cable.control(0xa1, 3, 0, 0, 4), "0123");                    // to the interface
    EXPECT_EQ(cable.control(0xa2, 4, 0, USB_DIR_IN | 1, 64)->size(), 10u);  // to its endpoint
    EXPECT_EQ(cable.control(0xa0, 5, 0, 0, 64)->size(), 10u);               // to the device, so to its only function
    EXPECT_FALSE(cable.control(0xa2, 6, 0, 1, 64)) << "no function has this endpoint";
    EXPECT_FALSE(cable.control(0xa1, 7, 0, 0, 64));
    EXPECT_TRUE(cable.control(0, USB_REQ_SET_CONFIGURATION, 0, 0, 0));
    // Request 6 is missing because it had no recipient. Request 7 is there because the function
    // itself refused it, and leaving the configuration disables the function.
    EXPECT_EQ(heard, "setup3 setup4 setup5 setup7 disable ");
  });
  EXPECT_TRUE(heard.ends_with("disable unbind "));
}

TEST(SuperSpeed, OnlyWithDescriptorsForIt) {
  for (bool supported : {true, false}) {
    // Without the fixture, whose cable has the default speed, the shared variables are set here.
    // They must be set before start(), which binds the function.
    at_super_speed = supported;
    bind_result = 0;
    UsbCable cable{USB_SPEED_SUPER};
    DownloadGadget gadget{0};
    ASSERT_EQ(gadget.start("test_listener"), 0);
    bool done = false;
    cable.plug_in([&] {
      cable.reset();
      std::string device = *cable.descriptor(USB_DT_DEVICE);
      EXPECT_EQ(device.substr(2, 2), supported ? "\x10\x03" : std::string("\0\x02", 2));
      // At super speed this byte is an exponent, so 9 stands for 2^9 = 512 bytes; otherwise it is
      // the size itself.
      EXPECT_EQ(device[7], supported ? 9 : 64);
      // 22 bytes are a header of 5, the USB 2.0 extension of 7 and the super speed capability of
      // 10.
      EXPECT_EQ(cable.descriptor(USB_DT_BOS).value_or("").size(), supported ? 22u : 0u);
      EXPECT_EQ(cable.descriptor(USB_DT_DEVICE_QUALIFIER).has_value(), !supported);
      done = true;
    });
    while (!done) gadget.handle_events();
  }
}

TEST_F(CompositeTest, FailuresLeaveNothingBehind) {
  DownloadGadget gadget{0}, second{0};
  EXPECT_EQ(gadget.start("no_such_function"), -ENOMEM);
  bind_result = -ENOSPC;
  EXPECT_EQ(gadget.start("test_listener"), -ENOMEM);
  // The first failure prints 38 + 36 characters, and six more show that the second one was
  // reported too.
  EXPECT_EQ(console_output.substr(0, 80),
            "failed to start no_such_function: -12\ng_dnl_register: failed!, error: -12\n"
            "failed");
  bind_result = 0;
  EXPECT_EQ(gadget.start("test_listener"), 0);
  EXPECT_EQ(second.start("test_listener"), -EINVAL);
  // Both failed starts and the refused second gadget have returned their requests; the one left
  // belongs to the running gadget.
  EXPECT_EQ(cable.requests_in_use, 1);
}

// If the host abandons a control transfer, its request stays pending and must be cancelled when the gadget stops.
TEST_F(CompositeTest, APendingRequestIsCancelledAtTheEnd) {
  DownloadGadget gadget{0};
  ASSERT_EQ(gadget.start("test_listener"), 0);
  bool done = false;
  cable.plug_in([&] {
    // The device must be configured first, or the request would be refused instead of staying
    // pending.
    cable.enumerate();
    cable.abandon_control(0xa1, 3, 0, 0, 4);
    done = true;
  });
  while (!done) gadget.handle_events();
  gadget.stop();
  EXPECT_EQ(cable.requests_in_use, 0);
}

}  // namespace
}  // namespace tarn
