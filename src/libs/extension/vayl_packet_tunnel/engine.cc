/*
 * Implements the engine's C interface on top of one process-wide slot that holds the live Tunnel.
 * Init checks its input, installs a tunnel and hands out a number as its handle; later calls look
 * the tunnel up by that number and forward to it, and destroy takes it out. Each entry point runs
 * inside at_boundary, which turns exceptions into a result code. The slot's lock covers just the
 * lookup or exchange, so a tunnel may call back into the engine.
 */
#include "vayl_packet_tunnel/engine.h"

#include "events/log.h"
#include "vayl_packet_tunnel/process.h"
#include "vayl_packet_tunnel/tunnel.h"

namespace vayl_packet_tunnel {

using namespace packet_tunnel_types;
using enum FfiResult;

namespace {

// The one live lifecycle. The lock is never held while one is called.
class Slot {
 public:
  // The replaced tunnel is handed back so that the caller can end it after the lock is released.
  struct Installed {
    PacketTunnelHandle handle;
    std::shared_ptr<Tunnel> replaced;
  };
  // The number grows before it is returned, so the first handle is 1 and 0 never names a tunnel. A
  // second init returns 2, and from then on handle 1 finds nothing.
  Installed install(std::shared_ptr<Tunnel> tunnel) {
    std::lock_guard lock(mutex_);
    return {++generation_, std::exchange(tunnel_, std::move(tunnel))};
  }
  // Returns a shared owner, which keeps the tunnel alive through the call even if another thread
  // destroys or replaces it meanwhile. Handle 0 matches before the first init, but the pointer is
  // still null then.
  std::shared_ptr<Tunnel> find(PacketTunnelHandle handle) {
    std::lock_guard lock(mutex_);
    return handle == generation_ ? tunnel_ : nullptr;
  }
  // Moving the pointer out leaves the slot empty while the generation stays, so of two destroys
  // with the same handle just one gets the tunnel.
  std::shared_ptr<Tunnel> take(PacketTunnelHandle handle) {
    std::lock_guard lock(mutex_);
    return handle == generation_ ? std::move(tunnel_) : nullptr;
  }

