# The Debian package: `cpack` in a build directory makes it, script/package calls that. One package
# holds both the program directory and what tells the system of it.

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_VERSION ${PROJECT_VERSION})  # by default without its fourth number
set(CPACK_PACKAGE_CONTACT "Quillmere")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "remote access to this computer's desktop")
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION net)
set(CPACK_SET_DESTDIR ON)  # the unit and the policies have places outside the program directory
set(CPACK_STRIP_FILES ON)

# Libraries are found in the programs; those that the installation brings are no package's.
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS_PRIVATE_DIRS ${CMAKE_BINARY_DIR} ${QM_DEPS}/celt)
# Programs that every service runs ...
set(CPACK_DEBIAN_PACKAGE_DEPENDS "ca-certificates, curl, dbus, passwd, procps, systemd")
# ... and what single features need: without it they say in the log what they miss.
set(recommended
  "fuse3 | fuse"                              # files dragged to and from the viewer
  cups-client printer-driver-cups-pdf         # printing at the viewer
  libva-drm2                                  # pictures encoded by the GPU
  polkitd psmisc sudo zip                     # settings and orders, and the accounts they need
  pulseaudio-utils x11-xserver-utils)         # sound, size of the screen
list(JOIN recommended ", " CPACK_DEBIAN_PACKAGE_RECOMMENDS)

set(CPACK_DEBIAN_PACKAGE_CONTROL_EXTRA
  ${CMAKE_SOURCE_DIR}/config/debian/postinst
  ${CMAKE_SOURCE_DIR}/config/debian/prerm
  ${CMAKE_SOURCE_DIR}/config/debian/postrm)
set(CPACK_DEBIAN_PACKAGE_CONTROL_STRICT_PERMISSION ON)
set(CPACK_PRE_BUILD_SCRIPTS ${CMAKE_SOURCE_DIR}/cmake/PackageContent.cmake)
include(CPack)
