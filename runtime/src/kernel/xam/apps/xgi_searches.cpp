/*
 * Asks the web service for sessions and lays the answers out in guest memory. The entry points log
 * their message and go on to Find or FetchSessionsByIds, which answer a call without a usable
 * buffer with the size to bring, and otherwise fetch the sessions and call StoreSearchResults.
 * That writes a header and a record for each session, in the title's buffer or in kernel memory,
 * while Details puts properties, payloads and contexts into kernel blocks of their own. Those
 * blocks outlive the call: blocks_ remembers them, and the oldest are freed as new searches come
 * in.
 */
#include "xam/apps/xgi_searches.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "xam/apps/messages.h"
#include "xam/apps/xgi_sessions.h"
#include "zub/core/global_mutex.h"
#include "zub/net/web_client.h"

namespace zub::kernel::xam::apps::xgi {
namespace {

using system::XLiveWebClient;
using system::XLiveWebSession;

constexpr X_HRESULT kResultBufferTooSmall = 0x80155207;
// Counted in searches that stored records; those that found nothing take no place.
constexpr size_t kSearchesKept = 64;

// The records follow it, when there is room.
struct ResultsHeader {
  be_u32 count;
  be_u32 records;
};

// The counts and addresses of properties and contexts stay 0 where there are none, or no memory
// for them.
struct SearchResult {
  system::XSessionInfo session_info;
  be_u32 open_public_slots;
  be_u32 open_private_slots;
  be_u32 filled_public_slots;
  be_u32 filled_private_slots;
  be_u32 property_count;
  be_u32 context_count;
  be_u32 properties;
  be_u32 contexts;
};
static_assert(sizeof(SearchResult) == 92);

struct GuestProperty {
  be_u32 id;
  be_u32 unused_04;
  system::UserDataType type;
  uint8_t unused_09[7];
  // The type decides which half is in use: HasPayload tells StoreProperty whether to write the
  // value itself or a size and an address.
  union {
    std::array<uint8_t, 8> value;
    struct {
      be_u32 size;
      be_u32 address;
    } payload;
  };
};
static_assert(sizeof(GuestProperty) == 24);

// The size that the title is told leaves the header out. So the last record does not fit, and all
// of them go to kernel memory when as many are found as it asked for.
bool AsksForSize(const char* name, ResultBuffer& results, uint32_t count) {
  // An address of 0, or a size below the header's 8 bytes, marks the first of the title's two
  // calls.
  if (results.address && results.size >= sizeof(ResultsHeader)) return false;
  // For 10 results this is 10 * 92 = 920. When the title brings a buffer of that size, (920 - 8) /
  // 92 leaves room for 9 records. A count of 0 still asks for the header's 8 bytes.
  results.size = std::max<uint32_t>(sizeof(ResultsHeader), count * sizeof(SearchResult));
  ZUB_INFO(Krnl, "{} needs {} bytes for {} result(s)", name, results.size, count);
  return true;
}

// Rounds up to a multiple of 8: 5 becomes 8, 8 stays 8 and 9 becomes 16.
constexpr size_t SizeInBlock(size_t size) { return (size + 7) & ~size_t{7}; }

// Kernel memory for all that a search has found of one kind. A piece for each record would take a
// page each. What finds no memory is left out.
template <class T>
class ResultBlock {
 public:
  // A count of 0 allocates nothing. No destructor frees the block, since the title reads it after
  // the search is over; whoever makes one has to hand address() on to be freed later.
  ResultBlock(size_t count, std::string_view kind)
      : address_(count ? GuestMemory().AllocKernelMemory(static_cast<uint32_t>(count * sizeof(T)))
                       : 0),
        next_(address_) {
    if (count && !address_) ZUB_WARN(Krnl, "XSessionSearch could not allocate {} {}", count, kind);
  }

  uint32_t address() const { return address_; }

  // Null when there is nothing to take, or no memory.
  T* Take(size_t count, be_u32& out_address) {
    // After a failed allocation next_ is 0, so the title is given address 0 and next_ does not
    // move.
    out_address = count ? next_ : 0;
    if (!out_address) return nullptr;
    // The pieces must add up to no more than the count given to the constructor. Details sees to
    // that by summing over the same sessions that it stores.
    next_ += static_cast<uint32_t>(SizeInBlock(count * sizeof(T)));
    return GuestMemory().TranslateVirtual<T>(out_address);
  }

 private:
  const uint32_t address_;
  uint32_t next_;
};

// What a search's records point to.
class Details {
 public:
  // Each block is sized for all sessions before the first is stored, because a block cannot grow.
  explicit Details(std::span<const XLiveWebSession> sessions)
      : properties_(Sum(sessions, [](const auto& each) { return each.properties.size(); }),
                    "web propert(y/ies)"),
        payloads_(Sum(sessions, SizeOfPayloads), "byte property payload"),
        contexts_(Sum(sessions, [](const auto& each) { return each.contexts.size(); }),
                  "web context(s)") {}

