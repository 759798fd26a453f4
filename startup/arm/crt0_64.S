/* Sets up a stack and the early global data, runs the first initialisation list, relocates the program to the top of
   memory, and runs the second list there. */

.section .text.entry, "ax"
.globl _main
_main:
	mov	x0, #0x90000000
	mov	sp, x0
	bl	board_init_f_alloc_reserve
	mov	sp, x0
	mov	x18, x0
	bl	board_init_f_init_reserve
	mov	x0, #0
	bl	board_init_f

	sub	sp, sp, #32
	mov	x0, sp
	bl	relocation_layout
	ldp	x0, x1, [sp]			/* relocation address and offset */
	ldp	x2, x18, [sp, #16]		/* new stack and new global data */
	and	sp, x2, #~0xf
	mov	x3, x1
	adr	lr, relocation_return
	add	lr, lr, x3
	cbnz	x3, relocate_code
	ret

relocation_return:
	bl	c_runtime_cpu_setup

	adrp	x0, __bss_start
	add	x0, x0, :lo12:__bss_start
	adrp	x1, __bss_end
	add	x1, x1, :lo12:__bss_end
1:	cmp	x0, x1
	b.hs	2f
	str	xzr, [x0], #8
	b	1b
2:
	mov	x0, x18
	adr	x1, _start
	b	board_init_r
