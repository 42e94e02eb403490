// The two files in which a title's shaders and pipeline descriptions wait for its next start.
//
// Both are a header and then records that carry their own hash, and both only grow. They are not
// trusted: the first record that is cut or damaged goes, with everything behind it. Copies of the
// program share them, and take turns.
//
// Among the pipelines are those of the title's ownership transfers. They have no guest shaders, but
// a key, which their records have in place of the vertex shader's modification.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <thread>
#include <unordered_set>
#include <vector>

#include "pipeline_cache/pipeline_description.h"
#include "render_target/transfer_key.h"

namespace zub::graphics {
class Shader;
}

namespace zub::graphics::d3d12 {

struct StoredShader {
  uint64_t hash;
  xenos::ShaderType type;
  std::vector<uint32_t> microcode;  // in the guest's byte order
};

class ShaderStorage {
 public:
  struct Contents {
    std::optional<std::vector<StoredShader>> shaders;  // nothing: the file is new
    std::vector<PipelineDescription> pipelines;
    std::vector<TransferPipelineKey> transfers;
  };

  // Null, after a message, when the files cannot be had. `generation` marks the shaders that are in
  // this storage.
  static std::unique_ptr<ShaderStorage> Open(const std::filesystem::path& root, uint32_t title_id,
                                             bool edram_is_rov, uint32_t generation,
                                             Contents& contents);
  // Writes the records that are still waiting.
  ~ShaderStorage();

  // Any thread may call these. A shader is written only once, and so is a transfer.
  void Add(Shader& shader);
  void Add(const PipelineDescription& description);
  void Add(TransferPipelineKey transfer);

 private:
  class File {
   public:
    explicit File(const std::filesystem::path& path);

    bool is_open() const { return file_ != nullptr; }
    // Gives `parse` what follows the header, and keeps as many bytes of it as that answers. A file
    // that does not begin with the header begins anew.
    void Load(std::span<const uint8_t> header,
              const std::function<size_t(std::span<const uint8_t>)>& parse);
    void Append(std::span<const uint8_t> bytes);

   private:
    // Writes a record whole or not at all. After a failure nothing more is written.
    void Write(std::span<const uint8_t> bytes);

    std::unique_ptr<FILE, int (*)(FILE*)> file_;
    bool has_failed_ = false;
  };

  ShaderStorage(File shader_file, File pipeline_file, uint32_t generation,
                std::span<const TransferPipelineKey> transfers);

  void RunStorageWriter();

  const uint32_t generation_;
  File shader_file_;
  File pipeline_file_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<uint8_t> waiting_shaders_;
  std::vector<uint8_t> waiting_pipelines_;
  std::unordered_set<uint32_t> known_transfers_;
  bool is_closing_ = false;

  std::jthread writer_;
};

}  // namespace zub::graphics::d3d12
