/*
 * Answers a refused call with D3DERR_INVALIDCALL, after explaining the reason and keeping it for
 * the calling thread.
 */
#include "d3d9/results.h"

#include "graphics/diagnostics.h"

namespace platform {
namespace {

thread_local std::string last_refusal;

}  // namespace

const std::string& LastRefusal() { return last_refusal; }

HRESULT d3d9::Refuse(std::string reason) {
  graphics::Explain(reason);
  last_refusal = std::move(reason);
  return D3DERR_INVALIDCALL;
}

}  // namespace platform
