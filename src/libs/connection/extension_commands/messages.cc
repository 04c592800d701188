/*
 * Gives the enumerations of the extension messages their textual names and renders a
 * VpnConfiguration for debugging. A new enumerator needs a line here as well as in the header.
 */
#include "extension_commands/messages.h"

#include "record/describe.h"

namespace extension_commands {

DESCRIBE_ENUMERATION(UnconfirmedTeardown) {
  using enum UnconfirmedTeardown;
  enumeration.value<TimedOut>("TimedOut");
  enumeration.value<ConnectionLost>("ConnectionLost");
  enumeration.value<InvalidReply>("InvalidReply");
  enumeration.value<NoProvider>("NoProvider");
  enumeration.value<Superseded>("Superseded");
  enumeration.value<ActorUnresponsive>("ActorUnresponsive");
}

DESCRIBE_ENUMERATION(NetworkExtensionRequestResult) {
  using enum NetworkExtensionRequestResult;
  enumeration.value<Succeeded>("Succeeded");
  enumeration.value<Failed>("Failed");
  enumeration.value<Unanswered>("Unanswered");
}

// Spells the flags out as words: a default configuration gives "VpnConfiguration { on_demand:
// Disarmed, routes: Unenforced }".
std::string VpnConfiguration::to_debug() const {
  return std::string("VpnConfiguration { on_demand: ") + (on_demand ? "Armed" : "Disarmed") +
         ", routes: " + (enforce_routes ? "Enforced" : "Unenforced") + " }";
}

}  // namespace extension_commands
