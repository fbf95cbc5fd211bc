# qm_resources(TARGET LIST PICTURES a.svg ...)
#
# Compiles what LIST.gresource.xml names into the program. Its .ui files lie beside the list; each
# picture NAME.svg becomes NAME.png, at twice its size for sharp displays.
find_program(QM_RSVG_CONVERT rsvg-convert REQUIRED)
find_program(QM_COMPILE_RESOURCES glib-compile-resources REQUIRED)

function(qm_resources target list)
  cmake_parse_arguments(PARSE_ARGV 2 arg "" "" "PICTURES")
  set(pictures "")
  foreach(svg IN LISTS arg_PICTURES)
    cmake_path(GET svg STEM LAST_ONLY name)
    set(png ${CMAKE_CURRENT_BINARY_DIR}/${name}.png)
    add_custom_command(OUTPUT ${png}
      COMMAND ${QM_RSVG_CONVERT} --zoom 2 --output ${png} ${CMAKE_CURRENT_SOURCE_DIR}/${svg}
      DEPENDS ${svg} VERBATIM)
    list(APPEND pictures ${png})
  endforeach()
  file(GLOB descriptions ${CMAKE_CURRENT_SOURCE_DIR}/*.ui)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${list}.c)
  add_custom_command(OUTPUT ${source}
    COMMAND ${QM_COMPILE_RESOURCES} --generate-source --target=${source}
      --sourcedir=${CMAKE_CURRENT_SOURCE_DIR} --sourcedir=${CMAKE_CURRENT_BINARY_DIR}
      ${CMAKE_CURRENT_SOURCE_DIR}/${list}.gresource.xml
    DEPENDS ${list}.gresource.xml ${descriptions} ${pictures} VERBATIM)
  target_sources(${target} PRIVATE ${source})
endfunction()
