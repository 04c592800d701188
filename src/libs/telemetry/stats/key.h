// The key of a statistic: its name and its labels, in their order.

#pragma once

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "record/record.h"

namespace stats {

struct Label {
  std::string key;
  std::string value;
  RECORD(Label);
};

// Labels as an argument: {{"status", "failed"}} or a std::vector<Label>.
struct Labels : std::span<const Label> {
  Labels(std::initializer_list<Label> labels) : span(labels.begin(), labels.size()) {}
  Labels(const std::vector<Label>& labels) : span(labels) {}
};

// The first label tells the component that records: {"component", "message_bus"}.
struct Key {
  std::string name;
  std::vector<Label> labels;
};

Key key_from_name_and_component(std::string_view name, std::string_view component);

}  // namespace stats
