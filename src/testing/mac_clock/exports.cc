// Takes the place of the C library's functions for the date, and of the clock that goes on while
// the Mac sleeps. The file that MAC_CLOCK names has two numbers of seconds, which may change at any
// time: by how many the Mac's date is ahead, and for how many the Mac has slept. The clock by which
// programs wait stays as it is.

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <ctime>

namespace {

struct Seconds {
  std::int64_t ahead;
  std::int64_t slept;
};

const volatile Seconds* seconds = nullptr;

__attribute__((constructor)) void open_clock() {
  const char* path = std::getenv("MAC_CLOCK");
  const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
  if (file < 0) return;
  void* shared = mmap(nullptr, sizeof(Seconds), PROT_READ, MAP_SHARED, file, 0);
  if (shared != MAP_FAILED) seconds = static_cast<const Seconds*>(shared);
  close(file);
}

}  // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* now) noexcept {
  const auto result = static_cast<int>(syscall(SYS_clock_gettime, clock, now));
  const bool is_date = clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE;
  if (result == 0 && is_date && seconds) now->tv_sec += seconds->ahead;
  if (result == 0 && clock == CLOCK_BOOTTIME && seconds) now->tv_sec += seconds->slept;
  return result;
}

int gettimeofday(timeval* __restrict now, void* __restrict) noexcept {
  timespec precise;
  const int result = clock_gettime(CLOCK_REALTIME, &precise);
  now->tv_sec = precise.tv_sec;
  now->tv_usec = precise.tv_nsec / 1000;
  return result;
}

time_t time(time_t* copy) noexcept {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  if (copy) *copy = now.tv_sec;
  return now.tv_sec;
}

}  // extern "C"
