# add_level_objects(SOURCE): compiles a file with pixel kernels once for each instruction-set level. The file sees the
# level's name as VYRA_LEVEL and the length of its vectors as VL; cmake/levels.cmake is the list of levels.
#
# Optimised in every build, and without fusing a * b + c behind the source's back: results are exact.
# Sanitizers would make them a hundred times slower to compile; their tests put images between guard pages.
# Such a file must keep everything but its kernel table to itself (anonymous namespace): a std:: function compiled for
# AVX2 could otherwise become the one that the whole library uses.
set(levels
    "generic 0"
    "sse2 16 -msse2"
    "ssse3 16 -mssse3"
    "sse41 16 -msse4.1"
    "avx2 32 -mavx2 -mfma"
    "avx512 64 -mavx512f -mavx512vl -mavx512bw -mavx512dq -mfma"
    "avx512vbmi 64 -mavx512f -mavx512vl -mavx512bw -mavx512dq -mavx512vbmi -mfma")

function(add_level_objects source)
    cmake_path(GET source STEM name)
    foreach(level IN LISTS levels)
        separate_arguments(flags UNIX_COMMAND "${level}")
        list(POP_FRONT flags level vector_bytes)
        set(file ${PROJECT_BINARY_DIR}/levels/${name}_${level}.cpp)
        file(CONFIGURE OUTPUT ${file} CONTENT "#include \"${source}\"\n")
        set_source_files_properties(${file} PROPERTIES
            COMPILE_OPTIONS "-O3;-g1;-ffp-contract=off;-fno-sanitize=all;${flags}"
            COMPILE_DEFINITIONS "VYRA_LEVEL=${level};VL=${vector_bytes}"
            SKIP_PRECOMPILE_HEADERS ON)
        target_sources(vyra_objects PRIVATE ${file})
    endforeach()
    set_source_files_properties(${source} PROPERTIES HEADER_FILE_ONLY ON)
endfunction()
