/*
 * Keeps a title's shaders and pipeline descriptions in two files between runs. Open reads both,
 * cuts them after the last good record, hands over the contents and starts a writer thread. From
 * then on the Add methods append finished records to byte buffers under mutex_, and the writer
 * takes the buffers away and writes them without that lock. At the end the destructor raises a
 * flag, and the writer makes a last pass before it is joined.
 */
#include "pipeline_cache/shader_storage.h"

#include <xxhash.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "zub/core/background_thread.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/swap_copy.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace zub::graphics::d3d12 {
namespace {

struct ShaderFileHeader {
  std::array<char, 4> magic = {'Y', 'V', 'S', 'H'};
  // The header is compared byte for byte on loading, so a new version number makes old files start
  // anew.
  uint32_t version = 0x19122020;
};

// A shader's record in the file. The microcode follows it.
struct [[gnu::packed]] ShaderRecord {
  uint64_t hash;
  uint32_t word_count : 31;
  xenos::ShaderType type : 1;
};
// Eight bytes of hash and one word shared by count and type. Unpacked, the alignment of the hash
// would pad the record to 16.
static_assert(sizeof(ShaderRecord) == 12);

struct PipelineFileHeader {
  std::array<char, 4> magic = {'Y', 'V', 'P', 'S'};
  // Set by Open to DXRO or DXRT, so a file made for the other render target path is not accepted.
  std::array<char, 4> path;
  uint32_t version = 0x06062620;
};

struct PipelineRecord {
  uint64_t hash;
  PipelineDescription description;
};
// The record goes to the file as it lies in memory. A change to the layout of PipelineDescription
// therefore changes the format and needs a new header version.
static_assert(sizeof(PipelineRecord) == 72);

// The bytes are a view into the record, which has to outlive them.
std::span<const uint8_t> BytesOf(const auto& record) {
  return {reinterpret_cast<const uint8_t*>(&record), sizeof record};
}

void Append(std::vector<uint8_t>& bytes, const auto& record) {
  bytes.insert(bytes.end(), BytesOf(record).begin(), BytesOf(record).end());
}

template <class Record>
std::optional<Record> Peek(std::span<const uint8_t> bytes) {
  if (bytes.size() < sizeof(Record)) return std::nullopt;
  Record record;
  // Copied, because records can start at any offset in the file and may not be aligned for their
  // type.
  std::memcpy(&record, bytes.data(), sizeof record);
  return record;
}

// The two parsers answer how many bytes are good.

size_t ParseShaders(std::span<const uint8_t> bytes, std::vector<StoredShader>& shaders) {
  size_t good = 0;
  while (const auto record = Peek<ShaderRecord>(bytes.subspan(good))) {
    const auto rest = bytes.subspan(good + sizeof *record);
    // Widened first: a count of 31 bits times four does not fit in 32 bits.
    const size_t size = size_t{record->word_count} * sizeof(uint32_t);
    // The size is tested before the hash, which would otherwise read past the end of the buffer.
    if (size > rest.size() || XXH3_64bits(rest.data(), size) != record->hash) break;
    std::vector<uint32_t> microcode(record->word_count);
    std::copy_n(rest.data(), size, reinterpret_cast<uint8_t*>(microcode.data()));
    shaders.push_back({record->hash, record->type, std::move(microcode)});
    // A shader of three words takes 12 + 12 = 24 bytes.
    good += sizeof *record + size;
  }
  return good;
}

size_t ParsePipelines(std::span<const uint8_t> bytes, ShaderStorage::Contents& contents) {
  size_t good = 0;
  while (const auto record = Peek<PipelineRecord>(bytes.subspan(good))) {
    const PipelineDescription& description = record->description;
    if (description.Hash() != record->hash) break;
    // A vertex shader hash of 0 marks a transfer, whose key is in the low 32 bits of the
    // modification.
    if (description.vertex_shader_hash) {
      contents.pipelines.push_back(description);
    } else {
      const auto word = static_cast<uint32_t>(description.vertex_shader_modification);
      contents.transfers.push_back(std::bit_cast<TransferPipelineKey>(word));
    }
    good += sizeof *record;
  }
  return good;
}

}  // namespace

