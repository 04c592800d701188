// The reactor under the runtime. Internal: only for sources, since Asio is slow to compile.

#pragma once

#include <boost/asio/io_context.hpp>

namespace async::detail {

// The io_context of the running runtime, whose threads wait for descriptors and signals.
boost::asio::io_context& reactor();

}  // namespace async::detail
