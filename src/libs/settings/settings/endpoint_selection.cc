#include "settings/endpoint_selection.h"

namespace settings {

std::string EndpointSelection::to_debug() const {
  if (addresses.empty()) return "DefaultAnycast";
  std::string text = "Override(";
  for (const ip::Address& address : addresses) {
    if (&address != addresses.data()) text += ", ";
    text += address.to_text();
  }
  return text + ")";
}

}  // namespace settings
