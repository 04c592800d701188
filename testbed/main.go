// The test bed: a Mac's network, and the service behind it. README.md is its guide.
//
// Built outside a module, Go would behave as its version 1.20 did, and know no post-quantum group.
//
//go:debug default=go1.23
package main

import (
	"errors"
	"flag"
	"fmt"
	"os"
	"os/exec"
	"path/filepath"

	"testbed/bed"
	"testbed/control"
)

const usage = `testbed [--root DIR] COMMAND     DIR stands for the Mac's "/"; else $PLATFORM_ROOT does

  run PROGRAM [ARGUMENT...]
        start a bed, run the program on its Mac, and take all down when that ends
  serve [--temporary]
        start a bed, print "ready", and take it down when the input ends; --temporary: the root too
  mac [--nobody] PROGRAM [ARGUMENT...]
        run a program on the Mac of a running bed
  chatter
        keep sending from the Mac to other.example, and asking for chatter.example
`

func main() {
	root := flag.String("root", os.Getenv("PLATFORM_ROOT"), "")
	flag.Usage = func() { fmt.Print(usage + bed.Usage()) }
	flag.Parse()
	if flag.NArg() == 0 || flag.Arg(0) == "help" {
		flag.Usage()
		return
	}
	err := dispatch(*root, flag.Args())
	if ended := new(exec.ExitError); errors.As(err, &ended) {
		os.Exit(statusOf(ended))
	} else if err != nil {
		fmt.Fprintln(os.Stderr, "testbed:", err)
		os.Exit(1)
	}
}

func dispatch(root string, words []string) error {
	if root == "" {
		return errors.New("which Mac? Set PLATFORM_ROOT or give --root")
	}
	// As the client's platform layer has it: absolute and without links.
	root, err := filepath.Abs(root)
	if err == nil {
		root, err = filepath.EvalSymlinks(root)
	}
	switch {
	case err != nil:
		return err
	case root == "/":
		return errors.New("the root of this computer is no Mac's")
	case words[0] == "run":
		return run(root, words[1:])
	case words[0] == "serve":
		return serve(root, words[1:])
	case words[0] == "mac":
		return execOnMac(root, words[1:])
	case words[0] == "chatter":
		return chatter(root)
	}
	output, err := control.Ask(filepath.Join(root, bed.Folder), words...)
	fmt.Print(output)
	return err
}
