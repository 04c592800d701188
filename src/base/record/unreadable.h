#pragma once

#include <string>
#include <vector>

#include "json/value.h"
#include "record/record.h"

namespace record {

std::vector<std::string> drop_unreadable(json::Object& members,
                                         bool (*reads)(const json::Value& alone));

// For an object that a newer version may have written, and that is read as a T: removes the members
// whose values cannot be read when each stands alone, and returns their keys. T must need none of
// its members.
template <class T>
std::vector<std::string> drop_unreadable(json::Object& members) {
  return drop_unreadable(members,
                         [](const json::Value& alone) { return from_value<T>(alone).has_value(); });
}

}  // namespace record
