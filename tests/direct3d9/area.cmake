zub_test(direct3d9
  ROOMS platform_kernel platform_graphics
  LIBRARIES graphics_support model3_assembler shader_cache_packer SPIRV-Tools-static PkgConfig::ZSTD
    PkgConfig::XXHASH)
