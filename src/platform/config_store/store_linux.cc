/*
 * Joins the two sources of keys: the files that were written and the snapshot that open() takes of
 * the network. Reading prefers the files, and writing touches nothing else but resolv.conf, which
 * is rendered again after a change to DNS keys. Wi-Fi details come straight from the interface
 * files.
 */
#include <charconv>

#include "config_store/live_keys.h"
#include "config_store/resolv_conf.h"
#include "config_store/store.h"
#include "config_store/store_files.h"
#include "platform/own_network.h"

namespace config_store {

namespace {

platform::Result<> after_change(const LiveKeys& live, const std::string& key) {
  // Holds for the DNS key of any service and for that of the tunnel.
  if (!key.ends_with("/DNS")) return {};
  return render_resolv_conf(live);
}

}  // namespace

platform::Result<Store> Store::open() {
  auto live = LiveKeys::collect();
  if (!live) return std::unexpected(live.error());
  return Store(std::make_shared<LiveKeys>(std::move(*live)));
}

std::optional<Dictionary> Store::get(const std::string& key) const {
  // A written key hides the live one entirely; their properties are not merged.
  if (auto written = read_key(key)) return written;
  return live_->get(key);
}

Texts Store::keys(std::string_view beginning, std::string_view end) const {
  Texts keys = written_keys();
  std::erase_if(keys,
                [&](auto& key) { return !key.starts_with(beginning) || !key.ends_with(end); });
  return keys;
}

std::vector<Service> Store::services() const { return live_->services(); }

platform::Result<> Store::set(const std::string& key, const Dictionary& value) const {
  if (auto own = platform::check_own_network(); !own) return own;
  // Stored before rendering, because render_resolv_conf() reads the DNS keys back from their
  // files.
  if (auto written = write_key(key, value); !written) return written;
  return after_change(*live_, key);
}

platform::Result<> Store::remove(const std::string& key) const {
  if (auto own = platform::check_own_network(); !own) return own;
  if (auto removed = remove_key(key); !removed) return removed;
  return after_change(*live_, key);
}

std::optional<std::string> wifi_name(const std::string& interface) {
  return interface_line(interface, "ssid");
}

std::optional<int> wifi_signal_strength(const std::string& interface) {
  auto line = interface_line(interface, "rssi");
  int strength = 0;
  if (!line ||
      std::from_chars(line->data(), line->data() + line->size(), strength).ec != std::errc()) {
    return std::nullopt;
  }
  return strength;
}

}  // namespace config_store
