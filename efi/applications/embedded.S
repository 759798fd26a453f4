/* Whole files of programs, as a disk would hold them. */

.macro embed name, file
.globl \name\()_begin, \name\()_end
.balign 4096
\name\()_begin:
	.incbin "\file"
\name\()_end:
.endm

.section .rodata.efi_applications, "a"
embed __efi_helloworld, hello_world.efi
