// Calls into the secure firmware. They also serve a running operating system, through UEFI, so they must not call code
// outside this section.

.section .text.efi_runtime, "ax"

// Passes x0 to x7 on. The stack has the address where x0 to x3 are stored afterwards, then that of the quirk, or null.
.macro call_firmware instruction
	\instruction #0
	ldr	x4, [sp]
	stp	x0, x1, [x4]
	stp	x2, x3, [x4, #16]
	ldr	x4, [sp, #8]
	cbz	x4, 1f
	ldr	w9, [x4]
	cmp	w9, #1
	b.ne	1f
	str	x6, [x4, #8]
1:	ret
.endm

.globl __arm_smccc_smc
__arm_smccc_smc:
	call_firmware smc

.globl __arm_smccc_hvc
__arm_smccc_hvc:
	call_firmware hvc

.globl arm_smccc_1_2_smc
arm_smccc_1_2_smc:
	stp	x19, x30, [sp, #-16]!
	mov	x19, x0
	ldp	x2, x3, [x19, #16]
	ldp	x4, x5, [x19, #32]
	ldp	x6, x7, [x19, #48]
	ldp	x8, x9, [x19, #64]
	ldp	x10, x11, [x19, #80]
	ldp	x12, x13, [x19, #96]
	ldp	x14, x15, [x19, #112]
	ldp	x16, x17, [x19, #128]
	ldp	x0, x1, [x19]
	smc	#0
	stp	x0, x1, [x19]
	stp	x2, x3, [x19, #16]
	stp	x4, x5, [x19, #32]
	stp	x6, x7, [x19, #48]
	stp	x8, x9, [x19, #64]
	stp	x10, x11, [x19, #80]
	stp	x12, x13, [x19, #96]
	stp	x14, x15, [x19, #112]
	stp	x16, x17, [x19, #128]
	ldp	x19, x30, [sp], #16
	ret
