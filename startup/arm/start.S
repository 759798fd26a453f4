/* The first code that runs: the image header and the set-up of the current exception level. */

.section .text.head, "ax"
.globl _start
_start:
	b	reset
	nop
_TEXT_BASE:				/* the link address, also in the relocated copy */
	.quad	0x89800000
	.quad	_end - _start
	.quad	__bss_start - _start
	.quad	__bss_end - _start
reset:
	b	save_boot_params

.globl save_boot_params_ret
save_boot_params_ret:
	adr	x0, vectors
	mrs	x1, CurrentEL
	cmp	x1, #(3 << 2)
	b.eq	at_el3
	cmp	x1, #(2 << 2)
	b.ne	at_el1
	mrs	x1, hcr_el2
	tbnz	x1, #34, at_el1			/* E2H: the EL1 registers are those of EL2 */

	orr	x1, x1, #0x20			/* route SErrors to EL2 */
	msr	hcr_el2, x1
	msr	vbar_el2, x0
	mov	x1, #0x33ff
	msr	cptr_el2, x1			/* don't trap floating point */
	b	level_ready
at_el3:
	msr	vbar_el3, x0
	mrs	x1, scr_el3
	orr	x1, x1, #0xf
	msr	scr_el3, x1
	msr	cptr_el3, xzr
	b	level_ready
at_el1:
	msr	vbar_el1, x0
	mov	x1, #(3 << 20)
	msr	cpacr_el1, x1
level_ready:
	isb
	msr	spsel, #1
	b	_main

/* A step of start-up. */
.globl unmask_serrors
unmask_serrors:
	msr	daifclr, #4
	mov	w0, #0
	ret

/* Sets the vector base of the current level to the table in the running copy of the image. */
.globl c_runtime_cpu_setup
c_runtime_cpu_setup:
	adr	x0, vectors
	mrs	x1, CurrentEL
	cmp	x1, #(3 << 2)
	b.eq	1f
	cmp	x1, #(2 << 2)
	b.ne	2f
	mrs	x1, hcr_el2
	tbnz	x1, #34, 2f
	msr	vbar_el2, x0
	b	3f
1:	msr	vbar_el3, x0
	b	3f
2:	msr	vbar_el1, x0
3:	isb
	ret
