// The home screen's words for the state of the tunnel.

#pragma once

#include "home/ui_status_message_keeper.h"
#include "texts/localizations.h"

namespace home {

using Texts = texts::QuorvaneLocalizations;

// Connected, Paused
texts::Text status_label(const TunnelConnectionState& state, const Texts& texts);
// The line below it; may be empty.
texts::Text status_subtitle(const TunnelConnectionState& state, const UIStatusMessageState& status,
                            const Texts& texts);
// Says what the daemon is doing, or why there is no connection. Empty while there is one, and when
// the user has disconnected.
texts::Text status_reason(const TunnelConnectionState& state, const UIStatusMessageState& status,
                          const Texts& texts);

}  // namespace home
