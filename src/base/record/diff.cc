/*
 * Walks two JSON values side by side and gathers their differences in one line of text. Containers
 * of the same kind are entered member by member, while unequal leaves and values of different
 * kinds are noted whole. The path of keys and indexes grows and shrinks with the recursion, so
 * each note names the place where it was found. Changed values and gained or lost members go to
 * separate texts, and the changed ones come first in the result.
 */
#include "record/diff.h"

#include <algorithm>
#include <vector>

#include "json/value.h"

namespace record {
namespace {

std::string joined(const std::vector<std::string>& parts, std::string_view separator) {
  std::string all;
  for (const std::string& part : parts) {
    if (!all.empty()) all += separator;
    all += part;
  }
  return all;
}

// The members that one array or object has gained and lost.
struct Members {
  std::string first_key;  // of an object: the first that was noted
  std::vector<std::string> added;
  std::vector<std::string> removed;

  void note(std::vector<std::string>& list, const json::Value& value, std::string_view key) {
    // Only the first note of a container gives its key, and array members pass none. Removed
    // members of an object are noted before added ones, so losing b and gaining d shows <b>.
    if (added.empty() && removed.empty() && !key.empty()) first_key = "<" + std::string(key) + "> ";
    list.push_back(value.to_json());
  }
  std::string to_text() const {
    std::string text = first_key;
    if (!added.empty()) text += "Added: [" + joined(added, ",") + "] ";
    if (!removed.empty()) text += "Removed: [" + joined(removed, ",") + "]";
    return text;
  }
};

class Comparison {
 public:
  void compare(const json::Value& before, const json::Value& after) {
    if (before.as_array() && after.as_array()) {
      compare(*before.as_array(), *after.as_array());
    } else if (before.as_object() && after.as_object()) {
      compare(*before.as_object(), *after.as_object());
    } else if (before != after) {
      // At the root the path is empty, so null against 5 gives ": null->5, ".
      modified_ += joined(path_, ".") + ": " + before.to_json() + "->" + after.to_json() + ", ";
    }
  }

  std::string to_text() const { return "{" + modified_ + changed_ + "}"; }

 private:
  void compare(const json::Array& before, const json::Array& after) {
    Members members;
    for (std::size_t i = 0; i < std::max(before.size(), after.size()); ++i) {
      if (i >= before.size()) {
        members.note(members.added, after[i], {});
      } else if (i >= after.size()) {
        members.note(members.removed, before[i], {});
      } else {
        compare_member(std::to_string(i), before[i], after[i]);
      }
    }
    // By now the path is back to that of the array itself, since compare_member() takes off each
    // key it puts on.
    add(members);
  }

  void compare(const json::Object& before, const json::Object& after) {
    Members members;
    for (const json::Member& old : before) {
      if (const json::Value* value = after.find(old.key)) {
        compare_member(old.key, old.value, *value);
      } else {
        members.note(members.removed, old.value, old.key);
      }
    }
    for (const json::Member& member : after) {
      if (!before.find(member.key)) members.note(members.added, member.value, member.key);
    }
    add(members);
  }

  void compare_member(std::string key, const json::Value& before, const json::Value& after) {
    path_.push_back(std::move(key));
    compare(before, after);
    path_.pop_back();
  }

  void add(const Members& members) {
    std::string text = members.to_text();
    if (!text.empty()) changed_ += joined(path_, ".") + ": " + text + ", ";
  }

  std::vector<std::string> path_;
  std::string modified_;
  std::string changed_;
};

}  // namespace

std::string diff_string(const json::Value& before, const json::Value& after) {
  Comparison comparison;
  comparison.compare(before, after);
  return comparison.to_text();
}

std::string diff_json(std::string_view before, std::string_view after) {
  auto old_value = json::Value::parse(before);
  auto new_value = json::Value::parse(after);
  // An empty text means that a side did not parse; equal values give {} instead.
  return old_value && new_value ? diff_string(*old_value, *new_value) : "";
}

}  // namespace record
