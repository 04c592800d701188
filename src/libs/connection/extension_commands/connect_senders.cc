/*
 * Keeps the latest value of six kinds of report for one connect cycle, with a watch channel for
 * each kind. Five report methods compare the caller's cycle with cycle_ and store through
 * store_if; the start status is guarded by its own last value instead, and the source address can
 * also be filled in when it is empty. The methods can be const because they change the shared
 * Channels and not this object, so a report through one copy reaches the subscribers of another.
 */
#include "extension_commands/connect_senders.h"

namespace extension_commands {

namespace {

template <class T>
using Channel = async::WatchSender<std::optional<T>>;

// A value that is not accepted is dropped here without touching the channel, so a late report from
// an old cycle cannot overwrite the current one.
template <class T>
bool store_if(bool accepted, Channel<T>& channel, T value) {
  if (accepted) channel.send(std::move(value));
  return accepted;
}

}  // namespace

struct NeConnectSenders::Channels {
  Channel<ProviderState> state{std::nullopt};
  Channel<PacketTunnelStartStatus> start_status{std::nullopt};
  Channel<vayl_stats::VaylStats> telemetry{std::nullopt};
  Channel<ip::Address> source_address{std::nullopt};
  Channel<std::string> connection_id{std::nullopt};
  Channel<std::string> connection_status{std::nullopt};
};

NeConnectSenders::NeConnectSenders(ConnectCycleId cycle)
    : channels_(std::make_shared<Channels>()), cycle_(cycle) {}

bool NeConnectSenders::report_state(const ConnectCycleId& cycle, ProviderState state) const {
  return store_if(cycle == cycle_, channels_->state, std::move(state));
}

bool NeConnectSenders::report_telemetry(const ConnectCycleId& cycle,
                                        vayl_stats::VaylStats stats) const {
  return store_if(cycle == cycle_, channels_->telemetry, std::move(stats));
}

bool NeConnectSenders::report_source_address(const ConnectCycleId& cycle,
                                             ip::Address address) const {
  return store_if(cycle == cycle_, channels_->source_address, address);
}

bool NeConnectSenders::report_connection_id(const ConnectCycleId& cycle,
                                            std::string document) const {
  return store_if(cycle == cycle_, channels_->connection_id, std::move(document));
}

bool NeConnectSenders::report_connection_status(const ConnectCycleId& cycle,
                                                std::string document) const {
  return store_if(cycle == cycle_, channels_->connection_status, std::move(document));
}

// Takes no cycle, since whoever holds these senders already holds the right one. Starting,
// Started, Failed are stored in turn; a Started after that returns false and the failure stays.
bool NeConnectSenders::report_start_status(PacketTunnelStartStatus status) const {
  bool stored = false;
  // The check and the write share one modify() call, so no other report can slip in between them.
  channels_->start_status.modify([&](std::optional<PacketTunnelStartStatus>& held) {
    stored = !held || held->kind != PacketTunnelStartStatus::Failed;
    if (stored) held = status;
    return stored;
  });
  return stored;
}

// A fallback that yields to an address already there, whereas report_source_address replaces it.
void NeConnectSenders::set_source_address_if_unset(ip::Address address) const {
  channels_->source_address.modify([&](std::optional<ip::Address>& held) {
    if (held) return false;
    held = address;
    return true;
  });
}

Latest<ProviderState> NeConnectSenders::subscribe_state() const {
  return channels_->state.subscribe();
}

Latest<PacketTunnelStartStatus> NeConnectSenders::subscribe_start_status() const {
  return channels_->start_status.subscribe();
}

Latest<vayl_stats::VaylStats> NeConnectSenders::subscribe_telemetry() const {
  return channels_->telemetry.subscribe();
}

Latest<ip::Address> NeConnectSenders::subscribe_source_address() const {
  return channels_->source_address.subscribe();
}

Latest<std::string> NeConnectSenders::subscribe_connection_id() const {
  return channels_->connection_id.subscribe();
}

Latest<std::string> NeConnectSenders::subscribe_connection_status() const {
  return channels_->connection_status.subscribe();
}

}  // namespace extension_commands
