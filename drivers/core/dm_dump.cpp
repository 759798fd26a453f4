// Console listings of devices, classes and drivers.
#include "drivers/core/dm_dump.h"

#include <span>

#include "arch/global_data.h"
#include "common/console/console.h"
#include "common/heap/owner.h"
#include "common/text/format.h"
#include "drivers/core/device.h"

namespace tarn {
namespace {

// One column of the tree drawing, linked to that of the parent device, up to the root's children.
struct Column {
  const Column *above;
  bool last_child;
};

void print_rule(int width) {
  while (width--) printf("-");
  printf("\n");
}

void print_ancestors(const Column *column) {
  if (!column) return;
  print_ancestors(column->above);
  puts(column->last_child ? "    " : "|   ");
}

void print_device(udevice *dev, const Column *column) {
  printf(" %-10.10s  %3d  [ %c ]   %-20.20s  ", dev_get_uclass_name(dev), dev_get_uclass_index(dev, nullptr),
         device_active(dev) ? '+' : ' ', dev->driver->name);
  if (column) {
    print_ancestors(column->above);
    puts(column->last_child ? "`-- " : "|-- ");
  }
  printf("%s\n", dev->name);
}

void print_tree(udevice *dev, const Column *column) {
  print_device(dev, column);
  for (udevice &child : children(dev)) {
    Column next{column, device_is_last_sibling(&child)};
    print_tree(&child, &next);
  }
}

// Returns the children, ordered by class, in the front part of the scratch space.
std::span<udevice *> sorted_children(udevice *dev, std::span<udevice *> scratch) {
  size_t count = 0;
  for (udevice &child : children(dev)) {
    size_t place = count++;
    for (; place && device_get_uclass_id(scratch[place - 1]) > device_get_uclass_id(&child); --place)
      scratch[place] = scratch[place - 1];
    scratch[place] = &child;
  }
  return scratch.first(count);
}

void print_sorted_tree(udevice *dev, const Column *column, std::span<udevice *> scratch) {
  print_device(dev, column);
  std::span<udevice *> sorted = sorted_children(dev, scratch);
  for (udevice *&child : sorted) {
    Column next{column, &child == &sorted.back()};
    print_sorted_tree(child, &next, scratch.subspan(sorted.size()));
  }
}

}  // namespace

void dm_dump_tree(bool sort) {
  udevice *root = gd->dm_root;
  if (!root) return;
  printf(" Class     Index  Probed  Driver                Name\n");
  print_rule(59);
  if (!sort) return print_tree(root, nullptr);

  int device_count, class_count;
  dm_get_stats(&device_count, &class_count);
  auto scratch = HeapPtr<udevice *>::zeroed(device_count);
  if (!scratch) {
    printf("(out of memory)\n");
    return;
  }
  print_sorted_tree(root, nullptr, {scratch.get(), size_t(device_count)});
}

void dm_dump_uclass() {
  for (int id = 0; id < UCLASS_COUNT; ++id) {
    uclass *uc;
    if (uclass_get(uclass_id(id), &uc)) continue;
    printf("uclass %d: %s\n", id, uc->uc_drv->name);
    int index = 0;
    for (udevice &dev : devices(uc)) {
      printf("%-3i %c %s @ %08lx", index++, device_active(&dev) ? '*' : ' ', dev.name, ulong(&dev));
      if (dev.seq_ != -1) printf(", seq %d", dev.seq_);
      printf("\n");
    }
    printf("\n");
  }
}

void dm_dump_driver_compat() {
  printf("Driver                Compatible\n");
  print_rule(32);
  for (const driver &drv : driver_entries()) {
    printf("%-20.20s", drv.name);
    const udevice_id *row = drv.of_match;
    if (row && row->compatible) printf("  %s", row++->compatible);
    printf("\n");
    for (; row && row->compatible; ++row) printf("%-20.20s  %s\n", "", row->compatible);
  }
}

void dm_dump_drivers() {
  printf("Driver                    uid uclass               Devices\n");
  print_rule(58);
  for (const driver &drv : driver_entries()) {
    uclass *uc;
    bool has_class = !uclass_get(drv.id, &uc);
    printf("%-25.25s %-3.3d %-20.20s ", drv.name, drv.id, has_class ? uc->uc_drv->name : "<no uclass>");
    if (!has_class) {
      printf("\n");
      continue;
    }
    bool found = false;
    for (udevice &dev : devices(uc)) {
      if (dev.driver != &drv) continue;
      if (found) printf("%-51.51s", "");
      printf("%-25.25s\n", dev.name);
      found = true;
    }
    if (!found) printf("<none>\n");
  }
}

void dm_dump_static_driver_info() {
  printf("Driver                    Address\n");
  print_rule(33);
  for (const driver_info &info : driver_info_entries()) printf("%-25.25s %p\n", info.name, info.plat);
}

}  // namespace tarn
