// Package netns makes network namespaces and works in them.
//
// They have no names and no mounts: one lives as long as a descriptor or a process is in it, so a
// test bed that is killed leaves none behind.
package netns

import (
	"fmt"
	"os"
	"os/exec"
	"runtime"
	"strings"

	"golang.org/x/sys/unix"
)

// The first thread stands for the whole process in /proc. This keeps all other goroutines off it, so
// that it never leaves its namespace.
func init() { runtime.LockOSThread() }

// A Namespace is safe for concurrent use.
type Namespace struct{ file *os.File }

const ofThisThread = "/proc/thread-self/ns/net"

// New makes one that has only a loopback interface, which is down.
func New() (made Namespace, err error) {
	err = onOwnThread(func() (err error) {
		if err := unix.Unshare(unix.CLONE_NEWNET); err != nil {
			return fmt.Errorf("making a network namespace: %w", err)
		}
		made, err = Open(ofThisThread)
		return err
	})
	return made, err
}

// Current gives the one that the process is in.
func Current() (Namespace, error) { return Open("/proc/self/ns/net") }

// Open takes what Path has given, in any process.
func Open(path string) (Namespace, error) {
	file, err := os.Open(path)
	return Namespace{file}, err
}

// Path leads to the namespace while this process lives.
func (n Namespace) Path() string { return fmt.Sprintf("/proc/%d/fd/%d", os.Getpid(), n.file.Fd()) }

// Enter moves the calling thread there. The caller has locked it to its goroutine, for good.
func (n Namespace) Enter() error { return unix.Setns(int(n.file.Fd()), unix.CLONE_NEWNET) }

// Do calls work in the namespace. The sockets that it opens and the programs that it starts stay
// there; its goroutines do not.
func (n Namespace) Do(work func() error) error {
	return onOwnThread(func() error {
		if err := n.Enter(); err != nil {
			return err
		}
		return work()
	})
}

// Run runs a program there with the lines as its input.
func (n Namespace) Run(lines []string, program string, arguments ...string) error {
	return n.Do(func() error {
		command := exec.Command(program, arguments...)
		command.Stdin = strings.NewReader(strings.Join(lines, "\n") + "\n")
		if output, err := command.CombinedOutput(); err != nil {
			return fmt.Errorf("%s: %w: %s", program, err, output)
		}
		return nil
	})
}

// IP runs the lines as commands of ip(8).
func (n Namespace) IP(lines ...string) error { return n.Run(lines, "ip", "-batch", "-") }

// Set writes kernel settings below /proc/sys/net, each as "ipv4/ip_forward=1".
func (n Namespace) Set(settings ...string) error {
	return n.Do(func() error {
		for _, setting := range settings {
			name, value, _ := strings.Cut(setting, "=")
			if err := os.WriteFile("/proc/sys/net/"+name, []byte(value), 0); err != nil {
				return err
			}
		}
		return nil
	})
}

// The thread stays locked, so it ends with its goroutine and nothing else ever runs on it.
func onOwnThread(work func() error) error {
	done := make(chan error)
	go func() {
		runtime.LockOSThread()
		done <- work()
	}()
	return <-done
}
