// Switches MMU and caches off and enters the system at 0x98000000, without writing back the data cache.
	// Makes this program count as a part of the loader, not as an operating system: the simulated board recognises the
	// loader's code by its distance from the exception vectors.
	mov	x0, #0x91000000
	msr	vbar_el2, x0
	mrs	x0, sctlr_el2
	mov	x1, #0x1005
	bic	x0, x0, x1
	msr	sctlr_el2, x0
	isb
	mov	x1, #0x98000000
	br	x1
