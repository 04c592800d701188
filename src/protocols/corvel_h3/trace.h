// The events of HTTP/3 in the qlog of a connection, if it keeps one.

#pragma once

#include "corvel/connection.h"
#include "corvel_h3/frame.h"
#include "corvel_h3/header.h"

namespace corvel_h3 {

enum class Direction : std::uint8_t { Sent, Received };

void trace_stream_type(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                       std::uint64_t type);
void trace_data(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                std::uint64_t size);
// Traces go to support, so credentials are left out.
void trace_headers(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                   std::span<const Header> headers, std::uint64_t size);
// All other frames.
void trace_frame(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                 const Frame& frame);

}  // namespace corvel_h3
