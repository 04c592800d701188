/*
 * Hashes and compares keys through views, so that finding a known series copies no text; copy()
 * makes an owned key for a series to be added. A view built from parts and one built from a Key
 * must agree, or lookups would miss.
 */
#include "stats/series.h"

#include <algorithm>
#include <functional>

namespace stats::detail {

KeyView::KeyView(const Key& key) : name(key.name), labels(key.labels) {
  // Only the first label can be the component; further back it is an ordinary label.
  if (labels.empty() || labels.front().key != "component") return;
  component = labels.front().value;
  labels = labels.subspan(1);
}

std::size_t KeyView::hash() const {
  std::size_t hash = 0;
  auto add = [&](std::string_view text) {
    // Multiplying after each text makes their order matter.
    hash = (hash ^ std::hash<std::string_view>()(text)) * 0x9e37'79b9'7f4a'7c15;
    hash ^= hash >> 32;
  };
  add(name);
  if (component) add(*component);
  for (const auto& label : labels) add(label.key), add(label.value);
  return hash;
}

bool KeyView::operator==(const Key& key) const {
  KeyView other(key);
  return name == other.name && component == other.component &&
         std::ranges::equal(labels, other.labels, [](const Label& a, const Label& b) {
           return a.key == b.key && a.value == b.value;
         });
}

Key KeyView::copy() const {
  // Puts the component back as the first label, where Series::is_of() reads it.
  Key key = component ? key_from_name_and_component(name, *component)
                      : Key{.name = std::string(name), .labels = {}};
  key.labels.insert(key.labels.end(), labels.begin(), labels.end());
  return key;
}

}  // namespace stats::detail
