/* Maintenance of whole caches, and functions that switch caches and the MMU off. They use only registers:
   with the caches off, anything pushed to the stack would later be overwritten by a dirty cache line. */

/* Walks every data or unified cache by set and way. x0: 0 clean and invalidate, 1 invalidate only. Uses x0 to x12. */
.section .text.cache, "ax"
.globl __asm_dcache_all
__asm_dcache_all:
	mov	x1, x0
	dsb	sy
	mrs	x10, clidr_el1
	ubfx	x11, x10, #24, #3		/* level of coherency */
	cbz	x11, 5f
	mov	x0, #0
1:	add	x12, x0, x0, lsl #1
	lsr	x12, x10, x12
	and	x12, x12, #7
	cmp	x12, #2				/* no data cache at this level */
	b.lt	4f
	lsl	x12, x0, #1
	msr	csselr_el1, x12
	isb
	mrs	x6, ccsidr_el1
	and	x2, x6, #7
	add	x2, x2, #4			/* log2 of the line size */
	ubfx	x3, x6, #3, #10			/* highest way */
	clz	w5, w3				/* the way number is in the topmost bits */
	cmp	w3, #0
	mov	w7, #31
	csel	w5, w7, w5, eq
	mov	w8, #1
	lsl	w8, w8, w5			/* step from one way to the next */
	lsl	w9, w3, w5
	orr	w9, w9, w12			/* highest way at this level */
	ubfx	x4, x6, #13, #15		/* highest set */
2:	lsl	w7, w4, w2
	orr	w7, w7, w9
	tbz	w1, #0, 6f
3:	dc	isw, x7
	subs	w7, w7, w8
	b.hs	3b
	b	7f
6:	dc	cisw, x7
	subs	w7, w7, w8
	b.hs	6b
7:	subs	x4, x4, #1
	b.ge	2b
4:	add	x0, x0, #1
	cmp	x0, x11
	b.lt	1b
	msr	csselr_el1, xzr
	dsb	sy
	isb
5:	ret

.globl __asm_invalidate_tlb_all
__asm_invalidate_tlb_all:
	mrs	x9, CurrentEL
	cmp	x9, #(3 << 2)
	b.eq	1f
	cmp	x9, #(2 << 2)
	b.eq	2f
	tlbi	vmalle1
	b	3f
1:	tlbi	alle3
	b	3f
2:	tlbi	alle2
3:	dsb	sy
	isb
	ret

.macro read_sctlr reg, scratch
	mrs	\scratch, CurrentEL
	cmp	\scratch, #(3 << 2)
	b.eq	11f
	cmp	\scratch, #(2 << 2)
	b.eq	12f
	mrs	\reg, sctlr_el1
	b	13f
11:	mrs	\reg, sctlr_el3
	b	13f
12:	mrs	\reg, sctlr_el2
13:
.endm

.macro write_sctlr reg, scratch
	mrs	\scratch, CurrentEL
	cmp	\scratch, #(3 << 2)
	b.eq	11f
	cmp	\scratch, #(2 << 2)
	b.eq	12f
	msr	sctlr_el1, \reg
	b	13f
11:	msr	sctlr_el3, \reg
	b	13f
12:	msr	sctlr_el2, \reg
13:	isb
.endm

/* Switches the cache and the MMU off, then writes everything back. */
.globl __asm_dcache_disable
__asm_dcache_disable:
	mov	x15, lr
	read_sctlr x14, x13
	mov	x13, #5
	bic	x14, x14, x13
	write_sctlr x14, x13
	mov	x0, #0
	bl	__asm_dcache_all
	bl	__asm_invalidate_tlb_all
	ret	x15

/* Changes the translation tables, with the MMU and the caches off meanwhile. x0: the new tables. */
.globl __asm_switch_ttbr
__asm_switch_ttbr:
	mov	x15, lr
	mov	x12, x0
	read_sctlr x14, x13
	mov	x11, #0x1005
	bic	x11, x14, x11
	write_sctlr x11, x13
	bl	__asm_invalidate_tlb_all
	mrs	x13, CurrentEL
	cmp	x13, #(3 << 2)
	b.eq	1f
	cmp	x13, #(2 << 2)
	b.eq	2f
	msr	ttbr0_el1, x12
	b	3f
1:	msr	ttbr0_el3, x12
	b	3f
2:	msr	ttbr0_el2, x12
3:	isb
	write_sctlr x14, x13
	ret	x15
