"""A person at the Mac's screen, who uses the app by what a screen reader says.

usage: dbus-run-session app_user.py APP

Starts a display and the app on it, and does what the standard input tells, a line each:

    press NAME      uses the control with this name as a screen reader does, once it can be used;
                    "NAME: DESCRIPTION" tells it from others of the same name
    try NAME        the same, unless it has gone meanwhile
    click NAME      the same as "try", with the mouse
    rest NAME       rests with the mouse on this control, whose bubble must come and stay
    unfold NAME     clicks this control, which must open a list, and closes it again
    compose         starts a compositor, which blends windows with what lies behind them
    see TEXT        waits until the screen shows it
    miss TEXT       waits until it no longer does
    reach NAME      presses Tab until the control with this name has the keyboard
    keys KEY...     presses these keys, as xdotool names them
    type TEXT       writes it where the keyboard is
    leave TEXT      presses Return until the screen no longer shows it: a screen reader may hear nothing of
                    a web page, nor whether it has the keyboard yet
    close           closes the window that is in front, with the keyboard
    look FILE       writes the names of all that is shown into the file, a line each, as "press" takes them;
                    a "+" stands before what can be pressed
    icon            clicks the icon in the bar
    quit            chooses the last item of the icon's menu
    launch [LINK]   starts the app once more, as a link does, and waits until that has ended
    end             waits until the app has ended
    crash           has the app abort, and waits until it has ended

Each line is answered with itself when it is done. A failure ends the program, with all that the screen
shows. If APP_PICTURES names a folder, ImageMagick puts a picture of the screen there after each line.
"""

import atexit
import os
import signal
import subprocess
import sys
import tempfile
import time

import pyatspi
import Xlib.display

PICTURES = os.environ.get("APP_PICTURES")
PATIENCE = 80  # seconds; the machine may be busy
BAR = ["--edge", "top", "--align", "right", "--widthtype", "pixel", "--width", "32", "--height", "32"]
ICON = "1084", "16"


def start(command, **options):
    """Starts what ends with this program, in order: a display that is killed leaves files behind."""
    program = subprocess.Popen(command, **options)

    def end():
        program.terminate()
        program.wait()

    atexit.register(end)
    return program


def start_display():
    reader, writer = os.pipe()
    # Displays of the same number on other Macs would share its file of keys. Without -noreset it starts
    # anew when its only program ends, though others may be connecting.
    display = f":{os.getpid() % 50000 + 1}"
    start(["Xvfb", display, "-displayfd", str(writer), "-noreset", "-wr", "-screen", "0", "1100x800x24"],
          pass_fds=[writer], stderr=subprocess.DEVNULL)
    os.close(writer)
    with os.fdopen(reader) as answer:
        os.environ["DISPLAY"] = ":" + answer.readline().strip()


def look(file):
    def described(node):
        mark = "+" if can_be_pressed(node) else " "
        return mark + node.name + (f": {node.description}" if node.description else "")

    def read():
        nodes, is_whole = everything_shown()
        try:
            return is_whole and [described(node) for node in nodes if node.name]
        except Exception:  # as above
            return None

    names = wait_until("Nothing can be read", read)
    with open(file, "w") as written:
        written.write("\n".join(names))


def take_picture(name):
    if PICTURES:
        subprocess.run(["import", "-window", "root", f"{PICTURES}/{os.getpid()}-{name}.png"])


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
    """All that is shown, and whether nothing has changed or ended meanwhile."""
    found = []
    is_whole = True
    for program in children(pyatspi.Registry.getDesktop(0)):
        try:
            for window in children(program):
                found += shown(window)
        except Exception:
            is_whole = False
    return found, is_whole


def find(name, is_right=lambda node: True):
    for node in everything_shown()[0]:
        try:
            if name in node.name and is_right(node):
                return node
        except Exception:  # as above
            pass
    return None


def is_missing(name):
    nodes, is_whole = everything_shown()
    try:
        return is_whole and not any(name in node.name for node in nodes)
    except Exception:  # as above
        return False


