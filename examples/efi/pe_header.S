/* The headers of a UEFI program with one section, in which everything is addressed relative to the program counter. */

.section .pe_header, "a"
	.ascii	"MZ"
	.skip	58
	.long	nt_headers

.balign 8
nt_headers:
	.ascii	"PE\0\0"
	.short	0xaa64			/* 64-bit Arm */
	.short	1			/* sections */
	.long	0, 0, 0
	.short	section_table - optional_header
	.short	0x206			/* executable, no line numbers, no debug data */

optional_header:
	.short	0x20b			/* 64-bit form */
	.byte	0, 0
	.long	_section_size, 0, 0
	.long	efi_main, _section
	.quad	0			/* preferred address */
	.long	4096, 512		/* alignment in memory and in the file */
	.short	0, 0, 0, 0, 0, 0
	.long	0
	.long	_image_end, _section
	.long	0			/* checksum */
	.short	10, 0			/* application */
	.quad	0, 0, 0, 0
	.long	0
	.long	6			/* directories, all empty */
	.skip	6 * 8

section_table:
	.ascii	".text\0\0\0"
	.long	_section_size, _section, _section_size, _section
	.long	0, 0
	.short	0, 0
	.long	0xe0000020		/* code, readable and writable */
	.skip	64			/* loaders expect at least 248 bytes from "PE" on */
