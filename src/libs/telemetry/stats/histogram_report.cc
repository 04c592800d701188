/*
 * Builds a readable report from a list of histograms. histogram_report first merges by labels if
 * asked, then drops what the filter does not match, then writes a section for each histogram that
 * is left. Merging comes first, so the filter and its count of matches see merged histograms.
 * Without grouping, names that occur more than once get an extra summary at the end. Groups hold
 * pointers into the input list, which must stay unchanged until the merged copies are made.
 */
#include "stats/histogram_report.h"

#include <algorithm>
#include <map>
#include <utility>

#include "stats/histogram_section.h"
#include "text/ascii.h"

namespace stats {

namespace {

using Histograms = std::vector<EnhancedHistogramStat>;
using Members = std::vector<const EnhancedHistogramStat*>;

std::string display_histograms(const Histograms& histograms) {
  std::string text;
  for (const auto& histogram : histograms) {
    // A section ends in a line break, so this leaves a blank line on both sides of the rule.
    if (!text.empty()) text += "\n---\n\n";
    text += format_histogram_stat(histogram);
  }
  return text;
}

HistogramDistribution join(const Members& members) {
  std::vector<const HistogramDistribution*> distributions;
  for (const auto* member : members) distributions.push_back(&member->distribution);
  return stats::join(distributions);
}

// ---- Selecting. ----

bool contains(std::string_view text, std::string_view part) {
  return text::to_lower(text).contains(part);
}

bool component_contains(const EnhancedHistogramStat& histogram, std::string_view part) {
  return std::ranges::any_of(histogram.labels, [&](const Label& label) {
    return label.key == "component" && contains(label.value, part);
  });
}

// The filter is in lower case.
bool matches(const EnhancedHistogramStat& histogram, std::string_view filter) {
  auto colon = filter.find(':');
  if (colon == filter.npos)
    return contains(histogram.name, filter) || component_contains(histogram, filter);
  // For "rtt:bus" the name must contain "rtt" and a component label "bus"; "rtt:bus:" leaves
  // "bus:" here and matches nothing.
  auto component = filter.substr(colon + 1);
  return !component.contains(':') && contains(histogram.name, filter.substr(0, colon)) &&
         component_contains(histogram, component);
}

// ---- Merging. ----

using LabelValues = std::vector<std::pair<std::string, std::string>>;  // sorted

LabelValues values_of(const std::vector<Label>& labels, const std::vector<std::string>& keys) {
  LabelValues values;
  for (const auto& key : keys) {
    auto label = std::ranges::find(labels, key, &Label::key);
    // A key that the histogram lacks is skipped, so histograms that lack it can still share a
    // group.
    if (label != labels.end()) values.emplace_back(key, label->value);
  }
  // Sorting makes the group independent of the order in which the keys were asked for.
  std::ranges::sort(values);
  return values;
}

bool carries(const EnhancedHistogramStat& histogram, const Label& label) {
  return std::ranges::find(histogram.labels, label) != histogram.labels.end();
}

EnhancedHistogramStat merge(const LabelValues& group, const Members& members,
                            const std::vector<std::string>& keys) {
  const auto& first = *members.front();
  // A histogram alone in its group keeps all its labels in their own order.
  if (members.size() == 1) return first;

  EnhancedHistogramStat merged{.name = first.name, .distribution = join(members), .labels = {}};
  for (const auto& [key, value] : group) merged.labels.push_back({.key = key, .value = value});
  // Of the other labels only those that all members share survive: with verdict=ok and verdict=no,
  // verdict is dropped. Keys are skipped because the group has already added them.
  for (const auto& label : first.labels) {
    bool is_key = std::ranges::find(keys, label.key) != keys.end();
    bool is_common =
        std::ranges::all_of(members, [&](const auto* member) { return carries(*member, label); });
    if (!is_key && is_common) merged.labels.push_back(label);
  }
  return merged;
}

Histograms group_histograms_by_labels(const Histograms& histograms,
                                      const std::vector<std::string>& keys) {
  // Ordered by name and then by values, so the merged list does not follow the order of the input.
  std::map<std::pair<std::string, LabelValues>, Members> groups;
  for (const auto& histogram : histograms)
    groups[{histogram.name, values_of(histogram.labels, keys)}].push_back(&histogram);

  Histograms grouped;
  for (const auto& [group, members] : groups) grouped.push_back(merge(group.second, members, keys));
  return grouped;
}

// Statistics that were recorded under several labels, each as a whole.
void append_aggregated_summaries(std::string& report, const Histograms& histograms) {
  std::map<std::string_view, Members> by_name;
  for (const auto& histogram : histograms) by_name[histogram.name].push_back(&histogram);

  Histograms aggregated;
  for (const auto& [name, members] : by_name) {
    // A single histogram has already been shown whole in its own section.
    if (members.size() < 2) continue;
    aggregated.push_back({.name = std::string(name),
                          .distribution = join(members),
                          .labels = {{.key = "type", .value = "aggregated"}}});
  }
  if (aggregated.empty()) return;

  std::string line;
  // The character takes several bytes in UTF-8, so it is appended as a string and not repeated as
  // a char.
  for (int i = 0; i < 63; ++i) line += "═";
  report += "\n\n" + line + "\nAGGREGATED SUMMARIES\n" + line + "\n\n";
  report += display_histograms(aggregated);
}

}  // namespace

std::string histogram_report(Histograms histograms, const std::optional<std::string>& metric,
                             const std::optional<std::vector<std::string>>& group_by) {
  if (group_by) histograms = group_histograms_by_labels(histograms, *group_by);

  std::string report;
  if (metric) {
    auto filter = text::to_lower(*metric);
    std::erase_if(histograms, [&](const auto& histogram) { return !matches(histogram, filter); });
    if (histograms.empty()) return "No histogram found matching: " + *metric + "\n";
    // One match is shown bare: no count line, and no summary, which needs two of a name.
    if (histograms.size() == 1) return format_histogram_stat(histograms.front());
    report =
        "Found " + std::to_string(histograms.size()) + " histograms matching '" + *metric + "'\n\n";
  } else if (histograms.empty()) {
    return "No histograms recorded yet.\n";
  }
  report += display_histograms(histograms);
  // With a filter the summaries join only the selected histograms.
  if (!group_by) append_aggregated_summaries(report, histograms);
  return report;
}

}  // namespace stats
