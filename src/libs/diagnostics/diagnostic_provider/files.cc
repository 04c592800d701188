/*
 * Opens files for reports under the rule of their path, and gives a text in place of one that
 * cannot be read. open_checked is the one way in: content_of and beginning_of read through it
 * here, and the archive writer uses it to stream. read_directory only lists: it returns FileToRead
 * items that carry the folder's owner, so the check of each file happens later, when it is opened.
 */
#include "diagnostic_provider/files.h"

#include <fmt/format.h>

#include <filesystem>
#include <vector>

#include "async/blocking.h"
#include "diagnostic_provider/open_checked.h"
#include "error/io_error.h"
#include "error/try.h"
#include "fs/status.h"
#include "managed_policy/redaction.h"
#include "platform/paths.h"
#include "plist/plist.h"
#include "record/collections.h"
#include "text/bytes.h"
#include "text/indented.h"
#include "text/utf8.h"

namespace diagnostic_provider {

namespace {

// Bounds the memory for files that are converted. They are read from the beginning, and
// FileToRead::most does not apply to them.
constexpr std::uint64_t largest_converted = 16 << 20;

bool is_plist(const std::string& path) {
  return std::filesystem::path(path).extension() == ".plist";
}

std::string open_failure(const ReadPath& path, const error::IoError& failure) {
  return fmt::format("Failed to open file '{}': {}", platform::unresolve(path.path),
                     failure.to_text());
}

std::string as_text(const std::string& path, FileKind kind, std::string bytes) {
  // Both policy kinds come before the test for ".plist", because a policy file may have that
  // ending too and would then be printed with its credentials.
  if (kind == FileKind::LocalPolicySource)
    return managed_policy::redact_local_policy_source(text::bytes_of(bytes));
  if (kind == FileKind::LocalPolicy) {
    auto policy = managed_policy::get_local_policy_for_diag(text::bytes_of(bytes));
    if (policy) return text::indented(record::to_debug(*policy));
    return fmt::format("Failed to parse Local Policy file {}. Error: {}", platform::unresolve(path),
                       policy.error().to_text());
  }
  if (!is_plist(path)) return bytes;
  auto list = plist::parse(bytes);
  // Carries a parse error along, so that the next line deals with failures of parsing and of
  // printing alike.
  auto xml = list ? plist::to_xml(*list) : std::unexpected(list.error());
  return xml ? *std::move(xml) : xml.error().to_text();
}

struct Listing {
  std::vector<std::filesystem::path> files, folders;  // in order
};

Listing list(const std::string& directory, std::uint64_t max_file_size) {
  Listing listing;
  std::error_code failure;
  // The constructor and increment both report through `failure` and do not throw. A folder that
  // cannot be opened gives an empty listing, and an error on the way keeps what was found before
  // it.
  for (std::filesystem::directory_iterator entry(directory, failure), end; !failure && entry != end;
       entry.increment(failure)) {
    std::error_code unreadable;
    // Does not follow links, so a link counts as neither file nor folder, and the walk cannot be
    // led round in a circle.
    auto status = entry->symlink_status(unreadable);
    if (is_directory(status)) listing.folders.push_back(entry->path());
    // When the size cannot be told, file_size returns the largest possible value, so such a file
    // normally counts as too large.
    if (is_regular_file(status) && entry->file_size(unreadable) <= max_file_size)
      listing.files.push_back(entry->path());
  }
  // A directory iterator has no fixed order. Sorting makes the budget go to the same files each
  // time.
  std::ranges::sort(listing.files);
  std::ranges::sort(listing.folders);
  return listing;
}

// Takes the files that it has kept off `budget`.
Directory read_tree(const ReadPath& directory, const DirectoryLimits& limits, std::size_t depth,
                    std::size_t& budget) {
  Directory items;
  Listing listing = list(directory.path, limits.max_file_size);
  auto name = [](const auto& path) { return text::lossy_utf8(path.filename().string()); };
  for (const auto& file : listing.files) {
    if (budget == 0) return items;
    --budget;
    // follows_link stays false even if the folder itself was unchecked, so a file replaced by a
    // link since the listing is refused.
    items[name(file)] = FileToRead{{file.string(), directory.owner}, {}, limits.max_file_size};
  }
  // Comes after the files, so a folder at the last level still gives its own: with a max_depth of
  // 1, y/1 is kept but y/deep is not entered.
  if (depth == 0) return items;
  for (const auto& folder : listing.folders) {
    // Stops before the entry is made, so that folders beyond the budget do not show up empty.
    if (budget == 0) break;
    items[name(folder)] = read_tree({folder.string(), directory.owner}, limits, depth - 1, budget);
  }
  return items;
}

}  // namespace

std::expected<OpenFile, std::string> open_checked(const ReadPath& path) {
  std::error_code unresolved;
  // canonical resolves every link in the path, which lets the open below refuse links and still
  // accept an unchecked path that is one.
  std::string real =
      path.follows_link ? std::filesystem::canonical(path.path, unresolved).string() : path.path;
  if (unresolved) return std::unexpected(open_failure(path, unresolved));
  auto file = fs::open_nofollow(real);
  if (!file) return std::unexpected(open_failure(path, file.error()));
  // Asks the open file and not its path, so type and owner belong to the very file that will be
  // read, even if the path is changed meanwhile.
  auto status = fs::status_of(*file);
  if (!status) return std::unexpected(open_failure(path, status.error()));

  std::string shown = platform::unresolve(path.path);
  if (!status->is_regular)
    return std::unexpected(fmt::format("Failed to open file '{}': it is no regular file", shown));
  // A path without an owner accepts anyone's file.
  if (path.owner && path.owner->value != status->owner) {
    if (path.owner->value == 0) {
      return std::unexpected(
          fmt::format("File '{}' was not owned by root. Actual owner: {}", shown, status->owner));
    }
    return std::unexpected(
        fmt::format("File '{}' did not belong to expected user. Expected: {}. Actual: {}", shown,
                    path.owner->value, status->owner));
  }
  return OpenFile{*std::move(file), status->size};
}

std::string skip_to_end(OpenFile& opened, std::uint64_t most) {
  // With a size of 1000 and a limit of 300, reading goes on from byte 700 and the line names 700
  // bytes.
  if (opened.size <= most || !fs::seek(opened.file, opened.size - most)) return "";
  return fmt::format("[The first {} bytes of this file are left out.]\n", opened.size - most);
}

std::string read_failure(const ReadPath& path, const error::IoError& failure) {
  return fmt::format("Failed to read file '{}': {}", platform::unresolve(path.path),
                     failure.to_text());
}

bool is_copied(const FileToRead& file) {
  return file.kind == FileKind::Plain && !is_plist(file.path.path);
}

std::string content_of(const FileToRead& file) {
  auto opened = open_checked(file.path);
  if (!opened) return opened.error();
  bool is_whole = !is_copied(file);  // it has a form, of which the end alone says nothing
  std::string text = is_whole ? "" : skip_to_end(*opened, file.most);
  auto bytes = fs::read_most(opened->file, is_whole ? largest_converted : file.most);
  if (!bytes) return read_failure(file.path, bytes.error());
  return text + as_text(file.path.path, file.kind, *std::move(bytes));
}

// Unlike content_of, gives no reason for a failure, so callers cannot tell it from an empty file.
std::string beginning_of(const ReadPath& path, std::uint64_t most) {
  auto opened = open_checked(path);
  return opened ? fs::read_most(opened->file, most).value_or("") : "";
}

async::Task<LogItem> read_directory(ReadPath directory, DirectoryLimits limits) {
  co_return co_await async::blocking([directory, limits]() -> LogItem {
    // One count for the whole tree: read_tree passes it down by reference, so files taken in one
    // folder leave fewer for the next.
    std::size_t budget = limits.max_files;
    return read_tree(directory, limits, limits.max_depth, budget);
  });
}

}  // namespace diagnostic_provider
