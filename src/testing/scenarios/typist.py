"""Runs a program in a terminal of its own and types answers, each line when the program waits for it.

typist.py ANSWERS PROGRAM [ARGUMENT...]
"""

import os
import pty
import select
import sys

answers, program = sys.argv[1], sys.argv[2:]
child, terminal = pty.fork()
if child == 0:
    os.execv(program[0], program)

# What a question ends with, whatever its words are.
questions = (b": ", b"done):\r\n", b"[y/n] ")
said = b""
pending = answers.replace("\x04", "\x04\x00").split("\x00")  # Ctrl+D ends a text of its own
lines = [line for part in pending for line in part.splitlines(keepends=True)]
while True:
    try:
        output = os.read(terminal, 4096)
    except OSError:  # the program has closed its end
        break
    if not output:
        break
    said += output
    sys.stdout.buffer.write(output)
    sys.stdout.flush()
    if lines and said.endswith(questions) and not select.select([terminal], [], [], 0.2)[0]:
        answer = lines.pop(0)
        if said.endswith(b"done):\r\n"):  # a text of several lines
            while not answer.endswith("\x04"):
                answer += lines.pop(0)
        os.write(terminal, answer.encode())
sys.exit(os.waitstatus_to_exitcode(os.waitpid(child, 0)[1]))
