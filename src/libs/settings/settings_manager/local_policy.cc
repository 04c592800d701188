/*
 * Reads the managed policy file, parses it into configurations and picks one by name.
 * read_local_policy chains the two steps, which can also be called singly. Failures to parse are
 * logged here, while an error of the read itself is only returned.
 */
#include "settings_manager/local_policy.h"

#include <filesystem>

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "managed_policy/policy_file.h"

namespace settings_manager {

using managed_policy::LocalPolicySettings;

namespace {

template <class T>
error::Result<T> logged(error::Result<T> result) {
  if (!result) LOG_ERROR("Couldn't parse local policy").with("e", result.error());
  return result;
}

}  // namespace

async::Task<error::Result<std::optional<std::vector<LocalPolicySettings>>>> read_policy_file(
    std::string path) {
  // If the check itself fails, exists() gives false here instead of throwing, so that also counts
  // as no file.
  std::error_code ignored;
  if (!std::filesystem::exists(path, ignored)) co_return std::nullopt;
  auto file = CO_TRY(co_await fs::async_::read_nofollow(std::move(path), largest_policy_file));
  // Parsing runs as blocking work, with the file's bytes moved into the closure.
  co_return CO_TRY(co_await async::blocking(
      [file = std::move(file)] { return logged(managed_policy::get_unique_mdm_configs(file)); }));
}

error::Result<LocalPolicySettings> parse_local_policy(
    std::vector<LocalPolicySettings> configurations, const std::optional<settings::Config>& name) {
  return logged(managed_policy::load_local_policy(std::move(configurations), name));
}

async::Task<error::Result<std::optional<LocalPolicySettings>>> read_local_policy(
    std::string path, std::optional<settings::Config> name) {
  auto configurations = CO_TRY(co_await read_policy_file(std::move(path)));
  // Only a missing file ends here; an empty list still goes to parse_local_policy.
  if (!configurations) co_return std::nullopt;
  co_return CO_TRY(parse_local_policy(*std::move(configurations), name));
}

}  // namespace settings_manager
