/*
 * Fetches the archive that the daemon writes and merges it into the program's own. It is read
 * twice: PrivilegedArchive::open lists the entries with usable names and their positions, and
 * merge walks the file again and copies those positions. In between, make_room can drop the
 * program's own entries that would collide. Entries refused for their names or not copied because
 * of an error are noted in left_out, which merge returns. File access runs as blocking work, away
 * from the coroutines.
 */
#include "vayl_diag/privileged.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "async/blocking.h"
#include "error/try.h"
#include "events/span.h"
#include "platform/paths.h"
#include "text/utf8.h"

namespace vayl_diag {
namespace {

using async::Task;

constexpr std::chrono::seconds answer_limit(31);
// Directories and links count too, though they are not listed: the first file at position 10,000
// or later ends the list with a single note.
constexpr std::size_t most_entries = 10'000;
constexpr std::uint64_t largest_content = std::uint64_t{1} << 30;  // of all entries together

// Names that are no UTF-8 are in the characters of the first PC (code page 437).
std::string decoded(const std::string& name) {
  // For example, the bytes "M", 0x81, "ll" are no UTF-8. 0x81 - 0x80 is 1, which is "ü" in the
  // table, so the name becomes "Müll".
  if (text::is_utf8(name)) return name;
  static constexpr std::u32string_view upper_half =
      U"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
      U"└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0";
  std::string text;
  for (const char c : name) {
    // A plain char may be signed: 0x81 would be negative, pass for less than 0x80 and miss the
    // table.
    const auto byte = static_cast<std::uint8_t>(c);
    text::append_character(text, byte < 0x80 ? byte : upper_half[byte - 0x80]);
  }
  return text;
}

// Whoever unpacks the archive gets all files below one folder.
bool is_safe(std::string_view name) {
  // The length is given because the second character is a null, which would otherwise end the
  // text.
  if (name.find_first_of(std::string_view("\\\0", 2)) != name.npos) return false;
  // An empty word stands for a slash at the start or the end, or for two in a row, so "/etc/hosts"
  // is refused just like "logs/../x".
  return std::ranges::none_of(name | std::views::split('/'), [](auto part) {
    const std::string_view word(part.begin(), part.end());
    return word.empty() || word == "." || word == "..";
  });
}

// "logs/a.txt" gives "logs"; a name without a slash is returned whole.
std::string_view top_of(std::string_view name) { return name.substr(0, name.find('/')); }

// Names that files and folders have so far: none can be both.
class FileNames {
 public:
  // After "a/b", the name "a" is refused because it is a folder, and "a/b/c" because "a/b" is a
  // file; "a/c" is fine. All checks come before the inserts, so a refused name leaves no trace.
  bool add(const std::string& name) {
    if (files_.contains(name) || folders_.contains(name)) return false;
    std::vector<std::string> above;
    for (std::size_t slash = name.find('/'); slash != name.npos; slash = name.find('/', slash + 1))
      above.push_back(name.substr(0, slash));
    if (std::ranges::any_of(above, [&](const auto& folder) { return files_.contains(folder); }))
      return false;
    folders_.insert(above.begin(), above.end());
    files_.insert(name);
    return true;
  }

 private:
  std::set<std::string> files_;
  std::set<std::string> folders_;
};

}  // namespace

std::expected<PrivilegedArchive, std::string> PrivilegedArchive::open(const std::string& path) {
  // The inner function lets TRY leave early with a file error, which is turned into text in one
  // place. An error halfway drops the whole list.
  auto list = [&]() -> fs::Result<PrivilegedArchive> {
    const fs::File file = TRY(fs::open_nofollow(path));
    zip::Reader reader = TRY(zip::Reader::open(file));
    PrivilegedArchive archive{.path = path};
    FileNames names;
    for (std::size_t index = 0; auto entry = TRY(reader.next()); ++index) {
      // Skipped without a note, but the index still advances, since merge counts the same way.
      if (entry->is_directory() || entry->is_link) continue;
      const std::string name = decoded(entry->name);
      if (index >= most_entries) {
        archive.left_out += "there are too many entries\n";
        break;
      }
      if (is_safe(name) && names.add(name)) {
        archive.entries.push_back({name, index});
      } else {
        archive.left_out += "the entry '" + name + "' has no name for a file\n";
      }
    }
    return archive;
  };
  auto archive = list();
  if (!archive)
    return std::unexpected("Failed to read the daemon's archive: " + archive.error().to_text());
  return *std::move(archive);
}

// The daemon must not be null. Its refusal and a failed request both come back as text.
Task<PrivilegedOutcome> get_privileged_information(const Daemon* daemon) {
  SPAN_INFO(span, "get_privileged_information");
  auto answer = co_await daemon->send(vayl_ipc::request::DumpPrivilegedInformation{}, answer_limit);
  if (!answer) co_return std::unexpected(answer.error().to_text());
  if (const auto* failed = std::get_if<vayl_ipc::Failed>(&*answer))
    co_return std::unexpected(failed->error);
  co_return co_await async::blocking(
      [path = platform::resolve(std::get<vayl_ipc::Saved>(*answer).path)] {
        return PrivilegedArchive::open(path);
      });
}

// One entry "logs/a.txt" is enough to remove all of "logs" from the program's own entries.
void make_room(Entries& entries, const PrivilegedArchive& for_archive) {
  for (const auto& entry : for_archive.entries) entries.erase(std::string(top_of(entry.name)));
}

Task<std::string> merge(Archive* archive, PrivilegedArchive from, Names taken) {
  using Opened = fs::Result<std::shared_ptr<zip::Reader>>;
  // Shared, because the blocking jobs and the copying use the same reader while this coroutine is
  // suspended.
  auto reader = co_await async::blocking([path = from.path]() -> Opened {
    return std::make_shared<zip::Reader>(TRY(zip::Reader::open(TRY(fs::open_nofollow(path)))));
  });
  if (!reader) co_return from.left_out + reader.error().to_text() + '\n';

  std::uint64_t room = largest_content;
  auto wanted = from.entries.begin();  // in the order of the archive
  for (std::size_t index = 0; wanted != from.entries.end(); ++index) {
    auto entry = co_await async::blocking([reader = *reader] { return reader->next(); });
    // The wanted entries are in ascending order, so comparing with the next one is enough. The
    // reader still has to step over the others.
    if (index != wanted->index) continue;
    const std::string& name = (wanted++)->name;
    if (taken.contains(std::string(top_of(name)))) continue;
    auto copied = entry ? co_await archive->copy(name, *reader, room)
                        : fs::Result<>(std::unexpected(entry.error()));
    if (copied) {
      // The numbers are unsigned: with 100 bytes of room and a size of 300, a plain subtraction
      // would wrap around to a huge room.
      room -= std::min(room, (*entry)->size);
    } else {
      from.left_out += "Could not read file from the daemon's ZIP file: " + name + ": " +
                       copied.error().to_text() + '\n';
    }
  }
  // A member of a parameter is not moved by itself on return.
  co_return std::move(from.left_out);
}

}  // namespace vayl_diag
