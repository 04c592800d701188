// Any user can send the daemon anything. What it accepts must read back as it is written.

#include <cstdlib>

#include "vayl_ipc/requests.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using vayl_ipc::IpcRequestWrapper;
  std::string text(reinterpret_cast<const char*>(data), size);
  // Also as the request of a good envelope, which mutations would rarely find.
  for (const auto& frame : {text, R"(["8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77",)" + text + "]"}) {
    auto decoded = IpcRequestWrapper::decode(frame);
    if (!decoded) continue;
    to_debug(*decoded);
    std::string written = record::to_json(*decoded);
    auto again = IpcRequestWrapper::decode(written);
    if (!again || record::to_json(*again) != written) std::abort();
  }
  return 0;
}
