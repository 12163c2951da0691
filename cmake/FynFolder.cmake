# One folder of the engine is one static library `fyn_<folder>` and one test binary `fyn_<folder>_test`.

find_package(GTest REQUIRED)
include(GoogleTest)

# fyn_folder(<path> DEPENDS <folder>...)
#
# Builds <path>/*.cpp; the files that end in _test.cpp or _test.c go into the test binary. Headers are
# included by their path from the top ("platform/vykstring.h"). The include directory that a folder hands on
# holds nothing but links to its own headers, so a header of a folder that is not named under DEPENDS cannot
# be found. Tests find what is installed with the library in FYN_RESOURCES.
function(fyn_folder path)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "DEPENDS")
  string(REPLACE "/" "_" name ${path})
  foreach(folder ${arg_DEPENDS})
    list(APPEND below ${fyn_below_${folder}} ${folder})
  endforeach()
  list(REMOVE_DUPLICATES below)
  set(fyn_below_${path} ${below} PARENT_SCOPE)
  file(GLOB sources CONFIGURE_DEPENDS ${path}/*.cpp ${path}/*.c)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_test\\.c(pp)?$")
  list(FILTER tests INCLUDE REGEX "_test\\.c(pp)?$")

  set(include_root ${CMAKE_BINARY_DIR}/headers/${name})
  file(MAKE_DIRECTORY ${include_root}/${path})
  file(GLOB headers RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS ${path}/*.h ${path}/testing)
  foreach(header ${headers})
    file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR}/${header} ${include_root}/${header} SYMBOLIC)
  endforeach()

  add_library(fyn_${name} STATIC ${sources})
  target_include_directories(fyn_${name} PUBLIC ${include_root})
  list(TRANSFORM arg_DEPENDS REPLACE "/" "_")
  list(TRANSFORM arg_DEPENDS PREPEND "fyn_")
  target_link_libraries(fyn_${name} PUBLIC ${arg_DEPENDS})

  if(tests)
    add_executable(fyn_${name}_test ${tests})
    target_link_libraries(fyn_${name}_test PRIVATE fyn_${name} GTest::gtest_main)
    set_target_properties(fyn_${name}_test PROPERTIES ENABLE_EXPORTS ON)
    target_compile_definitions(fyn_${name}_test PRIVATE FYN_RESOURCES="${CMAKE_BINARY_DIR}")
    if("language/components" IN_LIST below OR path STREQUAL "language/components")
      add_dependencies(fyn_${name}_test fyn_german_dictionary)
    endif()
    gtest_discover_tests(fyn_${name}_test DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)
  endif()
endfunction()

# The library that applications load: a folder and every one below it, whole; only what is marked FYN_EXPORT
# can be seen.
function(fyn_shared_library name path)
  set(objects ${fyn_below_${path}} ${path})
  list(TRANSFORM objects REPLACE "/" "_")
  list(TRANSFORM objects REPLACE "(.+)" "$<TARGET_OBJECTS:fyn_\\1>")
  add_library(${name} SHARED ${objects})
  set(exports ${CMAKE_CURRENT_SOURCE_DIR}/cmake/exports.map)
  target_link_options(${name} PRIVATE LINKER:--version-script=${exports})
  set_target_properties(${name} PROPERTIES LINK_DEPENDS ${exports})
endfunction()

# The measurements: <path>/*_bench.cpp, in one binary that script/bench runs. Left out where Google Benchmark
# or SQLite, which only serves as the rival, is missing.
function(fyn_benchmarks path)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "DEPENDS")
  find_package(benchmark QUIET)
  find_package(SQLite3 QUIET)
  file(GLOB sources CONFIGURE_DEPENDS ${path}/*_bench.cpp)
  if(NOT benchmark_FOUND OR NOT SQLite3_FOUND OR NOT sources)
    return()
  endif()
  list(TRANSFORM arg_DEPENDS REPLACE "/" "_")
  list(TRANSFORM arg_DEPENDS PREPEND "fyn_")
  add_executable(fyn_bench EXCLUDE_FROM_ALL ${sources})
  set(include_root ${CMAKE_BINARY_DIR}/headers/${path}_root)
  file(MAKE_DIRECTORY ${include_root})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR}/${path} ${include_root}/${path} SYMBOLIC)
  target_include_directories(fyn_bench PRIVATE ${include_root})
  target_link_libraries(fyn_bench PRIVATE ${arg_DEPENDS} benchmark::benchmark_main SQLite::SQLite3)
  target_compile_definitions(fyn_bench PRIVATE FYN_RESOURCES="${CMAKE_BINARY_DIR}")
  add_dependencies(fyn_bench fyn_german_dictionary)
endfunction()
