# Run by cpack on what it has installed and is about to pack.

# The settings of an installation are no files of the package, or an update would write over them.
# It brings what they begin with, and postinst copies that.
file(GLOB_RECURSE settings "${CPACK_TEMPORARY_DIRECTORY}/global.conf"
  "${CPACK_TEMPORARY_DIRECTORY}/region.json")
foreach(file IN LISTS settings)
  file(RENAME "${file}" "${file}.new")
endforeach()

# The on-demand edition has a folder of its own.
file(GLOB_RECURSE on_demand "${CPACK_TEMPORARY_DIRECTORY}/*KIV")
file(REMOVE ${on_demand})
