// The packets that draw, ask what was drawn, and show it.

#include "zub/core/log.h"
#include "zub/graphics/command_processor.h"
#include "zub/graphics/flags.h"

// Given as both the total and the passed count when a query ends.
ZUB_FLAG_INT32(query_occlusion_fake_sample_count, 1000, "GPU",
               "Fake sample count for occlusion queries")
    .range(1, 100000);

namespace zub::graphics {

using reg::FromWord;

// A list above a handler is what its packet's payload holds.

// The query that the draw depends on, a draw.
bool CommandProcessor::ExecutePacketType3_DRAW_INDX(pm4::Payload payload) {
  // The query's word is dropped so that the initiator comes first, as in the other packet.
  return ExecutePacketType3Draw("PM4_DRAW_INDX", payload.subspan(1));
}

bool CommandProcessor::ExecutePacketType3_DRAW_INDX_2(pm4::Payload payload) {
  return ExecutePacketType3Draw("PM4_DRAW_INDX_2", payload);
}

// The initiator, and with an index buffer its base and size.
bool CommandProcessor::ExecutePacketType3Draw(std::string_view name, pm4::Payload payload) {
  // Puts a word of the payload into its register, from where the rest of the draw is read. A
  // packet that is too short is logged and fails.
  const auto load = [&](size_t word, reg::Index index) {
    if (word < payload.size()) {
      WriteRegister(index, payload[word]);
      return true;
    }
    ZUB_ERROR(Gpu, "{}: Packet too small, can't read {}", name,
              RegisterFile::GetRegisterInfo(index)->name);
    return false;
  };
  if (!load(0, reg::VGT_DRAW_INITIATOR)) return false;
  const auto draw = register_file_.Get<reg::DrawInitiator>();

  std::optional<IndexBufferInfo> index_buffer;
  switch (draw.source_select) {
    case xenos::SourceSelect::kDMA: {
      // Both must be in the registers before the index buffer is taken from them.
      if (!load(1, reg::VGT_DMA_BASE) || !load(2, reg::VGT_DMA_SIZE)) return false;
      index_buffer = register_file_.GetIndexBuffer();
      break;
    }
    case xenos::SourceSelect::kAutoIndex:
      break;
    case xenos::SourceSelect::kImmediate:
      ZUB_ERROR(Gpu,
                "{}: Using immediate vertex indices, which are not supported yet. Report the game "
                "to Yarvik developers!",
                name);
      // The packet counts as handled even though its draw is skipped.
      return true;
    default:
      return true;
  }

  // Such a draw leaves no pixels and matters to its query alone, which is answered as visible
  // without it.
  if (const auto query = register_file_.Get<reg::VizQuery>(); query.enable && query.kill_pixels) {
    return true;
  }
  // A draw that the backend refuses is logged, but does not fail the packet.
  if (!IssueDraw(draw.primitive_type, draw.index_count, index_buffer ? &*index_buffer : nullptr,
                 draw.IsMajorModeExplicit())) {
    const auto output = register_file_.Get<reg::OutputPathControl>();
    const auto tessellation = register_file_.Get<reg::TessellationControl>();
    const auto mode = register_file_.Get<reg::ModeControl>();
    ZUB_ERROR(Gpu,
              "{}({}, {}, {}): Failed in backend (major_mode={}, explicit_major={}, "
              "path_select={}, tess_mode={}, edram_mode={})",
              name, draw.index_count, draw.primitive_type, draw.source_select, draw.major_mode,
              draw.IsMajorModeExplicit(), output.path, tessellation.mode, mode.edram_mode);
  }
  return true;
}

// Answers a visibility query: whatever is asked about counts as visible.
bool CommandProcessor::ExecutePacketType3_VIZ_QUERY(pm4::Payload payload) {
  const auto query = FromWord<pm4::VizQueryInfo>(payload[0]);
  if (!query.ends) {
    WriteEventInitiator({.event_type = pm4::kVizQueryBegin});
    ZUB_INFO(Gpu, "Begin viz query ID {:02X}", query.id);
    return true;
  }
  WriteEventInitiator({.event_type = pm4::kVizQueryEnd});
  ZUB_INFO(Gpu, "End viz query ID {:02X}", query.id);
  // Each status register holds 32 queries: ID 37 is bit 5 of the second one. The other bits are
  // kept.
  const uint32_t status = reg::PA_SC_VIZ_QUERY_STATUS_0 + query.id / 32;
  register_file_.Set(status, register_file_[status] | 1u << query.id % 32);
  return true;
}

bool CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(pm4::Payload payload) {
  WriteEventInitiator(FromWord<pm4::EventInfo>(payload[0]));
  const int32_t fake_count = FLAGS(query_occlusion_fake_sample_count);
  if (fake_count < 0) return true;

  const uint32_t address = register_file_[reg::RB_SAMPLE_COUNT_ADDR];
  // The guest's record tells the query's start from its end, so it is read before it is
  // overwritten.
  const std::optional<pm4::SampleCounts> record = ReadSampleCounts(address);
  if (!record) return false;
  // The start gets zeros, so that with the default flag the two records differ by 1000 samples.
  pm4::SampleCounts counts{};
  if (record->IsQueryEnd()) counts.total[0] = counts.passed[0] = fake_count;
  return WriteMemory(address, &counts, sizeof(counts));
}

// A mark, and the front buffer's address, width and height.
bool CommandProcessor::ExecutePacketType3_SWAP(pm4::Payload payload) {
  if (present_suppressed_) {
    OnSwapSuppressed();
  } else {
    // The mark in word 0 is not looked at.
    IssueSwap(payload[1], payload[2], payload[3]);
  }
  // Counted for a suppressed swap as well.
  IncrementProgressCounter();
  return true;
}

}  // namespace zub::graphics
