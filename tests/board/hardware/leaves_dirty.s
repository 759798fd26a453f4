// Switches MMU and caches off and enters the system at 0x98000000, without writing back what the data cache holds.
	mov	x0, #0x91000000 // exceptions come here: this is firmware, no system that has taken over
	msr	vbar_el2, x0
	mrs	x0, sctlr_el2
	mov	x1, #0x1005
	bic	x0, x0, x1
	msr	sctlr_el2, x0
	isb
	mov	x1, #0x98000000
	br	x1
