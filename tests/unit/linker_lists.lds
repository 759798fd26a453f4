/* The registration tables of the natively compiled sources, and symbols that only the loader's image defines. */
SECTIONS { __q_tarn_list : { INCLUDE linker_lists.lds } }
INSERT AFTER .data;
PROVIDE(__image_copy_start = 0);
PROVIDE(__bss_end = 0);
PROVIDE(__efi_runtime_start = 0);
PROVIDE(__efi_runtime_stop = 0);
PROVIDE(__efi_helloworld_begin = 0);
PROVIDE(__efi_helloworld_end = 0);
PROVIDE(__efi_selftest_return_begin = 0);
PROVIDE(__efi_selftest_exit_begin = 0);
PROVIDE(__efi_selftest_exception_begin = 0);
