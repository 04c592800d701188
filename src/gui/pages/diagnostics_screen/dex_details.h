// The parts of a row of the test list that draw a result.

#pragma once

#include <QWidget>

#include "connection_quality/dex_tests.h"

namespace diagnostics_screen {

// How long each stage of a request took, on the scale of the slowest test.
QWidget* make_timing_bar(const connection_quality::DexHttpTiming& timing, double longest_ms);
QWidget* make_timing_legend(const connection_quality::DexHttpTiming& timing);

// Says whether the trace went through the tunnel, and how many hops it has.
QWidget* make_trace_summary(const connection_quality::DexTracerouteResult& trace);
QWidget* make_hop_list(const std::vector<connection_quality::DexHop>& hops);

}  // namespace diagnostics_screen
