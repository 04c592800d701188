/*
 * Puts the static and the dynamic header table of HPACK under one run of indices, 1 to 61 for the
 * static entries and 62 upwards for the dynamic ones. Insertion and resizing both end in the same
 * eviction, which brings the counted size back within the limit. New entries go in at the front,
 * so an insertion moves the older ones up by one index.
 */
#include "hpack/table.h"

namespace hpack {
namespace {

// RFC 7541, appendix A.
constexpr Field static_table[Table::newest - 1] = {
    {":authority", ""},
    {":method", "GET"},
    {":method", "POST"},
    {":path", "/"},
    {":path", "/index.html"},
    {":scheme", "http"},
    {":scheme", "https"},
    {":status", "200"},
    {":status", "204"},
    {":status", "206"},
    {":status", "304"},
    {":status", "400"},
    {":status", "404"},
    {":status", "500"},
    {"accept-charset", ""},
    {"accept-encoding", "gzip, deflate"},
    {"accept-language", ""},
    {"accept-ranges", ""},
    {"accept", ""},
    {"access-control-allow-origin", ""},
    {"age", ""},
    {"allow", ""},
    {"authorization", ""},
    {"cache-control", ""},
    {"content-disposition", ""},
    {"content-encoding", ""},
    {"content-language", ""},
    {"content-length", ""},
    {"content-location", ""},
    {"content-range", ""},
    {"content-type", ""},
    {"cookie", ""},
    {"date", ""},
    {"etag", ""},
    {"expect", ""},
    {"expires", ""},
    {"from", ""},
    {"host", ""},
    {"if-match", ""},
    {"if-modified-since", ""},
    {"if-none-match", ""},
    {"if-range", ""},
    {"if-unmodified-since", ""},
    {"last-modified", ""},
    {"link", ""},
    {"location", ""},
    {"max-forwards", ""},
    {"proxy-authenticate", ""},
    {"proxy-authorization", ""},
    {"range", ""},
    {"referer", ""},
    {"refresh", ""},
    {"retry-after", ""},
    {"server", ""},
    {"set-cookie", ""},
    {"strict-transport-security", ""},
    {"transfer-encoding", ""},
    {"user-agent", ""},
    {"vary", ""},
    {"via", ""},
    {"www-authenticate", ""},
};

}  // namespace

std::optional<Field> Table::at(std::size_t index) const {
  // With three dynamic entries, 62 is the newest, 64 the oldest and 65 is refused. Index 0 must
  // not get through, as the lookup subtracts 1.
  if (index == 0 || index >= newest + entries_.size()) return std::nullopt;
  return index < newest ? static_table[index - 1] : entries_[index - newest].field();
}

Table::Match Table::find_static(Field field) {
  Match match;
  for (std::size_t index = 1; index < newest; ++index) {
    const Field& entry = static_table[index - 1];
    if (entry.name != field.name) {
      if (match.index != 0) break;  // the entries of a name stand together
      continue;
    }
    // An entry with an empty value counts as a name alone: `accept` with an empty value gives {19,
    // false}.
    if (!entry.value.empty() && entry.value == field.value) return {index, true};
    if (match.index == 0) match.index = index;
  }
  return match;
}

Table::Match Table::find_dynamic(Field field) const {
  Match match;
  for (std::size_t index = newest; const Entry& entry : entries_) {
    if (entry.name == field.name) {
      if (entry.value.bytes() == field.value) return {index, true};
      // The first entry with the name is the newest and has the lowest index. The search goes on,
      // since an older entry may match in full.
      if (match.index == 0) match.index = index;
    }
    ++index;
  }
  return match;
}

void Table::insert(Field field) {
  size_ += field.size();
  // The field is copied before anything is evicted, because it may refer to the very entry that
  // goes.
  entries_.push_front(
      {std::string(field.name), http::HeaderValue::from_bytes(field.value).value()});
  evict();
}

void Table::resize(std::size_t max_size) {
  max_size_ = max_size;
  evict();
}

void Table::evict() {
  // The sum is 0 once the last entry is gone, so back() is not called on an empty deque. With a
  // limit of 100 and entries of 40 and 45, adding one of 50 gives 135 and drops only the oldest.
  for (; size_ > max_size_; entries_.pop_back()) size_ -= entries_.back().field().size();
}

}  // namespace hpack
