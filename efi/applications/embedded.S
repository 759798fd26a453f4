/* Whole files of programs, as a disk would hold them. */

.macro embed name, file, size=0
.globl \name\()_begin, \name\()_end
.balign 8
\name\()_begin:
	.incbin "\file"
.if \size
	.org	\name\()_begin + \size
.endif
\name\()_end:
.endm

.section .rodata.efi_applications, "a"
.balign 4096
embed __efi_helloworld, hello_world.efi
/* The self-test serves them as files of this size, whatever a compiler makes of them. */
embed __efi_selftest_exit, selftest_exit.efi, 12720
embed __efi_selftest_return, selftest_return.efi, 12720
embed __efi_selftest_exception, selftest_exception.efi, 12720
