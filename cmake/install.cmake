# What users get: the library, the host that loads it, the headers of both, and one folder with models, samples, the
# example and all documents. They lie there as they do here, so that the links between them hold.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)
set(headers ${CMAKE_INSTALL_INCLUDEDIR}/Tavorine)
set(package ${CMAKE_INSTALL_LIBDIR}/cmake/Tavorine)
set(data ${CMAKE_INSTALL_DATADIR}/Tavorine)
set(models ${data}/models)

# The host in one piece, and without our warnings or the way into src/.
add_library(TavorineHost STATIC $<TARGET_OBJECTS:tavorine_host> $<TARGET_OBJECTS:tavorine_unicode>)
add_library(Tavorine::host ALIAS TavorineHost)
set_target_properties(TavorineHost PROPERTIES EXPORT_NAME host LINKER_LANGUAGE CXX)
target_compile_features(TavorineHost INTERFACE cxx_std_20)
target_link_libraries(TavorineHost INTERFACE ${CMAKE_DL_LIBS})
# Programs share their list of engines with the plugins that they open (host/runtime/engine_list.cpp).
set(export_engines --export-dynamic-symbol=TavorineEngines)
target_link_options(TavorineHost INTERFACE LINKER:${export_engines})
target_include_directories(TavorineHost INTERFACE $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}>
                           $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include> $<INSTALL_INTERFACE:${headers}>)

# The library is loaded, never linked: $<TARGET_FILE:Tavorine::component> says where it lies.
add_library(Tavorine::component ALIAS TavorineHWR)
set_target_properties(TavorineHWR PROPERTIES EXPORT_NAME component)
add_dependencies(TavorineHost TavorineHWR)

install(TARGETS TavorineHWR TavorineHost EXPORT Tavorine)
install(DIRECTORY include/tavorine DESTINATION ${headers})
install(FILES host/archive_stream.h host/engine.h host/error_text.h host/ink_archive.h
              host/resting_pen.h host/words.h
        DESTINATION ${headers}/host)
install(DIRECTORY docs examples models samples DESTINATION ${data})
install(FILES ARCHITECTURE.md README.md DESTINATION ${data})

# Tavorine_MODELS tells where the models lie, to users of an installed copy and to those of the sources.
set(Tavorine_MODELS ${PROJECT_SOURCE_DIR}/models CACHE INTERNAL "The folder of the models")
install(EXPORT Tavorine NAMESPACE Tavorine:: FILE TavorineTargets.cmake DESTINATION ${package})
configure_package_config_file(cmake/TavorineConfig.cmake.in TavorineConfig.cmake INSTALL_DESTINATION ${package}
                              PATH_VARS models)
write_basic_package_version_file(TavorineConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES ${PROJECT_BINARY_DIR}/TavorineConfig.cmake ${PROJECT_BINARY_DIR}/TavorineConfigVersion.cmake
        DESTINATION ${package})

# The paths of the pkg-config file start from where it lies, so that an installed copy can be moved.
file(RELATIVE_PATH up_to_prefix ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_PREFIX})
configure_file(cmake/tavorine.pc.in tavorine.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/tavorine.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
