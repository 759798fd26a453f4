/* The decoder comes as source with its package; this compiles it with the loader's own rules. */
#include <lzma/LzmaDec.c>