def wait_until(what, condition):
    deadline = time.monotonic() + PATIENCE
    while time.monotonic() < deadline:
        found = condition()
        if found:
            return found
        time.sleep(0.1)
    take_picture("failure")
    lines = [f"{node.getRoleName()}: {node.name}" for node in everything_shown()[0] if node.name]
    with open(os.environ["HOME"] + "/Library/Logs/Quorvane/application.log") as log:
        lines += ["The app's log ends:", *log.read().splitlines()[-20:]]
    sys.exit(f"{what}. The screen shows:\n" + "\n".join(lines))


def wait_for(name, is_right=lambda node: True):
    return wait_until(f"{name!r} has not come", lambda: find(name, is_right))


def miss(name):
    wait_until(f"{name!r} has not gone", lambda: is_missing(name))


def can_be_pressed(node):
    is_enabled = node.getState().contains(pyatspi.STATE_ENABLED)
    return is_enabled and "Action" in node.get_interfaces() and node.queryAction().nActions > 0


def is_meant(node, name):
    return name in (node.name, f"{node.name}: {node.description}") and can_be_pressed(node)


def try_to_press(name):
    node = find("", lambda node: is_meant(node, name))
    try:
        return node and [node.queryAction().doAction(0)]
    except Exception:  # another has taken its place
        return None


