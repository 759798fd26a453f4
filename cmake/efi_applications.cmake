# Programs for UEFI: NAME.cpp becomes NAME.efi in the build folder.
set(efi_application_folder ${CMAKE_CURRENT_BINARY_DIR}/efi_applications)

function(add_efi_application name source)
  set(folder ${CMAKE_SOURCE_DIR}/examples/efi)
  add_executable(${name} ${source} ${folder}/pe_header.S)
  target_compile_options(${name} PRIVATE
    -O2 -ffreestanding -fno-builtin -mcmodel=tiny -mstrict-align -fno-stack-protector -fno-tree-loop-distribute-patterns
    -fno-jump-tables -Wall -Wextra -Wno-missing-field-initializers
    $<$<COMPILE_LANGUAGE:CXX>:-fno-exceptions -fno-rtti -fno-threadsafe-statics>
    -ffile-prefix-map=${CMAKE_SOURCE_DIR}/= "SHELL:-iquote ${CMAKE_SOURCE_DIR}")
  target_link_options(${name} PRIVATE -nostdlib -static -Wl,-T,${folder}/application.lds -Wl,--build-id=none
    -Wl,--no-warn-rwx-segments)
  set_target_properties(${name} PROPERTIES CXX_STANDARD 23 CXX_EXTENSIONS ON LINK_DEPENDS ${folder}/application.lds)
  add_custom_command(OUTPUT ${efi_application_folder}/${name}.efi
    COMMAND ${CMAKE_COMMAND} -E make_directory ${efi_application_folder}
    COMMAND aarch64-linux-gnu-objcopy -O binary $<TARGET_FILE:${name}> ${efi_application_folder}/${name}.efi
    DEPENDS ${name} VERBATIM)
endfunction()
