/*
 * Reads the managed policy file, either as the settings of one configuration or as the list of
 * configurations it offers. Both ways limit the file's size and leave the parsing to
 * async::blocking, so that it does not hold up other tasks. read_local_policy hands failures to
 * its caller, while read_mdm_configs turns them into an empty list.
 */
#include "settings_manager/local_policy.h"

#include <filesystem>

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"

namespace settings_manager {

using managed_policy::LocalPolicySettings;

error::Result<LocalPolicySettings> parse_local_policy(std::span<const std::uint8_t> file,
                                                      const std::optional<settings::Config>& name) {
  auto policy = LocalPolicySettings::load_local_policy(file, name);
  if (!policy) LOG_ERROR("Couldn't parse local policy").with("e", policy.error());
  return policy;
}

async::Task<error::Result<std::optional<LocalPolicySettings>>> read_local_policy(
    std::string path, std::optional<settings::Config> name) {
  std::error_code ignored;
  // No file is a success without a value, which callers can tell from a failure. With the error
  // code, exists does not throw, and a path that cannot be examined counts as absent.
  if (!std::filesystem::exists(path, ignored)) co_return std::nullopt;
  auto file = CO_TRY(co_await fs::async_::read_nofollow(std::move(path), largest_policy_file));
  co_return CO_TRY(co_await async::blocking(
      [file = std::move(file), name = std::move(name)] { return parse_local_policy(file, name); }));
}

async::Task<MdmConfigs> read_mdm_configs(std::string path) {
  auto file = co_await fs::async_::read_nofollow(std::move(path), largest_policy_file);
  // Unlike a parse failure, a failed read is not logged here.
  if (!file) co_return {};
  auto offered = co_await async::blocking(
      [file = *std::move(file)] { return LocalPolicySettings::enumerate_mdm_configs(file); });
  if (offered) co_return *std::move(offered);
  LOG_ERROR("Couldn't parse local policy").with("e", offered.error());
  co_return {};
}

}  // namespace settings_manager
