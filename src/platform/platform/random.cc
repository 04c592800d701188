#include "platform/random.h"

#include <openssl/rand.h>

namespace platform {

// Seeded by the system; ends the process rather than fail.
void fill_random(std::span<std::uint8_t> bytes) { RAND_bytes(bytes.data(), bytes.size()); }

}  // namespace platform
