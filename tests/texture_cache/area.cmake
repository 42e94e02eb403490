zub_test(texture_cache ROOMS ${ZUB_ALL_ROOMS} zub_graphics_texture LIBRARIES graphics_support)
