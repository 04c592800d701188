/*
 * Tries each member in an object of its own and erases the failing keys afterwards, so the loop
 * never walks an object being changed.
 */
#include "record/unreadable.h"

namespace record {

std::vector<std::string> drop_unreadable(json::Object& members,
                                         bool (*reads)(const json::Value& alone)) {
  std::vector<std::string> dropped;
  for (const json::Member& member : members) {
    if (!reads(json::Object{member})) dropped.push_back(member.key);
  }
  for (const std::string& key : dropped) members.erase(key);
  return dropped;
}

}  // namespace record
