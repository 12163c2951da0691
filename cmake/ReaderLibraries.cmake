# What a reader library is built with: headers in their folders, under one directory of their own.
set(reader_headers export fynerrorhandler fynformat fynobject fynpackedbuffer fynresourcedictionary fyntextbuffer
                   qopath varint vykerror vykfilebuffer vykfileoffset vykreference vykstring vyktextfile w32file)
list(TRANSFORM reader_headers REPLACE "(.+)" "platform/\\1.h")
file(GLOB documents_headers RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS documents/framework/*.h)
list(APPEND reader_headers ${documents_headers} documents/components/fyncontainer.h
     documents/components/fynuniversalrecord.h)

foreach(header ${reader_headers})
  cmake_path(GET header PARENT_PATH folder)
  install(FILES ${header} DESTINATION include/fyn24b/${folder} COMPONENT readers)
endforeach()
install(FILES ${CMAKE_BINARY_DIR}/generated/resources/vyk.h DESTINATION include/fyn24b/resources
        COMPONENT readers)

# fyn_test_reader_library(<name> <source>): one that sees nothing but what is installed.
function(fyn_test_reader_library name source)
  set(installed ${CMAKE_BINARY_DIR}/installed)
  set(stamp ${installed}/${name}.stamp)
  add_custom_command(
    OUTPUT ${stamp}
    COMMAND ${CMAKE_COMMAND} --install ${CMAKE_BINARY_DIR} --component readers --prefix ${installed} > ${stamp}
    DEPENDS ${reader_headers} ${CMAKE_BINARY_DIR}/generated/resources/vyk.h)
  add_library(${name} MODULE ${source} ${stamp})
  set_target_properties(${name} PROPERTIES PREFIX "")
  target_include_directories(${name} PRIVATE ${installed}/include/fyn24b)
endfunction()
