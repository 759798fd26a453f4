/* Offsets in memory and in the file are the same. */
ENTRY(efi_main)
SECTIONS
{
  . = 0;
  .pe_header : { KEEP(*(.pe_header)) }
  . = ALIGN(4096);
  _section = .;
  .text : { *(.text*) *(.rodata*) *(.data*) *(.got*) *(.bss*) *(COMMON) . = ALIGN(512); }
  _image_end = .;
  _section_size = _image_end - _section;
  /DISCARD/ : { *(.comment) *(.note*) *(.eh_frame*) *(.dynamic) *(.hash) *(.gnu.hash) *(.dynsym) *(.dynstr) *(.interp) }
}
