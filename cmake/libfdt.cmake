#libfdt's functions that go through devicetree/fdt_check_header.cpp first.
set(libfdt_replacements fdt_check_full fdt_check_header fdt_move fdt_ro_probe_)
    list(TRANSFORM libfdt_replacements PREPEND "-Wl,--wrap=")
