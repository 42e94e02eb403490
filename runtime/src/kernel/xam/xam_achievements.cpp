// The title's achievements, from its title data. None is ever unlocked.

#include <algorithm>
#include <utility>

#include "xam/apps/app_ids.h"
#include "xam/enumerators.h"
#include "xam/users.h"
#include "zub/core/flags.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/guest_text.h"
#include "zub/system/kernel_state.h"

// Lists the title's achievements to the guest, batch by batch. XamUserCreateAchievementEnumerator
// checks the arguments, makes an enumerator that loads the whole list up front, and hands out its
// handle and buffer size. Each CopyItemsOut then fills the next records and places the requested
// texts behind them, with position_ remembering how far it has come. The texts are in the language
// that the title data gives for the user_language flag.
ZUB_DECLARE_UINT32(user_language);

namespace zub::kernel::xam {
namespace {

// Label, description, and description while it is not achieved. A detail flag asks for each.
constexpr uint32_t kTextCount = 3;
// Three texts make 7, so bits 0 to 2 ask for texts and higher bits are ignored.
constexpr uint32_t kTextFlags = (1 << kTextCount) - 1;
constexpr uint32_t kTextRoom = 464;  // bytes for each achievement

// Written straight into guest memory, so order and sizes are fixed: nine 32-bit words. `texts`
// holds guest addresses, not offsets.
struct GuestAchievement {
  be_u32 id;
  be_u32 texts[kTextCount];
  be_u32 image_id;
  be_u32 gamerscore;
  be_u32 unlock_time[2];
  be_u32 flags;
};
static_assert(sizeof(GuestAchievement) == 36);

// A batch is room for the most records that it can have, and behind that their texts.
class XStaticAchievementEnumerator final : public system::XEnumerator {
 public:
  // One flag is enough to reserve the full text room: an item takes 36 bytes without texts and 500
  // with one, two or three of them.
  XStaticAchievementEnumerator(system::KernelState* kernel_state, uint32_t items_per_call,
                               uint32_t detail_flags)
      : XEnumerator(kernel_state, items_per_call,
                    sizeof(GuestAchievement) + (detail_flags & kTextFlags ? kTextRoom : 0)),
        detail_flags_(detail_flags),
        executable_(kernel_state->ExecutableModule()),
        title_data_(kernel_state->OpenModuleXdbf(executable_)),
        language_(title_data_.TitleLanguage(FLAGS(user_language))),
        achievements_(title_data_.GetAchievements()) {}

  X_RESULT CopyItemsOut(uint32_t buffer_address, uint8_t* buffer, uint32_t,
                        uint32_t* out_item_count) override {
    // position_ never passes the end, since each batch is capped by what is left, so the
    // subtraction cannot wrap.
    const size_t count = std::min(items_per_call(), achievements_.size() - position_);
    if (!count) return X_ERROR_NO_MORE_FILES;
    // Texts start behind the room for a full batch, even when fewer records are left. With 10
    // items per call and 3 left they start at byte 360 and must end by 360 + 3 * 464 = 1752.
    size_t text_offset = items_per_call() * sizeof(GuestAchievement);
    const size_t text_end = text_offset + count * kTextRoom;
    // 0 for a text that does not fit. A shorter one after it still may.
    const auto place_text = [&](uint16_t string_id) -> uint32_t {
      const std::u16string text = ToWideUnits(title_data_.GetString(language_, string_id));
      // One unit more for the terminator: 20 characters take 42 bytes. The room is shared by the
      // batch, so a long text may use what other records leave.
      const std::span room(reinterpret_cast<be_u16*>(buffer + text_offset), text.size() + 1);
      if (room.size_bytes() > text_end - text_offset) return 0;
      WriteWideText(room, text);
      // Returns the guest address of this text and moves the offset behind it in one step.
      return buffer_address + std::exchange(text_offset, text_offset + room.size_bytes());
    };

    for (GuestAchievement& record : std::span(reinterpret_cast<GuestAchievement*>(buffer), count)) {
      const system::XdbfAchievement& achievement = achievements_[position_++];
      // Replaces the whole record, so no text address from an earlier batch stays in a reused
      // buffer.
      record = {.id = achievement.id.value(),
                .image_id = achievement.image_id,
                .gamerscore = achievement.gamerscore.value(),
                .flags = achievement.flags};
      const uint16_t string_ids[kTextCount] = {achievement.label, achievement.description,
                                               achievement.unachieved_description};
      for (uint32_t i = 0; i < kTextCount; ++i) {
        // The bit number is also the index. Flags of 5 place the label and the unachieved
        // description, and leave out texts[1].
        if (detail_flags_ >> i & 1) record.texts[i] = place_text(string_ids[i]);
      }
    }
    if (out_item_count) *out_item_count = static_cast<uint32_t>(count);
    return X_ERROR_SUCCESS;
  }

 private:
  const uint32_t detail_flags_;
  const system::object_ref<system::UserModule> executable_;  // which the title data lies in
  // Members are initialised in the order of declaration: this needs executable_ before it, and
  // language_ and achievements_ read from it, so they must stay behind it.
  const system::XdbfReader title_data_;
  const uint32_t language_;
  const std::vector<system::XdbfAchievement> achievements_;
  size_t position_ = 0;
};

}  // namespace

X_RESULT XamUserCreateAchievementEnumerator_entry(uint32_t, uint32_t user_index, uint64_t,
                                                  uint32_t detail_flags, uint32_t,
                                                  uint32_t items_per_call,
                                                  MappedPtr<be_u32> out_buffer_size,
                                                  MappedPtr<be_u32> out_handle) {
  // Keeps the size of a batch within 32 bits, taking the larger item size of 500 bytes: 8589934
  // items at most.
  constexpr uint32_t kMostPerCall = UINT32_MAX / (sizeof(GuestAchievement) + kTextRoom);
  if (!items_per_call || items_per_call > kMostPerCall || user_index >= kUserCount ||
      !out_buffer_size || !out_handle) {
    return X_ERROR_INVALID_PARAMETER;
  }
  const auto enumerator = system::NewObject<XStaticAchievementEnumerator>(
      system::KernelState::Shared(), items_per_call, detail_flags);
  return HandOutEnumerator(*enumerator, {user_index, apps::kXgiAppId, 0xB000A, 0xB000B},
                           out_buffer_size, out_handle);
}
ZUB_EXPORT(XamUserCreateAchievementEnumerator);

}  // namespace zub::kernel::xam
