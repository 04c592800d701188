package netns

import (
	"os"
	"strconv"
	"syscall"
	"time"
)

// EndProcesses asks all processes in the namespace to end, and kills those that outlast the patience.
// It spares one: a test that only visits.
func (n Namespace) EndProcesses(patience time.Duration, spared int) {
	for _, signal := range []syscall.Signal{syscall.SIGTERM, syscall.SIGKILL} {
		told := map[int]bool{}
		for end := time.Now().Add(patience); time.Now().Before(end); time.Sleep(20 * time.Millisecond) {
			left := n.processes(spared)
			if len(left) == 0 {
				return
			}
			for _, process := range left {
				if !told[process] {
					told[process] = true
					syscall.Kill(process, signal)
				}
			}
		}
	}
}

func (n Namespace) processes(spared int) []int {
	own, err := n.file.Stat()
	if err != nil {
		return nil
	}
	entries, _ := os.ReadDir("/proc")
	var found []int
	for _, entry := range entries {
		process, err := strconv.Atoi(entry.Name())
		if err != nil || process == spared {
			continue
		}
		if its, err := os.Stat("/proc/" + entry.Name() + "/ns/net"); err == nil && os.SameFile(own, its) {
			found = append(found, process)
		}
	}
	return found
}
