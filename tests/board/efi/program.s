// The smallest UEFI program that signing tools accept. It returns 42.
        .text
        .global _start
_start:
        .ascii  "MZ"
        .zero   58
        .word   headers - _start
headers:
        .ascii  "PE\0\0"
        .hword  0xaa64                          // for 64-bit Arm
        .hword  2                               // sections
        .word   0, 0, 0
        .hword  section_table - optional_header
        .hword  0x206                           // an executable without debugging data
optional_header:
        .hword  0x20b                           // PE32+
        .byte   2, 20
        .word   end - code                      // sizes of code, data and zeroed data
        .word   0, 0
        .word   code - _start                   // entry
        .word   code - _start
        .quad   0                               // preferred base
        .word   0x1000, 0x200                   // alignment in memory and in the file
        .hword  0, 0, 0, 0, 0, 0
        .word   0
        .word   end - _start                    // image size
        .word   code - _start                   // size of the headers
        .word   0
        .hword  10, 0                           // a UEFI application
        .quad   0, 0, 0, 0
        .word   0
        .word   6                               // directories: none is used
        .quad   0, 0, 0, 0, 0, 0
section_table:
        .ascii  ".text\0\0\0"
        .word   data - code, code - _start, data - code, code - _start
        .word   0, 0
        .hword  0, 0
        .word   0x60000020                      // code, executable, readable
        .ascii  ".data\0\0\0"
        .word   end - data, data - _start, end - data, data - _start
        .word   0, 0
        .hword  0, 0
        .word   0xc0000040                      // data, readable, writable

        .balign 0x1000
code:
        mov     x0, #42
        ret
        .balign 0x1000
data:
        .ascii  "data"
        .balign 0x200
end:
