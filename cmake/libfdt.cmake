# libfdt functions whose calls the linker redirects to devicetree/fdt_check_header.cpp or fdt_walk.cpp. Without
# fdt_walk.cpp, starting the loader would take a third more instructions.
set(libfdt_replacements fdt_check_full fdt_check_header fdt_check_node_offset_ fdt_check_prop_offset_ fdt_move
  fdt_next_node fdt_next_tag fdt_ro_probe_)
list(TRANSFORM libfdt_replacements PREPEND "-Wl,--wrap=")
