// The app's end of the library `app_bridge`, through which it talks to the daemon.
//
//   auto engine = TRY(bridge_client::EngineLib::init());
//
// and then, in tasks of any runtime that ends later:
//
//   auto session = CO_TRY(co_await bridge_client::open_ipc_session(log_file));
//   CO_TRY(co_await bridge_client::set_always_on(session.client, true));
//   while (auto status = co_await session.statuses.receive()) show(*status);
//
// functions.h has all that can be called.

#pragma once

#include <string>
#include <utility>

#include "error/error.h"

namespace bridge_client {

// The library, once in a process. While it lives, functions can be called; when it goes, those that
// wait are thrown an EngineError, and the streams end.
class [[nodiscard]] EngineLib {
 public:
  // Loads the library of the app's own bundle, and no other.
  static error::Result<EngineLib> init();
  // For tests, which are no bundle.
  static error::Result<EngineLib> init_from(const std::string& library);

  EngineLib(EngineLib&& other) noexcept : connected_(std::exchange(other.connected_, false)) {}
  EngineLib& operator=(EngineLib&&) = delete;
  ~EngineLib();

 private:
  EngineLib() = default;
  bool connected_ = true;
};

}  // namespace bridge_client
