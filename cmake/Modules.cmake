# The functions that the folders of src/ are declared with.
include(GoogleTest)

# Links a target with folders of src/ and packages of Dependencies.cmake. Only
# what was declared before can be used, which keeps the layers in order.
function(qm_use target scope)
  foreach(name IN LISTS ARGN)
    if(NOT TARGET ${name})
      message(FATAL_ERROR
        "${target} uses \"${name}\": neither a lower folder of src/ nor a package")
    endif()
    target_link_libraries(${target} ${scope} ${name})
  endforeach()
endfunction()

# qm_library(NAME SOURCES a.cpp ... [USES ...])
#
# The static library of the folder src/NAME. Its headers are included as
# "NAME/a.h", by itself and by those that name it in USES: each library has an
# include directory of its own that holds nothing but a link to its folder.
function(qm_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;USES")
  set(root ${CMAKE_BINARY_DIR}/include/${name})
  file(MAKE_DIRECTORY ${root})
  set(folder ${CMAKE_SOURCE_DIR}/src/${name})
  if(NOT EXISTS ${folder})
    set(folder ${CMAKE_CURRENT_SOURCE_DIR})
  endif()
  file(CREATE_LINK ${folder} ${root}/${name} SYMBOLIC)
  if(arg_SOURCES)
    add_library(${name} STATIC ${arg_SOURCES})
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} ${root})
  qm_use(${name} ${scope} ${arg_USES})
  if(QM_SANITIZE STREQUAL "thread")
    set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL ON)
  endif()
endfunction()

# qm_program(NAME SOURCES a.cpp ... [USES ...])
#
# A program of the installation, built into the top of the build directory.
function(qm_program name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;USES")
  add_executable(${name} ${arg_SOURCES})
  qm_use(${name} PRIVATE ${arg_USES} sanitizer_options)
  set_target_properties(${name} PROPERTIES
    RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
  set(optional "")
  if(QM_SANITIZE STREQUAL "thread")
    set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL ON)
    set(optional OPTIONAL)
  endif()
  install(TARGETS ${name} RUNTIME DESTINATION . ${optional})
endfunction()

# qm_test(NAME SOURCES a_test.cpp ... [USES ...] [THREADS] [COST seconds])
#
# NAME_test, the tests of the folder src/NAME with GoogleTest's main. Each test
# runs in a process of its own, several at a time. THREADS: they also run under
# ThreadSanitizer. COST: how long its slow ones take; those begin first, so that
# no long one is left at the end.
function(qm_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "THREADS" "COST" "SOURCES;USES")
  if(NOT BUILD_TESTING OR (QM_SANITIZE STREQUAL "thread" AND NOT arg_THREADS))
    return()
  endif()
  if(NOT arg_COST)
    set(arg_COST 1)
  endif()
  add_executable(${name}_test ${arg_SOURCES})
  if(TARGET ${name})
    qm_use(${name}_test PRIVATE ${name})
  endif()
  qm_use(${name}_test PRIVATE ${arg_USES} gtest sanitizer_options)
  gtest_discover_tests(${name}_test
    TEST_PREFIX ${name}.
    NO_PRETTY_VALUES
    DISCOVERY_MODE PRE_TEST
    DISCOVERY_TIMEOUT 60
    PROPERTIES COST ${arg_COST})
endfunction()

# What the sanitizers' run-time libraries ask every program for.
add_library(sanitizer_options OBJECT ${CMAKE_CURRENT_LIST_DIR}/sanitizer_options.cpp)
