/* relocate_code(destination): copies the image, relocates the copy's pointers and returns into the copy: the caller has
   set the link register to an address there. Needs no stack. */

.section .text.entry, "ax"
.globl relocate_code
relocate_code:
	adrp	x1, __image_copy_start
	add	x1, x1, :lo12:__image_copy_start
	adrp	x2, __image_copy_end
	add	x2, x2, :lo12:__image_copy_end
	ldr	x9, [x1, #8]			/* the link address, which the image header contains */
	sub	x9, x0, x9
	mov	x3, x0
	/* Copies 64 bytes at a time. Any excess is from the relocation table, which the copy doesn't need. */
1:	ldp	x4, x5, [x1]
	ldp	x6, x7, [x1, #16]
	ldp	x10, x11, [x1, #32]
	ldp	x12, x13, [x1, #48]
	stp	x4, x5, [x3]
	stp	x6, x7, [x3, #16]
	stp	x10, x11, [x3, #32]
	stp	x12, x13, [x3, #48]
	add	x1, x1, #64
	add	x3, x3, #64
	cmp	x1, x2
	b.lo	1b

	adrp	x1, __rel_dyn_start
	add	x1, x1, :lo12:__rel_dyn_start
	adrp	x2, __rel_dyn_end
	add	x2, x2, :lo12:__rel_dyn_end
2:	cmp	x1, x2
	b.hs	4f
	ldp	x10, x11, [x1], #16
	ldr	x12, [x1], #8
	cmp	w11, #0x403			/* R_AARCH64_RELATIVE */
	b.ne	2b
	add	x12, x12, x9
	str	x12, [x10, x9]
	b	2b

	/* The copy was written through the data cache. It must be in memory before instructions are fetched from it,
	   because the MMU and the caches are switched off for a moment later. */
4:	mrs	x10, ctr_el0
	ubfx	x10, x10, #16, #4
	mov	x11, #4
	lsl	x10, x11, x10
	sub	x11, x10, #1
	bic	x0, x0, x11
5:	.rept	4				/* some excess lines do no harm */
	dc	civac, x0
	add	x0, x0, x10
	.endr
	cmp	x0, x3
	b.lo	5b
	dsb	sy
	ic	iallu
	dsb	sy
	isb
	ret
