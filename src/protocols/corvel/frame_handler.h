#pragma once

#include "corvel/state.h"

namespace corvel {

// The properties of a packet that follow from its frames.
struct FrameSummary {
  bool ack_eliciting = false;
  bool probing = true;
};

// Applies the frames of an authentic packet that arrived on `path`, up to the first error.
Result<FrameSummary> process_frames(ConnectionState& state, Path& path, const Header& header,
                                    WritableBytes payload);

}  // namespace corvel
