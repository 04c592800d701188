#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "identifiers/identifiers.h"
#include "record/record.h"

namespace registration {

// Whether the organisation manages the account through the device API.
enum class Managed : std::uint8_t { NotManaged, Managed };
ENUMERATION(Managed);

enum class VaylAccountRole : std::uint8_t { Parent, Child };
ENUMERATION(VaylAccountRole);

enum class VaylAccountType : std::uint8_t { Free, Limited, Unlimited, Team };
ENUMERATION(VaylAccountType);

// The kinds of a VaylAccount, which names them too.
namespace account_kind {

// The accounts of consumers, which the client treats alike. A kind that came after this version is
// read as one that is known (later_account.h).
struct Free {
  identifiers::AccountId id;
  RECORD(Free);
};
struct Limited {
  identifiers::AccountId id;
  std::optional<VaylAccountRole> role;
  RECORD(Limited);
};
struct Unlimited {
  identifiers::AccountId id;
  std::optional<VaylAccountRole> role;
  RECORD(Unlimited);
};

// The account of an organisation.
struct Team {
  identifiers::AccountId id;
  Managed managed = Managed::NotManaged;
  std::string organization;  // as the device API spells it
  RECORD(Team);
};

}  // namespace account_kind

// The account to which a registration belongs.
struct VaylAccount : std::variant<account_kind::Free, account_kind::Limited,
                                  account_kind::Unlimited, account_kind::Team> {
  using Free = account_kind::Free;
  using Limited = account_kind::Limited;
  using Unlimited = account_kind::Unlimited;
  using Team = account_kind::Team;
  using variant::variant;

  VaylAccountType account_type() const;
  const identifiers::AccountId& id() const;
  bool is_managed() const;
  std::optional<std::string> organization() const;

  UNION(VaylAccount);
};

// One of the account's devices.
struct VaylDevice {
  std::string id;
  std::string device_type;
  std::optional<std::string> name;
  std::optional<std::string> model;
  bool active = false;
  RECORD(VaylDevice);
};

}  // namespace registration
