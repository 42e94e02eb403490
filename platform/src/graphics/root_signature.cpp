// The serialised form is this device's own: the structures of the description one after the other,
// with their counts in front. What is read from it is checked, since callers may keep it anywhere.

#include "root_signature.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>

#include "device.h"
#include "diagnostics.h"

namespace platform::graphics {
namespace {

using shader::RegisterClass;

constexpr uint32_t kMagic = 0x31535252;  // "RRS1"
constexpr uint32_t kUnbounded = 0xFFFFFFFF;

struct Header {
  uint32_t magic;
  uint32_t parameters;
  uint32_t ranges;
  uint32_t samplers;
  uint32_t flags;
};

// A table's ranges follow those of the tables before it.
struct StoredParameter {
  D3D12_ROOT_PARAMETER_TYPE type;
  D3D12_SHADER_VISIBILITY visibility;
  uint32_t shader_register;
  uint32_t space;
  uint32_t count;  // of a table's ranges, or of constants
};

template <class T>
void Append(std::string& bytes, const T* items, size_t count) {
  bytes.append(reinterpret_cast<const char*>(items), count * sizeof(T));
}

class Reader {
 public:
  Reader(const void* data, size_t size) : at_(static_cast<const char*>(data)), left_(size) {}

  template <class T>
  bool Read(std::vector<T>& items, size_t count) {
    if (count > left_ / sizeof(T)) return false;
    if (count == 0) return true;
    items.resize(count);
    std::memcpy(items.data(), at_, count * sizeof(T));
    at_ += count * sizeof(T);
    left_ -= count * sizeof(T);
    return true;
  }

