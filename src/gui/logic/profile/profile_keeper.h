// For whom the device is registered, and what its user may do about that.

#pragma once

#include <optional>
#include <string>

#include "settings_keeper/settings_keeper.h"
#include "shell/banners.h"

namespace profile {

enum class Action : std::uint8_t { hidden, disabled, enabled };

struct ProfileState {
  std::optional<repositories::ProductType> product;  // none until it is known
  std::string registration_id;
  std::string device_id;
  // Only an organisation's device has a team and a profile. The service may leave them out.
  std::optional<std::string> team_name;
  std::optional<std::string> profile_id;
  Action re_authenticate = Action::hidden;
  Action log_out = Action::hidden;
  bool operator==(const ProfileState&) const = default;
};

class ProfileKeeper {
 public:
  // The arguments must outlive this object.
  ProfileKeeper(const repositories::Repositories& repositories,
                const settings_keeper::SettingsKeeper& settings,
                const home::TunnelConnectionLogic& tunnel, const shell::BannerKeeper& banners);

  const state::State<ProfileState>& state() const { return state_; }

 private:
  void update();
  Action re_authenticate() const;
  Action log_out() const;

  const repositories::Repositories& repositories_;
  const settings_keeper::SettingsKeeper& settings_;
  const home::TunnelConnectionLogic& tunnel_;
  const shell::BannerKeeper& banners_;
  state::State<ProfileState> state_;
  state::Following registrations_, all_settings_, tunnels_, facts_;
};

}  // namespace profile
