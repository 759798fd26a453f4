/* Keeps what the earlier boot stage hands over in registers. No stack exists yet, and zero-initialised data may still
   hold the device tree, so the value lives in initialised data. */

.section .text.entry, "ax"
.globl save_boot_params
save_boot_params:
	cmp	x0, #0
	csel	x0, x2, x0, eq
	adrp	x1, nt_fw_dtb
	add	x1, x1, :lo12:nt_fw_dtb
	str	x0, [x1]
	b	save_boot_params_ret