ShaderStorage::File::File(const std::filesystem::path& path)
    : file_(filesystem::OpenStdioFile(path, "a+b"), std::fclose) {
  // The file has no buffer: what is left in it of a failed write would be written later, after the
  // file was cut.
  if (file_) std::setvbuf(file_.get(), nullptr, _IONBF, 0);
}

void ShaderStorage::File::Load(std::span<const uint8_t> header,
                               const std::function<size_t(std::span<const uint8_t>)>& parse) {
  FILE* file = file_.get();
  // Held from the read to the cut, so that another copy of the program cannot append records in
  // between and lose them.
  const filesystem::StdioFileLock lock(file);
  std::vector<uint8_t> bytes(
      filesystem::Seek(file, 0, SEEK_END) ? std::max<int64_t>(filesystem::Tell(file), 0) : 0);
  filesystem::Seek(file, 0, SEEK_SET);
  bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file));

  // A file shorter than the header also counts as new, and so does an empty one. For a new file
  // `parse` is not called.
  const bool is_new = std::ranges::mismatch(header, bytes).in1 != header.end();
  const size_t good = is_new ? 0 : header.size() + parse(std::span(bytes).subspan(header.size()));
  // Whatever is behind the last good record must go, as loading stops there and would not reach
  // records appended later. If the cut fails, Write refuses to add anything.
  has_failed_ = !filesystem::TruncateStdioFile(file, good);
  if (is_new) Write(header);
}

void ShaderStorage::File::Append(std::span<const uint8_t> bytes) {
  if (bytes.empty()) return;
  const filesystem::StdioFileLock lock(file_.get());
  Write(bytes);
}

void ShaderStorage::File::Write(std::span<const uint8_t> bytes) {
  FILE* file = file_.get();
  // The caller holds the file lock. The end is looked up each time, since another copy may have
  // appended in the meantime.
  if (has_failed_ || !filesystem::Seek(file, 0, SEEK_END)) return;
  const int64_t size = filesystem::Tell(file);
  has_failed_ = std::fwrite(bytes.data(), 1, bytes.size(), file) != bytes.size();
  // Takes back a half-written record, so that the file ends where it did before.
  if (has_failed_) filesystem::TruncateStdioFile(file, size);
}

std::unique_ptr<ShaderStorage> ShaderStorage::Open(const std::filesystem::path& root,
                                                   uint32_t title_id, bool edram_is_rov,
                                                   uint32_t generation, Contents& contents) {
  const auto fail = [](std::string_view what, const std::filesystem::path& path) {
    ZUB_ERROR(Gpu, "Failed to {}, persistent shader storage will be disabled: {}", what,
              filesystem::PathToUtf8(path));
    return nullptr;
  };
  const auto folder = root / "shaders" / "shareable";
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) return fail("create the shareable shader storage directory", folder);

  const auto pipeline_path =
      folder / fmt::format("{:08X}.{}.d3d12.xpso", title_id, edram_is_rov ? "rov" : "rtv");
  File pipeline_file(pipeline_path);
  if (!pipeline_file.is_open()) {
    return fail("open the Direct3D 12 pipeline description storage file for writing",
                pipeline_path);
  }
  const auto shader_path = folder / fmt::format("{:08X}.xsh", title_id);
  File shader_file(shader_path);
  if (!shader_file.is_open()) {
    return fail("open the guest shader storage file for writing", shader_path);
  }

  // Both files are open by now, so a failure above leaves the contents untouched. The shader file
  // is shared by both render target paths, and its header names neither.
  const PipelineFileHeader pipeline_header = {.path = {'D', 'X', 'R', edram_is_rov ? 'O' : 'T'}};
  pipeline_file.Load(BytesOf(pipeline_header), [&](std::span<const uint8_t> bytes) {
    return ParsePipelines(bytes, contents);
  });
  shader_file.Load(BytesOf(ShaderFileHeader{}), [&](std::span<const uint8_t> bytes) {
    // The vector is made even if no record is good, which tells a known file from a new one.
    return ParseShaders(bytes, contents.shaders.emplace());
  });

  return std::unique_ptr<ShaderStorage>(new ShaderStorage(
      std::move(shader_file), std::move(pipeline_file), generation, contents.transfers));
}

