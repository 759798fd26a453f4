// The module's order code, which tells what hardware is fitted, and the changes to device trees for missing hardware.
#pragma once

#include "lib/types.h"

// The bus that most peripherals are on in this board's device trees.
#define PERIPHERAL_BUS "/soc@0/bus@42080000"

namespace tarn {

class ModuleVariant {
 public:
  ModuleVariant(u32 a, u32 b) : a_{a}, b_{b} {}
  static ModuleVariant read();

  // The characters of the order code.
  char model() const { return code(a_, 0); }
  char crypto() const { return code(a_, 1); }
  char memory() const { return code(a_, 2); }
  char ethernet() const { return code(b_, 0); }
  char options() const { return code(b_, 1); }
  char sensor() const { return code(b_, 3); }

  bool has_switch() const { return model() != '1' && model() != '3' && model() != '5'; }
  bool has_gpu() const { return model() == '4' || model() == '5' || model() == '7'; }
  bool has_one_core() const { return model() == '0' || model() == '1'; }
  bool has_crypto() const { return crypto() == 'C' || crypto() == 'F'; }
  bool has_second_phy() const { return ethernet() != '0'; }
  bool has_usb3_instead_of_pcie() const { return options() == '1' || options() == '3'; }
  bool has_rtc() const { return options() != '2' && options() != '3'; }
  bool has_temperature_sensor() const { return sensor() != '0' && sensor() != '2'; }
  // Returns 0 if the size in the device tree is to be kept.
  u64 ram_size() const;

 private:
  static char code(u32 word, int index) { return char(word >> index * 8); }
  u32 a_, b_;
};

// Adapt a device tree to the module. Errors are ignored, but most are logged.
void fit_loader_tree(void *fdt, const ModuleVariant &variant);
void fit_os_tree(void *fdt, const ModuleVariant &variant);

// Steps of the functions above.
void remove_absent_hardware(void *fdt, const ModuleVariant &variant);
void disable_second_ethernet(void *fdt);
// Does nothing if the node doesn't exist. `message` is a format for the path, without its first slash, and the error.
void remove_node(void *fdt, const char *path, const char *message = "Cannot remove %s\n");
// Changes the cell at byte `offset` of a property. Does nothing if the property is too short.
void set_cell(void *fdt, const char *path, const char *property, int offset, u32 value);
void disable_node(void *fdt, const char *path);

}  // namespace tarn
