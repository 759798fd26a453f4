/* The vector table. Nothing runs below the loader's own level, so only exceptions from that level have an entry. Each
   entry saves a struct pt_regs on the stack, and ends in a crash dump. */

.macro vector handler
	.balign	128
	stp	x29, x30, [sp, #-16]!
	adr	x29, \handler
	b	take_exception
.endm

.section .text.vectors, "ax"
.balign 2048
.globl vectors
vectors:
	vector	do_bad_sync_entry
	vector	do_bad_irq_entry
	vector	do_bad_fiq_entry
	vector	do_bad_error_entry
	vector	do_sync_entry
	vector	do_irq_entry
	vector	do_fiq_entry
	vector	do_error_entry
	.balign	128

.irp name, do_bad_sync, do_bad_irq, do_bad_fiq, do_bad_error, do_sync, do_irq, do_fiq, do_error
\name\()_entry:
	b	\name
.endr

take_exception:
	stp	x27, x28, [sp, #-16]!
	stp	x25, x26, [sp, #-16]!
	stp	x23, x24, [sp, #-16]!
	stp	x21, x22, [sp, #-16]!
	stp	x19, x20, [sp, #-16]!
	stp	x17, x18, [sp, #-16]!
	stp	x15, x16, [sp, #-16]!
	stp	x13, x14, [sp, #-16]!
	stp	x11, x12, [sp, #-16]!
	stp	x9, x10, [sp, #-16]!
	stp	x7, x8, [sp, #-16]!
	stp	x5, x6, [sp, #-16]!
	stp	x3, x4, [sp, #-16]!
	stp	x1, x2, [sp, #-16]!
	mrs	x1, CurrentEL
	cmp	x1, #(3 << 2)
	b.eq	1f
	cmp	x1, #(2 << 2)
	b.eq	2f
	mrs	x1, esr_el1
	mrs	x2, elr_el1
	mrs	x3, spsr_el1
	b	3f
1:	mrs	x1, esr_el3
	mrs	x2, elr_el3
	mrs	x3, spsr_el3
	b	3f
2:	mrs	x1, esr_el2
	mrs	x2, elr_el2
	mrs	x3, spsr_el2
3:	stp	x1, x0, [sp, #-16]!
	stp	x3, x2, [sp, #-16]!
	mov	x0, sp
	br	x29
