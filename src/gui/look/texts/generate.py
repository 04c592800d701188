"""Makes the functions of QuorvaneLocalizations and the tables of texts.

  generate.py FOLDER english.pot [de.po ...]      writes messages.inc and messages.cc into the folder
  generate.py --complete english.pot [de.po ...]  fails when a translation lacks a message

Both refuse translations that would show something wrong.
"""

import json
import pathlib
import re
import subprocess
import sys
from dataclasses import dataclass

import languages
import po_file
from po_file import Refused

# What a message says of its placeholders for translators, "{count}: count", decides the type of the
# function's parameter and how the value is written. The kinds of moments share one parameter.
KINDS = {
    "text": ("std::string_view", "std::string({})"),
    "whole number": ("Integer", "std::to_string({}.value)"),
    "count": ("Integer", "std::to_string({}.value)"),
    "number": ("Number", "number({})"),
    "date": ("timing::WallTime", "date(moment)"),
    "date with the month's name": ("timing::WallTime", "date_with_month(moment)"),
    "time of day": ("timing::WallTime", "time_of_day(moment)"),
}


@dataclass
class Message:
    entry: po_file.Entry
    placeholders: dict  # the name of each, and its kind

    @property
    def english(self):
        return [text for text in (self.entry.english, self.entry.english_plural) if text]

    @property
    def count(self):
        """The placeholder that chooses the plural form."""
        return next((name for name, kind in self.placeholders.items() if kind == "count"), None)

    @property
    def function(self):
        return self.entry.key + ("_" if self.entry.key == "continue" else "")  # a word of C++

    @property
    def parameters(self):
        named = {name if KINDS[kind][0] != "timing::WallTime" else "moment": KINDS[kind][0]
                 for name, kind in self.placeholders.items()}
        return ", ".join(f"{type} {name}" for name, type in named.items())

    def body(self, number):
        values = ", ".join('{"%s", %s}' % (name, KINDS[kind][1].format(name))
                           for name, kind in self.placeholders.items())
        if self.count:
            return f"plural({number}, {self.count}, {{{values}}})"
        return f"text({number}, {{{values}}})" if values else f"text({number})"


def placeholders_in(text):
    """Takes a brace that nothing closes for a placeholder too, so that it is refused as an unknown one."""
    return set(re.findall(r"\{([^{}]*)\}?", text))


def read_messages(path):
    """The messages of the template by their keys, in its order."""
    messages = {}
    english_counts = languages.counts_by_form(languages.PLURAL_RULES["en"])
    for entry in po_file.read(path)[1]:
        if not re.fullmatch(r"[a-z]\w*", entry.key) or entry.key in messages:
            raise Refused(f"{entry.place}: '{entry.key}' is no key, or that of another message too")
        described = re.findall(r"^\{(\w+)\}: (.*)$", "\n".join(entry.comments), re.M)
        message = Message(entry, {name: kind for name, kind in described if kind in KINDS})
        if bool(message.count) != (entry.english_plural is not None):
            raise Refused(f"{entry.place}: a message has plural forms when it has a count, not otherwise")
        check_placeholders(message, message.english, english_counts)
        messages[entry.key] = message
    return messages


def read_translation(path, messages):
    """The texts of a translation by their keys, each a list of forms."""
    check = subprocess.run(["msgfmt", "--check", "-o", "/dev/null", path], capture_output=True, text=True)
    if check.returncode:
        raise Refused(check.stderr.strip())
    header, entries = po_file.read(path)
    counts = plural_forms(path, header)
    texts = {}
    for entry in entries:
        message = messages.get(entry.key)
        if not message:
            raise Refused(f"{entry.place}: there is no message '{entry.key}'")
        english = message.entry
        if (entry.english, entry.english_plural) != (english.english, english.english_plural):
            continue  # the translation of what the message said before
        if entry.is_translated:
            check_placeholders(message, entry.forms, counts, entry.place)
            texts[entry.key] = entry.forms
    return texts


