# Warnings for everything, a compiler cache and a fast linker where they are found.
add_compile_options(-Wall -Wextra)
# GCC 12 takes appending to a short std::string for a write past its end.
add_compile_options(-Wno-array-bounds -Wno-stringop-overflow)
if(CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
  if(WARNINGS_AS_ERRORS)
    add_compile_options(-Werror)
  endif()
else()
  # Newer versions have new warnings, which are no errors here. They take a precompiled header only with the flags that it
  # was compiled with, so programs get those of libraries.
  set(CMAKE_CXX_COMPILE_OPTIONS_PIE -fPIC)
endif()

# -O3 makes longer builds and no faster program here.
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")
set(CMAKE_C_FLAGS_RELEASE "-O2 -DNDEBUG")

# ccache needs both to take sources with a precompiled header: these words, and GCC's option that names the header.
find_program(CCACHE ccache)
if(CCACHE)
  set(launcher ${CMAKE_COMMAND} -E env
    CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
  add_compile_options(-fpch-preprocess)
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()
