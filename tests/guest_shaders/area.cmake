zub_test(guest_shaders
  ROOMS ${ZUB_ALL_ROOMS}
  LIBRARIES guest_shader_support SPIRV-Tools-static
  TIMEOUT 120)
