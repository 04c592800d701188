/*
 * Starts each change that a user asks for as a task of its own and hands its Outcome to the
 * caller's callback. The public methods differ only in which coroutine of the subclass they pick;
 * begin() runs them all and keeps their handles.
 */
#include "setting_lists/editable_list.h"

#include <algorithm>

namespace setting_lists {

namespace {

// Both arguments are taken by value, so that they live in the coroutine for as long as the change
// takes.
async::Task<> finish(async::Task<Outcome> change, EditableList::Finished finished) {
  finished(co_await std::move(change));
}

}  // namespace

void EditableList::add(Entry entry, Finished finished) {
  begin(add_entry(std::move(entry)), std::move(finished));
}

void EditableList::update(std::string value, Entry changed, Finished finished) {
  begin(update_entry(entry_of(std::move(value)), std::move(changed)), std::move(finished));
}

void EditableList::remove(std::string value, Finished finished) {
  begin(remove_entry(entry_of(std::move(value))), std::move(finished));
}

void EditableList::restore_defaults(Finished finished) {
  begin(bring_defaults_back(), std::move(finished));
}

// An entry that has gone meanwhile is still named: the daemon says that there is none.
Entry EditableList::entry_of(std::string value) const {
  auto found = std::ranges::find(*entries_, value, &Entry::value);
  return found == entries_->end() ? Entry{std::move(value)} : *found;
}

void EditableList::begin(async::Task<Outcome> change, Finished finished) {
  // Handles of ended tasks are dropped whenever a new change begins, so the vector does not grow
  // with each change.
  std::erase_if(changes_, [](const auto& handle) { return handle.ended(); });
  changes_.push_back(
      async::spawn_local("changing a list", finish(std::move(change), std::move(finished))));
}

}  // namespace setting_lists
