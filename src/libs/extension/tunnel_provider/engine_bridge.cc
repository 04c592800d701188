/*
 * Turns the engine's C interface into C++ values: result codes become ints, JSON documents become
 * settings, and completions become tasks. initialize() hands the engine a Reporter on the heap
 * along with the callbacks that feed it, and the object it returns holds just the handle that
 * later calls pass on, so copies of it speak for the same lifecycle. Documents are fetched through
 * a callback that fills a string of the caller, and are then parsed by decode().
 */
#include "tunnel_provider/engine_bridge.h"

#include "async/oneshot.h"
#include "text/bytes.h"
#include "tunnel_provider/log.h"

namespace tunnel_provider {

namespace {

using namespace extension_channel;
using namespace packet_tunnel_types;
using namespace vayl_packet_tunnel;
using Reporter = VaylPacketTunnel::Reporter;

constexpr Log log{"VaylPacketTunnel"};
constexpr auto unavailable = "The engine's network settings are unavailable";

int number_of(FfiResult result) { return std::to_underlying(result); }

void report(void* context, Report::Kind kind) {
  (*static_cast<Reporter*>(context))(std::move(kind));
}

// A null or empty document is dropped, so the reporter isn't called for it. The bytes are copied
// into a string of the report's own, which may then wait in a queue after the engine's buffer is
// gone.
template <class Kind>
void report_document(void* context, const std::uint8_t* bytes, std::size_t length) {
  if (bytes && length > 0) report(context, Kind{std::string(bytes, bytes + length)});
}

// The Reporter is moved to the heap because the engine calls back long after initialize() has
// returned. From then on it is owned through context: the callbacks borrow it, and release deletes
// it, so no callback may run after release.
PacketTunnelCallbacks callbacks_for(Reporter reporter) {
  return {.context = new Reporter(std::move(reporter)),
          .on_connecting = [](void* context) { report(context, StateChanged{Connecting{}}); },
          .on_connected =
              [](void* context, TunnelSocketProtocol via, PacketTunnelInterface interface,
                 PacketTunnelAddr source, PacketTunnelAddr peer) {
                // The source is reduced to its IP, while the peer keeps its port as a socket
                // address.
                Connected connected{via, source.ip(), peer.to_socket_addr(), interface};
                report(context, StateChanged{connected});
              },
          .on_source_address =
              [](void* context, PacketTunnelAddr to) {
                report(context, SourceAddressChanged{to.ip()});
              },
          .on_disconnected = [](void* context) { report(context, StateChanged{Disconnected{}}); },
          .on_failed =
              [](void* context, PacketTunnelFailureReason reason) {
                report(context, StateChanged{Failed{reason}});
              },
          .on_stats = report_document<StatsReported>,
          .on_connection_id = report_document<ConnectionIdChanged>,
          .on_connection_status = report_document<ConnectionStatusChanged>,
          .release = [](void* context) { delete static_cast<Reporter*>(context); }};
}

// The context is a std::string on the caller's stack, so this must run before the engine call that
// was given it returns. A second delivery would replace the first, not append to it.
void keep_document(void* context, const std::uint8_t* bytes, std::size_t length) {
  static_cast<std::string*>(context)->assign(bytes, bytes + length);
}

// A parse error becomes text here, so that callers handle one error type whether the engine or the
// document was at fault.
VaylPacketTunnel::Settings decode(const std::string& document) {
  auto settings = record::from_json<ProviderNetworkSettings>(document);
  if (!settings) return std::unexpected(settings.error().to_text());
  return *std::move(settings);
}

// A completion of the engine, whose context is a sender that it owns.
template <class T>
void complete(void* context, T value) {
  // Taking the sender into a unique_ptr frees it after the send, so a context may be completed
  // once and not again.
  std::unique_ptr<async::OneshotSender<T>>(static_cast<async::OneshotSender<T>*>(context))
      ->send(value);
}

// Relies on the sender having sent a value: the result is dereferenced without a check, unlike a
// settings write, where a dropped sender has a meaning of its own.
template <class T>
async::Task<T> value_of(async::OneshotReceiver<T> completion) {
  co_return *co_await completion.receive();
}

}  // namespace

std::expected<VaylPacketTunnel, int> VaylPacketTunnel::initialize(std::string_view registration,
                                                                  Reporter reporter) {
  PacketTunnelCallbacks callbacks = callbacks_for(std::move(reporter));
  PacketTunnelHandle handle = 0;
  if (int result = number_of(vayl_packet_tunnel_init(text::bytes_of(registration).data(),
                                                     registration.size(), &callbacks, &handle))) {
    log.error("Failed to initialize Engine packet tunnel bridge: {}", result);
    return std::unexpected(result);
  }
  log.notice("Initialized Engine packet tunnel bridge");
  return VaylPacketTunnel(handle);
}

int VaylPacketTunnel::start(PacketTunnelInterface interface) const {
  int result = number_of(vayl_packet_tunnel_start(handle_, interface));
  if (result == 0) {
    log.notice("Started Engine packet tunnel bridge");
  } else {
    log.error("Failed to start Engine packet tunnel bridge: {}", result);
  }
  return result;
}

async::Task<DataPlaneRelease> VaylPacketTunnel::destroy() const {
  auto [sender, receiver] = async::oneshot<DataPlaneRelease>();
  auto* context = new async::OneshotSender(std::move(sender));
  FfiResult result = vayl_packet_tunnel_destroy(handle_, complete<DataPlaneRelease>, context);
  // InvalidParameter is taken to mean that the engine did not accept the completion, so the
  // context is still ours and is completed here; otherwise the caller would wait forever and the
  // sender would leak. After other failures the completion is left to the engine, since completing
  // it here as well would free the sender twice.
  if (result == FfiResult::InvalidParameter) {
    log.error("Engine rejected the destroy completion");
    complete(context, DataPlaneRelease::Unconfirmed);
  } else if (result != FfiResult::Success) {
    log.error("Destroying the Engine packet tunnel bridge failed: {}", number_of(result));
  } else {
    log.notice("Destroyed Engine packet tunnel bridge");
  }
  return value_of(std::move(receiver));
}

async::Task<bool> VaylPacketTunnel::flush_qlog() const {
  auto [sender, receiver] = async::oneshot<bool>();
  auto* context = new async::OneshotSender(std::move(sender));
  // Here every nonzero code counts as a refusal of the completion, unlike in destroy(), so the
  // context is completed with false and the awaiting caller goes on.
  if (int result = number_of(vayl_packet_tunnel_flush_qlog(handle_, complete<bool>, context))) {
    log.error("Engine rejected the qlog flush: {}", result);
    complete(context, false);
  }
  return value_of(std::move(receiver));
}

int VaylPacketTunnel::set_stats_cadence(StatsCadence cadence) const {
  return number_of(vayl_packet_tunnel_set_stats_cadence(handle_, cadence));
}

int VaylPacketTunnel::set_qlog_enabled(bool enabled) const {
  return number_of(vayl_packet_tunnel_set_qlog_enabled(handle_, enabled));
}

int VaylPacketTunnel::set_dynamic_timeouts(std::string_view timeouts) {
  return number_of(
      vayl_packet_tunnel_set_dynamic_timeouts(text::bytes_of(timeouts).data(), timeouts.size()));
}

VaylPacketTunnel::Settings VaylPacketTunnel::network_settings() const {
  std::string document;
  int result =
      number_of(vayl_packet_tunnel_network_settings_json(handle_, keep_document, &document));
  // A success that delivered no document is an error too, which is why the logged result can be 0.
  // The caller gets a fixed text instead of the code.
  if (result != 0 || document.empty()) {
    log.error("Engine delivered no network settings: {}", result);
    return std::unexpected(unavailable);
  }
  return decode(document);
}

VaylPacketTunnel::Settings VaylPacketTunnel::stage_update(std::string_view registration) const {
  std::string document;
  if (int result = number_of(vayl_packet_tunnel_begin_network_settings_update(
          handle_, text::bytes_of(registration).data(), registration.size(), keep_document,
          &document))) {
    log.error("Engine staged no network settings: {}", result);
    return std::unexpected(unavailable);
  }
  Settings settings = decode(document);
  // At this point the engine has already staged the update. The caller sees an error and has
  // nothing to commit, so the update is discarded here and doesn't stay staged.
  if (!settings) discard_update();
  return settings;
}

int VaylPacketTunnel::commit_update() const {
  return number_of(vayl_packet_tunnel_commit_network_settings_update(handle_));
}

void VaylPacketTunnel::discard_update() const {
  if (int result = number_of(vayl_packet_tunnel_discard_network_settings_update(handle_)))
    log.error("Failed to discard the staged network settings: {}", result);
}

}  // namespace tunnel_provider
