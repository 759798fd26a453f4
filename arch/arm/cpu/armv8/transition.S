/* Switches to a lower exception level, to enter an operating system. x0 to x3 are passed on unchanged; x4 is the entry
   point, x5 is 1 for AArch64 and 0 for AArch32. If the current level is already low enough, this is a plain jump. In
   both cases, all exceptions are masked, because the entered code has no vectors for them yet. */

.macro load reg, value
	movz	\reg, #((\value) & 0xffff)
	movk	\reg, #(((\value) >> 16) & 0xffff), lsl #16
.endm

.section .text.transition, "ax"
.globl armv8_switch_to_el2
armv8_switch_to_el2:
	mrs	x6, CurrentEL
	cmp	x6, #(3 << 2)
	b.eq	1f
	msr	daifset, #15
	br	x4
1:	msr	cptr_el3, xzr
	mov	x6, #0x33ff
	msr	cptr_el2, x6
	msr	cntvoff_el2, xzr
	load	x6, 0x30c50830			/* MMU and caches off */
	msr	sctlr_el2, x6
	mov	x6, sp
	msr	sp_el2, x6
	mrs	x6, vbar_el3
	msr	vbar_el2, x6
	msr	elr_el3, x4
	cbz	x5, 2f
	mov	x6, #0x5b1
	mov	x7, #0x3c9
	b	3f
2:	mov	x6, #0x1b1
	mov	x7, #0x1da
3:	msr	scr_el3, x6
	msr	spsr_el3, x7
	eret

.globl armv8_switch_to_el1
armv8_switch_to_el1:
	mrs	x6, CurrentEL
	cmp	x6, #(2 << 2)
	b.eq	1f
	msr	daifset, #15
	br	x4
1:	mrs	x6, cnthctl_el2
	orr	x6, x6, #3
	msr	cnthctl_el2, x6
	msr	cntvoff_el2, xzr
	mrs	x6, midr_el1
	msr	vpidr_el2, x6
	mrs	x6, mpidr_el1
	msr	vmpidr_el2, x6
	mov	x6, #0x33ff
	msr	cptr_el2, x6
	msr	hstr_el2, xzr
	mov	x6, #(3 << 20)
	msr	cpacr_el1, x6
	load	x6, 0x00c50838			/* as after a reset: no CP15 barrier, WFI or WFE is trapped */
	cbz	x5, 2f
	orr	x6, x6, #(3 << 28)		/* in AArch32, these bits change the format of page tables */
2:	msr	sctlr_el1, x6
	mov	x6, sp
	msr	sp_el1, x6
	mrs	x6, vbar_el2
	msr	vbar_el1, x6
	msr	elr_el2, x4
	cbz	x5, 3f

	load	x6, 0xa0000000
	mrs	x7, id_aa64isar1_el1
	load	x8, 0xff000ff0			/* any of the pointer-authentication features */
	tst	x7, x8
	b.eq	2f
	orr	x6, x6, #(3 << 40)
2:	mov	x7, #0x3c5
	b	4f
3:	mov	x6, #0x20000000
	mov	x7, #0x1d3
4:	msr	hcr_el2, x6
	msr	spsr_el2, x7
	eret
