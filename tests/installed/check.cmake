# Installs the library, moves it, and builds and runs programs with it: through its package file, through pkg-config, and by
# hand with every linker, whichever library is named first. The examples that were installed too must build where they are.
#   cmake -D BUILD=<folder of the build> -D CLANG=<compiler for C> -P check.cmake
function(run)
  execute_process(COMMAND ${ARGV} OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
endfunction()

set(folder ${BUILD}/installed)
set(library ${folder}/moved)
set(caller ${folder}/caller)
file(REMOVE_RECURSE ${folder})
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${folder}/first)
file(RENAME ${folder}/first ${library})
file(GLOB headers RELATIVE ${library}/include ${library}/include/nuq/*.h)
list(TRANSFORM headers REPLACE "(.+)" "#include <\\1>\n")
file(WRITE ${caller}/all_headers.h ${headers})

run(${CMAKE_COMMAND} -G Ninja -S ${CMAKE_CURRENT_LIST_DIR} -B ${caller} -D CMAKE_PREFIX_PATH=${library}
    -D CMAKE_C_COMPILER=gcc -D CMAKE_CXX_COMPILER=g++)
run(${CMAKE_COMMAND} --build ${caller})
file(GLOB programs ${caller}/by_*)
foreach(program IN LISTS programs)
  run(${program})
endforeach()

run(${CMAKE_COMMAND} -G Ninja -S ${library}/share/nuq/examples -B ${folder}/examples)
run(${CMAKE_COMMAND} --build ${folder}/examples)
file(GLOB first_steps ${library}/share/nuq/examples/*.c)
foreach(program IN LISTS first_steps)
  get_filename_component(name ${program} NAME_WE)
  run(${folder}/examples/example_${name})
endforeach()

foreach(linker "gcc;-fuse-ld=bfd" "gcc;-fuse-ld=gold" "${CLANG};-fuse-ld=lld")
  foreach(libraries "-lnuq_thread;-lnuq_core" "-lnuq_core;-lnuq_thread")
    foreach(source transform product)
      run(${linker} -I${caller} -I${library}/include ${CMAKE_CURRENT_LIST_DIR}/${source}.c -o ${caller}/by_hand
          -L${library}/lib -Wl,--as-needed ${libraries} -Wl,-rpath,${library}/lib)
      run(${caller}/by_hand)
    endforeach()
  endforeach()
endforeach()
file(REMOVE_RECURSE ${folder})
