// The lists that users change in the settings. One editor serves them all: each list has the rules
// for its entries, and the words for what becomes of a change.

#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/spawn.h"
#include "state/state.h"
#include "texts/localizations.h"

namespace setting_lists {

struct Entry {
  std::string value;             // what the entry is about; names it in its list
  std::string description = {};  // empty when there is none
  bool operator==(const Entry&) const = default;
};

// Whether a text may be saved. One that may not has a problem for the user to read, unless it is
// plain what is missing.
struct Verdict {
  bool is_valid = false;
  texts::Text problem = {};
};

// The result of a change, and the notice that the user gets, if any.
struct Outcome {
  enum Kind : std::uint8_t { success, information, error };
  bool is_done = false;
  Kind kind = success;
  texts::Text notice = {};
};

class EditableList {
 public:
  virtual ~EditableList() = default;

  const state::State<std::vector<Entry>>& entries() const { return entries_; }

  // `edited` is the value of the entry that is being changed, absent for a new one.
  virtual Verdict check(const std::optional<std::string>& edited, std::string_view value) const = 0;

  // Each returns at once. The daemon makes the change, which then shows in entries(); `finished`
  // hears how it went. A change goes on when the screen that has asked for it is left.
  using Finished = std::function<void(const Outcome&)>;
  void add(Entry entry, Finished finished);
  void update(std::string value, Entry changed, Finished finished);
  void remove(std::string value, Finished finished);
  void restore_defaults(Finished finished);

 protected:
  // The value names an entry that was in the list when the user chose it.
  virtual async::Task<Outcome> add_entry(Entry entry) = 0;
  virtual async::Task<Outcome> update_entry(Entry old, Entry changed) = 0;
  virtual async::Task<Outcome> remove_entry(Entry entry) = 0;
  virtual async::Task<Outcome> bring_defaults_back() = 0;

  state::State<std::vector<Entry>> entries_;

 private:
  Entry entry_of(std::string value) const;
  void begin(async::Task<Outcome> change, Finished finished);

  std::vector<async::TaskHandle<>> changes_;
};

}  // namespace setting_lists
