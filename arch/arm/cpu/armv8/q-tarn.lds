/* The image: everything up to _end is loaded, and may be directly followed by a control device tree. Zero-initialised
   data begins at the same address, so nothing may write to it before relocation. */
OUTPUT_FORMAT("elf64-littleaarch64")
OUTPUT_ARCH(aarch64)
ENTRY(_start)

SECTIONS
{
  . = 0x89800000;
  __image_copy_start = .;
  .text : {
    *(.text.head)
    *(.text.entry)
    . = ALIGN(2048);
    *(.text.vectors)
  }

  /* Remains in use by operating systems that are started through UEFI, so it has pages of its own. */
  . = ALIGN(4096);
  .efi_runtime : {
    __efi_runtime_start = .;
    *(.text.efi_runtime*)
    *(.rodata.efi_runtime*)
    *(.data.efi_runtime*)
    . = ALIGN(4096);
    __efi_runtime_stop = .;
  }

  .text_rest : { *(.text .text.*) *(.plt .iplt) }
  . = ALIGN(8);
  .rodata : { *(.rodata .rodata.*) }
  . = ALIGN(8);
  .data : { *(.data .data.*) *(.got .got.plt) }

  . = ALIGN(8);
  __q_tarn_list : {
    INCLUDE linker_lists.lds
  }

  .init_array : { KEEP(*(.preinit_array* .init_array* .ctors*)) }
  ASSERT(SIZEOF(.init_array) == 0, "a static constructor: nothing would run it; make the object constinit")

  . = ALIGN(8);
  __image_copy_end = .;
  __rel_dyn_start = .;
  .rela.dyn : { *(.rela*) }
  __rel_dyn_end = .;
  _end = .;
  __bss_start = .;

  .bss : {
    *(.bss .bss.*) *(COMMON)
    . = ALIGN(8);
    __bss_end = .;
  }

  /DISCARD/ : { *(.interp) *(.dynsym) *(.dynstr) *(.hash) *(.gnu.hash) *(.dynamic) *(.eh_frame*) *(.note*) *(.gnu.version*) }
}
