# Compiler settings that hold for the program, every module and every test.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
# The language server clangd reads these commands, so editors understand the code once the release preset is
# built. It has to be clangd-16: the default version of Debian 12 is too old for C++20. See .clangd.
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# Only what is marked crosses a module's border.
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)

# Some of it runs as root or reads what strangers send: overruns end a program instead of steering it.
set(CMAKE_CXX_FLAGS_RELEASE "-O3 -DNDEBUG -fstack-protector-strong -U_FORTIFY_SOURCE -D_FORTIFY_SOURCE=2")
add_link_options($<$<CONFIG:Release>:-Wl,-z,relro,-z,now>)
# Don't let the compiler merge multiplications with additions. On ARM64, it would do so everywhere, and merged
# operations round differently, so some gray levels would differ from those on x86-64.
add_compile_options(-ffp-contract=off)
add_compile_options(-Wall -Wextra)
# Warnings are errors with the compiler of Debian 12 for x86-64, which CI uses. Later compilers, and compilers for
# other processors, report more warnings, and some of these are wrong.
if(CMAKE_CXX_COMPILER_VERSION VERSION_GREATER_EQUAL 13 OR NOT CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
  set(CMAKE_COMPILE_WARNING_AS_ERROR OFF)
endif()

# Log records and exceptions name source files by their path below the project's folder.
# A ccache with a base_dir hands the compiler paths relative to the build folder.
file(RELATIVE_PATH SOURCE_FROM_BUILD ${CMAKE_BINARY_DIR} ${CMAKE_SOURCE_DIR})
add_compile_options(-fmacro-prefix-map=${CMAKE_SOURCE_DIR}/= -fmacro-prefix-map=${SOURCE_FROM_BUILD}=)

include_directories(${CMAKE_SOURCE_DIR})

set(OSTREL_SANITIZE "" CACHE STRING "Sanitizers for the whole build, as for -fsanitize=")
if(OSTREL_SANITIZE)
  add_compile_options(-fsanitize=${OSTREL_SANITIZE} -fno-omit-frame-pointer -fno-sanitize-recover=undefined)
  add_link_options(-fsanitize=${OSTREL_SANITIZE})
  # The compiler warns wrongly about the code that it adds.
  set(CMAKE_COMPILE_WARNING_AS_ERROR OFF)
  # Recycled storage would hide overruns and use after release.
  add_compile_definitions(OSTREL_NO_RECYCLING)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
