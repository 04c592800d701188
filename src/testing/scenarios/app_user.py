"""A person at the Mac's screen, who uses the app by what a screen reader says.

usage: dbus-run-session app_user.py APP

Starts a display and the app on it, and does what the standard input tells, a line each:

    press NAME   uses the control with this name, once it can be used
    see TEXT     waits until the window shows it
    keys KEY...  presses these keys, as xdotool names them

Each line is answered with itself when it is done. A failure ends the program, with all that the window
shows.
"""

import os
import subprocess
import sys
import tempfile
import time

import pyatspi

PATIENCE = 90  # seconds; the machine may be busy


def start_display():
    reader, writer = os.pipe()
    subprocess.Popen(["Xvfb", "-displayfd", str(writer), "-screen", "0", "1100x800x24"],
                     pass_fds=[writer], stderr=subprocess.DEVNULL)
    os.close(writer)
    with os.fdopen(reader) as answer:
        os.environ["DISPLAY"] = ":" + answer.readline().strip()


def children(node):
    return [child for child in (node.getChildAtIndex(i) for i in range(node.childCount)) if child]


def shown(node):
    """What is on the screen, from the window to its last label."""
    if not node.getState().contains(pyatspi.STATE_SHOWING):
        return
    yield node
    for child in children(node):
        yield from shown(child)


def everything_shown():
    found = []
    for program in children(pyatspi.Registry.getDesktop(0)):
        for window in children(program):
            try:
                found += shown(window)
            except Exception:  # it has changed meanwhile
                pass
    return found


def wait_for(name, is_right=lambda node: True):
    deadline = time.monotonic() + PATIENCE
    while time.monotonic() < deadline:
        for node in everything_shown():
            try:
                if name in node.name and is_right(node):
                    return node
            except Exception:
                pass
        time.sleep(0.1)
    lines = [f"{node.getRoleName()}: {node.name}" for node in everything_shown() if node.name]
    sys.exit(f"{name!r} has not come. The screen shows:\n" + "\n".join(lines))


def can_be_pressed(node):
    return node.getState().contains(pyatspi.STATE_ENABLED) and "Action" in node.get_interfaces()


def press(name):
    wait_for(name, lambda node: node.name == name and can_be_pressed(node)).queryAction().doAction(0)


def press_keys(names):
    subprocess.run(["xdotool", "key", "--delay", "50", *names.split()], check=True)


ACTIONS = {"press": press, "see": wait_for, "keys": press_keys}


def main():
    home = tempfile.mkdtemp()
    os.environ.update(HOME=home, XDG_RUNTIME_DIR=home, QT_LINUX_ACCESSIBILITY_ALWAYS_ON="1", LANG="C.UTF-8",
                      ASAN_OPTIONS="detect_leaks=0")
    start_display()
    subprocess.Popen(["openbox"], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    pyatspi.Registry.getDesktop(0)  # the app tells a registry that is there
    app = subprocess.Popen(sys.argv[1:])
    for line in sys.stdin:
        action, _, argument = line.strip().partition(" ")
        ACTIONS[action](argument)
        print(line.strip(), flush=True)
    app.terminate()


main()
