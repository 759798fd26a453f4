// Runs two instructions, changes the first one and runs them again, without invalidating the instruction cache.
	mov	x9, x30
	bl	1f
	adr	x1, 1f
	ldr	w2, 2f
	str	w2, [x1]
	bl	1f
	mov	w0, #0
	ret	x9
1:	mov	w0, #1
	ret
2:	mov	w0, #2
