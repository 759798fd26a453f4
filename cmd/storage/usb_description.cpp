// See usb_description.h.
#include "usb_description.h"

#include <cstring>

#include "common/text/format.h"
#include "drivers/usb/host/usb_hub.h"
#include "drivers/usb/mass_storage.h"

namespace tarn {
namespace {

// Prints USB devices as text, either in full or as a tree drawn with lines. Both listings start
// from the root hubs that for_each_root_hub finds and recurse through the children that
// is_usb_device accepts. The full listing goes from the device descriptor to the configuration,
// then to its interfaces and their endpoints, while the tree prints a short entry for each device
// and hands a Branch down to draw the lines. Numeric codes become words through small Name tables
// searched by name_of.
struct Name {
  u8 code;
  const char *text;
};

// N is deduced from the array, so a table can gain rows without a count to maintain. The first
// matching row wins, and a code with no row gives `otherwise`.
template <size_t N>
const char *name_of(u8 code, const Name (&names)[N], const char *otherwise) {
  for (const Name &name : names)
    if (name.code == code) return name.text;
  return otherwise;
}

const char *usb_get_class_desc(u8 code) {
  constexpr Name kClasses[] = {
      {USB_CLASS_PER_INTERFACE, "See Interface"},
      {USB_CLASS_AUDIO, "Audio"},
      {USB_CLASS_COMM, "Communication"},
      {USB_CLASS_HID, "Human Interface"},
      {USB_CLASS_PRINTER, "Printer"},
      {USB_CLASS_MASS_STORAGE, "Mass Storage"},
      {USB_CLASS_HUB, "Hub"},
      {USB_CLASS_CDC_DATA, "CDC Data"},
      {USB_CLASS_VENDOR_SPEC, "Vendor specific"},
  };
  // An unlisted class gives an empty string and not null, so callers can pass the result straight
  // to %s.
  return name_of(code, kClasses, "");
}

void display_human_interface(u8 subclass, u8 protocol) {
  constexpr Name kBootProtocols[] = {{0, "None"}, {1, "Keyboard"}, {2, "Mouse"}};
  printf("Human Interface, Subclass: ");
  // The protocol is looked up only for subclass 1: protocol 2 prints "Boot Mouse" and protocol 3
  // "Boot reserved".
  if (subclass == 0) printf("None");
  else if (subclass == 1) printf("Boot %s", name_of(protocol, kBootProtocols, "reserved"));
  else printf("reserved");
}

void display_mass_storage(u8 subclass, u8 protocol) {
  constexpr Name kSubclasses[] = {
      {US_SC_RBC, "RBC "}, {US_SC_8020, "SFF-8020i (ATAPI)"}, {US_SC_QIC, "QIC-157 (Tape)"},
      {US_SC_UFI, "UFI"},  {US_SC_8070, "SFF-8070"},          {US_SC_SCSI, "Transp. SCSI"},
  };
  constexpr Name kProtocols[] = {
      {US_PR_CBI, "Command/Bulk/Int"}, {US_PR_CB, "Command/Bulk"}, {US_PR_BULK, "Bulk only"}};
  printf("Mass Storage, %s, %s", name_of(subclass, kSubclasses, "reserved"), name_of(protocol, kProtocols, "reserved"));
}

// Subclass and protocol are spelled out for two classes only; for the others they are ignored and
// the class name stands alone.
void usb_display_class_sub(u8 code, u8 subclass, u8 protocol) {
  if (code == USB_CLASS_HID) display_human_interface(subclass, protocol);
  else if (code == USB_CLASS_MASS_STORAGE) display_mass_storage(subclass, protocol);
  else printf("%s", usb_get_class_desc(code));
}

void usb_display_string(usb_device *udev, u8 index) {
  char text[256];
  // Index 0 means that the descriptor has no string. A failed or empty read prints nothing, so
  // callers still end the line themselves.
  if (index && usb_string(udev, index, text, sizeof text) > 0) printf("String: \"%s\"", text);
}

bool has_names(const usb_device *udev) { return udev->mf[0] || udev->prod[0] || udev->serial[0]; }

void usb_display_desc(const usb_device *udev) {
  const usb_device_descriptor &desc = udev->descriptor;
  if (desc.bDescriptorType != USB_DT_DEVICE) return;
  // The class of the first interface stands for the whole device in the headline, and again below
  // when the device class is 0.
  const char *interface_class = usb_get_class_desc(udev->config.if_desc[0].desc.bInterfaceClass);
  // The major version is in the high byte and the rest is printed in hex, so 0x0210 shows as 2.10
  // and 0x0300 as 3.0.
  printf("%d: %s,  USB Revision %x.%x\n", udev->devnum, interface_class, desc.bcdUSB >> 8, desc.bcdUSB & 0xff);
  if (has_names(udev)) printf(" - %s %s %s\n", udev->mf, udev->prod, udev->serial);
  if (desc.bDeviceClass) {
    printf(" - Class: ");
    usb_display_class_sub(desc.bDeviceClass, desc.bDeviceSubClass, desc.bDeviceProtocol);
    printf("\n");
  } else {
    printf(" - Class: (from Interface) %s\n", interface_class);
  }
  // USB 3 devices give the size as an exponent of two.
  bool as_exponent = desc.bcdUSB >= 0x0300 && desc.bMaxPacketSize0 < 31;
  // A USB 3 device that stores 9 prints 1 << 9 = 512, while a USB 2 device that stores 64 prints
  // 64. The bound of 31 on the exponent keeps the shift within an int; a larger value is printed
  // as stored.
  printf(" - PacketSize: %d  Configurations: %d\n", as_exponent ? 1 << desc.bMaxPacketSize0 : desc.bMaxPacketSize0,
         desc.bNumConfigurations);
  printf(" - Vendor: 0x%04x  Product 0x%04x Version %d.%d\n", +desc.idVendor, +desc.idProduct, desc.bcdDevice >> 8,
         desc.bcdDevice & 0xff);
}

void usb_display_ep_desc(const usb_endpoint_descriptor &ep) {
  // Indexed by the transfer type, so the order must follow the USB numbering from 0 for control to
  // 3 for interrupt.
  constexpr const char *kTypes[] = {"Control", "Isochronous", "Bulk", "Interrupt"};
  usb_endpoint_type type = usb_endpoint_xfer_type(&ep);
  printf("     - Endpoint %d %s %s MaxPacket %d", usb_endpoint_num(&ep), usb_endpoint_dir_in(&ep) ? "In" : "Out",
         kTypes[type], +ep.wMaxPacketSize);
  if (type == USB_ENDPOINT_XFER_INT) printf(" Interval %dms", ep.bInterval);
  printf("\n");
}

void usb_display_if_desc(usb_device *udev, const usb_interface &interface) {
  const usb_interface_descriptor &desc = interface.desc;
  printf("     Interface: %d\n", desc.bInterfaceNumber);
  printf("     - Alternate Setting %d, Endpoints: %d\n", desc.bAlternateSetting, desc.bNumEndpoints);
  printf("     - Class ");
  usb_display_class_sub(desc.bInterfaceClass, desc.bInterfaceSubClass, desc.bInterfaceProtocol);
  printf("\n");
  if (desc.iInterface) {
    printf("     - ");
    usb_display_string(udev, desc.iInterface);
    printf("\n");
  }
  // The loop runs to no_of_ep, the count kept beside ep_desc; bNumEndpoints from the descriptor is
  // only printed.
  for (int i = 0; i < interface.no_of_ep; i++) usb_display_ep_desc(interface.ep_desc[i]);
}

void usb_display_config(usb_device *udev) {
  const usb_config_descriptor &desc = udev->config.desc;
  printf("   Configuration: %d\n", desc.bConfigurationValue);
  // bMaxPower is doubled because USB 2 counts it in units of 2 mA: a stored 250 prints as 500mA.
  printf("   - Interfaces: %d %s%s%dmA\n", desc.bNumInterfaces,
         desc.bmAttributes & USB_CONFIG_ATT_SELFPOWER ? "Self Powered " : "Bus Powered ",
         desc.bmAttributes & USB_CONFIG_ATT_WAKEUP ? "Remote Wakeup " : "", desc.bMaxPower * 2);
  if (desc.iConfiguration) {
    printf("   - ");
    usb_display_string(udev, desc.iConfiguration);
    printf("\n");
  }
  for (int i = 0; i < udev->config.no_of_if; i++) usb_display_if_desc(udev, udev->config.if_desc[i]);
  printf("\n");
}

// --- All devices ---

// Boot devices and disks are children of USB devices, but aren't USB devices themselves.
bool is_usb_device(const udevice *dev) {
  uclass_id id = device_get_uclass_id(dev);
  // A device that passes has a non-null usb_device, which the recursive printers rely on when they
  // dereference it.
  return device_active(dev) && usb_device_of(dev) && id != UCLASS_BOOTDEV && id != UCLASS_USB_EMUL && id != UCLASS_BLK;
}

// Takes the first child of each active USB controller as its root hub and calls `visit` on it if
// it is active too.
template <class Visit>
void for_each_root_hub(Visit visit) {
  for (udevice &bus : devices(UCLASS_USB)) {
    udevice *hub;
    // The order matters: the return code (0 is success) and the pointer are both tested before
    // `hub` is used.
    if (device_active(&bus) && !device_find_first_child(&bus, &hub) && hub && device_active(hub)) visit(hub);
  }
}

// Depth first: a hub is printed before the devices below it.
void usb_show_info(const udevice *dev) {
  usb_display_device(usb_device_of(dev));
  for (udevice &child : children(dev))
    if (is_usb_device(&child)) usb_show_info(&child);
}

const char *speed_text(usb_device_speed speed) {
  switch (speed) {
    case USB_SPEED_LOW: return "1.5 Mb/s";
    case USB_SPEED_HIGH: return "480 Mb/s";
    case USB_SPEED_SUPER: return "5 Gb/s";
    // Covers full speed and also any value without a case of its own.
    default: return "12 Mb/s";
  }
}

// Decides whether a vertical line is drawn below a device. A mass storage device with a block
// device child counts as a leaf, because the tree leaves block devices out and the line would lead
// nowhere.
bool continues_below(const udevice *dev) {
  udevice *disk;
  bool is_disk =
      device_get_uclass_id(dev) == UCLASS_MASS_STORAGE && !device_find_first_child_by_uclass(dev, UCLASS_BLK, &disk);
  return device_has_active_children(dev) && !is_disk;
}

// The lines that lead from the root hub down to a device, two characters for each hub.
class Branch {
 public:
  const char *text() const { return text_; }
  // Blanks the newest line once its last sibling is reached, so that it doesn't run on beside that
  // sibling's descendants. An empty branch is left alone.
  void end_last() {
    if (length_) text_[length_ - 1] = ' ';
  }
  void grow(bool continues) {
    // Two characters and the terminator must fit in 32 bytes. The text stops growing at 30
    // characters, or 15 levels, and deeper devices are drawn at that same indent.
    if (length_ + 3 > sizeof text_) return;
    text_[length_++] = ' ';
    text_[length_++] = continues ? '|' : ' ';
    text_[length_] = 0;
  }

