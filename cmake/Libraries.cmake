# The libraries from Debian. Each room names those that it uses.
find_package(Qt6 6.4 REQUIRED COMPONENTS Core Gui Widgets Network Svg Concurrent Test PrintSupport)
find_package(DCMTK REQUIRED)
find_package(SQLiteCpp REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(ZLIB REQUIRED)
find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
find_package(Cups REQUIRED)
find_package(JPEG REQUIRED)

find_package(PkgConfig REQUIRED)
pkg_check_modules(openjpeg REQUIRED IMPORTED_TARGET libopenjp2)
pkg_check_modules(poppler REQUIRED IMPORTED_TARGET poppler-qt6)
pkg_check_modules(libburn REQUIRED IMPORTED_TARGET libburn-1)
pkg_check_modules(sane REQUIRED IMPORTED_TARGET sane-backends)
pkg_check_modules(libav REQUIRED IMPORTED_TARGET libavformat libavcodec libavutil)
pkg_check_modules(libzip REQUIRED IMPORTED_TARGET libzip)
pkg_check_modules(libcurl REQUIRED IMPORTED_TARGET libcurl)
pkg_check_modules(gmime REQUIRED IMPORTED_TARGET gmime-3.0)
# gmime's flags mean nothing on 64 bits, and a source with other flags cannot use the precompiled headers.
set_property(TARGET PkgConfig::gmime PROPERTY INTERFACE_COMPILE_OPTIONS "")

find_path(TINYXML_INCLUDE_DIR tinyxml.h REQUIRED)
find_library(TINYXML_LIBRARY tinyxml REQUIRED)
add_library(tinyxml INTERFACE IMPORTED)
target_include_directories(tinyxml INTERFACE ${TINYXML_INCLUDE_DIR})
target_link_libraries(tinyxml INTERFACE ${TINYXML_LIBRARY})

# The name under which rooms link DCMTK, whose own configuration only lists library names.
add_library(dcmtk INTERFACE)
target_include_directories(dcmtk SYSTEM INTERFACE ${DCMTK_INCLUDE_DIRS})
target_link_libraries(dcmtk INTERFACE ${DCMTK_LIBRARIES} Threads::Threads)
