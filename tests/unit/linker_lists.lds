/* The registration tables, for the natively compiled sources. */
SECTIONS { __q_tarn_list : { INCLUDE linker_lists.lds } }
INSERT AFTER .data;
