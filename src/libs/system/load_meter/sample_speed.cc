// Takes one sample of the computer's load and finds the programs that are to blame, as the daemon
// does each time that it is asked.

#include <iostream>

#include "load_meter/sample.h"

int main() {
  const load_meter::Sample sample = load_meter::Sample::take();
  const load_meter::Usage usage = load_meter::compare({}, sample);
  std::cout << sample.processes.size()
            << " processes, most memory: " << usage.system.ram_used_pct_by_app.at(0).name << '\n';
}
