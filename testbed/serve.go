package main

import (
	"bufio"
	"errors"
	"fmt"
	"io"
	"log"
	"os"
	"os/exec"
	"os/signal"
	"path/filepath"
	"runtime"
	"slices"
	"syscall"
	"time"

	"testbed/bed"
	"testbed/control"
	"testbed/netns"
)

// Runs a bed until its input ends, as it does when whoever started it ends in any way.
func serve(root string, options []string) error {
	temporary := slices.Equal(options, []string{"--temporary"})
	if len(options) > 0 && !temporary {
		return errors.New("usage: testbed serve [--temporary]")
	}
	if err := moveToNewNetwork(); err != nil {
		return err
	}
	starter := os.Getppid()
	ended := make(chan os.Signal, 1)
	signal.Notify(ended, syscall.SIGINT, syscall.SIGTERM, syscall.SIGHUP)
	signal.Ignore(syscall.SIGPIPE) // the starter may be gone before it has read "ready"
	go func() {
		io.Copy(io.Discard, os.Stdin)
		ended <- syscall.SIGHUP
	}()

	folder := filepath.Join(root, bed.Folder)
	socket, err := control.Claim(folder)
	if err != nil {
		return err
	}
	defer socket.Close()
	logFile, err := os.Create(filepath.Join(folder, "log"))
	if err != nil {
		return err
	}
	log.SetOutput(logFile)
	started, err := bed.Start(root)
	if err != nil {
		return err // the starter reads it in the root
	}
	if temporary {
		defer os.RemoveAll(root)
	}
	go socket.Serve(started.Execute)
	fmt.Println("ready")

	<-ended
	started.World.Mac.EndProcesses(5*time.Second, starter)
	return nil
}

// Only a thread can change its namespace, and only a new program starts with a single one. The mark
// names the process, which stays the same, so that no other takes it for its own.
func moveToNewNetwork() error {
	const name = "TESTBED_HAS_NETWORK"
	mark := fmt.Sprint(os.Getpid())
	if os.Getenv(name) == mark {
		return nil
	}
	runtime.LockOSThread()
	network, err := netns.New()
	if err == nil {
		err = network.Enter()
	}
	if err != nil {
		return fmt.Errorf("%w (a test bed needs root's rights)", err)
	}
	self, err := os.Executable()
	if err != nil {
		return err
	}
	os.Setenv(name, mark)
	os.Setenv("PATH", os.Getenv("PATH")+":/usr/sbin:/usr/bin")
	return syscall.Exec(self, os.Args, os.Environ())
}

// Runs a program on the Mac of a new bed.
func run(root string, program []string) error {
	self, err := os.Executable()
	if err != nil {
		return err
	}
	// In a session of its own, the bed outlives Ctrl-C for as long as the program does.
	server := exec.Command(self, "--root", root, "serve")
	server.Stderr, server.SysProcAttr = os.Stderr, &syscall.SysProcAttr{Setsid: true}
	lifeline, _ := server.StdinPipe()
	output, _ := server.StdoutPipe()
	if err := server.Start(); err != nil {
		return err
	}
	if line, _ := bufio.NewReader(output).ReadString('\n'); line != "ready\n" {
		return server.Wait()
	}
	defer server.Wait()
	defer lifeline.Close()

	// The terminal sends these to the program too. Any other signal ends this, and so the bed.
	signal.Notify(make(chan os.Signal, 1), syscall.SIGINT, syscall.SIGQUIT)
	command := exec.Command(self, append([]string{"--root", root, "mac"}, program...)...)
	command.Stdin, command.Stdout, command.Stderr = os.Stdin, os.Stdout, os.Stderr
	return command.Run()
}

// As a shell reports it.
func statusOf(ended *exec.ExitError) int {
	if status := ended.Sys().(syscall.WaitStatus); status.Signaled() {
		return 128 + int(status.Signal())
	}
	return ended.ExitCode()
}
