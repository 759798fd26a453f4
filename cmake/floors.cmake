# The loader's folders from the ground up. Each uses only its own floor and those below it; tests/image/structure.py sees to it.
set(floors lib arch common env shell devicetree memory_map drivers board api fs net storage boot efi download cmd startup)
