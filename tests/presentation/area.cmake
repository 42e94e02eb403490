zub_test(presentation ROOMS ${ZUB_CORE_ROOMS} ${ZUB_UI_ROOMS})

add_library(renderdoc MODULE support/renderdoc/renderdoc.cpp)
set_target_properties(renderdoc PROPERTIES LIBRARY_OUTPUT_DIRECTORY renderdoc)
target_link_options(renderdoc PRIVATE -Wl,-soname,$<TARGET_FILE_NAME:renderdoc>)
target_compile_definitions(test_presentation PRIVATE RENDERDOC_LIBRARY="$<TARGET_FILE:renderdoc>")
add_dependencies(test_presentation renderdoc)
