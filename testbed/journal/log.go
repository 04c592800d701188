// Package journal records the requests that reach the service, and answers some of them by a script.
package journal

import (
	"slices"
	"sync"
)

// A Log keeps the latest entries of a kind. It is safe for concurrent use; its zero value is empty.
type Log[Entry any] struct {
	mutex   sync.Mutex
	entries []Entry
}

// More than a test looks at, and a bound for a bed that runs all day.
const capacity = 20_000

// Add appends the entry.
func (l *Log[Entry]) Add(entry Entry) {
	l.mutex.Lock()
	defer l.mutex.Unlock()
	l.entries = append(l.entries[max(0, len(l.entries)+1-capacity):], entry)
}

// All gives the entries, the oldest first.
func (l *Log[Entry]) All() []Entry {
	l.mutex.Lock()
	defer l.mutex.Unlock()
	return slices.Clone(l.entries)
}

// Clear forgets all entries.
func (l *Log[Entry]) Clear() {
	l.mutex.Lock()
	defer l.mutex.Unlock()
	l.entries = nil
}
