# Puts beside the disc viewer all that it needs: modules, Qt's plugins, texts, and the libraries that they name.
# What belongs to the machine (C library, display, graphics driver) stays that of the machine.
get_filename_component(folder ${program} DIRECTORY)
execute_process(COMMAND ${qmake} -query QT_INSTALL_PLUGINS OUTPUT_VARIABLE plugins OUTPUT_STRIP_TRAILING_WHITESPACE)

file(REMOVE_RECURSE ${folder}/Library ${folder}/Defaults)
foreach(module tolvane vendor)
  file(COPY ${installation}/Library/lib${module}.so DESTINATION ${folder}/Library)
endforeach()
foreach(plugin platforms/libqxcb.so platforms/libqoffscreen.so imageformats/libqjpeg.so imageformats/libqsvg.so
    iconengines/libqsvgicon.so xcbglintegrations/libqxcb-glx-integration.so)
  get_filename_component(kind ${plugin} DIRECTORY)
  if(EXISTS ${plugins}/${plugin})
    file(COPY ${plugins}/${plugin} DESTINATION ${folder}/Library/plugins/${kind})
  endif()
endforeach()
file(COPY ${installation}/Lang ${installation}/Styles DESTINATION ${folder})
file(COPY ${installation}/Defaults/Hangings ${installation}/Defaults/OverlayMapping.script DESTINATION ${folder}/Defaults)

file(GLOB_RECURSE modules ${folder}/Library/*.so)
file(GET_RUNTIME_DEPENDENCIES EXECUTABLES ${program} LIBRARIES ${modules}
  RESOLVED_DEPENDENCIES_VAR libraries UNRESOLVED_DEPENDENCIES_VAR missing
  PRE_EXCLUDE_REGEXES "^ld-linux" "^lib(c|m|dl|rt|pthread|resolv|gcc_s|stdc\\+\\+)\\.so"
    "^lib(GL|EGL|GLX|OpenGL|GLdispatch|drm|gbm|X11|xcb|fontconfig|freetype)\\.so")
if(missing)
  message(FATAL_ERROR "The disc viewer needs ${missing}")
endif()
foreach(library ${libraries})
  get_filename_component(name ${library} NAME)
  file(COPY_FILE ${library} ${folder}/Library/${name})  # no links: a disc would hold the file twice
endforeach()
