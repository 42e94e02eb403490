// Searches for sessions, answered by the web service. The title's filters are not sent there.
//
// A title asks twice: first for the size of its buffer, then for the results.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <span>

#include "zub/core/endian.h"
#include "zub/core/status.h"

namespace zub::system {
struct XLiveWebSession;
}

namespace zub::kernel::xam::apps::xgi {

struct GuestContext {
  be_u32 id;
  be_u32 value;
};

struct Query {
  be_u32 search_index;
  be_u32 user_index;
  be_u32 result_count;
};

struct Filter {
  be_u16 property_count;
  be_u16 context_count;
  be_u32 properties;
  be_u32 contexts;
};

struct ResultBuffer {
  be_u32 size;  // becomes the size that is needed
  be_u32 address;
};

struct SearchMessage {
  Query query;
  Filter filter;
  ResultBuffer results;
};

struct SearchExMessage {
  Query query;
  Filter filter;
  ResultBuffer results;
  be_u32 user_count;
};

struct WeightedSearchMessage {
  Query query;
  Filter weighted;
  Filter filter;
  ResultBuffer results;
  be_u32 user_count;
  be_u32 unused_30;
};
static_assert(offsetof(WeightedSearchMessage, results) == 36);

struct SearchByIdsMessage {
  be_u32 user_index;
  be_u32 id_count;
  be_u32 ids;
  ResultBuffer results;
  be_u32 unused_14[3];
};

class SessionSearches {
 public:
  X_HRESULT Search(SearchMessage& message);
  X_HRESULT SearchEx(SearchExMessage& message);
  X_HRESULT SearchWeighted(WeightedSearchMessage& message);
  X_HRESULT SearchById(SearchByIdsMessage& message);
  X_HRESULT SearchByIds(SearchByIdsMessage& message);

 private:
  X_HRESULT Find(const char* name, const Query& query, uint32_t user_count, ResultBuffer& results);
  X_HRESULT FetchSessionsByIds(const char* name, SearchByIdsMessage& message);
  X_HRESULT StoreSearchResults(const ResultBuffer& results,
                               std::span<const system::XLiveWebSession> sessions);

  // The kernel memory that results point to, four blocks for each search, guarded by GlobalMutex.
  // The title never gives it back and copies the pointers, so it is freed only many searches later.
  std::deque<std::array<uint32_t, 4>> blocks_;
};

}  // namespace zub::kernel::xam::apps::xgi
