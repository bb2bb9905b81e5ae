# Installs the library into FOLDER, builds the caller's project with the system's own compilers and runs its programs.
set(ENV{CC} gcc)
set(ENV{CXX} g++)
file(REMOVE_RECURSE ${FOLDER})
execute_process(COMMAND ${CMAKE_COMMAND} --install ${BUILD} --prefix ${FOLDER}/installed OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)

file(GLOB headers RELATIVE ${FOLDER}/installed/include ${FOLDER}/installed/include/nuq/*.h)
list(TRANSFORM headers REPLACE "(.+)" "#include <\\1>\n")
file(WRITE ${FOLDER}/caller/all_headers.h ${headers})

foreach(step "-G;Ninja;-S;${CMAKE_CURRENT_LIST_DIR};-B;${FOLDER}/caller;-DCMAKE_PREFIX_PATH=${FOLDER}/installed"
             "--build;${FOLDER}/caller")
  execute_process(COMMAND ${CMAKE_COMMAND} ${step} OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
endforeach()
foreach(program c_caller cpp_caller)
  execute_process(COMMAND ${FOLDER}/caller/${program} COMMAND_ERROR_IS_FATAL ANY)
endforeach()
