"""Reads translators' files, as far as the app uses their format."""

import ast
import re
from dataclasses import dataclass, field


class Refused(Exception):
    """Something that a translator or developer has to mend: file:line: what."""


@dataclass
class Entry:
    place: str
    comments: list = field(default_factory=list)  # the lines for translators, "#. ..."
    is_fuzzy: bool = False  # a guess of the tools that nobody has looked at
    key: str = ""
    english: str = ""
    english_plural: str | None = None
    forms: list = field(default_factory=list)  # the translation: one text, or one for each plural form

    @property
    def is_translated(self):
        return all(self.forms) and bool(self.forms) and not self.is_fuzzy


def read(path):
    """The header's fields and the entries."""
    entries = [_entry(place, lines) for place, lines in _blocks(path)]
    if not entries or entries[0].english:
        raise Refused(f"{path}:1: the file has no header")
    header = dict(line.split(": ", 1) for line in entries[0].forms[0].splitlines())
    return header, entries[1:]


def _blocks(path):
    """The lines of each entry. Empty lines separate them; obsolete entries are skipped."""
    block, start = [], 1
    with open(path, encoding="utf-8") as file:
        for number, line in enumerate([*file, ""], 1):
            line = line.strip()
            if line and not line.startswith("#~"):
                start = start if block else number
                block.append(line)
            elif block:
                yield f"{path}:{start}", block
                block = []


def _entry(place, lines):
    entry = Entry(place)
    texts = {}
    keyword = None
    for line in lines:
        if line.startswith("#"):
            if line.startswith("#. "):
                entry.comments.append(line[3:])
            elif line.startswith("#,"):
                entry.is_fuzzy = "fuzzy" in line
            continue
        match = re.fullmatch(r'(?:(msgctxt|msgid|msgid_plural|msgstr(?:\[\d\])?) )?(".*")', line)
        if not match or not (match[1] or keyword):
            raise Refused(f"{place}: cannot read this line: {line}")
        keyword = match[1] or keyword
        texts[keyword] = texts.get(keyword, "") + ast.literal_eval(match[2])
    entry.key = texts.get("msgctxt", "")
    entry.english = texts.get("msgid", "")
    entry.english_plural = texts.get("msgid_plural")
    entry.forms = [text for keyword, text in texts.items() if keyword.startswith("msgstr")]
    return entry
