"""What the generator refuses, and what counts as translated."""

import pathlib
import tempfile
import unittest

import generate
import languages

TEMPLATE = """
msgid ""
msgstr ""
"Content-Type: text/plain; charset=UTF-8\\n"

#. {count}: count
#. {memory}: number
msgctxt "cpus"
msgid "1 CPU, {memory} GB"
msgid_plural "{count} CPUs, {memory} GB"
msgstr[0] ""
msgstr[1] ""

msgctxt "quit"
msgid "Quit"
msgstr ""
"""


class Generator(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))
        (self.folder / "english.pot").write_text(TEMPLATE)

    def translate(self, language, *forms, quit="x", english="Quit", rule=None, flags="", more=""):
        """The texts that the generator reads from a translation with these forms."""
        path = self.folder / f"{language}.po"
        rule = rule or languages.PLURAL_RULES[language]
        forms = "".join(f'msgstr[{number}] "{form}"\n' for number, form in enumerate(forms))
        path.write_text(
            f'msgid ""\nmsgstr ""\n"Content-Type: text/plain; charset=UTF-8\\n"\n'
            f'"Plural-Forms: nplurals={len(languages.counts_by_form(rule))}; plural=({rule});\\n"\n\n'
            f'msgctxt "cpus"\nmsgid "1 CPU, {{memory}} GB"\n'
            f'msgid_plural "{{count}} CPUs, {{memory}} GB"\n{forms}\n'
            f'{flags}msgctxt "quit"\nmsgid "{english}"\nmsgstr "{quit}"\n{more}')
        return generate.read_translation(str(path), generate.read_messages(self.folder / "english.pot"))

    def refuses(self, message, *arguments, **options):
        with self.assertRaisesRegex(generate.Refused, message):
            self.translate(*arguments, **options)

    def test_takes_every_plural_form(self):
        texts = self.translate("de", "1 Kern, {memory} GB", "{count} Kerne, {memory} GB")
        self.assertEqual(texts["cpus"], ["1 Kern, {memory} GB", "{count} Kerne, {memory} GB"])
        self.refuses("plural form", "pl", "{count} {memory}", "{count} {memory}")

    def test_spells_out_a_count_only_where_the_form_serves_no_other(self):
        self.refuses(r"for 0, 1", "fr", "1 coeur, {memory}", "{count} coeurs, {memory}")
        self.refuses(r"for 1, 21", "ru", "1 {memory}", "{count} {memory}", "{count} {memory}")
        self.refuses(r"for 0, 2", "de", "1 Kern, {memory}", "Kerne, {memory}")

    def test_refuses_placeholders_that_are_lost_or_unknown(self):
        self.refuses("exactly the placeholders", "de", "1 Kern", "{count} Kerne, {memory} GB")
        self.refuses("exactly the placeholders", "de", "1 {memory} {x}", "{count} {memory}")

    def test_refuses_english_texts_whose_placeholders_are_not_described(self):
        for wrong in (("{count}: count", "{count}: sum"), ("1 CPU, {memory} GB", "1 CPU"),
                      ('"Quit"', '"Quit {x}"'), ('"Quit"', '"Quit {"')):
            (self.folder / "english.pot").write_text(TEMPLATE.replace(*wrong))
            with self.assertRaises(generate.Refused):
                generate.read_messages(self.folder / "english.pot")

    def test_refuses_what_the_app_does_not_know(self):
        old = '\nmsgctxt "old"\nmsgid "a"\nmsgstr "b"\n'
        self.refuses("no message 'old'", "ja", "{count} {memory}", more=old)
        self.refuses("wants Plural-Forms", "fr", "{count} {memory}", "{count} {memory}", rule="n != 1")

    def test_misses_what_nobody_has_translated_or_looked_at(self):
        for options in ({"quit": ""}, {"english": "Leave"}, {"flags": "#, fuzzy\n"}):
            self.assertEqual(list(self.translate("ja", "{count} {memory}", **options)), ["cpus"])
            with self.assertRaisesRegex(generate.Refused, "ja.po has no translation of 'quit'"):
                generate.main("--complete", self.folder / "english.pot", str(self.folder / "ja.po"))


if __name__ == "__main__":
    unittest.main()
