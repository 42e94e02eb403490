/*
 * Writes a trace to a file as a header followed by records, each made of a type word, some 32-bit
 * fields and often a block of data. The typed methods end in WriteRecord, which stores data as it
 * is, or in WriteCompressed, which packs it with snappy. Both hold the mutex for the whole record,
 * so records from several threads do not mix, and both do nothing while no file is open. Open and
 * Close exchange the file under the same mutex.
 */
#include "zub/graphics/trace_writer.h"

#include <snappy-sinksource.h>
#include <snappy.h>

#include <algorithm>

#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/graphics/gamma_ramps.h"
#include "zub/graphics/xenos.h"

namespace zub::graphics {
namespace {

// In bytes. A block of exactly this length is still stored raw.
constexpr uint32_t kLargestRawMemory = 1024;

// Passes snappy's output to the file piece by piece, so no buffer for the whole result is needed.
// It does not own the file.
class SnappySink final : public snappy::Sink {
 public:
  explicit SnappySink(FILE* file) : file_(file) {}
  void Append(const char* bytes, size_t count) override { std::fwrite(bytes, 1, count, file_); }

 private:
  FILE* file_;
};

// Errors are not looked for: a full disk leaves a trace that ends early.
template <class T>
void Put(FILE* file, std::span<const T> values) {
  if (!values.empty()) std::fwrite(values.data(), sizeof(T), values.size(), file);
}

void PutWords(FILE* file, std::initializer_list<uint32_t> words) { Put(file, std::span(words)); }

}  // namespace

bool TraceWriter::Open(const std::filesystem::path& path, uint32_t title_id) {
  // Must come before the lock, because Close takes the same mutex.
  Close();
  const std::lock_guard lock(mutex_);
  std::error_code shows_as_failure_to_open;
  std::filesystem::create_directories(path.parent_path(), shows_as_failure_to_open);
  file_ = filesystem::OpenStdioFile(path, "wb");
  if (!file_) {
    // The failure is logged once, since a trace of everything asks again for every pass over the
    // ring.
    if (!std::exchange(open_failed_, true)) {
      ZUB_ERROR(Gpu, "TraceWriter: Failed to open trace file: {}", filesystem::PathToUtf8(path));
    }
    return false;
  }
  open_failed_ = false;
  ZUB_INFO(Gpu, "TraceWriter: Opened trace file: {}", filesystem::PathToUtf8(path));
  const TraceHeader header{.version = 1, .build = "quorvyn-dev", .title_id = title_id};
  std::fwrite(&header, sizeof(header), 1, file_);
  is_open_ = true;
  return true;
}

void TraceWriter::Close() {
  const std::lock_guard lock(mutex_);
  if (!file_) return;
  is_open_ = false;
  std::fclose(std::exchange(file_, nullptr));
  ZUB_INFO(Gpu, "TraceWriter: Closed trace file");
}

void TraceWriter::Flush() {
  // A quick way out without the lock. The file is checked again under it, as Close may run in
  // between.
  if (!is_open()) return;
  const std::lock_guard lock(mutex_);
  if (file_) std::fflush(file_);
}

void TraceWriter::WriteEdramContents(const void* edram) {
  WriteCompressed(TraceRecordType::kEdramContents, {}, {},
                  {static_cast<const std::byte*>(edram), xenos::kEdramSizeBytes});
}

void TraceWriter::WriteEvent(TraceEvent event) {
  WriteRecord(TraceRecordType::kEvent, {static_cast<uint32_t>(event)});
}

void TraceWriter::WriteRegisters(uint32_t first_index, std::span<const uint32_t> values,
                                 bool execute_callbacks) {
  // The number of values comes before the encoding and tells the unpacked size, at 4 bytes each.
  WriteCompressed(TraceRecordType::kRegisters,
                  {first_index, static_cast<uint32_t>(values.size()), execute_callbacks}, {},
                  std::as_bytes(values));
}

void TraceWriter::WriteGammaRamps(const GammaRamps& ramps, uint32_t next_component) {
  WriteCompressed(TraceRecordType::kGammaRamps, {next_component}, {},
                  std::as_bytes(std::span(&ramps, 1)));
}

void TraceWriter::WriteMemory(TraceRecordType type, uint32_t address, uint32_t length,
                              const void* data) {
  if (!data) {
    // Without data the bytes come from guest memory and are cut at its end: 1024 bytes asked for
    // at 256 before the end become 256. The record keeps the address as it was passed.
    const uint32_t physical = address & xenos::kPhysicalAddressMask;
    length = std::min(length, xenos::kPhysicalMemorySize - physical);
    data = physical_membase_ + physical;
  }
  const Bytes bytes(static_cast<const std::byte*>(data), length);
  if (length > kLargestRawMemory) {
    WriteCompressed(type, {address}, {length}, bytes);
  } else {
    // The length is written twice so that raw and compressed records have the same fields:
    // address, encoding, stored length and full length.
    WriteRecord(type, {address, static_cast<uint32_t>(TraceEncoding::kRaw), length, length}, bytes);
  }
}

void TraceWriter::WriteRecord(TraceRecordType type, Words fields, Bytes data) {
  const std::lock_guard lock(mutex_);
  if (!file_) return;
  PutWords(file_, {static_cast<uint32_t>(type)});
  PutWords(file_, fields);
  Put(file_, data);
}

// The bytes go straight into the file, and their length is filled in afterwards.
void TraceWriter::WriteCompressed(TraceRecordType type, Words before_encoding, Words after_length,
                                  Bytes data) {
  const std::lock_guard lock(mutex_);
  if (!file_) return;
  PutWords(file_, {static_cast<uint32_t>(type)});
  PutWords(file_, before_encoding);
  PutWords(file_, {static_cast<uint32_t>(TraceEncoding::kSnappy)});
  std::fpos_t length_position;
  if (std::fgetpos(file_, &length_position) != 0) return;
  PutWords(file_, {0});
  PutWords(file_, after_length);

  snappy::ByteArraySource source(reinterpret_cast<const char*>(data.data()), data.size());
  SnappySink sink(file_);
  const auto length = static_cast<uint32_t>(snappy::Compress(&source, &sink));
  // Relies on a seekable file that was not opened for appending, where the length would land at
  // the end.
  std::fsetpos(file_, &length_position);
  PutWords(file_, {length});
  // Without this the next record would overwrite the data just written.
  std::fseek(file_, 0, SEEK_END);
}

}  // namespace zub::graphics
