/*
 * Replaces, in its own copy of the JSON, the values that cannot be read, then reads the result as
 * an ordinary account. A second failure is final.
 */
#include "registration/later_account.h"

#include "events/log.h"
#include "record/describe.h"

namespace registration {

std::expected<VaylAccount, std::string> account_of_later_version(json::Value account) {
  json::Object* members = account.as_object();
  json::Value* type = members ? members->find("account_type") : nullptr;
  if (!type || !type->as_string()) return std::unexpected("");
  // An account of unknown type counts as a team if it names an organization, otherwise as free.
  if (!record::from_text<VaylAccountType>(*type->as_string())) {
    *type = members->find("organization") ? "team" : "free";
    // Gives the next step a member to replace with NotManaged.
    if (!members->find("managed")) (*members)["managed"] = nullptr;
  }
  if (json::Value* managed = members->find("managed");
      managed && !record::from_value<Managed>(*managed))
    *managed = record::text_of(Managed::NotManaged);
  // An unreadable role is removed instead of replaced, since no known role is put in its place.
  if (const json::Value* role = members->find("role");
      role && !record::from_value<VaylAccountRole>(*role))
    members->erase("role");
  auto known = record::from_value<VaylAccount>(account);
  if (!known) return std::unexpected("");
  LOG_WARN("Taking an account of an unknown kind for one that is known").with("account", *known);
  return *std::move(known);
}

}  // namespace registration
