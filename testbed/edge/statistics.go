package edge

import (
	"context"
	"encoding/json"
	"net/http"
	"sync"

	"github.com/quic-go/quic-go"
	"github.com/quic-go/quic-go/logging"
)

// One connection's numbers, as QUIC reports them, under their names in the exchange.
type statistics struct {
	mutex  sync.Mutex
	values map[string]int64
}

// The library tells no size of a lost packet and sends no packet twice: the last three stay 0.
var requiredStatistics = []string{
	"rtt_us", "min_rtt_us", "rtt_var_us", "packets_sent", "packets_recvd", "packets_lost",
	"bytes_sent", "bytes_recvd", "bytes_lost", "packets_retrans", "bytes_retrans",
}

type statisticsKey struct{}

func withStatistics(ctx context.Context) context.Context {
	return context.WithValue(ctx, statisticsKey{}, &statistics{values: map[string]int64{}})
}

func traceStatistics(ctx context.Context, _ logging.Perspective, _ quic.ConnectionID) *logging.ConnectionTracer {
	s := ctx.Value(statisticsKey{}).(*statistics)
	count := func(packets, bytes string, size logging.ByteCount) {
		s.mutex.Lock()
		defer s.mutex.Unlock()
		s.values[packets]++
		s.values[bytes] += int64(size)
	}
	return &logging.ConnectionTracer{
		SentShortHeaderPacket: func(_ *logging.ShortHeader, size logging.ByteCount, _ logging.ECN, _ *logging.AckFrame, _ []logging.Frame) {
			count("packets_sent", "bytes_sent", size)
		},
		ReceivedShortHeaderPacket: func(_ *logging.ShortHeader, size logging.ByteCount, _ logging.ECN, _ []logging.Frame) {
			count("packets_recvd", "bytes_recvd", size)
		},
		LostPacket: func(logging.EncryptionLevel, logging.PacketNumber, logging.PacketLossReason) {
			count("packets_lost", "bytes_lost", 0)
		},
		UpdatedMetrics: func(rtt *logging.RTTStats, window, _ logging.ByteCount, _ int) {
			s.mutex.Lock()
			defer s.mutex.Unlock()
			s.values["rtt_us"] = rtt.SmoothedRTT().Microseconds()
			s.values["min_rtt_us"] = rtt.MinRTT().Microseconds()
			s.values["rtt_var_us"] = rtt.MeanDeviation().Microseconds()
			s.values["cwnd"] = int64(window)
		},
	}
}

func exchangeStatistics(w http.ResponseWriter, r *http.Request) {
	var request struct {
		Version any                 `json:"schema_version"`
		Stats   map[string]*float64 `json:"stats"` // a window may be the largest unsigned number
	}
	if json.NewDecoder(r.Body).Decode(&request) != nil {
		w.WriteHeader(http.StatusBadRequest)
		return
	}
	if request.Version != "0" {
		w.WriteHeader(http.StatusUnprocessableEntity)
		return
	}
	s := r.Context().Value(statisticsKey{}).(*statistics)
	s.mutex.Lock()
	answer := map[string]any{"interval": map[string]int{"secs": 120, "nanos": 0}, "colo": Colo, "cwnd": s.values["cwnd"]}
	complete := true
	for _, name := range requiredStatistics {
		answer[name] = s.values[name]
		complete = complete && request.Stats[name] != nil
	}
	s.mutex.Unlock()
	if !complete {
		w.WriteHeader(http.StatusBadRequest)
		return
	}
	json.NewEncoder(w).Encode(answer)
}
