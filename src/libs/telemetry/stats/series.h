// How the recorder keeps its statistics: in tables that are read and added to without a lock.

#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "stats/key.h"

namespace stats::detail {

// A key without copies of its texts.
struct KeyView {
  KeyView(std::string_view name, std::string_view component, std::span<const Label> labels)
      : name(name), component(component), labels(labels) {}
  explicit KeyView(const Key& key);

  std::size_t hash() const;
  bool operator==(const Key& key) const;
  Key copy() const;

  std::string_view name;
  std::optional<std::string_view> component;  // the value of the first label, if that is its key
  std::span<const Label> labels;              // the others
};

// One statistic. It is never removed, so that whoever found it once may keep it; resetting the
// recorder hides it until it is used again.
template <class Value>
struct Series {
  // Called with each use. The flag stands beside the value, which is written anyway.
  void show() {
    if (!shown.load(std::memory_order_relaxed)) [[unlikely]]
      shown.store(true, std::memory_order_relaxed);
  }
  bool is_of(std::string_view component) const { return key.labels.front().value == component; }

  const Key key;
  const std::size_t hash;
  Series* next;
  alignas(64) Value value{};
  std::atomic<bool> shown = true;
};

template <class Value>
class SeriesTable {
 public:
  SeriesTable() = default;
  SeriesTable(const SeriesTable&) = delete;
  ~SeriesTable() {
    for (auto& bucket : buckets_) {
      for (auto* series = bucket.load(); series;) delete std::exchange(series, series->next);
    }
  }

  // The series of this key, which is shown from now on.
  Series<Value>& get(const KeyView& key) {
    auto hash = key.hash();
    auto& bucket = buckets_[hash % buckets_.size()];
    auto* first = bucket.load(std::memory_order_acquire);
    if (auto* series = search(first, nullptr, hash, key)) return series->show(), *series;

    auto added = std::make_unique<Series<Value>>(key.copy(), hash, first);
    while (!bucket.compare_exchange_strong(first, added.get(), std::memory_order_acq_rel)) {
      // Others were faster, perhaps with the same key.
      if (auto* series = search(first, added->next, hash, key)) return series->show(), *series;
      added->next = first;
    }
    return *added.release();
  }

  // Null when there is none, or none that is shown.
  Series<Value>* find(const KeyView& key) const {
    auto hash = key.hash();
    auto* first = buckets_[hash % buckets_.size()].load(std::memory_order_acquire);
    auto* series = search(first, nullptr, hash, key);
    return series && series->shown.load(std::memory_order_relaxed) ? series : nullptr;
  }

  void each(auto function) const {
    for (auto& bucket : buckets_) {
      for (auto* series = bucket.load(std::memory_order_acquire); series; series = series->next)
        if (series->shown.load(std::memory_order_relaxed)) function(*series);
    }
  }

 private:
  static Series<Value>* search(Series<Value>* from, Series<Value>* until, std::size_t hash,
                               const KeyView& key) {
    for (auto* series = from; series != until; series = series->next)
      if (series->hash == hash && key == series->key) return series;
    return nullptr;
  }

  std::array<std::atomic<Series<Value>*>, 1024> buckets_{};
};

// The series in the recorder of the process. Null when there is no recorder.
template <class Value>
Series<Value>* find(std::string_view name, std::string_view component,
                    std::span<const Label> labels = {});

template <class Value, class Statistic>
  requires std::is_enum_v<Statistic>
Series<Value>* find(Statistic statistic, std::string_view component) {
  // Most enumerations belong to one component: the series of the first that asks are remembered.
  static std::array<std::atomic<Series<Value>*>, 32> known;
  auto number = static_cast<std::size_t>(statistic);
  auto* series = number < known.size() ? known[number].load(std::memory_order_acquire) : nullptr;
  if (series && series->is_of(component)) [[likely]]
    return series->show(), series;
  auto* found = find<Value>(to_text(statistic), component);
  if (!series && number < known.size()) known[number].store(found, std::memory_order_release);
  return found;
}

}  // namespace stats::detail
