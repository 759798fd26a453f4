# The loader's layers, from the lowest up: each is a folder. A layer uses only itself and lower ones, which
# tests/image/structure.py checks.
set(layers lib arch common env shell devicetree memory_map drivers board api fs net storage boot efi download cmd startup)