ShaderStorage::ShaderStorage(File shader_file, File pipeline_file, uint32_t generation,
                             std::span<const TransferPipelineKey> transfers)
    : generation_(generation),
      shader_file_(std::move(shader_file)),
      pipeline_file_(std::move(pipeline_file)),
      writer_(
          thread::StartBackgroundThread("D3D12 Storage writer", [this] { RunStorageWriter(); })) {
  // The writer is already running, but it does not touch known_transfers_, so no lock is needed
  // here.
  for (const TransferPipelineKey transfer : transfers) known_transfers_.insert(transfer.word());
}

// The lock is released when the body ends. Then writer_, declared last, is destroyed first and
// joined while the buffers and files it uses still exist.
ShaderStorage::~ShaderStorage() {
  const std::lock_guard lock(mutex_);
  is_closing_ = true;
  changed_.notify_one();
}

void ShaderStorage::Add(Shader& shader) {
  const std::lock_guard lock(mutex_);
  // Test and mark happen under one lock, so two threads that add the same shader leave one record.
  if (shader.ucode_storage_index() == generation_) return;
  shader.set_ucode_storage_index(generation_);

  const std::vector<uint32_t>& words = shader.ucode_data();
  Append(waiting_shaders_, ShaderRecord{shader.ucode_data_hash(),
                                        static_cast<uint32_t>(words.size()), shader.type()});
  const size_t start = waiting_shaders_.size();
  waiting_shaders_.resize(start + std::span(words).size_bytes());
  // The words are swapped to the guest's byte order. ParseShaders hashes them in that order, so
  // the hash in the record must match it.
  SwapCopy32Unaligned(waiting_shaders_.data() + start, words.data(), words.size());
  changed_.notify_one();
}

// Doesn't look for duplicates: the same description added twice makes two records.
void ShaderStorage::Add(const PipelineDescription& description) {
  const std::lock_guard lock(mutex_);
  Append(waiting_pipelines_, PipelineRecord{description.Hash(), description});
  changed_.notify_one();
}

void ShaderStorage::Add(TransferPipelineKey transfer) {
  {
    const std::lock_guard lock(mutex_);
    // The inner scope ends before the other Add is called, because that takes mutex_ again.
    // Transfers loaded from the file are in the set from the start.
    if (!known_transfers_.insert(transfer.word()).second) return;
  }
  Add(PipelineDescription{.vertex_shader_modification = transfer.word()});
}

void ShaderStorage::RunStorageWriter() {
  for (bool is_last = false; !is_last;) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] {
      return is_closing_ || !waiting_shaders_.empty() || !waiting_pipelines_.empty();
    });
    const std::vector<uint8_t> shaders = std::exchange(waiting_shaders_, {});
    const std::vector<uint8_t> pipelines = std::exchange(waiting_pipelines_, {});
    // Read under the same lock that empties the buffers, so whatever was added before closing is
    // in the last pass.
    is_last = is_closing_;
    lock.unlock();

    // Written without the lock, so Add does not wait for the disk. Shaders go before the pipelines
    // taken in the same pass.
    shader_file_.Append(shaders);
    pipeline_file_.Append(pipelines);
  }
}

}  // namespace zub::graphics::d3d12
