# What a reader library is built with: the headers of all that is exported, and what these include, in their
# folders under one directory of their own.
set(reader_headers platform/fynpackedbuffer.h platform/fynresourcedictionary.h platform/varint.h
                   documents/components/fyndatabaseinfo.h)
file(GLOB headers RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS platform/*.h storage/*.h
     documents/framework/*.h documents/components/*.h)
foreach(header ${headers})
  file(STRINGS ${header} exported REGEX FYN_EXPORT LIMIT_COUNT 1)
  if(exported)
    list(APPEND reader_headers ${header})
  endif()
endforeach()

foreach(header ${reader_headers})
  cmake_path(GET header PARENT_PATH folder)
  install(FILES ${header} DESTINATION include/fyn24b/${folder} COMPONENT headers)
endforeach()
install(FILES ${CMAKE_BINARY_DIR}/generated/resources/vyk.h DESTINATION include/fyn24b/resources
        COMPONENT headers)
install(FILES engine/api/fyn24b.h TYPE INCLUDE COMPONENT headers)

set(installed ${CMAKE_BINARY_DIR}/installed)
add_custom_command(
  OUTPUT ${installed}/stamp
  COMMAND ${CMAKE_COMMAND} --install ${CMAKE_BINARY_DIR} --component headers --prefix ${installed}
          > ${installed}/stamp
  DEPENDS ${reader_headers} engine/api/fyn24b.h ${CMAKE_BINARY_DIR}/generated/resources/vyk.h)
string(REGEX REPLACE "([^;]+);?" "#include \"\\1\"\n" every_header "${reader_headers}")
file(CONFIGURE OUTPUT ${installed}/every_header.cpp CONTENT "${every_header}")

# fyn_test_reader_library(<name> <source>...): one that sees nothing but what is installed.
function(fyn_test_reader_library name)
  add_library(${name} MODULE ${ARGN})
  set_source_files_properties(${ARGN} PROPERTIES OBJECT_DEPENDS ${installed}/stamp)
  set_target_properties(${name} PROPERTIES PREFIX "")
  target_include_directories(${name} PRIVATE ${installed}/include ${installed}/include/fyn24b)
endfunction()
