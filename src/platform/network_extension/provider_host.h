// Inside the packet-tunnel extension: the line to the system that has launched it.

#pragma once

#include <optional>
#include <string_view>

#include "platform/descriptor.h"

namespace network_extension {

// The system asks for one start, and then for one stop.
struct ProviderRequest {
  enum Kind : char { start = 'S', stop = 'T', system_gone = 0 };
  enum StopReason : char {
    none = 0,
    user_initiated = 1,
    provider_failed = 2,
    provider_disabled = 5,
    configuration_removed = 10,
    app_update = 16
  };

  Kind kind = system_gone;
  bool enforces_routes = false;  // of a start: what the configuration says
  StopReason reason = none;      // of a stop
};

enum class ProviderReport : char {
  started = 's',
  start_failed = 'f',
  cancelled = 'c',
  stopped = 't'
};

class ProviderHost {
 public:
  // Fails when the system has not launched this process.
  static platform::Result<ProviderHost> attach();

  int descriptor() const { return line_.get(); }
  // When the descriptor is readable; else it fails with std::errc::operation_would_block.
  platform::Result<ProviderRequest> read_request();
  // From any thread. After start_failed and cancelled the system asks for the stop; after stopped
  // it ends the process.
  void report(ProviderReport report) const;

 private:
  explicit ProviderHost(platform::Descriptor line) : line_(std::move(line)) {}

  platform::Descriptor line_;
};

}  // namespace network_extension
