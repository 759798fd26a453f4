set(CMAKE_SYSTEM_NAME Generic)
set(CMAKE_SYSTEM_PROCESSOR aarch64)
set(CMAKE_CXX_COMPILER aarch64-linux-gnu-g++)
set(CMAKE_TRY_COMPILE_TARGET_TYPE STATIC_LIBRARY)

# Ignore compiler flags from the environment, such as a distribution's hardening: they are meant for native programs.
foreach(flags CPPFLAGS CXXFLAGS ASMFLAGS LDFLAGS)
  unset(ENV{${flags}})
endforeach()
