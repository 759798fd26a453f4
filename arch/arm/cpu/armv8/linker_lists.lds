/* One table for each kind of record registered with LINKER_LIST_ENTRY, sorted by entry name. */
. = ALIGN(8);
q_tarn_list_driver_start = .;
KEEP(*(SORT(.q_tarn_list.driver.*)))
q_tarn_list_driver_end = .;
. = ALIGN(8);
q_tarn_list_uclass_driver_start = .;
KEEP(*(SORT(.q_tarn_list.uclass_driver.*)))
q_tarn_list_uclass_driver_end = .;
. = ALIGN(8);
q_tarn_list_driver_info_start = .;
KEEP(*(SORT(.q_tarn_list.driver_info.*)))
q_tarn_list_driver_info_end = .;
. = ALIGN(8);
q_tarn_list_cmd_start = .;
KEEP(*(SORT(.q_tarn_list.cmd.*)))
q_tarn_list_cmd_end = .;
. = ALIGN(8);
q_tarn_list_env_clbk_start = .;
KEEP(*(SORT(.q_tarn_list.env_clbk.*)))
q_tarn_list_env_clbk_end = .;
. = ALIGN(8);
q_tarn_list_env_driver_start = .;
KEEP(*(SORT(.q_tarn_list.env_driver.*)))
q_tarn_list_env_driver_end = .;
. = ALIGN(8);
q_tarn_list_evspy_info_start = .;
KEEP(*(SORT(.q_tarn_list.evspy_info.*)))
q_tarn_list_evspy_info_end = .;
. = ALIGN(8);
q_tarn_list_log_driver_start = .;
KEEP(*(SORT(.q_tarn_list.log_driver.*)))
q_tarn_list_log_driver_end = .;
. = ALIGN(8);
q_tarn_list_cryptos_start = .;
KEEP(*(SORT(.q_tarn_list.cryptos.*)))
q_tarn_list_cryptos_end = .;
. = ALIGN(8);
q_tarn_list_paddings_start = .;
KEEP(*(SORT(.q_tarn_list.paddings.*)))
q_tarn_list_paddings_end = .;
. = ALIGN(8);
q_tarn_list_pointer_format_start = .;
KEEP(*(SORT(.q_tarn_list.pointer_format.*)))
q_tarn_list_pointer_format_end = .;
. = ALIGN(8);
q_tarn_list_boot_os_start = .;
KEEP(*(SORT(.q_tarn_list.boot_os.*)))
q_tarn_list_boot_os_end = .;
. = ALIGN(8);
q_tarn_list_part_driver_start = .;
KEEP(*(SORT(.q_tarn_list.part_driver.*)))
q_tarn_list_part_driver_end = .;
. = ALIGN(8);
q_tarn_list_bootdev_hunter_start = .;
KEEP(*(SORT(.q_tarn_list.bootdev_hunter.*)))
q_tarn_list_bootdev_hunter_end = .;
. = ALIGN(8);
q_tarn_list_optee_service_start = .;
KEEP(*(SORT(.q_tarn_list.optee_service.*)))
q_tarn_list_optee_service_end = .;
. = ALIGN(8);
q_tarn_list_phy_driver_start = .;
KEEP(*(SORT(.q_tarn_list.phy_driver.*)))
q_tarn_list_phy_driver_end = .;
. = ALIGN(8);
q_tarn_list_g_dnl_bind_callbacks_start = .;
KEEP(*(SORT(.q_tarn_list.g_dnl_bind_callbacks.*)))
q_tarn_list_g_dnl_bind_callbacks_end = .;
. = ALIGN(8);
q_tarn_list_usb_driver_entry_start = .;
KEEP(*(SORT(.q_tarn_list.usb_driver_entry.*)))
q_tarn_list_usb_driver_entry_end = .;
. = ALIGN(8);
q_tarn_list_net_protocol_start = .;
KEEP(*(SORT(.q_tarn_list.net_protocol.*)))
q_tarn_list_net_protocol_end = .;
. = ALIGN(8);
q_tarn_list_efi_unit_test_start = .;
KEEP(*(SORT(.q_tarn_list.efi_unit_test.*)))
q_tarn_list_efi_unit_test_end = .;
. = ALIGN(8);
q_tarn_list_console_port_start = .;
KEEP(*(SORT(.q_tarn_list.console_port.*)))
q_tarn_list_console_port_end = .;
. = ALIGN(8);
q_tarn_list_console_finder_start = .;
KEEP(*(SORT(.q_tarn_list.console_finder.*)))
q_tarn_list_console_finder_end = .;
. = ALIGN(8);
q_tarn_list_reset_function_start = .;
KEEP(*(SORT(.q_tarn_list.reset_function.*)))
q_tarn_list_reset_function_end = .;
. = ALIGN(8);
q_tarn_list_log_classes_start = .;
KEEP(*(SORT(.q_tarn_list.log_classes.*)))
q_tarn_list_log_classes_end = .;
