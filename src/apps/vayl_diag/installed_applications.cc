#include "vayl_diag/installed_applications.h"

#include <fmt/ranges.h>

#include <algorithm>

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

// With a title; nothing unless it runs well.
Task<std::string> packages_of(PackageManager manager) {
  for (std::string& directory : manager.directories) directory = platform::resolve(directory);
  auto command =
      child_process::create_command_from_trusted_locations(manager.name, manager.directories);
  if (!command) co_return "";
  command->arguments = manager.arguments;
  const auto listed = co_await child_process::run_command_with_timeout(
      child_process::CommandLine(*std::move(command)), diagnostic_provider::command_time_limit);
  const bool is_sound = listed.outcome == child_process::CommandResult::Outcome::completed &&
                        listed.status.success() && text::is_utf8(listed.output);
  if (!is_sound || listed.output.empty()) co_return "";
  co_return text::draw_rectangle_with_text(manager.name + " Applications") + listed.output + '\n';
}

std::string section(std::string_view title, const std::vector<std::string>& lines) {
  if (lines.empty()) return "";
  return text::draw_rectangle_with_text(title) + fmt::format("{}\n\n", fmt::join(lines, "\n"));
}

}  // namespace

Inventory Inventory::read(std::string_view json) {
  Inventory inventory;
  const auto document = json::Value::parse(json);
  const json::Value* list = document ? document->find("SPApplicationsDataType") : nullptr;
  if (!list || !list->as_array()) return {};
  for (const json::Value& application : *list->as_array()) {
    auto text_of = [&](std::string_view member) {
      const json::Value* value = application.find(member);
      return value ? value->as_string() : nullptr;
    };
    const std::string* name = text_of("_name");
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
  const auto inventory =
      Inventory::read((co_await diagnostic_provider::run(
                           {"/usr/sbin/system_profiler", {"-json", "SPApplicationsDataType"}}))
                          .result.output);
  std::string report = section("User Applications", inventory.user);
  for (const PackageManager& manager : package_managers) report += co_await packages_of(manager);
  co_return report + section("System Applications", inventory.system);
}

}  // namespace vayl_diag
