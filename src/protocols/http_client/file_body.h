#pragma once

#include "fs/file.h"
#include "http/body.h"

namespace http_client {

// The rest of the file, read piece by piece while it is sent.
http::Body file_body(fs::File file, std::optional<std::uint64_t> size = {});

}  // namespace http_client
