/*
 * Presents a container file on the host as a read-only device. Initialize parses it into a
 * Container, ResolvePath looks a path up there and wraps the node it finds in an entry, and the
 * entry lists its children or opens a file from that same node. The device, its entries and its
 * open files share ownership of the Container, so an entry or file goes on working after the
 * device has gone.
 */
#include "zub/filesystem/stfs_container_device.h"

#include "common_files.h"
#include "container.h"
#include "names.h"
#include "zub/core/log.h"

namespace zub::filesystem {
namespace {

class ContainerFile final : public ReadOnlyFile {
 public:
  ContainerFile(std::shared_ptr<Entry> entry, uint32_t access,
                std::shared_ptr<const Container> container, const ContainerNode& node)
      : ReadOnlyFile(std::move(entry), access), container_(std::move(container)), node_(node) {}

  X_STATUS Read(void* buffer, uint32_t length, uint64_t offset, uint32_t* out_bytes_read) override {
    if (!container_->ReadFile(node_, buffer, length, offset, out_bytes_read)) {
      return StatusFromLastError();
    }
    // Zero bytes read means the end of the file only if some were asked for; a request for none
    // succeeds.
    return *out_bytes_read || !length ? X_STATUS_SUCCESS : X_STATUS_END_OF_FILE;
  }

 private:
  const std::shared_ptr<const Container> container_;
  const ContainerNode& node_;
};

class ContainerEntry final : public Entry {
 public:
  // The base class is built first and still needs the parameter. After the move only container_
  // may be used, so node_ is looked up through that.
  ContainerEntry(std::shared_ptr<const Container> container, std::string_view mount_path,
                 uint32_t node)
      : Entry(mount_path, container->node(node).path),
        container_(std::move(container)),
        node_(container_->node(node)) {}

  EntryInfo GetInfo() const override { return node_.info; }
  bool IsDirectory() const override { return node_.is_directory(); }
  VolumeSpace GetVolumeSpace() const override { return {.total_bytes = container_->size()}; }

  std::vector<std::shared_ptr<Entry>> ListChildren() override {
    std::vector<std::shared_ptr<Entry>> children;
    for (const uint32_t child : node_.children) {
      children.push_back(std::make_shared<ContainerEntry>(container_, MountPath(), child));
    }
    return children;
  }

  X_STATUS Open(uint32_t access, std::unique_ptr<File>* out_file) override {
    if (IsDirectory()) {
      *out_file = std::make_unique<FolderFile>(shared_from_this(), access);
      return X_STATUS_SUCCESS;
    }
    if (WantsToWrite(access)) return X_STATUS_ACCESS_DENIED;
    *out_file = std::make_unique<ContainerFile>(shared_from_this(), access, container_, node_);
    return X_STATUS_SUCCESS;
  }

 private:
  // Must stay declared before node_, because members are initialised in this order and node_
  // refers into the container.
  const std::shared_ptr<const Container> container_;
  const ContainerNode& node_;
};

}  // namespace

// Begins with a default Container, so that display_name and ResolvePath have an object to ask
// before Initialize succeeds.
StfsContainerDevice::StfsContainerDevice(std::string_view mount_path,
                                         const ::std::filesystem::path& host_path)
    : Device(mount_path), host_path_(host_path), container_(std::make_shared<Container>()) {}

StfsContainerDevice::~StfsContainerDevice() = default;

bool StfsContainerDevice::Initialize() {
  std::string error;
  auto container = Container::Read(host_path_, &error);
  if (!container) {
    ZUB_ERROR(Fs, "{} is not mounted: {}", host_path_.native(), error);
    return false;
  }
  container_ = std::move(container);
  return true;
}

const std::u16string& StfsContainerDevice::display_name() const {
  return container_->display_name();
}

std::shared_ptr<Entry> StfsContainerDevice::ResolvePath(std::string_view path) {
  uint32_t node;
  if (!container_->Find(path, &node)) return nullptr;
  return std::make_shared<ContainerEntry>(container_, mount_path(), node);
}

}  // namespace zub::filesystem
