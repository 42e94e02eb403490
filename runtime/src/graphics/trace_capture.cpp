// When traces begin and end. Any thread asks for one; the worker opens the file.

#include "zub/core/log.h"
#include "zub/graphics/command_processor.h"
#include "zub/system/kernel_state.h"

namespace zub::graphics {

// Only notes the request. TraceSwap opens the file at the next swap and closes it at the one
// after, so the trace spans one frame.
void CommandProcessor::RequestFrameTrace(const std::filesystem::path& folder) {
  const std::lock_guard lock(trace_mutex_);
  if (trace_state_ == TraceState::kTraceFrame) {
    ZUB_ERROR(Gpu, "Frame trace already pending; ignoring.");
  } else if (trace_state_ == TraceState::kTraceStreaming) {
    ZUB_ERROR(Gpu, "Streaming trace; cannot also trace frame.");
  } else {
    trace_folder_ = folder;
    trace_state_ = TraceState::kTraceFrame;
  }
}

void CommandProcessor::BeginTracing(const std::filesystem::path& folder) {
  const std::lock_guard lock(trace_mutex_);
  if (trace_state_ == TraceState::kTraceFrame) {
    ZUB_ERROR(Gpu, "Frame trace pending; ignoring streaming request.");
  } else if (trace_state_ == TraceState::kTraceStreaming) {
    ZUB_ERROR(Gpu, "Streaming already active; ignoring request.");
  } else {
    trace_folder_ = folder;
    trace_state_ = TraceState::kTraceStreaming;
  }
}

void CommandProcessor::StopTracing() {
  const std::lock_guard lock(trace_mutex_);
  // A request whose file is not open yet stays in place.
  if (!trace_writer_.is_open()) return;
  trace_state_ = TraceState::kTraceNone;
  trace_writer_.Close();
}

void CommandProcessor::TracePassStart() {
  // Looks at the state without the lock. OpenTrace checks it again under the lock, since another
  // thread may have changed it in between.
  if (trace_state_ == TraceState::kTraceStreaming && !trace_writer_.is_open()) {
    OpenTrace(TraceState::kTraceStreaming, "stream");
  }
}

void CommandProcessor::TraceSwap() {
  if (trace_writer_.is_open()) {
    // Written before the trace closes, so that a frame trace ends with its swap. StopTracing locks
    // trace_mutex_ itself, so it must not be held here.
    trace_writer_.WriteEvent(TraceEvent::kSwap);
    trace_writer_.Flush();
    if (trace_state_ == TraceState::kTraceFrame) StopTracing();
  } else if (trace_state_ == TraceState::kTraceFrame) {
    OpenTrace(TraceState::kTraceFrame, std::to_string(progress_counter_ - 1));
  }
}

// Opens the trace that was asked for. When the file cannot be made, the request stays and is tried
// again.
void CommandProcessor::OpenTrace(TraceState kind, std::string_view name) {
  const uint32_t title_id = kernel_state_.GetTitleId();
  {
    const std::lock_guard lock(trace_mutex_);
    if (trace_state_ != kind ||
        !trace_writer_.Open(trace_folder_ / fmt::format("{:08X}_{}.xtr", title_id, name),
                            title_id)) {
      return;
    }
  }
  // Reached only once the file is open. The writer has its own mutex, so trace_mutex_ is not
  // needed.
  RecordTraceInitialState();
}

void CommandProcessor::RecordTraceInitialState() {
  // A trace starts in the middle of a run, so state that was set earlier has to be stored at its
  // beginning.
  trace_writer_.WriteRegisters(0, {register_file_.data(), kGpuRegisterCount}, false);
  trace_writer_.WriteGammaRamps(gamma_ramps_, gamma_component_);
}

}  // namespace zub::graphics