 private:
  char text_[32] = "";
  size_t length_ = 0;
};

// The branch is passed by value, so what one device changes reaches its own descendants but not
// its siblings.
void usb_show_tree_graph(const udevice *dev, Branch branch) {
  const usb_device *udev = usb_device_of(dev);
  printf(" %s", branch.text());
  if (usb_hub_is_root_hub(dev)) {
    printf(" ");
  } else {
    // The backspace moves onto the bar that ends the branch text, so "  |" turns into "  +-" on
    // the screen.
    printf("\b+-");
    if (device_is_last_sibling(dev)) branch.end_last();
  }
  printf("%d ", udev->devnum);
  // Must follow end_last, which edits the final character: after growing, that would be this
  // device's own line and not its parent's.
  branch.grow(continues_below(dev));
  printf(" %s (%s, %dmA)\n", usb_get_class_desc(udev->config.if_desc[0].desc.bInterfaceClass), speed_text(udev->speed),
         udev->config.desc.bMaxPower * 2);
  if (has_names(udev)) printf(" %s  %s %s %s\n", branch.text(), udev->mf, udev->prod, udev->serial);
  printf(" %s\n", branch.text());
  for (udevice &child : children(dev))
    if (is_usb_device(&child)) usb_show_tree_graph(&child, branch);
}

}  // namespace

void usb_display_device(usb_device *udev) {
  usb_display_desc(udev);
  usb_display_config(udev);
}

void usb_show_tree() {
  // The empty braces start each root hub with a fresh, empty Branch.
  for_each_root_hub([](const udevice *hub) { usb_show_tree_graph(hub, {}); });
}

void usb_show_all() { for_each_root_hub(usb_show_info); }

usb_device *usb_find_device(int number) {
  for (udevice &hub : devices(UCLASS_USB_HUB)) {
    if (!device_active(&hub)) continue;
    if (usb_device_of(&hub)->devnum == number + 1) return usb_device_of(&hub);
    // Only direct children are checked here. A device further down hangs from another hub, which
    // the outer loop reaches in its turn.
    for (udevice &child : children(&hub))
      if (device_active(&child) && usb_device_of(&child)->devnum == number + 1) return usb_device_of(&child);
  }
  return nullptr;
}

}  // namespace tarn
