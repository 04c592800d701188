// Package control carries commands to a running test bed, over a socket in its folder. A socket in
// the file system is reached from every network namespace.
package control

import (
	"encoding/json"
	"errors"
	"fmt"
	"net"
	"os"
	"syscall"
)

type answer struct{ Output, Error string }

// A Socket is the bed's end.
type Socket struct {
	folder   *os.File // locked
	listener net.Listener
}

// Claim opens the socket, unless another bed has the folder. Commands wait until Serve is called.
func Claim(path string) (*Socket, error) {
	if err := os.MkdirAll(path, 0o700); err != nil {
		return nil, err
	}
	folder, err := os.Open(path)
	if err != nil {
		return nil, err
	}
	if syscall.Flock(int(folder.Fd()), syscall.LOCK_EX|syscall.LOCK_NB) != nil {
		return nil, fmt.Errorf("another test bed runs in %s", path)
	}
	os.Remove(socketIn(folder))
	listener, err := net.Listen("unix", socketIn(folder))
	return &Socket{folder, listener}, err
}

// Serve answers commands until Close is called.
func (s *Socket) Serve(execute func(words []string) (string, error)) {
	for {
		connection, err := s.listener.Accept()
		if err != nil {
			return
		}
		go func() {
			defer connection.Close()
			var words []string
			var result answer
			err := json.NewDecoder(connection).Decode(&words)
			if err == nil {
				result.Output, err = execute(words)
			}
			if err != nil {
				result.Error = err.Error()
			}
			json.NewEncoder(connection).Encode(result)
		}()
	}
}

// Close removes the socket. The folder stays claimed while the process lives.
func (s *Socket) Close() error { return s.listener.Close() }

// Ask has the bed with that folder run a command, and gives what it prints.
func Ask(path string, words ...string) (string, error) {
	folder, err := os.Open(path)
	if err != nil {
		return "", fmt.Errorf("no test bed runs there: %w", err)
	}
	defer folder.Close()
	connection, err := net.Dial("unix", socketIn(folder))
	if err != nil {
		return "", fmt.Errorf("no test bed runs in %s", path)
	}
	defer connection.Close()
	var result answer
	if err := errors.Join(json.NewEncoder(connection).Encode(words), json.NewDecoder(connection).Decode(&result)); err != nil {
		return "", err
	}
	if result.Error != "" {
		return "", errors.New(result.Error)
	}
	return result.Output, nil
}

// A socket's path may have 107 bytes, and a root may have more.
func socketIn(folder *os.File) string { return fmt.Sprintf("/proc/self/fd/%d/control", folder.Fd()) }
