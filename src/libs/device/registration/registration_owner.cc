/*
 * Gives the owners their names in the written form; only Resolved carries a value, the id of the
 * user.
 */
#include "registration/registration_owner.h"

#include "record/describe.h"

namespace registration {

DESCRIBE_UNION(RegistrationOwner) {
  choice.variant<Resolved>("Resolved", &Resolved::user_id);
  choice.variant<FallBackToActiveUser>("FallBackToActiveUser");
  choice.variant<System>("System");
}

}  // namespace registration