def middle_of(name):
    node = find("", lambda node: is_meant(node, name))
    try:
        place = node and node.queryComponent().getExtents(pyatspi.DESKTOP_COORDS)
    except Exception:  # as above
        return None
    return place and (str(place.x + place.width // 2), str(place.y + place.height // 2))


def try_to_click(name):
    place = middle_of(name)
    if place:
        xdotool("mousemove", *place, "click", "1", "mousemove", "0", "0")


def react():
    # As long as a person takes to see what is new. The home page ignores earlier presses.
    time.sleep(0.5)


def press(name):
    problem = f"{name!r} has not come, or cannot be pressed"
    wait_until(problem, lambda: find("", lambda node: is_meant(node, name)))
    react()
    wait_until(problem, lambda: try_to_press(name))


def point(name, *action):
    """Moves the mouse to the control, and returns the bubble or list that comes for it."""
    wait_for(name)
    react()  # until the window is in its place, too
    place = wait_until(f"{name!r} has not come", lambda: middle_of(name))
    others = windows()
    xdotool("mousemove", *place, *action)
    return wait_for_overlay(others)


def rest(name):
    bubble = point(name)
    time.sleep(1)
    if bubble not in windows():
        sys.exit("The bubble does not stay")
    xdotool("mousemove", "0", "0")


def unfold(name):
    point(name, "click", "1")
    press_keys("Escape")


def xdotool(*words, check=True):
    return subprocess.run(["xdotool", *words], check=check, capture_output=True, text=True)


def press_keys(names):
    xdotool("key", "--delay", "50", *names.split())


def use_keys(names):
    react()
    press_keys(names)


def write(text):
    xdotool("type", "--delay", "20", text)


def reach(name):
    def has_keyboard(node):
        return node.name == name and node.getState().contains(pyatspi.STATE_FOCUSED)

    wait_for(name)
    for _ in range(20):
        if find(name, has_keyboard):
            return
        press_keys("Tab")
        time.sleep(0.2)
    sys.exit(f"The keyboard does not reach {name!r}")


def window_in_front():
    """The window that has the keyboard. What a new one shows can be read before it gets that."""
    for program in children(pyatspi.Registry.getDesktop(0)):
        try:
            for window in children(program):
                window.clearCache()  # nothing tells the cache that a window has become active
                if window.getState().contains(pyatspi.STATE_ACTIVE):
                    return window
        except Exception:  # as above
            pass
    return None


def close():
    # The window manager closes it, and knows better than the app which window is in front: on a busy
    # computer the app may miss that. What a new window shows can be read before it gets the keys.
    def in_front():
        return xdotool("getactivewindow", check=False).stdout.strip()  # fails when there is none

    def has_closed():
        if in_front() == window:
            press_keys("alt+F4")
            time.sleep(0.5)
        return window not in windows()

    window = wait_until("No window is in front", in_front)
    wait_until("The window has not closed", has_closed)


def leave(name):
    def is_in_front():
        window = window_in_front()
        try:
            return window and any(name in node.name for node in shown(window))
        except Exception:  # as above
            return False

    def has_gone():
        if is_in_front():
            press_keys("Return")
            time.sleep(1)
        return is_missing(name)

    wait_for(name)
    wait_until(f"{name!r} has not gone", has_gone)


def click_icon(button="1"):
    xdotool("mousemove", *ICON, "click", button, "mousemove", "0", "0")


def windows():
    return set(xdotool("search", "--onlyvisible", "", check=False).stdout.split())  # fails when there is none


def geometry(window):
    lines = xdotool("getwindowgeometry", "--shell", window).stdout.split()
    return {name: int(value) for name, value in (line.split("=") for line in lines)}


def compose():
    start(["picom", "--backend", "xrender"], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    display = Xlib.display.Display()
    sign = display.intern_atom("_NET_WM_CM_S0")
    wait_until("There is no compositor", lambda: display.get_selection_owner(sign))


def wait_for_overlay(others):
    """The bubble, list or menu that has come beside the other windows. Without a compositor the room for its
    shadow would be black."""
    overlay = wait_until("No bubble, list or menu has come", lambda: windows() - others).pop()
    time.sleep(0.5)  # until it has been drawn
    place = geometry(overlay)
    root = Xlib.display.Display().screen().root
    corner = root.get_image(place["X"] + 2, place["Y"] + 2, 1, 1, Xlib.X.ZPixmap, 0xFFFFFF)
    if not any(corner.data[:3]):
        sys.exit("A black frame is around it")
    return overlay


def choose_quit():
    others = windows()
    click_icon("3")
    menu = wait_for_overlay(others)
    last_item = "40", str(geometry(menu)["HEIGHT"] - 24)
    xdotool("mousemove", "--window", menu, *last_item, "click", "1", "mousemove", "0", "0")


def launch(link=""):
    subprocess.run([*sys.argv[1:], *link.split()], check=True, timeout=PATIENCE)


def crash(app):
    app.send_signal(signal.SIGABRT)
    app.wait(PATIENCE)


def main():
    runtime = tempfile.TemporaryDirectory(ignore_cleanup_errors=True)
    os.environ.update(XDG_RUNTIME_DIR=runtime.name, QT_LINUX_ACCESSIBILITY_ALWAYS_ON="1", LANG="C.UTF-8",
                      ASAN_OPTIONS="detect_leaks=0")
    start_display()
    for program in ["openbox"], ["trayer", *BAR]:
        start(program, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    # A window that is there before the window manager gets no keys.
    wait_until("There is no window manager", lambda: xdotool("get_num_desktops", check=False).returncode == 0)
    # At its first key a display changes keyboards. The window manager then takes its own keys anew, and
    # loses one that is pressed meanwhile.
    press_keys("shift")
    pyatspi.setTimeout(PATIENCE * 1000, PATIENCE * 1000)  # else a slow answer to a press looks like none
    pyatspi.Registry.getDesktop(0)  # the app tells a registry that is there
    app = start(sys.argv[1:])
    actions = {"press": press, "try": try_to_press, "click": try_to_click, "rest": rest, "unfold": unfold,
               "compose": compose, "see": wait_for, "miss": miss, "reach": reach, "keys": use_keys, "type": write,
               "leave": leave, "look": look, "close": close, "icon": click_icon, "quit": choose_quit, "launch": launch,
               "end": lambda: app.wait(PATIENCE), "crash": lambda: crash(app)}
    for number, line in enumerate(sys.stdin):
        line = line.rstrip("\n")
        action, _, argument = line.partition(" ")
        try:
            actions[action](*([argument] if argument else []))
        except SystemExit as failure:
            sys.exit(f"{line!r} has failed: {failure}")
        take_picture(f"{number:02}-{action}")
        print(line, flush=True)


main()
