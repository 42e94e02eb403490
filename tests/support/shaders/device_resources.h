// What a program declares, on the device: a table with a view for each register, filled with what
// the executor is given.
#pragma once

#include "shader_executor.h"
#include "test_device.h"

// Writes the texture's view to `destination`, and returns the resource behind it.
platform::ComPtr<ID3D12Resource> CreateView(test_device::TestDevice& gpu,
                                            const shader_executor::Texture& texture,
                                            platform::shader::ViewDimension dimension,
                                            D3D12_CPU_DESCRIPTOR_HANDLE destination);

struct DeviceResources {
  DeviceResources(test_device::TestDevice& gpu, const platform::shader::Program& program,
                  const shader_executor::Resources& resources);

  platform::ComPtr<ID3D12RootSignature> root_signature;  // parameter 0 is the table
  test_device::Descriptors views;
  std::vector<platform::ComPtr<ID3D12Resource>> contents;  // by declaration
  platform::ComPtr<ID3D12Resource> raw_output;             // the last raw output among `contents`
};
