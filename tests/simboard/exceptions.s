// Causes each kind of exception that the simulated core delivers. For each, prints the syndrome, the offset of the
// instruction, and the fault address.
// Then waits three seconds, sleeps, and switches the board off.
	.global _start
_start:	ldr	x20, =0x400e0000
	mov	w1, #0x22c
	str	w1, [x20, #0x0c]
	mov	w1, #0xd
	str	w1, [x20]
	adr	x1, vectors
	mrs	x0, CurrentEL
	cmp	x0, #8
	b.eq	2f
	b.hi	3f
	msr	vbar_el1, x1
	b	4f
2:	msr	vbar_el2, x1
	b	4f
3:	msr	vbar_el3, x1
4:	isb

	ldr	x5, =0x50000000			// an address without device or memory
	nop
a:	ldr	x6, [x5, #16]!			// must leave x5 alone
	.global	undefined
undefined:
	.inst	0x00000000
	mov	x2, #2
b:	str	x6, [x5, x2, lsl #3]
c:	brk	#0x123
	ldp	q0, q1, [x20, #-32]		// a pair of registers, from another empty address
	add	x5, x20, #1
	ldr	w6, [x5, #0x1c]			// not aligned, in a peripheral
	adr	x5, _start
	stur	w6, [x5, #-3]			// unaligned in RAM, which is device memory while the MMU is off
	ldr	x0, =0x82001003			// a secure call, which may destroy x9
	mov	x1, #4
	mov	x2, #9
	mov	x9, #1
	smc	#0
	cmp	x9, #1
	cset	w0, eq
	bl	hex

	mrs	x10, cntpct_el0
	ldr	x11, =64000000 * 3
	add	x10, x10, x11
1:	mrs	x11, cntpct_el0
	cmp	x11, x10
	b.lo	1b
	wfi
	ldr	x0, =0x84000008
	hvc	#0
	b	.

hex:	mov	x9, #8
1:	ror	w0, w0, #28
	and	w3, w0, #15
	cmp	w3, #10
	add	w4, w3, #'0'
	add	w7, w3, #'a' - 10
	csel	w3, w4, w7, lo
	str	w3, [x20, #0x28]
	subs	x9, x9, #1
	b.ne	1b
	mov	w3, #' '
	str	w3, [x20, #0x28]
	ret

	.balign	2048
vectors:
	.space	0x200
	mov	x21, x30
	mrs	x0, CurrentEL
	cmp	x0, #8
	b.eq	2f
	b.hi	3f
	.macro	fetch level
	mrs	x22, esr_el\level
	mrs	x23, elr_el\level
	mrs	x24, far_el\level
	add	x25, x23, #4
	msr	elr_el\level, x25
	.endm
	fetch	1
	b	4f
2:	fetch	2
	b	4f
3:	fetch	3
4:	mov	w0, w22
	bl	hex
	adr	x0, _start
	sub	x0, x23, x0
	bl	hex
	mov	w0, w24
	bl	hex
	mov	w3, #'\n'
	str	w3, [x20, #0x28]
	mov	x30, x21
	eret