def plural_forms(path, header):
    """For each plural form the counts that take it; the header has to agree with our own rule."""
    ours = languages.PLURAL_RULES.get(pathlib.Path(path).stem)
    if not ours:
        raise Refused(f"{path}:1: languages.py does not know this language")
    counts = languages.counts_by_form(ours)
    rule = re.fullmatch(r"nplurals=(\d+); *plural=(.*?);?", header.get("Plural-Forms", ""))
    if not rule or int(rule[1]) != len(counts) or languages.counts_by_form(rule[2]) != counts:
        raise Refused(f"{path}:1: the header wants Plural-Forms: nplurals={len(counts)}; plural=({ours});")
    return counts


def check_placeholders(message, forms, counts, place=None):
    """Every form has every placeholder. Only one that serves a single count may spell that out: a "1"
    would be wrong where the same form serves 0 or 21."""
    wanted = set(message.placeholders)
    for form, text in enumerate(forms):
        missing = wanted - placeholders_in(text)
        if message.count and len(counts[form]) == 1:
            missing.discard(message.count)
        if missing or placeholders_in(text) - wanted:
            serves = f" (for {', '.join(map(str, counts[form][:3]))}, ...)" if message.count else ""
            raise Refused(f"{place or message.entry.place}: the text of '{message.entry.key}'{serves} must "
                          f"have exactly the placeholders that are described: {', '.join(wanted) or 'none'}")


def declarations(messages):
    return "".join(f"Text {m.function}({m.parameters}) const;\n" for m in messages.values())


def definitions(messages, texts_by_language):
    """The source file: the functions, and one table of texts for each language."""
    out = ['#include "texts/language.h"\n#include "texts/localizations.h"\n\nnamespace texts {\n'
           "using namespace std::string_view_literals;\n\n"]
    for number, message in enumerate(messages.values()):
        out.append(f"Text QuorvaneLocalizations::{message.function}({message.parameters}) const "
                   f"{{ return {message.body(number)}; }}\n")
    for language, texts in texts_by_language.items():
        out.append(f"\nstatic constexpr std::string_view texts_{language}[] = {{\n")
        out += [f"    {literal(texts.get(key, []))},\n" for key in messages]
        out.append("};\n")
    out.append("\nstatic constexpr Language all_languages[] = {\n")
    for language, rule in languages.PLURAL_RULES.items():
        table = languages.SAME_TEXTS.get(language, language)
        texts = f"texts_{table}" if table in texts_by_language else "{}"
        out.append(f'    {{"{language}", []([[maybe_unused]] std::uint64_t n) -> std::size_t '
                   f"{{ return {rule}; }}, {texts}}},\n")
    out.append("};\n\nstd::span<const Language> languages() { return all_languages; }\n\n"
               "}  // namespace texts\n")
    return "".join(out)


def literal(forms):
    """The forms with null characters between them. Each is a literal of its own, since digits that
    follow a null character would be read as part of it."""
    if not forms:
        return '""sv'
    return r' "\0" '.join(json.dumps(form, ensure_ascii=False) for form in forms) + "sv"


def write_if_changed(path, content):
    """An unchanged file keeps its time, so that adding a translation compiles no screen again."""
    if not path.exists() or path.read_text(encoding="utf-8") != content:
        path.write_text(content, encoding="utf-8")


def main(target, template, *translations):
    messages = read_messages(template)
    texts = {pathlib.Path(path).stem: read_translation(path, messages) for path in translations}
    if target == "--complete":
        missing = [f"{language}.po has no translation of '{key}'"
                   for language, known in texts.items() for key in messages if key not in known]
        if missing:
            raise Refused("\n".join(missing))
        return
    folder = pathlib.Path(target)
    folder.mkdir(parents=True, exist_ok=True)
    english = {key: message.english for key, message in messages.items()}
    write_if_changed(folder / "messages.inc", declarations(messages))
    write_if_changed(folder / "messages.cc", definitions(messages, {"en": english, **texts}))


if __name__ == "__main__":
    try:
        main(*sys.argv[1:])
    except Refused as problem:
        sys.exit(str(problem))
