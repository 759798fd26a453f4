// Used instead of an arm64 kernel: prints how it was entered, then switches the board off.
        .set    uart, 0x400e0000
        .set    uart_status, 0x1c
        .set    uart_data, 0x28

        .global _start
_start: b       entered
        .word   0
        .quad   0                       // offset above a 2 MiB boundary
        .quad   0x10000                 // memory needed
        .quad   0xa                     // may run anywhere in RAM
        .quad   0, 0, 0
        .ascii  "ARM\x64"
        .word   0

entered:
        mov     x19, x0
        mov     x20, x1
        mov     x21, x2
        mov     x22, x3
        ldr     x28, =uart
        adr     x0, _start
        bl      print
        mrs     x0, CurrentEL
        lsr     x0, x0, #2
        bl      print
        mov     x0, x19
        bl      print
        mov     x0, x20
        bl      print
        mov     x0, x21
        bl      print
        mov     x0, x22
        bl      print
        mrs     x0, CurrentEL
        cmp     x0, #8
        b.ne    1f
        mrs     x0, sctlr_el2
        b       2f
1:      mrs     x0, sctlr_el1
2:      bl      print
        ldr     w0, [x19]
        rev     w0, w0
        bl      print
        mrs     x0, daif
        bl      print
        mov     w1, #'\n'
        bl      put
        ldr     x0, =0x84000008         // switch off
        smc     #0
        b       .

// Prints x0 as 16 digits and a space.
print:  mov     x10, x30
        mov     x11, #16
3:      ror     x0, x0, #60
        and     x1, x0, #15
        cmp     x1, #10
        add     x2, x1, #'0'
        add     x1, x1, #'a' - 10
        csel    x1, x2, x1, lo
        bl      put
        subs    x11, x11, #1
        b.ne    3b
        mov     w1, #' '
        bl      put
        ret     x10

put:    ldr     w12, [x28, #uart_status]
        tbz     w12, #7, put            // wait for the transmitter
        str     w1, [x28, #uart_data]
        ret
        .ltorg
