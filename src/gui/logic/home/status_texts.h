// The app's words for the state of the connection. A problem with the daemon goes before the status
// that it has told last, which may no longer be true.

#pragma once

#include "home/ui_status_message_keeper.h"
#include "texts/localizations.h"

namespace home {

using Texts = texts::QuorvaneLocalizations;

using ServiceProblem = std::optional<ipc_manager::DaemonConnectionProblem>;

// Connected, Paused, Service not responding
texts::Text status_label(const TunnelConnectionState& state, const ServiceProblem& problem,
                         const Texts& texts);
// The line below it; may be empty.
texts::Text status_subtitle(const TunnelConnectionState& state, const UIStatusMessageState& status,
                            const Texts& texts);
// Says what the daemon is doing, or why there is no connection. Empty while there is one, when the
// user has disconnected, and while nobody knows.
texts::Text status_reason(const TunnelConnectionState& state, const UIStatusMessageState& status,
                          const Texts& texts);

}  // namespace home