 private:
  const char* at_;
  size_t left_;
};

// Null when the description is sound.
const char* Check(const D3D12_ROOT_SIGNATURE_DESC& desc) {
  uint32_t size = 0;
  for (UINT i = 0; i < desc.NumParameters; ++i) {
    const D3D12_ROOT_PARAMETER& parameter = desc.pParameters[i];
    switch (parameter.ParameterType) {
      case D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE: {
        const auto& table = parameter.DescriptorTable;
        if (table.NumDescriptorRanges == 0) return "a descriptor table has no ranges";
        const bool holds_samplers =
            table.pDescriptorRanges[0].RangeType == D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER;
        for (UINT k = 0; k < table.NumDescriptorRanges; ++k) {
          const D3D12_DESCRIPTOR_RANGE& range = table.pDescriptorRanges[k];
          if (range.NumDescriptors == 0) return "a descriptor range is empty";
          if (range.RangeType > D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER) {
            return "a descriptor range has an unknown type";
          }
          if ((range.RangeType == D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER) != holds_samplers) {
            return "a descriptor table mixes samplers with other descriptors";
          }
        }
        size += 1;
        break;
      }
      case D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS:
        if (parameter.Constants.Num32BitValues > kMaximumRootSize) return "too many root constants";
        size += parameter.Constants.Num32BitValues;
        break;
      case D3D12_ROOT_PARAMETER_TYPE_CBV:
      case D3D12_ROOT_PARAMETER_TYPE_SRV:
      case D3D12_ROOT_PARAMETER_TYPE_UAV:
        size += 2;
        break;
      default:
        return "a root parameter has an unknown type";
    }
  }
  return size > kMaximumRootSize ? "the root arguments are larger than 64 values" : nullptr;
}

constexpr RegisterClass ClassOf(D3D12_DESCRIPTOR_RANGE_TYPE type) {
  constexpr RegisterClass kClasses[] = {RegisterClass::kResource, RegisterClass::kUnorderedAccess,
                                        RegisterClass::kConstantBuffer, RegisterClass::kSampler};
  return kClasses[type];
}

constexpr RegisterClass ClassOf(D3D12_ROOT_PARAMETER_TYPE type) {
  if (type == D3D12_ROOT_PARAMETER_TYPE_SRV) return RegisterClass::kResource;
  if (type == D3D12_ROOT_PARAMETER_TYPE_UAV) return RegisterClass::kUnorderedAccess;
  return RegisterClass::kConstantBuffer;
}

constexpr bool IsVisible(D3D12_SHADER_VISIBILITY visibility, shader::Stage stage) {
  switch (visibility) {
    case D3D12_SHADER_VISIBILITY_ALL:
      return true;
    case D3D12_SHADER_VISIBILITY_VERTEX:
      return stage == shader::Stage::kVertex;
    case D3D12_SHADER_VISIBILITY_HULL:
      return stage == shader::Stage::kHull;
    case D3D12_SHADER_VISIBILITY_DOMAIN:
      return stage == shader::Stage::kDomain;
    case D3D12_SHADER_VISIBILITY_GEOMETRY:
      return stage == shader::Stage::kGeometry;
    case D3D12_SHADER_VISIBILITY_PIXEL:
      return stage == shader::Stage::kPixel;
  }
  return false;
}

D3D12_SAMPLER_DESC SamplerOf(const D3D12_STATIC_SAMPLER_DESC& sampler) {
  D3D12_SAMPLER_DESC desc{
      .Filter = sampler.Filter,
      .AddressU = sampler.AddressU,
      .AddressV = sampler.AddressV,
      .AddressW = sampler.AddressW,
      .MipLODBias = sampler.MipLODBias,
      .MaxAnisotropy = sampler.MaxAnisotropy,
      .ComparisonFunc = sampler.ComparisonFunc,
      .MinLOD = sampler.MinLOD,
      .MaxLOD = sampler.MaxLOD,
  };
  const float color = sampler.BorderColor == D3D12_STATIC_BORDER_COLOR_OPAQUE_WHITE ? 1 : 0;
  const float alpha = sampler.BorderColor == D3D12_STATIC_BORDER_COLOR_TRANSPARENT_BLACK ? 0 : 1;
  const float border[] = {color, color, color, alpha};
  std::copy(std::begin(border), std::end(border), desc.BorderColor);
  return desc;
}

}  // namespace

HRESULT RootSignature::Create(Device& device, const void* blob, size_t size,
                              ComPtr<RootSignature>* result) {
  std::vector<Header> header;
  std::vector<StoredParameter> parameters;
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges;
  std::vector<D3D12_STATIC_SAMPLER_DESC> samplers;
  Reader reader(blob, blob ? size : 0);
  if (!reader.Read(header, 1) || header[0].magic != kMagic ||
      !reader.Read(parameters, header[0].parameters) || !reader.Read(ranges, header[0].ranges) ||
      !reader.Read(samplers, header[0].samplers)) {
    Explain("a root signature's bytes are damaged");
    return E_INVALIDARG;
  }

  const bool has_unbounded = std::any_of(ranges.begin(), ranges.end(), [](const auto& range) {
    return range.NumDescriptors == kUnbounded;
  });
  if (has_unbounded && !device.vulkan().abilities().descriptor_arrays) {
    Explain("unbounded descriptor ranges need resource binding tier 2");
    return E_INVALIDARG;
  }

  ComPtr<RootSignature> signature = Make<RootSignature>();
  std::span<const D3D12_DESCRIPTOR_RANGE> table_ranges = ranges;
  uint32_t next_constant = 0;
  for (uint32_t i = 0; i < parameters.size(); ++i) {
    const StoredParameter& parameter = parameters[i];
    Source source{.parameter = static_cast<uint8_t>(i)};
    Constants constants;
    if (parameter.type == D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) {
      if (parameter.count > table_ranges.size()) return E_INVALIDARG;
      source.kind = Source::Kind::kTable;
      if (!signature->AddTable(table_ranges.first(parameter.count), parameter.visibility, source)) {
        return E_INVALIDARG;
      }
      table_ranges = table_ranges.subspan(parameter.count);
    } else {
      source.kind = Source::Kind::kAddress;
      if (parameter.type == D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS) {
        constants = {next_constant, parameter.count};
        if (parameter.count > kMaximumRootSize - next_constant) return E_INVALIDARG;
        next_constant += parameter.count;
        source.kind = Source::Kind::kConstants;
        source.offset = constants.first;
        source.count = constants.count;
      }
      signature->ranges_.push_back({parameter.visibility, ClassOf(parameter.type), parameter.space,
                                    parameter.shader_register, 1, source});
    }
    signature->constants_.push_back(constants);
  }
  if (signature->constants_.size() > kMaximumRootSize) return E_INVALIDARG;
  for (const D3D12_STATIC_SAMPLER_DESC& sampler : samplers) {
    // Static samplers are few: they stay in use for good.
    const Sampler* found = device.samplers().Use(SamplerOf(sampler));
    if (!found) return E_OUTOFMEMORY;
    const Source source{.kind = Source::Kind::kStaticSampler, .sampler = found->handle};
    signature->ranges_.push_back({sampler.ShaderVisibility, RegisterClass::kSampler,
                                  sampler.RegisterSpace, sampler.ShaderRegister, 1, source});
  }
  *result = std::move(signature);
  return S_OK;
}

bool RootSignature::AddTable(std::span<const D3D12_DESCRIPTOR_RANGE> ranges,
                             D3D12_SHADER_VISIBILITY visibility, Source source) {
  uint32_t end = 0;
  for (const D3D12_DESCRIPTOR_RANGE& range : ranges) {
    if (range.RangeType > D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER) return false;
    source.offset = range.OffsetInDescriptorsFromTableStart == D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND
                        ? end
                        : range.OffsetInDescriptorsFromTableStart;
    end = source.offset + range.NumDescriptors;
    ranges_.push_back({visibility, ClassOf(range.RangeType), range.RegisterSpace,
                       range.BaseShaderRegister, range.NumDescriptors, source});
  }
  return true;
}

std::optional<Source> RootSignature::Find(shader::Stage stage, RegisterClass registers,
                                          uint32_t space, uint32_t register_index) const {
  for (const Range& range : ranges_) {
    if (range.registers != registers || range.space != space ||
        register_index < range.first_register ||
        register_index - range.first_register >= range.count ||
        !IsVisible(range.visibility, stage)) {
      continue;
    }
    Source source = range.source;
    if (source.kind == Source::Kind::kTable) source.offset += register_index - range.first_register;
    return source;
  }
  return std::nullopt;
}

}  // namespace platform::graphics

