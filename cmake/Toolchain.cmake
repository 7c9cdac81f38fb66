# Warnings for everything, a compiler cache and a fast linker where they are found.
add_compile_options(-Wall -Wextra)
# GCC 12 takes appending to a short std::string for a write past its end.
add_compile_options(-Wno-array-bounds -Wno-stringop-overflow)
if(WARNINGS_AS_ERRORS)
  add_compile_options(-Werror)
endif()

# -O3 makes longer builds and no faster program here.
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")
set(CMAKE_C_FLAGS_RELEASE "-O2 -DNDEBUG")

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()
