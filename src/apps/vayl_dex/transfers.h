// Requests that load the path, and small ones that measure its latency.
//
// The service's throughput servers answer GET <base>/download?bytes=N with so many bytes, and read
// whatever is sent to POST <base>/upload.

#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "async/task.h"
#include "async/time.h"
#include "http_client/client.h"

namespace vayl_dex {

enum class Direction : std::uint8_t { download, upload };

// Loads the path on one connection until it is dropped, and counts the bytes that have passed.
// Returns only when requests keep failing.
async::Task<> load(http_client::Options options, std::string base_url, Direction direction,
                   std::shared_ptr<std::atomic<std::uint64_t>> bytes);

// Makes small requests on one connection, each `pause` after the last. Adds how many milliseconds
// each took. What takes longer than `limit` counts as that long, and goes on with a new connection.
// Returns when there are `count` of them, or when requests keep failing. `latencies` outlives this.
async::Task<> probe(http_client::Options options, std::string base_url, async::Duration limit,
                    async::Duration pause, std::size_t count, std::vector<double>* latencies);

}  // namespace vayl_dex
