/* Saves the address of the device tree, which the earlier boot stage passes in x0 or x2. There is no stack yet, and the
   tree itself may be where zero-initialised data begins, so the address is stored in initialised data. */

.section .text.entry, "ax"
.globl save_boot_params
save_boot_params:
	cmp	x0, #0
	csel	x0, x2, x0, eq
	adrp	x1, nt_fw_dtb
	add	x1, x1, :lo12:nt_fw_dtb
	str	x0, [x1]
	b	save_boot_params_ret
