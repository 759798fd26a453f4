/* The entry point comes first; everything is addressed relative to the program counter. */
ENTRY(start)
SECTIONS
{
	. = 0;
	.text : { *(.text.entry) *(.text*) *(.rodata*) *(.data*) }
	.bss : { *(.bss*) *(COMMON) }
	ASSERT(SIZEOF(.bss) == 0, "zero-initialised variables are not part of the program's file")
	/DISCARD/ : { *(.comment) *(.note*) *(.eh_frame*) }
}
