#pragma once

#include "edge/connection_choices.h"
#include "vayl_edge/connector.h"

namespace vayl_edge {

// The preference counts only where two are raced.
Protocols protocols_for(edge::EdgeProtocolChoice choice, edge::ProtocolRacePreference preference);

}  // namespace vayl_edge