using namespace platform::graphics;

HRESULT D3D12SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* desc,
                                    D3D_ROOT_SIGNATURE_VERSION version, ID3DBlob** blob,
                                    ID3DBlob** error) {
  if (blob) *blob = nullptr;
  if (error) *error = nullptr;
  if (!desc || !blob) return E_INVALIDARG;
  const char* problem = version == D3D_ROOT_SIGNATURE_VERSION_1
                            ? Check(*desc)
                            : "root signatures have version 1.0 here";
  if (problem) {
    // Callers show the text as it stands, with its terminating zero.
    if (error) *error = Make<Blob>(std::string(problem, std::strlen(problem) + 1)).Detach();
    return E_INVALIDARG;
  }

  std::vector<StoredParameter> parameters;
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges;
  for (UINT i = 0; i < desc->NumParameters; ++i) {
    const D3D12_ROOT_PARAMETER& parameter = desc->pParameters[i];
    StoredParameter stored{.type = parameter.ParameterType,
                           .visibility = parameter.ShaderVisibility};
    if (parameter.ParameterType == D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE) {
      const auto& table = parameter.DescriptorTable;
      stored.count = table.NumDescriptorRanges;
      ranges.insert(ranges.end(), table.pDescriptorRanges,
                    table.pDescriptorRanges + table.NumDescriptorRanges);
    } else {
      // Constants and descriptors begin with the same two members.
      stored.shader_register = parameter.Constants.ShaderRegister;
      stored.space = parameter.Constants.RegisterSpace;
      if (parameter.ParameterType == D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS) {
        stored.count = parameter.Constants.Num32BitValues;
      }
    }
    parameters.push_back(stored);
  }
  const Header header{kMagic, desc->NumParameters, static_cast<uint32_t>(ranges.size()),
                      desc->NumStaticSamplers, desc->Flags};
  std::string bytes;
  Append(bytes, &header, 1);
  Append(bytes, parameters.data(), parameters.size());
  Append(bytes, ranges.data(), ranges.size());
  Append(bytes, desc->pStaticSamplers, desc->NumStaticSamplers);
  *blob = Make<Blob>(std::move(bytes)).Detach();
  return S_OK;
}
