/*
 * Logs why the device was lost: first the reason, then, if the device offers DRED data, where its
 * command lists stopped and which address faulted.
 */
#include "diagnostics/device_removal.h"

#include <algorithm>
#include <string_view>

#include "zub/core/log.h"

namespace zub::graphics::d3d12 {
namespace {

std::string_view DescribeReason(HRESULT reason) {
  switch (reason) {
    case DXGI_ERROR_INVALID_CALL:
      return "INVALID_CALL";
    case DXGI_ERROR_DEVICE_REMOVED:
      return "DEVICE_REMOVED (driver internal error or hot-unplug)";
    case DXGI_ERROR_DEVICE_HUNG:
      return "DEVICE_HUNG (TDR - GPU command took too long)";
    case DXGI_ERROR_DEVICE_RESET:
      return "DEVICE_RESET (bad GPU command)";
    case DXGI_ERROR_DRIVER_INTERNAL_ERROR:
      return "DRIVER_INTERNAL_ERROR";
    default:
      return "Unknown";
  }
}

// The operation at which a command list stopped, and the three before it.
void LogBreadcrumbs(const D3D12_AUTO_BREADCRUMB_NODE& node) {
  // A list with no completed operation is skipped, as nothing tells whether it had started at all.
  if (!node.pLastBreadcrumbValue || !node.pCommandHistory || *node.pLastBreadcrumbValue == 0) {
    return;
  }
  const uint32_t completed = *node.pLastBreadcrumbValue;
  ZUB_ERROR(Gpu, "DRED breadcrumb: completed {} of {} ops", completed, node.BreadcrumbCount);
  const uint32_t fault = std::min(node.BreadcrumbCount, completed);
  // The count of completed operations is also the index of the first unfinished one. With 10 of 12
  // done, 7 to 10 are listed and 10 is marked. With 2 done, the max keeps the start at 0 instead
  // of wrapping below it. With all 12 done, 9 to 11 are listed without a mark.
  for (uint32_t i = std::max(fault, 3u) - 3; i <= fault && i < node.BreadcrumbCount; ++i) {
    ZUB_ERROR(Gpu, "  [{}] op type {}{}", i, node.pCommandHistory[i],
              i == fault ? " <-- FAULT" : "");
  }
}

}  // namespace

void LogDeviceRemovalDiagnostics(ID3D12Device* device, HRESULT reason) {
  ZUB_ERROR(Gpu, "D3D12 device removed: HRESULT 0x{:08X} - {}", static_cast<uint32_t>(reason),
            DescribeReason(reason));
  const auto details = platform::ComPtr(device).As<ID3D12DeviceRemovedExtendedData>();
  if (!details) return;

  // Either query can fail, as when DRED was not enabled before the device was created.
  D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT breadcrumbs{};
  if (SUCCEEDED(details->GetAutoBreadcrumbsOutput(&breadcrumbs))) {
    for (const auto* node = breadcrumbs.pHeadAutoBreadcrumbNode; node; node = node->pNext) {
      LogBreadcrumbs(*node);
    }
  }
  D3D12_DRED_PAGE_FAULT_OUTPUT page_fault{};
  if (SUCCEEDED(details->GetPageFaultAllocationOutput(&page_fault)) && page_fault.PageFaultVA) {
    ZUB_ERROR(Gpu, "DRED page fault at VA 0x{:016X}", page_fault.PageFaultVA);
  }
}

}  // namespace zub::graphics::d3d12