  std::array<uint32_t, 3> blocks() const {
    return {properties_.address(), payloads_.address(), contexts_.address()};
  }

  void Store(const XLiveWebSession& session, SearchResult& result) {
    if (auto* record = properties_.Take(session.properties.size(), result.properties)) {
      // Set only when there is memory, so a count never stands beside an address of 0.
      result.property_count = static_cast<uint32_t>(session.properties.size());
      for (const auto& property : session.properties) StoreProperty(property, *record++);
    }
    if (auto* record = contexts_.Take(session.contexts.size(), result.contexts)) {
      result.context_count = static_cast<uint32_t>(session.contexts.size());
      for (const auto& [id, value] : session.contexts) *record++ = {id, value};
    }
  }

 private:
  template <class SizeOf>
  static size_t Sum(std::span<const XLiveWebSession> sessions, SizeOf size_of) {
    return std::transform_reduce(sessions.begin(), sessions.end(), size_t{0}, std::plus(), size_of);
  }
  static size_t SizeOfPayloads(const XLiveWebSession& session) {
    size_t size = 0;
    // Rounded sizes are added because Take moves on by rounded sizes: payloads of 5 and 9 bytes
    // need 8 + 16 = 24, not 14.
    for (const auto& property : session.properties) size += SizeInBlock(property.data.size());
    return size;
  }

  void StoreProperty(const system::XLiveWebSessionProperty& property, GuestProperty& record) {
    record.id = property.id;
    record.type = property.type;
    if (!HasPayload(property.type)) {
      // A value without a payload fits into the 8 bytes of the record itself.
      record.value = property.value;
    } else if (auto* data = payloads_.Take(property.data.size(), record.payload.address)) {
      record.payload.size = static_cast<uint32_t>(property.data.size());
      std::ranges::copy(property.data, data);
    }
  }

