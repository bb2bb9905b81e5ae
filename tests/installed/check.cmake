# Installs the library, moves it, and builds and runs a caller's project with it.
#   cmake -D BUILD=<folder of the build> -D SOURCE=<this folder> -D COMPILER=<for C> -P check.cmake
function(run)
  execute_process(COMMAND ${ARGV} OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
endfunction()

set(folder ${BUILD}/installed)
file(REMOVE_RECURSE ${folder})
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${folder}/first)
file(RENAME ${folder}/first ${folder}/moved)
run(${CMAKE_COMMAND} -S ${SOURCE} -B ${folder}/caller -D CMAKE_C_COMPILER=${COMPILER} -D CMAKE_PREFIX_PATH=${folder}/moved)
run(${CMAKE_COMMAND} --build ${folder}/caller)
file(GLOB programs ${folder}/caller/by_*)
foreach(program IN LISTS programs)
  run(${program})
endforeach()
file(REMOVE_RECURSE ${folder})
