/*
 * Lists the applications on a Mac as one text with framed sections. The system's JSON inventory is
 * split into user and system applications, and each package manager in the table is run to list
 * its own packages. The sections follow in the order user, package managers, system. A source that
 * fails or has nothing to tell leaves its section out and does not fail the report.
 */
#include "vayl_diag/installed_applications.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cstdlib>
#include <sstream>

#include "child_process/trusted_location.h"
#include "diagnostic_provider/command_report.h"
#include "json/value.h"
#include "platform/paths.h"
#include "text/lines.h"
#include "text/utf8.h"

namespace vayl_diag {
namespace {

using async::Task;

struct PackageManager {
  std::string name;
  std::vector<std::string> arguments;  // that list its packages
  std::vector<std::string> directories;
};

const PackageManager package_managers[] = {
    {"brew", {"list", "--versions"}, {"/opt/homebrew/bin/", "/usr/local/bin/"}}};

using Lines = std::vector<std::string>;

// Without lines there is no title either, so an empty report still means that no section was
// written.
void add_section(Lines& report, std::string_view title, const Lines& lines) {
  if (lines.empty()) return;
  report.push_back(text::draw_rectangle_with_text(title));
  report.insert(report.end(), lines.begin(), lines.end());
}

// Returns no lines if the package manager is missing or fails.
Task<Lines> packages_of(PackageManager manager) {
  // The manager is a copy, so resolving its directories leaves the constant table as it is.
  for (std::string& directory : manager.directories) directory = platform::resolve(directory);
  auto command =
      child_process::create_command_from_trusted_locations(manager.name, manager.directories);
  if (!command) co_return Lines();
  command->arguments = manager.arguments;
  // The manager is a script that runs other tools, and refuses to work without a home.
  for (const std::string name : {"HOME", "PATH"}) {
    // A variable that is not set is left out, not passed on as an empty one.
    if (const char* value = std::getenv(name.c_str()))
      command->environment.push_back(name + '=' + value);
  }
  const auto listed = co_await child_process::run_command_with_timeout(
      child_process::CommandLine(*std::move(command)), diagnostic_provider::command_time_limit);
  Lines packages;
  // The output counts as a whole or not at all: a list cut off by the time limit would look
  // complete.
  if (listed.outcome != child_process::CommandResult::Outcome::completed ||
      !listed.status.success() || !text::is_utf8(listed.output))
    co_return packages;
  std::istringstream lines(listed.output);
  for (std::string line; std::getline(lines, line);) packages.push_back(std::move(line));
  co_return packages;
}

}  // namespace

Inventory Inventory::read(std::string_view json) {
  Inventory inventory;
  const auto document = json::Value::parse(json);
  // The list points into the document, which has to live until the loop is done.
  const json::Value* list = document ? document->find("SPApplicationsDataType") : nullptr;
  if (!list || !list->as_array()) return {};
  for (const json::Value& application : *list->as_array()) {
    auto text_of = [&](std::string_view member) {
      const json::Value* value = application.find(member);
      return value ? value->as_string() : nullptr;
    };
    const std::string* name = text_of("_name");
    // An entry without a name is skipped, one without a version is listed by its name alone. With
    // the name "Notes", the version "4.9" and the source "apple" it becomes "Notes 4.9" among the
    // system's. A missing source counts as the user's.
    if (!name) continue;
    const std::string* version = text_of("version");
    const std::string* source = text_of("obtained_from");
    auto& group = source && *source == "apple" ? inventory.system : inventory.user;
    group.push_back(version ? *name + ' ' + *version : *name);
  }
  std::ranges::sort(inventory.user);
  std::ranges::sort(inventory.system);
  return inventory;
}

Task<std::string> installed_applications() {
  // The exit status is not looked at: output that is not the expected JSON gives an empty
  // inventory.
  const auto inventory =
      Inventory::read((co_await diagnostic_provider::run(
                           {"/usr/sbin/system_profiler", {"-json", "SPApplicationsDataType"}}))
                          .result.output);
  Lines report;
  add_section(report, "User Applications", inventory.user);
  // This element is itself a line end and is joined with two more, which makes two empty lines:
  // "A", "\n", "B" become "A\n\n\nB".
  if (!report.empty()) report.emplace_back("\n");
  for (const PackageManager& manager : package_managers) {
    const Lines packages = co_await packages_of(manager);
    add_section(report, manager.name + " Applications", packages);
    if (!packages.empty()) report.emplace_back("\n");
  }
  add_section(report, "System Applications", inventory.system);
  co_return fmt::format("{}", fmt::join(report, "\n"));
}

}  // namespace vayl_diag
