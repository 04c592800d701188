package main

import (
	"errors"
	"fmt"
	"os"
	"os/exec"
	"path/filepath"
	"runtime"
	"strings"
	"syscall"

	"testbed/bed"
	"testbed/control"
	"testbed/netns"
	"testbed/world"
)

// Puts a program in place of this one, with the Mac's network, resolver and root.
func execOnMac(root string, words []string) error {
	asNobody := len(words) > 0 && words[0] == "--nobody"
	if asNobody {
		words = words[1:]
	}
	if len(words) == 0 {
		return errors.New("which program?")
	}
	program, err := exec.LookPath(words[0])
	if err != nil {
		return err
	}
	runtime.LockOSThread()
	if err := enterMac(root); err != nil {
		return fmt.Errorf("entering the Mac: %w", err)
	}
	if asNobody {
		if err := becomeNobody(); err != nil {
			return err
		}
	}
	// No proxy of the computer's is reached from here, and curl shall trust the sites.
	for _, name := range []string{"http_proxy", "https_proxy", "all_proxy", "no_proxy"} {
		os.Unsetenv(name)
		os.Unsetenv(strings.ToUpper(name))
	}
	os.Setenv("CURL_CA_BUNDLE", filepath.Join(root, bed.SystemRoot))
	os.Setenv("PLATFORM_ROOT", root)
	return fmt.Errorf("%s: %w", program, syscall.Exec(program, words, os.Environ()))
}

func becomeNobody() error {
	const nobody = 65534
	return errors.Join(syscall.Setgroups(nil), syscall.Setgid(nobody), syscall.Setuid(nobody))
}

// The mounts are this program's own, and end with it.
func enterMac(root string) error {
	path, err := control.Ask(filepath.Join(root, bed.Folder), "namespace", "mac")
	if err != nil {
		return err
	}
	mac, err := netns.Open(strings.TrimSpace(path))
	if err != nil {
		return err
	}
	for _, step := range []func() error{
		mac.Enter,
		func() error { return syscall.Unshare(syscall.CLONE_NEWNS) },
		func() error { return syscall.Mount("", "/", "", syscall.MS_REC|syscall.MS_PRIVATE, "") },
		func() error {
			return syscall.Mount(filepath.Join(root, world.ResolvConf), "/etc/resolv.conf", "", syscall.MS_BIND, "")
		},
	} {
		if err := step(); err != nil {
			return err
		}
	}
	// /sys shows the interfaces of whoever mounted it. Some containers allow no other; little reads it.
	syscall.Mount("sysfs", "/sys", "sysfs", 0, "")
	return nil
}
