# The functions of libfdt that lib/fdt_check_header.cpp and lib/fdt_walk.cpp replace.
set(libfdt_replacements
  fdt_check_header fdt_move fdt_ro_probe_
  fdt_check_node_offset_ fdt_check_prop_offset_ fdt_first_subnode fdt_next_node fdt_next_subnode fdt_next_tag
  fdt_node_offset_by_phandle fdt_parent_offset)
list(TRANSFORM libfdt_replacements PREPEND "-Wl,--wrap=")
