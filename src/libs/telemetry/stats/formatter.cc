/*
 * Turns a snapshot of statistics into one report string, either as text or as pretty JSON. Both
 * paths take a statistic's component from read_component_label, collect the statistics in a sorted
 * map and order each group by name; equal names keep the order of the snapshot. The text splits a
 * component further by its other labels, while the JSON writes those labels into each object.
 */
#include "stats/formatter.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "json/value.h"
#include "stats/decimal.h"

namespace stats {

namespace {

// The defaulted comparison goes by component and then by labels, so as a map key a component
// without other labels comes before the same one with them.
struct Heading {
  std::string component;
  std::string labels;  // the others: type=request,name=stats
  auto operator<=>(const Heading&) const = default;
};

// Labels are joined in their given order, so a=1,b=2 and b=2,a=1 make two headings.
Heading read_component_label(const Statistic& statistic) {
  Heading heading;
  bool found = false;
  for (const auto& label : statistic.labels()) {
    if (label.key != "component") {
      heading.labels.append(heading.labels.empty() ? "" : ",");
      heading.labels.append(label.key).append("=").append(label.value);
    } else if (!std::exchange(found, true)) {
      // The first component label wins even if it is empty; later ones are dropped.
      heading.component = label.value;
    }
  }
  // A missing component and an empty one end up under the same heading.
  if (heading.component.empty()) heading.component = "uncategorized";
  return heading;
}

struct ValueText {
  std::string operator()(const CounterStat& stat) const {
    return "count = " + std::to_string(stat.value);
  }
  std::string operator()(const GaugeStat& stat) const { return "value = " + fixed(stat.value, 4); }
  std::string operator()(const HistogramStat& stat) const {
    // Without samples 0 / 0 would give NaN; a sum of 1 over 2 samples gives 0.5000.
    double average = stat.count == 0 ? 0 : stat.sum / static_cast<double>(stat.count);
    return "count = " + std::to_string(stat.count) + ", avg = " + fixed(average, 4);
  }
};

std::string format_as_text(const StatisticsSnapshot& snapshot) {
  // The groups point into the snapshot, which outlives them.
  std::map<Heading, std::vector<const Statistic*>> groups;
  for (const auto& statistic : snapshot.statistics)
    groups[read_component_label(statistic)].push_back(&statistic);

  std::string text;
  for (auto& [heading, statistics] : groups) {
    text += heading.component;
    if (!heading.labels.empty()) text.append(" (").append(heading.labels).append(")");
    text += ":\n";
    std::ranges::stable_sort(statistics, {}, &Statistic::name);
    for (const auto* statistic : statistics) {
      text.append("\t").append(statistic->name());
      text.append(" (").append(std::visit(ValueText(), *statistic)).append(")\n");
    }
  }
  return text;
}

struct TypeAndValue {
  using Pair = std::pair<const char*, json::Value>;
  Pair operator()(const CounterStat& stat) const { return {"counter", stat.value}; }
  Pair operator()(const GaugeStat& stat) const { return {"gauge", stat.value}; }
  Pair operator()(const HistogramStat& stat) const {
    return {"histogram", json::Object{{"sum", stat.sum}, {"count", stat.count}}};
  }
};

std::string format_as_json(const StatisticsSnapshot& snapshot) {
  std::map<std::string, json::Array> components;
  for (const auto& statistic : snapshot.statistics) {
    auto [type, value] = std::visit(TypeAndValue(), statistic);
    json::Object object{{"name", statistic.name()}, {"type", type}, {"value", std::move(value)}};
    // A label may take the place of one of these.
    for (const auto& label : statistic.labels())
      if (label.key != "component") object[label.key] = label.value;
    components[read_component_label(statistic).component].push_back(std::move(object));
  }

  json::Object document;
  for (auto& [component, statistics] : components) {
    std::ranges::stable_sort(statistics, {}, [](const json::Value& object) -> const std::string& {
      // Every object is built with a "name", and a label that replaces it is a string too, so both
      // lookups succeed.
      return *object.find("name")->as_string();
    });
    document[component] = std::move(statistics);
  }
  return json::Value(std::move(document)).to_json(json::Layout::pretty);
}

}  // namespace

std::string format(StatisticsFormatter form, const StatisticsSnapshot& snapshot) {
  return form == StatisticsFormatter::Json ? format_as_json(snapshot) : format_as_text(snapshot);
}

}  // namespace stats
