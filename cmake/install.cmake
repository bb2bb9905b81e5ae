# cmake --install gives a caller headers, libraries and a package file: find_package(nuq), then link nuq::thread.
include(CMakePackageConfigHelpers)

install(TARGETS nuq_thread nuq_core EXPORT nuq_targets LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(TARGETS nuq_kernels nuq_vector_math LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(DIRECTORY include/nuq DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
set_target_properties(nuq_thread PROPERTIES EXPORT_NAME thread)
set_target_properties(nuq_thread nuq_core nuq_kernels PROPERTIES INSTALL_RPATH "$ORIGIN")

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/nuq)
install(EXPORT nuq_targets NAMESPACE nuq:: FILE nuqConfig.cmake DESTINATION ${package_folder})
write_basic_package_version_file(${PROJECT_BINARY_DIR}/nuqConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/nuqConfigVersion.cmake DESTINATION ${package_folder})

# For callers without CMake: pkg-config --cflags --libs nuq
string(REGEX REPLACE "[^/]+" ".." from_package_file_to_prefix ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
configure_file(cmake/nuq.pc.in ${PROJECT_BINARY_DIR}/nuq.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/nuq.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

install(FILES NOTICES.txt DESTINATION ${CMAKE_INSTALL_DOCDIR})

install(CODE "set(headers \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_INCLUDEDIR}/nuq\")
              set(data \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_DATADIR}/nuq\")")
install(SCRIPT cmake/function_list.cmake)
