// The reactor under the runtime. Internal.

#pragma once

namespace boost::asio {
class io_context;
}

namespace async::detail {

// The io_context of the running runtime, whose threads wait for descriptors.
boost::asio::io_context& reactor();

}  // namespace async::detail
