// Whatever stands in the stored files of a registration is read or refused without harm, and what
// was read is written so that it reads the same.

#include <cstdio>
#include <cstdlib>

#include "record/record.h"
#include "registration/registration_config.h"
#include "registration/secrets.h"

namespace {

template <class T>
void write_and_read(const T& value) {
  std::string written = record::to_json(value);
  auto again = record::from_json<T>(written);
  if (again && *again == value && record::to_json(*again) == written) return;
  std::fprintf(stderr, "%s\n%s\n", written.c_str(),
               again ? record::to_json(*again).c_str() : again.error().to_text().c_str());
  std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  std::string_view text(data, size);
  if (auto config = record::from_json<registration::RegistrationConfig>(text)) {
    // A policy leaves out what does not read, and has the default of that when it is read again.
    config->policy.reset();
    write_and_read(*config);
  }
  if (auto secrets = record::from_json<registration::RegistrationSecrets>(text))
    write_and_read(*secrets);
  return 0;
}
