// Whatever stands in the stored files of a registration is read or refused without harm, and what
// was read is written so that it reads the same.

#include <cstdio>
#include <cstdlib>

#include "record/record.h"
#include "registration/registration_config.h"
#include "registration/secrets.h"

namespace {

template <class T>
void read_and_write(std::string_view text) {
  auto value = record::from_json<T>(text);
  if (!value) return;
  std::string written = record::to_json(*value);
  auto again = record::from_json<T>(written);
  if (again && *again == *value && record::to_json(*again) == written) return;
  std::fprintf(stderr, "%s\n%s\n", written.c_str(),
               again ? record::to_json(*again).c_str() : again.error().to_text().c_str());
  std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  read_and_write<registration::RegistrationConfig>({data, size});
  read_and_write<registration::RegistrationSecrets>({data, size});
  return 0;
}
