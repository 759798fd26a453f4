/* Complete program files, as they would be stored on a disk. */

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
/* Padded to a fixed size: the self-test expects files of exactly this size, whichever compiler built them. */
embed __efi_selftest_exit, selftest_exit.efi, 12720
embed __efi_selftest_return, selftest_return.efi, 12720
embed __efi_selftest_exception, selftest_exception.efi, 12720
