/*
 * Ties the account and device types to their JSON form and answers questions about an account from
 * the alternative it holds. The descriptions serve reading and writing alike, and fields are
 * written in the order in which they are listed.
 */
#include "registration/account.h"

#include "record/describe.h"

namespace registration {

DESCRIBE_ENUMERATION(Managed) {
  // The first name is the one written; the others are only read, so "mdm" comes back as
  // "not_managed".
  enumeration.value<Managed::NotManaged>("not_managed").also("not_api_managed").also("mdm");
  enumeration.value<Managed::Managed>("managed").also("api");
}

DESCRIBE_ENUMERATION(VaylAccountRole) {
  enumeration.value<VaylAccountRole::Parent>("parent");
  enumeration.value<VaylAccountRole::Child>("child");
}

DESCRIBE_ENUMERATION(VaylAccountType) {
  enumeration.value<VaylAccountType::Free>("free");
  enumeration.value<VaylAccountType::Limited>("limited");
  enumeration.value<VaylAccountType::Unlimited>("unlimited");
  enumeration.value<VaylAccountType::Team>("team");
}

DESCRIBE_RECORD(account_kind::Free) { record.field("id", id); }

DESCRIBE_RECORD(account_kind::Limited) {
  record.field("id", id);
  record.field("role", role).omit_unset();
}

DESCRIBE_RECORD(account_kind::Unlimited) {
  record.field("id", id);
  record.field("role", role).omit_unset();
}

DESCRIBE_RECORD(account_kind::Team) {
  record.field("id", id);
  // Required when reading, although the member has a default.
  record.field("managed", managed);
  record.field("organization", organization);
}

DESCRIBE_UNION(VaylAccount) {
  choice.tagged_by("account_type");
  choice.variant<account_kind::Free>("free");
  choice.variant<account_kind::Limited>("limited");
  choice.variant<account_kind::Unlimited>("unlimited");
  choice.variant<account_kind::Team>("team");
}

DESCRIBE_RECORD(VaylDevice) {
  record.field("id", id);
  record.field("device_type", device_type).key("type");
  record.field("name", name).omit_unset();
  record.field("model", model).omit_unset();
  record.field("active", active);
}

// The alternatives of the variant and the enumerators must keep the same order: Team is index 3 in
// both. A kind inserted in only one of them would shift the answers.
VaylAccountType VaylAccount::account_type() const { return static_cast<VaylAccountType>(index()); }

const identifiers::AccountId& VaylAccount::id() const {
  // The lambda must return a reference, since a copy would dangle. The result is valid as long as
  // the account lives and is not assigned to.
  return std::visit([](const auto& account) -> const auto& { return account.id; }, *this);
}

bool VaylAccount::is_managed() const {
  auto* team = std::get_if<Team>(this);
  return team && team->managed == Managed::Managed;
}

std::optional<std::string> VaylAccount::organization() const {
  auto* team = std::get_if<Team>(this);
  return team ? std::optional(team->organization) : std::nullopt;
}

}  // namespace registration