 private:
  std::mutex mutex_;
  std::shared_ptr<Tunnel> tunnel_;
  PacketTunnelHandle generation_ = 0;
};

// Never destroyed: the engine's thread goes on while the process exits.
Slot& slot() {
  static auto* const only = new Slot;
  return *only;
}

// No exception may cross into the C caller, and one that left this noexcept function would end the
// process. What the call had done before it threw is not undone.
template <class Call>
FfiResult at_boundary(Call call) noexcept {
  try {
    initialize_process();
    return call();
  } catch (...) {
    LOG_ERROR("Panic unwound to the packet tunnel FFI boundary");
    return InternalError;
  }
}

// For calls that have nothing to say about a stale handle.
template <class Call>
FfiResult with_tunnel(PacketTunnelHandle handle, Call call) {
  return at_boundary([&] {
    auto tunnel = slot().find(handle);
    return tunnel ? call(*tunnel) : NotInitialized;
  });
}

FfiResult refuse(FfiResult result, std::string_view reason) {
  LOG_WARN("{}", reason);
  return result;
}

// Checks pointers from the caller before they are dereferenced. For a type aligned to 8 bytes, an
// address ending in 4 is refused, as is null.
template <class T>
bool is_usable(T* pointer) {
  return pointer && reinterpret_cast<std::uintptr_t>(pointer) % alignof(T) == 0;
}

// A null pointer gives an empty text whatever the length says, so callers need to test for empty
// alone. The view refers to the caller's memory and must not outlive the call.
std::string_view text_at(const std::uint8_t* bytes, std::size_t length) {
  return {reinterpret_cast<const char*>(bytes), bytes ? length : 0};
}

// The bytes belong to `document`, so a sink that needs them later has to copy them before it
// returns.
FfiResult hand_over(PacketTunnelJsonSink sink, void* context, const std::string& document) {
  sink(context, reinterpret_cast<const std::uint8_t*>(document.data()), document.size());
  return Success;
}

std::expected<ParsedConfig, FfiResult> parse(std::string_view document, std::string_view what) {
  auto config = ParsedConfig::parse(document);
  if (!config) {
    LOG_ERROR("Failed to parse {}: {}", what,
              config.error() == ConfigError ? "ConfigError" : "InvalidParameter");
  }
  return config;
}

}  // namespace

FfiResult vayl_packet_tunnel_init(const std::uint8_t* registration, std::size_t length,
                                  const PacketTunnelCallbacks* callbacks,
                                  PacketTunnelHandle* handle) {
  return at_boundary([&] {
    // This check comes first because the later refusals rely on the table: its release function
    // runs when `channels` goes.
    if (!is_usable(callbacks))
      return refuse(InvalidParameter, "Rejected a null or misaligned init callback table");
    auto channels = std::make_shared<RunChannels>(*callbacks);  // releases on every way out
    std::string_view document = text_at(registration, length);
    if (document.empty()) return refuse(InvalidParameter, "Rejected null or empty init parameters");
    // Checked before anything is installed, since a live tunnel whose handle could not be returned
    // would be out of the caller's reach.
    if (!is_usable(handle))
      return refuse(InvalidParameter, "Rejected null or misaligned init handle storage");
    auto config = parse(document, "tunnel config");
    if (!config) return config.error();

    // The timeouts belong to the process and not to the tunnel, so they are moved out of the
    // config. This comes after the checks, so a refused document leaves the current ones in force.
    dynamic_timeouts::restore(std::exchange(config->dynamic_timeouts, {}));
    auto installed = slot().install(std::make_shared<Tunnel>(*std::move(config), channels));
    if (installed.replaced) {
      // The new tunnel is already in the slot here, so calls with the old handle fail while the
      // old one is being ended.
      installed.replaced->end();
      LOG_WARN("Replaced a packet tunnel lifecycle a prior session left behind");
    } else {
      LOG_INFO("Initialized the packet tunnel lifecycle");
    }
    *handle = installed.handle;
    return Success;
  });
}

FfiResult vayl_packet_tunnel_start(PacketTunnelHandle handle, PacketTunnelInterface interface) {
  return at_boundary([&] {
    // The name comes from the caller as a raw value. It has to survive the way to text and back
    // unchanged before it is used for the search.
    if (PacketTunnelInterface::from_text(interface.as_str()) != interface)
      return refuse(InvalidParameter, "Rejected a malformed packet tunnel interface");
    // The tunnel is looked up before the device, because a missing device is also reported as an
    // event through it.
    auto tunnel = slot().find(handle);
    if (!tunnel) return refuse(NotInitialized, "Start called with a stale or uninitialized handle");
    auto device = find_utun_fd(interface.as_str());
    if (!device) {
      tunnel->report_failure(PacketTunnelFailureReason::TunnelInterfaceMissing);
      return NoTunnelInterface;
    }
    FfiResult result = tunnel->start(*std::move(device));
    // Of the codes that the tunnel's start returns, this one alone is also reported as a failure
    // here. The others, such as a refused second start, must not announce the end of a run that
    // goes on.
    if (result == InternalError) tunnel->report_failure(PacketTunnelFailureReason::SetupFailed);
    return result;
  });
}

FfiResult vayl_packet_tunnel_destroy(PacketTunnelHandle handle,
                                     PacketTunnelDestroyCompletion completion, void* context) {
  return at_boundary([&] {
    if (!completion)
      return refuse(InvalidParameter, "Rejected a destroy with no completion to report to");
    auto tunnel = slot().take(handle);
    if (!tunnel) {
      LOG_WARN("Destroy called without an initialized packet tunnel");
      // The caller may be waiting for this completion, so it is called for a stale handle too.
      // There is no tunnel to ask, hence Unconfirmed.
      completion(context, DataPlaneRelease::Unconfirmed);
      return NotInitialized;
    }
    tunnel->end();
    LOG_INFO("Destroyed the packet tunnel lifecycle");
    // The bound function supplies the context and leaves the release result as the one open
    // argument. It is passed on after end(), when the tunnel is already out of the slot.
    tunnel->report_release(std::bind_front(completion, context));
    return Success;
  });
}

FfiResult vayl_packet_tunnel_flush_qlog(PacketTunnelHandle handle,
                                        PacketTunnelFlushCompletion completion, void* context) {
  return at_boundary([&] {
    if (!completion)
      return refuse(InvalidParameter, "Rejected a qlog flush with no completion to report to");
    auto tunnel = slot().find(handle);
    // On a refusal the completion is not called, unlike in destroy, so the caller must go by the
    // result.
    if (!tunnel) return refuse(NotInitialized, "Qlog flush requested with no initialized tunnel");
    tunnel->flush_qlog(std::bind_front(completion, context));
    return Success;
  });
}

FfiResult vayl_packet_tunnel_set_qlog_enabled(PacketTunnelHandle handle, bool enabled) {
  // The lambda may capture by reference, as with_tunnel runs it before it returns.
  return with_tunnel(handle, [&](Tunnel& tunnel) {
    tunnel.set_qlog_enabled(enabled);
    return Success;
  });
}

FfiResult vayl_packet_tunnel_set_stats_cadence(PacketTunnelHandle handle, StatsCadence cadence) {
  return with_tunnel(handle, [&](Tunnel& tunnel) {
    tunnel.set_stats_cadence(cadence);
    return Success;
  });
}

// Takes no handle and works without a live tunnel, since the timeouts apply to the process.
FfiResult vayl_packet_tunnel_set_dynamic_timeouts(const std::uint8_t* timeouts,
                                                  std::size_t length) {
  return at_boundary([&] {
    std::string_view document = text_at(timeouts, length);
    if (document.empty())
      return refuse(InvalidParameter, "Rejected null or empty dynamic timeouts");
    // The document is read completely before anything is restored, so a refused one changes
    // nothing.
    auto state = record::from_json<dynamic_timeouts::TimeoutState>(document);
    if (!state) {
      LOG_WARN("Rejected dynamic timeouts that do not deserialize").with("error", state.error());
      return InvalidParameter;
    }
    dynamic_timeouts::restore(*std::move(state));
    return Success;
  });
}

FfiResult vayl_packet_tunnel_network_settings_json(PacketTunnelHandle handle,
                                                   PacketTunnelJsonSink sink, void* context) {
  return at_boundary([&] {
    if (!sink) {
      return refuse(InvalidParameter,
                    "Rejected a network settings request with no sink to deliver to");
    }
    auto tunnel = slot().find(handle);
    if (!tunnel)
      return refuse(NotInitialized, "Network settings requested with no initialized tunnel");
    return hand_over(sink, context, tunnel->network_settings());
  });
}

FfiResult vayl_packet_tunnel_begin_network_settings_update(PacketTunnelHandle handle,
                                                           const std::uint8_t* registration,
                                                           std::size_t length,
                                                           PacketTunnelJsonSink sink,
                                                           void* context) {
  return at_boundary([&] {
    if (!sink) {
      return refuse(InvalidParameter,
                    "Rejected a network settings update with no sink to deliver to");
    }
    std::string_view document = text_at(registration, length);
    if (document.empty()) {
      return refuse(InvalidParameter,
                    "Rejected null or empty begin-network-settings-update parameters");
    }
    // An update must be a full document that passes the same checks as one for init. It is read
    // before the handle is looked up, so a bad document with a stale handle yields the document's
    // error.
    auto update = parse(document, "updated tunnel config");
    if (!update) return update.error();
    auto tunnel = slot().find(handle);
    if (!tunnel)
      return refuse(NotInitialized, "Network settings update requested with no initialized tunnel");
    // On success this holds the document for the sink, otherwise the code to return, in which case
    // the sink is not called.
    auto staged = tunnel->begin_update(*update);
    return staged ? hand_over(sink, context, *staged) : staged.error();
  });
}

// Like discard, this returns the tunnel's own result, or NotInitialized for a stale handle. An
// update staged on a tunnel that has since been replaced cannot be reached with the old handle.
FfiResult vayl_packet_tunnel_commit_network_settings_update(PacketTunnelHandle handle) {
  return with_tunnel(handle, std::mem_fn(&Tunnel::commit_update));
}

FfiResult vayl_packet_tunnel_discard_network_settings_update(PacketTunnelHandle handle) {
  return with_tunnel(handle, std::mem_fn(&Tunnel::discard_update));
}

}  // namespace vayl_packet_tunnel
