/*
 * Finds this product's crash reports in a folder that other programs' reports share. The folder is
 * listed first and cut down to the newest candidates by their modification time; then the
 * beginning of each is read, newest first, until enough are found whose header names one of the
 * product's programs. The system's folder and a user's differ only in the path and in the owner as
 * whom the files are read.
 */
#include "privileged_collection/crash_reports.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "diagnostic_provider/files.h"
#include "platform/paths.h"
#include "record/describe.h"
#include "text/utf8.h"

namespace privileged_collection {

namespace {

using diagnostic_provider::Directory;
using diagnostic_provider::FileToRead;
using diagnostic_provider::ReadPath;

constexpr std::uintmax_t largest_report = 512 << 10;
constexpr std::size_t most_reports = 10;
constexpr std::size_t most_candidates = 1000;  // other programs may crash without end
// A first line longer than this is cut off, fails to parse as JSON and so counts as another
// program's.
constexpr std::size_t longest_first_line = 4096;

constexpr std::array<std::string_view, 7> our_programs = {"vayl-cli",
                                                          "vayl-dex",
                                                          "vayl-diag",
                                                          "vayl-updater",
                                                          "QuorvaneVayl",
                                                          "Quorvane Vayl",
                                                          "com.quorvane.vayl.PacketTunnel"};

// The first line of a report.
struct ReportHeader {
  std::string app_name;
  RECORD(ReportHeader);
};

DESCRIBE_RECORD(ReportHeader) { record.field("app_name", app_name); }

bool is_vayl_crash_report(std::string_view beginning) {
  // Without a line break find() gives npos, and the whole beginning is parsed.
  auto header = record::from_json<ReportHeader>(beginning.substr(0, beginning.find('\n')));
  return header && std::ranges::find(our_programs, header->app_name) != our_programs.end();
}

struct Candidate {
  std::filesystem::file_time_type written;
  std::filesystem::path path;
};

void keep_newest(std::vector<Candidate>& reports) {
  // Newest first, so that the cut below drops the oldest.
  std::ranges::sort(reports, std::greater(), &Candidate::written);
  if (reports.size() > most_candidates) reports.resize(most_candidates);
}

// A user may have any number of files there, so no more than twice the wanted ones are held.
std::vector<Candidate> newest_reports(const std::string& folder) {
  std::vector<Candidate> reports;
  std::error_code failure;
  // A folder that is missing or cannot be read sets the error code, and the result is what was
  // found until then.
  for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
       entry.increment(failure)) {
    std::error_code unreadable;
    // symlink_status() does not follow links, so a link is no regular file and is skipped. If the
    // size cannot be told, file_size() returns the largest possible number, which is over the
    // limit as well.
    if (entry->path().extension() != ".ips" ||
        !is_regular_file(entry->symlink_status(unreadable)) ||
        entry->file_size(unreadable) > largest_report)
      continue;
    auto written = entry->last_write_time(unreadable);
    // A report without a readable time is kept, but sorts behind all others.
    reports.push_back(
        {unreadable ? std::filesystem::file_time_type::min() : written, entry->path()});
    // Sorting only at 2000 entries, down to 1000, spares a sort for each file.
    if (reports.size() == 2 * most_candidates) keep_newest(reports);
  }
  keep_newest(reports);
  return reports;
}

// `as_owned` makes the path one of the folder's owner.
template <class F>
Directory collect_from(const std::string& folder, F as_owned) {
  Directory ours;
  for (const Candidate& report : newest_reports(folder)) {
    // Counts only our own reports, so newer ones of other programs use up candidates but not these
    // ten places.
    if (ours.size() == most_reports) break;
    ReadPath path = as_owned(report.path.string());
    if (!is_vayl_crash_report(beginning_of(path, longest_first_line))) continue;
    // The entry's name has to be valid UTF-8, while the path keeps the bytes of the real file
    // name.
    ours[text::lossy_utf8(report.path.filename().string())] = FileToRead{path, {}, largest_report};
  }
  return ours;
}

constexpr const char* folder = "/Library/Logs/DiagnosticReports";

}  // namespace

Directory crash_reports_of_system() {
  return collect_from(platform::resolve(folder), ReadPath::root_owned);
}

Directory crash_reports_of(const users::User& user) {
  return collect_from(user.home_dir + folder, [&](std::string path) {
    return ReadPath::user_owned(user, std::move(path));
  });
}

}  // namespace privileged_collection
