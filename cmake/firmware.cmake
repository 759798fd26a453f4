# The boot loader: q-tarn.elf with symbols, and q-tarn.bin, the raw image.
enable_language(ASM)

include(${CMAKE_SOURCE_DIR}/cmake/layers.cmake)
set(sources)
set(included)
foreach(folder ${layers})
  file(GLOB_RECURSE found CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp ${CMAKE_SOURCE_DIR}/${folder}/*.S)
  list(APPEND sources ${found})
  file(GLOB_RECURSE found CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.h ${CMAKE_SOURCE_DIR}/${folder}/*.lds)
  list(APPEND included ${found})
endforeach()

list(PREPEND CMAKE_CXX_COMPILER_LAUNCHER env TZ=UTC)  # for __TIME__ in the banner
add_executable(q-tarn ${sources})
set_target_properties(q-tarn PROPERTIES
  CXX_STANDARD 23 CXX_EXTENSIONS ON OUTPUT_NAME q-tarn.elf RUNTIME_OUTPUT_DIRECTORY ${QTARN_OUTPUT})
# Padding in front of functions and loops is left out to keep the image small.
target_compile_options(q-tarn PRIVATE
  -O2 -g -fpie -mstrict-align -ffixed-x18 -mno-outline-atomics -march=armv8-a+crc -fno-stack-protector
  -fno-align-functions -fno-align-loops -ffunction-sections -fdata-sections -fvisibility=hidden
  -fno-asynchronous-unwind-tables
  -Wall -Wextra -Wno-missing-field-initializers -Wno-unused-parameter -Wno-format
  -Werror=unused-result
  $<$<COMPILE_LANGUAGE:CXX>:-fno-exceptions -fno-rtti -fno-threadsafe-statics -fno-use-cxa-atexit>
  -U_FORTIFY_SOURCE -D__NO_CTYPE -ffile-prefix-map=${CMAKE_SOURCE_DIR}/= -ffile-prefix-map=../../=
  -ffile-prefix-map=${CMAKE_BINARY_DIR}=build/firmware
  "SHELL:-iquote ${CMAKE_SOURCE_DIR}")

# Run-time services stay in memory when the loader is gone. The compiler must not let them call or read anything outside
# their section, such as memcpy() or a jump table (see efi/runtime/section.h).
foreach(source ${sources})
  file(STRINGS ${source} runtime_code REGEX "^EFI_RUNTIME_CODE" LIMIT_COUNT 1)
  if(runtime_code)
    set_source_files_properties(${source} PROPERTIES
      COMPILE_OPTIONS "-fno-tree-loop-distribute-patterns;-fno-jump-tables")
  endif()
endforeach()

# The UEFI applications embedded in the image.
include(${CMAKE_SOURCE_DIR}/cmake/efi_applications.cmake)
set(applications)
foreach(name hello_world selftest_exit selftest_return selftest_exception)
  add_efi_application(${name} ${CMAKE_SOURCE_DIR}/examples/efi/${name}.cpp)
  list(APPEND applications ${efi_application_folder}/${name}.efi)
endforeach()
set_source_files_properties(${CMAKE_SOURCE_DIR}/efi/applications/embedded.S PROPERTIES
  COMPILE_OPTIONS "-I${efi_application_folder}" OBJECT_DEPENDS "${applications}")

# The banner shows the build time, so version.cpp is compiled again whenever anything else has changed.
set(others ${sources} ${included} ${applications})
list(REMOVE_ITEM others ${CMAKE_SOURCE_DIR}/lib/version.cpp)
set_source_files_properties(${CMAKE_SOURCE_DIR}/lib/version.cpp PROPERTIES OBJECT_DEPENDS "${others}")

# UEFI applications that only the tests use.
file(GLOB test_programs CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/efi_programs/*.cpp)
set(outputs)
foreach(source ${test_programs})
  cmake_path(GET source STEM name)
  add_efi_application(${name} ${source})
  list(APPEND outputs ${efi_application_folder}/${name}.efi)
endforeach()
add_custom_target(efi_test_programs ALL DEPENDS ${outputs})

# The versions of compiler and linker, for the "version" command.
foreach(tool CXX_COMPILER LINKER)
  execute_process(COMMAND ${CMAKE_${tool}} --version OUTPUT_VARIABLE text)
  string(REGEX MATCH "^[^\n]*" ${tool}_version "${text}")
endforeach()
set_source_files_properties(${CMAKE_SOURCE_DIR}/cmd/system/version.cpp PROPERTIES COMPILE_DEFINITIONS
  "QTARN_COMPILER=\"${CXX_COMPILER_version}\";QTARN_LINKER=\"${LINKER_version}\"")

set(script ${CMAKE_SOURCE_DIR}/arch/arm/cpu/armv8/q-tarn.lds)
set(libraries /usr/lib/aarch64-linux-gnu)
include(${CMAKE_SOURCE_DIR}/cmake/libfdt.cmake)
# The board has no Cortex-A53, and the workaround for it takes up to 4 KiB.
target_link_options(q-tarn PRIVATE -mno-fix-cortex-a53-843419
  -nostdlib -static-pie -Wl,--no-dynamic-linker -Wl,--gc-sections -Wl,-T,${script} -Wl,--build-id=none
  ${libfdt_replacements} -Wl,-z,norelro -Wl,-z,noseparate-code -Wl,--no-warn-rwx-segments -Wl,-Map=${QTARN_OUTPUT}/q-tarn.map
  -L${CMAKE_SOURCE_DIR}/arch/arm/cpu/armv8)
target_link_libraries(q-tarn PRIVATE
  ${libraries}/libfdt.a ${libraries}/libz.a ${libraries}/liblz4.a ${libraries}/liblzo2.a gcc)
set_target_properties(q-tarn PROPERTIES LINK_DEPENDS "${script};${CMAKE_SOURCE_DIR}/arch/arm/cpu/armv8/linker_lists.lds")

set(objects ${CMAKE_CURRENT_BINARY_DIR}/objects)
file(GENERATE OUTPUT ${objects} CONTENT "$<JOIN:$<TARGET_OBJECTS:q-tarn>,\n>\n${libraries}/libfdt.a\n")
add_custom_command(TARGET q-tarn POST_BUILD
  COMMAND ${CMAKE_SOURCE_DIR}/scripts/check_image ${QTARN_OUTPUT}/q-tarn.elf ${objects}
  COMMAND aarch64-linux-gnu-objcopy -O binary ${QTARN_OUTPUT}/q-tarn.elf ${QTARN_OUTPUT}/q-tarn.bin VERBATIM)

# An example of a standalone program, hello.bin.
add_executable(hello ${CMAKE_SOURCE_DIR}/examples/standalone/hello.cpp)
set(script ${CMAKE_SOURCE_DIR}/examples/standalone/standalone.lds)
get_target_property(options q-tarn COMPILE_OPTIONS)
target_compile_options(hello PRIVATE ${options} -mcmodel=tiny)
target_link_options(hello PRIVATE -nostdlib -static -Wl,-T,${script} -Wl,--build-id=none)
set_target_properties(hello PROPERTIES CXX_STANDARD 23 CXX_EXTENSIONS ON LINK_DEPENDS ${script})
add_custom_command(TARGET hello POST_BUILD
  COMMAND aarch64-linux-gnu-objcopy -O binary $<TARGET_FILE:hello> ${QTARN_OUTPUT}/hello.bin VERBATIM)