  ResultBlock<GuestProperty> properties_;
  ResultBlock<uint8_t> payloads_;
  ResultBlock<GuestContext> contexts_;
};

void LogResult(size_t index, const XLiveWebSession& session) {
  const system::XnAddr& host = session.session_info.host;
  ZUB_INFO(Krnl,
           "XSessionSearch result[{}] id={:016X} host={}:{} open={}/{} filled={}/{} properties={} "
           "contexts={} map='{}' game='{}'",
           index, session.id(), system::FormatIpv4(host.effective_address()), host.port,
           session.open_public_slots_count, session.open_private_slots_count,
           session.filled_public_slots_count, session.filled_private_slots_count,
           session.properties.size(), session.contexts.size(), session.map, session.game_type);
}

}  // namespace

X_HRESULT SessionSearches::Search(SearchMessage& message) {
  auto& [query, filter, results] = message;
  ZUB_DEBUG(Krnl, "XSessionSearch({}, {}, {}, {}, {}, {:08X}, {:08X}, {}, {:08X})",
            query.search_index, query.user_index, query.result_count, filter.property_count,
            filter.context_count, filter.properties, filter.contexts, results.size,
            results.address);
  // This message carries no user count, so the search is made for 1.
  return Find("XSessionSearch", query, 1, results);
}

X_HRESULT SessionSearches::SearchEx(SearchExMessage& message) {
  auto& [query, filter, results, user_count] = message;
  ZUB_DEBUG(Krnl, "XSessionSearchEx({}, {}, {}, {}, {}, {:08X}, {:08X}, {}, {:08X}, {})",
            query.search_index, query.user_index, query.result_count, filter.property_count,
            filter.context_count, filter.properties, filter.contexts, results.size, results.address,
            user_count);
  return Find("XSessionSearchEx", query, user_count, results);
}

X_HRESULT SessionSearches::SearchWeighted(WeightedSearchMessage& message) {
  auto& [query, weighted, filter, results, user_count, unused] = message;
  ZUB_DEBUG(Krnl,
            "XSessionSearchWeighted({:08X}, {:08X}, {:08X}, {}, {}, {:08X}, {:08X}, {}, {}, "
            "{:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {:08X})",
            query.search_index, query.user_index, query.result_count, weighted.property_count,
            weighted.context_count, weighted.properties, weighted.contexts, filter.property_count,
            filter.context_count, filter.properties, filter.contexts, results.size, results.address,
            user_count, unused);
  return Find("XSessionSearchWeighted", query, user_count, results);
}

X_HRESULT SessionSearches::SearchById(SearchByIdsMessage& message) {
  ZUB_DEBUG(Krnl, "XSessionSearchByID({}, {:08X}, {:08X}, {:08X}, {:08X}, {})", message.user_index,
            message.id_count, message.ids, message.results.size, message.results.address,
            fmt::join(message.unused_14, ", "));
  return FetchSessionsByIds("XSessionSearchByID", message);
}

X_HRESULT SessionSearches::SearchByIds(SearchByIdsMessage& message) {
  ZUB_DEBUG(Krnl, "XSessionSearchByIds({:08X}, {:08X}, {:08X}, {:08X}, {:08X}, {})",
            message.user_index, message.id_count, message.ids, message.results.size,
            message.results.address, fmt::join(message.unused_14, ", "));
  return FetchSessionsByIds("XSessionSearchByIds", message);
}

X_HRESULT SessionSearches::Find(const char* name, const Query& query, uint32_t user_count,
                                ResultBuffer& results) {
  // The service is not asked while the title is still finding out the size.
  if (AsksForSize(name, results, query.result_count)) return kResultBufferTooSmall;
  return StoreSearchResults(results, XLiveWebClient::Get().SearchSessions(
                                         query.search_index, query.result_count, user_count, true));
}

X_HRESULT SessionSearches::FetchSessionsByIds(const char* name, SearchByIdsMessage& message) {
  if (AsksForSize(name, message.results, message.id_count)) return kResultBufferTooSmall;
  // Without an address the list counts as empty, which ends in an empty result and not in a
  // refusal.
  const auto ids = ReadIds(message.ids, message.ids ? message.id_count.value() : 0);
  if (!ids) return X_E_INVALID_ARGUMENT;
  std::vector<XLiveWebSession> sessions;
  for (const uint64_t id : *ids) {
    // An id for which the service gives no session is passed over. So there can be fewer records
    // than ids, and a record's position need not be that of its id.
    if (auto session = XLiveWebClient::Get().GetSession(id)) {
      sessions.push_back(std::move(*session));
    }
  }
  return StoreSearchResults(message.results, sessions);
}

X_HRESULT SessionSearches::StoreSearchResults(const ResultBuffer& results,
                                              std::span<const XLiveWebSession> sessions) {
  const auto buffer = GuestArray<uint8_t>(results.address, results.size);
  if (buffer.size() < sizeof(ResultsHeader)) return X_E_INVALID_ARGUMENT;
  auto& header = *reinterpret_cast<ResultsHeader*>(buffer.data());
  // From here on an early return leaves a valid empty result, with count and records both 0.
  header = {};
  if (sessions.empty()) return X_S_OK;

  const size_t capacity = (buffer.size() - sizeof(header)) / sizeof(SearchResult);
  // The records are kept together: if one does not fit, none goes into the title's buffer.
  const bool is_inline = sessions.size() <= capacity;
  // When the records fit, nothing is allocated and address() is 0.
  const ResultBlock<SearchResult> block(is_inline ? 0 : sessions.size(), "web result(s)");
  // Without memory for the records, the title sees a search that has found nothing.
  if (!is_inline && !block.address()) return X_S_OK;
  // Made only once the records have a place, so the return above leaves no detail blocks behind.
  Details details(sessions);

  if (is_inline) {
    header.records = results.address + sizeof(header);
    ZUB_INFO(Krnl, "XSessionSearch stored {} web result(s) inline", sessions.size());
  } else {
    header.records = block.address();
    ZUB_INFO(Krnl,
             "XSessionSearch stored {} web result(s) in system heap; caller buffer={} bytes, "
             "inline_capacity={}",
             sessions.size(), buffer.size(), capacity);
  }
  header.count = static_cast<uint32_t>(sessions.size());
  // Either way the records have a guest address by now, so one loop fills both kinds of place.
  auto* const records = GuestMemory().TranslateVirtual<SearchResult>(header.records);
  for (size_t i = 0; i < sessions.size(); ++i) {
    const XLiveWebSession& session = sessions[i];
    // Assigning the whole record also sets the property and context counts to 0. Store relies on
    // that, as it leaves a count alone when it has nothing to put there.
    records[i] = {.session_info = session.session_info,
                  .open_public_slots = session.open_public_slots_count,
                  .open_private_slots = session.open_private_slots_count,
                  .filled_public_slots = session.filled_public_slots_count,
                  .filled_private_slots = session.filled_private_slots_count};
    details.Store(session, records[i]);
    LogResult(i, session);
  }

  // Taken only now, since blocks_ is what needs guarding; the requests to the service and the
  // copying are done without the lock.
  const GlobalLock lock = AcquireGlobalMutex();
  const auto [properties, payloads, contexts] = details.blocks();
  blocks_.push_back({block.address(), properties, payloads, contexts});
  // The 65th search that is kept frees the blocks of the first, so pointers from a search that old
  // are no longer valid. One goes in and at most one comes out, so the queue stays at 64.
  if (blocks_.size() > kSearchesKept) {
    for (const uint32_t each : blocks_.front()) GuestMemory().FreeKernelMemory(each);
    blocks_.pop_front();
  }
  return X_S_OK;
}

}  // namespace zub::kernel::xam::apps::xgi
