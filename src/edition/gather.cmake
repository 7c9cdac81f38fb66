# Puts beside the disc viewer all that it needs: modules, Qt's plugins, texts, and the libraries that they name, with
# their licences. Libraries that every desktop has (C library, display, graphics driver, fonts, printing) are left out:
# the machine's own ones fit each other, and are read faster.
get_filename_component(library ${program} DIRECTORY)
get_filename_component(folder ${library} DIRECTORY)
execute_process(COMMAND ${qmake} -query QT_INSTALL_PLUGINS OUTPUT_VARIABLE plugins OUTPUT_STRIP_TRAILING_WHITESPACE)

file(GLOB before ${library}/*)
list(REMOVE_ITEM before ${program})
file(REMOVE_RECURSE ${before} ${folder}/Defaults)
file(COPY ${toolkit} ${installation}/Library/libvendor.so ${installation}/Library/libpdfreader.so DESTINATION ${library})
foreach(plugin platforms/libqxcb.so platforms/libqoffscreen.so imageformats/libqjpeg.so imageformats/libqsvg.so
    iconengines/libqsvgicon.so xcbglintegrations/libqxcb-glx-integration.so printsupport/libcupsprintersupport.so)
  get_filename_component(kind ${plugin} DIRECTORY)
  if(EXISTS ${plugins}/${plugin})
    file(COPY ${plugins}/${plugin} DESTINATION ${library}/plugins/${kind})
  endif()
endforeach()
file(COPY ${installation}/Lang ${installation}/Styles DESTINATION ${folder})
file(COPY ${installation}/Defaults/Hangings ${installation}/Defaults/OverlayMapping.script DESTINATION ${folder}/Defaults)
file(GLOB dictionaries /usr/share/libdcmtk*/dicom.dic /usr/share/dcmtk*/dicom.dic)
list(GET dictionaries -1 dictionary)
file(COPY ${dictionary} DESTINATION ${library})

# Sets "libraries" to all that these modules and the viewer need.
macro(find_libraries)
  file(GET_RUNTIME_DEPENDENCIES EXECUTABLES ${program} LIBRARIES ${ARGN}
    RESOLVED_DEPENDENCIES_VAR libraries UNRESOLVED_DEPENDENCIES_VAR missing
    PRE_EXCLUDE_REGEXES "^ld-linux" "^lib(c|m|dl|rt|pthread|resolv|gcc_s|stdc\\+\\+|z)\\.so"
      "^lib(GL|EGL|GLX|GLdispatch|drm|gbm|X11|xcb|fontconfig|freetype|harfbuzz|g(lib|object|module|io)-2.0|dbus-1|ssl|crypto|cups)\\.so")
  if(missing)
    message(FATAL_ERROR "The disc viewer needs ${missing}")
  endif()
endmacro()

# The starter reads these files first, one after the other: a CD drive needs longer to find a place than to read 200 KB.
# A few large libraries are left out, since little of them is used.
set(first libtolvane.so plugins/platforms/libqxcb.so)
list(TRANSFORM first PREPEND ${library}/ OUTPUT_VARIABLE modules)
find_libraries(${modules})
foreach(file ${libraries})
  get_filename_component(name ${file} NAME)
  list(APPEND first ${name})
endforeach()
list(FILTER first EXCLUDE REGEX "^lib(icu|xml2|sqlite3|dcmimgle)")
list(SORT first)
list(JOIN first "\n" first)
file(WRITE ${library}/ReadFirst.txt "Viewer\n${first}\n")

file(GLOB_RECURSE modules ${library}/*.so)
find_libraries(${modules})
set(real)
foreach(file ${libraries})
  get_filename_component(name ${file} NAME)
  get_filename_component(path ${file} REALPATH)
  list(APPEND real ${path})
  file(COPY_FILE ${file} ${library}/${name})  # no links: a disc would hold the file twice
  file(RPATH_REMOVE FILE ${library}/${name})  # may name a folder that only this machine has
endforeach()

# Each line is like "package:amd64: /usr/lib/...". A library of no package gets no licence file.
execute_process(COMMAND dpkg-query -S ${real} ${dictionary} OUTPUT_VARIABLE owners ERROR_QUIET)
string(REGEX MATCHALL "[^\n]+" owners "${owners}")
foreach(owner ${owners})
  string(REGEX REPLACE ":.*" "" package "${owner}")
  set(licence /usr/share/doc/${package}/copyright)
  if(EXISTS ${licence} AND NOT EXISTS ${library}/Licences/${package}.txt)
    file(MAKE_DIRECTORY ${library}/Licences)
    file(COPY_FILE ${licence} ${library}/Licences/${package}.txt)
  endif()
endforeach()
