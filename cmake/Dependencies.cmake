# What others made, under the names that USES takes:
#
#   boost     headers, Asio (compiled once, here), thread, url, filesystem
#   beast     Boost.Beast and Asio's TLS streams, with openssl
#   openssl   OpenSSL 3.5 from deps/
#   spdlog    with fmt        json      nlohmann-json      jwt       libjwt
#   gio       with glib       systemd
#   gtk       GTK 3           fuse      FUSE 2           zlib
#   xcb       with randr, shm, damage, xfixes, xtest, xkb, screensaver, keysyms, util …
#   xkbcommon with its x11 part
#   pulse     opus      cairo     yuv       x264
#   cups  va  nvenc     headers only: the libraries are loaded at run time, where there are any
#   celt      the codec from deps/
#   breakpad  the crash handler from deps/
#   gtest     GoogleTest and GoogleMock with main
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)

set(QM_DEPS ${CMAKE_SOURCE_DIR}/deps)
if(NOT EXISTS ${QM_DEPS}/openssl)
  message(FATAL_ERROR "deps/ is not complete: run script/setup")
endif()

# Libraries that a target could do without are not loaded with it.
add_link_options(-Wl,--as-needed)

# qm_package(NAME pkg-config modules ...)
function(qm_package name)
  pkg_check_modules(${name}_pc REQUIRED IMPORTED_TARGET ${ARGN})
  add_library(${name} INTERFACE)
  target_link_libraries(${name} INTERFACE PkgConfig::${name}_pc)
endfunction()

qm_package(jwt libjwt)
qm_package(gio gio-2.0 gio-unix-2.0)
qm_package(cairo cairo)
qm_package(systemd libsystemd)
qm_package(xcb xau xcb xcb-randr xcb-shm xcb-damage xcb-xfixes xcb-xtest xcb-xkb xcb-screensaver
  xcb-keysyms xcb-util xcb-image xcb-render xcb-xinput)
qm_package(xkbcommon xkbcommon xkbcommon-x11)
qm_package(pulse libpulse)
qm_package(x264 x264)
qm_package(opus opus)
qm_package(gtk gtk+-3.0)
qm_package(fuse fuse)
qm_package(zlib zlib)

# qm_headers(NAME pkg-config module): what is needed of a library that is loaded at run time.
function(qm_headers name module)
  pkg_check_modules(${name}_pc REQUIRED ${module})
  add_library(${name} INTERFACE)
  target_include_directories(${name} SYSTEM INTERFACE ${${name}_pc_INCLUDE_DIRS})
endfunction()
qm_headers(va libva)
qm_headers(nvenc ffnvcodec)
add_library(cups INTERFACE) # in the compiler's own path, and without a pkg-config file

add_library(yuv INTERFACE)
target_link_libraries(yuv INTERFACE -lyuv) # plain "yuv" would name the target itself

find_package(nlohmann_json REQUIRED)
add_library(json INTERFACE)
target_link_libraries(json INTERFACE nlohmann_json::nlohmann_json)

find_package(spdlog REQUIRED) # itself defines the target "spdlog::spdlog"
add_library(spdlog INTERFACE)
target_link_libraries(spdlog INTERFACE spdlog::spdlog)

find_package(GTest REQUIRED)
add_library(gtest INTERFACE)
target_link_libraries(gtest INTERFACE GTest::gmock_main GTest::gmock GTest::gtest)

# The system's OpenSSL 3.0 may come into the same process with another library.
# Nothing of ours is exported, so that each keeps its own.
add_library(openssl INTERFACE)
target_include_directories(openssl SYSTEM INTERFACE ${QM_DEPS}/openssl/include)
target_link_libraries(openssl INTERFACE
  openssl_compat ${QM_DEPS}/openssl/lib/libssl.a ${QM_DEPS}/openssl/lib/libcrypto.a
  z zstd ${CMAKE_DL_LIBS} Threads::Threads)
target_link_options(openssl INTERFACE -Wl,--exclude-libs,ALL)
add_library(openssl_compat STATIC ${CMAKE_CURRENT_LIST_DIR}/openssl_compat.cpp)

# Asio and Beast are large headers: compiled once instead of in every file.
find_package(Boost 1.81 REQUIRED CONFIG
  COMPONENTS headers thread url filesystem)
add_library(boost STATIC ${CMAKE_CURRENT_LIST_DIR}/boost_asio.cpp)
target_compile_definitions(boost PUBLIC BOOST_ASIO_SEPARATE_COMPILATION
  BOOST_ASIO_NO_DEPRECATED)
target_link_libraries(boost PUBLIC Boost::headers Boost::thread Boost::url
  Boost::filesystem Threads::Threads)
add_library(beast STATIC ${CMAKE_CURRENT_LIST_DIR}/boost_beast.cpp)
target_compile_definitions(beast PUBLIC BOOST_BEAST_SEPARATE_COMPILATION)
target_link_libraries(beast PUBLIC boost openssl)

add_library(celt INTERFACE)
target_link_libraries(celt INTERFACE ${QM_DEPS}/celt/libcelt0.so.0)

add_library(breakpad INTERFACE)
target_include_directories(breakpad SYSTEM INTERFACE ${QM_DEPS}/breakpad/include)
target_link_libraries(breakpad INTERFACE
  ${QM_DEPS}/breakpad/lib/libbreakpad_client.a Threads::Threads)
