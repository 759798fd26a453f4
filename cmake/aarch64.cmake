set(CMAKE_SYSTEM_NAME Generic)
set(CMAKE_SYSTEM_PROCESSOR aarch64)
set(CMAKE_CXX_COMPILER aarch64-linux-gnu-g++)
set(CMAKE_TRY_COMPILE_TARGET_TYPE STATIC_LIBRARY)

# The environment's flags are meant for programs of this machine, such as a distribution's hardening.
foreach(flags CPPFLAGS CXXFLAGS ASMFLAGS LDFLAGS)
  unset(ENV{${flags}})
endforeach()
