/* u64 foreign_call(function, a0 .. a6): calls the function, then restores the reserved register x18. */

.section .text.foreign_call, "ax"
.globl foreign_call
foreign_call:
	stp	x29, x30, [sp, #-32]!
	mov	x29, sp
	str	x18, [sp, #16]
	mov	x8, x0
	mov	x0, x1
	mov	x1, x2
	mov	x2, x3
	mov	x3, x4
	mov	x4, x5
	mov	x5, x6
	mov	x6, x7
	blr	x8
	ldr	x18, [sp, #16]
	ldp	x29, x30, [sp], #32
	ret
