// A UEFI program that prints its load options and paths, and what the firmware offers.
#include "efi/api/boot_services.h"
#include "efi/api/console.h"
#include "efi/api/device_path.h"
#include "efi/api/image.h"
#include "efi/api/system_table.h"

using namespace tarn;

namespace {

// Everything is called through the system table; there is no library.
class Application {
 public:
  Application(efi_handle_t image, efi_system_table *system) : image_{image}, system_{system}, boot_{system->boottime} {}

  efi_status_t run() {
    print(u"Hello, world!\r\n");
    print_version();
    print_tables();
    efi_loaded_image *loaded;
    if (!open(image_, efi_guid_loaded_image, &loaded)) return fail(u"Cannot open loaded image protocol");
    print(u"Load options: ");
    // The size only tells whether there are options; the text itself must end with a zero
    // character, as print passes no length.
    print(loaded->load_options_size ? static_cast<const char16_t *>(loaded->load_options) : u"<none>");
    print(u"\r\n");
    return print_paths(*loaded);
  }

 private:
  void print(const char16_t *text) { system_->con_out->output_string(system_->con_out, text); }
  // Returns the status so that a caller can print and leave in one statement; the firmware's own
  // error code is dropped.
  efi_status_t fail(const char16_t *message) {
    print(message);
    print(u"\r\n");
    return EFI_NOT_FOUND;
  }

  // Opened with GET_PROTOCOL, an interface needs no matching close. *interface may be used only
  // after a true result.
  template <class Interface>
  bool open(efi_handle_t handle, const efi_guid_t &protocol, Interface **interface) {
    return boot_->open_protocol(handle, &protocol, reinterpret_cast<void **>(interface), image_, nullptr,
                                EFI_OPEN_PROTOCOL_GET_PROTOCOL) == EFI_SUCCESS;
  }

  void print_number(u32 number) {
    // Ten digits are enough for 4294967295, and one more place holds the zero. The digits are
    // produced from the last to the first, so they fill the buffer backwards.
    char16_t digits[11], *first = digits + 10;
    *first = 0;
    // The body runs before the test, so that 0 is printed as "0".
    do *--first = char16_t('0' + number % 10);
    while (number /= 10);
    print(first);
  }

  // The minor version is in tenths: 2.3.1 is stored as 2 and 31.
  void print_version() {
    u32 major = system_->hdr.revision >> 16, minor = system_->hdr.revision & 0xffff;
    print(u"Running on UEFI ");
    print_number(major);
    print(u".");
    print_number(minor / 10);
    // A last digit of 0 is left out: a minor version of 70 prints as 2.7, while 31 prints as
    // 2.3.1.
    if (minor % 10) {
      print(u".");
      print_number(minor % 10);
    }
    print(u"\r\n");
  }

  static bool equal(const efi_guid_t &a, const efi_guid_t &b) {
    for (int i = 0; i < 16; ++i) {
      if (a.b[i] != b.b[i]) return false;
    }
    return true;
  }

  void print_tables() {
    for (size_t i = 0; i < system_->nr_tables; ++i) {
      const efi_guid_t &guid = system_->tables[i].guid;
      if (equal(guid, efi_guid_fdt)) print(u"Have device tree\r\n");
      if (equal(guid, efi_guid_acpi_20)) print(u"Have ACPI 2.0 table\r\n");
      if (equal(guid, efi_guid_smbios)) print(u"Have SMBIOS table\r\n");
    }
  }

  // A missing path is not an error here. The converted text comes from the firmware's pool and
  // belongs to the caller, so it is freed once it has been printed.
  efi_status_t print_path(const char16_t *title, efi_device_path *path, efi_device_path_to_text_protocol &to_text) {
    print(title);
    if (!path) {
      print(u"<none>\r\n");
      return EFI_SUCCESS;
    }
    char16_t *text = to_text.convert_device_path_to_text(path, true, false);
    if (!text) return fail(u"Cannot convert device path to text");
    print(text);
    print(u"\r\n");
    return boot_->free_pool(text) == EFI_SUCCESS ? EFI_SUCCESS : fail(u"Cannot free pool memory");
  }

  efi_status_t print_paths(const efi_loaded_image &loaded) {
    efi_device_path_to_text_protocol *to_text;
    if (boot_->locate_protocol(&efi_guid_device_path_to_text_protocol, nullptr, reinterpret_cast<void **>(&to_text)) !=
        EFI_SUCCESS)
      return fail(u"Cannot open device path to text protocol");
    // EFI_SUCCESS is 0, so any other status ends the program with the message already printed.
    if (efi_status_t status = print_path(u"File path: ", loaded.file_path, *to_text)) return status;
    if (!loaded.device_handle) return fail(u"Missing device handle");
    efi_device_path *device;
    // The file path above covers only the part on the device; the path of the device itself is
    // found on its own handle.
    if (!open(loaded.device_handle, efi_guid_device_path, &device))
      return fail(u"Missing device path for device handle");
    return print_path(u"Boot device: ", device, *to_text);
  }

  efi_handle_t image_;
  efi_system_table *system_;
  efi_boot_services *boot_;
};

}  // namespace

// The status returned here goes back to whoever started the image.
extern "C" efi_status_t efi_main(efi_handle_t image, efi_system_table *system) {
  return Application{image, system}.run();
}
