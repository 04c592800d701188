// The system configuration store: what the Mac knows of its network, as dictionaries under keys.
//
//   "Setup:/Network/Service/<id>/DNS"     what people and programs have configured
//   "State:/Network/Service/<id>/IPv4"    what holds now
//
// The system's resolver follows the DNS keys of the primary service. Everything here blocks.

#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/result.h"

namespace config_store {

using Texts = std::vector<std::string>;

// Numbers and addresses are held as their texts.
struct Dictionary : std::map<std::string, std::variant<std::string, Texts>, std::less<>> {
  using map::map;

  // Null when the property is missing or of the other kind.
  const std::string* text(std::string_view property) const;
  const Texts* texts(std::string_view property) const;
};

// A way into a network, as the system's settings list them.
struct Service {
  std::string id;
  std::string interface;
};

class LiveKeys;

// A connection for the task at hand: it shows the interfaces as they were when it was opened.
// Everybody may read. For one thread at a time.
class Store {
 public:
  static platform::Result<Store> open();

  std::optional<Dictionary> get(const std::string& key) const;
  // The keys that were set and have this beginning and this end, in order.
  Texts keys(std::string_view beginning, std::string_view end) const;
  std::vector<Service> services() const;

  // Whole or not at all, whenever this process ends.
  platform::Result<> set(const std::string& key, const Dictionary& value) const;
  platform::Result<> remove(const std::string& key) const;

 private:
  explicit Store(std::shared_ptr<const LiveKeys> live) : live_(std::move(live)) {}

  std::shared_ptr<const LiveKeys> live_;
};

// The network and the signal of a Wi-Fi interface; nothing for any other interface.
std::optional<std::string> wifi_name(const std::string& interface);
std::optional<int> wifi_signal_strength(const std::string& interface);  // in dBm

}  // namespace config_store
