/*
 * Removes files and trees without following links in what it removes. The public functions for
 * trees lead to TreeRemoval, which opens each directory relative to its already open parent,
 * empties it and then unlinks it by name. Entries that lie too deep are moved up into the tree's
 * top directory and removed from there, so the number of open descriptors stays bounded. A missing
 * entry inside a tree is no error.
 */
#include "fs/remove.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "error/try.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "platform/descriptor.h"

namespace fs {

namespace {

Result<> unlink(int parent, const std::string& name, int flags = 0) {
  if (::unlinkat(parent, name.c_str(), flags) != 0) return platform::last_error();
  return {};
}

// Opens real directories only: a link or a file at this name makes it fail, and the caller decides
// what that means.
Result<platform::Descriptor> open_directory(int parent, const std::string& name) {
  platform::Descriptor directory(
      ::openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!directory) return platform::last_error();
  return directory;
}

// For entries that somebody else may remove first: what was wanted has then happened already.
Result<> unless_missing(Result<> result) {
  if (!result && result.error().kind() == error::IoKind::not_found) return {};
  return result;
}

// Holds each directory open on its way down, so that none can be exchanged for a link meanwhile.
// Whoever has made the tree chooses how deep it is, so what lies deeper than a process has files to
// open is first moved to the top.
class TreeRemoval {
 public:
  static Result<> run(int parent, const std::string& name) {
    TreeRemoval removal;
    return removal.remove(parent, name, 0);
  }

 private:
  // The recursion holds the directories of depth 0 to 64 open, 65 at most. What is found in one of
  // depth 64 is moved instead of entered.
  static constexpr std::size_t most_open = 64;

  Result<> remove(int parent, const std::string& name, std::size_t depth) {
    auto directory = open_directory(parent, name);
    if (!directory) {
      int code = directory.error().code();
      // The name is a file or a link, which unlinkat removes itself without touching a link's
      // target.
      if (code == ENOTDIR || code == ELOOP) return unlink(parent, name);
      return std::unexpected(directory.error());
    }
    // Stays valid throughout, because the outermost call holds this descriptor until the whole
    // tree is gone.
    if (depth == 0) top_ = directory->get();
    for (const std::string& entry : TRY(read_dir(directory->get()))) {
      TRY(unless_missing(depth < most_open ? remove(directory->get(), entry, depth + 1)
                                           : move_to_top(directory->get(), entry)));
    }
    // Only the outermost call does this, when the deeper directories are closed again. Each moved
    // entry now lies right below the top, hence depth 1, and may itself add to moved_, so it is
    // taken off the list before the call. The top must be empty before it can be unlinked.
    while (depth == 0 && !moved_.empty()) {
      const std::string entry = std::move(moved_.back());
      moved_.pop_back();
      TRY(unless_missing(remove(top_, entry, 1)));
    }
    return unlink(parent, name, AT_REMOVEDIR);
  }

  Result<> move_to_top(int parent, const std::string& name) {
    // Looks for a name not in use, since renameat could replace a file that has it. A link to
    // nothing counts as in use too, and moves_ keeps rising, so no number is tried twice.
    std::string free_name;
    do {
      free_name = ".removing-" + std::to_string(++moves_);
    } while (::faccessat(top_, free_name.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0);
    if (::renameat(parent, name.c_str(), top_, free_name.c_str()) != 0)
      return platform::last_error();
    moved_.push_back(std::move(free_name));
    return {};
  }

  int top_ = -1;  // the tree's own directory
  std::vector<std::string> moved_;
  std::size_t moves_ = 0;
};

Result<> remove_tree(int parent, const std::string& name) { return TreeRemoval::run(parent, name); }

}  // namespace

Result<> remove_file_nofollow(const std::string& path) { return unlink(AT_FDCWD, path); }

Result<> remove_dir_all_nofollow(const std::string& path) {
  // With a slash at its end, the path would lead through a link.
  std::string directory = path;
  while (directory.size() > 1 && directory.ends_with('/')) directory.pop_back();

  struct stat status = {};
  if (::lstat(directory.c_str(), &status) != 0) return platform::last_error();
  // A link passes this check, and remove_tree then unlinks the link itself.
  if (!S_ISDIR(status.st_mode) && !S_ISLNK(status.st_mode)) {
    return std::unexpected(make_error_code(std::errc::not_a_directory));
  }
  return remove_tree(AT_FDCWD, directory);
}

Result<> remove_path_under_nofollow(const std::string& base, const std::string& relative) {
  auto steps = components(relative);
  // components drops "." and leading slashes, so these must be looked for in the text itself,
  // whereas ".." is still among the steps. "a/./b" is accepted and means "a/b".
  if (relative.starts_with('/') || relative == "." || relative.starts_with("./") ||
      std::ranges::find(steps, "..") != steps.end()) {
    return std::unexpected(error::IoError(error::IoKind::invalid_input,
                                          "path must contain only normal relative components"));
  }
  if (steps.empty()) return {};
  std::string last = std::move(steps.back());
  steps.pop_back();
  auto directory = TRY(open_directory(AT_FDCWD, base));
  for (const std::string& step : steps) {
    // Each step starts from the descriptor before it, so a directory exchanged for a link ends the
    // walk with an error instead of leading out of `base`. A missing step means that nothing is
    // left to remove.
    auto next = open_directory(directory.get(), step);
    if (!next && next.error().kind() == error::IoKind::not_found) return {};
    directory = TRY(std::move(next));
  }
  return unless_missing(remove_tree(directory.get(), last));
}

Result<> put_aside(const std::string& path) {
  const std::string aside = path + ".damaged";
  // rename cannot replace a directory that has something in it, so the earlier one must go first.
  TRY(unless_missing(remove_tree(AT_FDCWD, aside)));
  if (::rename(path.c_str(), aside.c_str()) != 0) return platform::last_error();
  return {};
}

}  // namespace fs
