"""The languages of the app, and how each of them counts."""

import re

# The first is the one that messages are written in. Whoever prefers none of these gets it.
#
# A rule is an expression of C that gives the form for the count n, as in the header of a translation.
# The forms stand in the order of Unicode's categories: zero, one, two, few, many, other. A count is a
# whole number, so that a category which only fractions have is left out.
ONE_FORM = "0"
SINGULAR = "n != 1"
SINGULAR_WITH_ZERO = "n > 1"
SLAVIC = "n%10 == 1 && n%100 != 11 ? 0 : n%10 >= 2 && n%10 <= 4 && (n%100 < 12 || n%100 > 14) ? 1 : 2"
POLISH = "n == 1 ? 0 : n%10 >= 2 && n%10 <= 4 && (n%100 < 12 || n%100 > 14) ? 1 : 2"
ARABIC = "n == 0 ? 0 : n == 1 ? 1 : n == 2 ? 2 : n%100 >= 3 && n%100 <= 10 ? 3 : n%100 >= 11 ? 4 : 5"

PLURAL_RULES = {
    "en": SINGULAR,
    "ar": ARABIC,
    "de": SINGULAR,
    "es": SINGULAR,
    "fa": SINGULAR_WITH_ZERO,
    "fr": SINGULAR_WITH_ZERO,
    "id": ONE_FORM,
    "it": SINGULAR,
    "ja": ONE_FORM,
    "ko": ONE_FORM,
    "nl": SINGULAR,
    "pl": POLISH,
    "pt": SINGULAR_WITH_ZERO,
    "ru": SLAVIC,
    "sw": SINGULAR,
    "tr": SINGULAR,
    "uk": SLAVIC,
    "zh": SINGULAR,
    "zh_CN": SINGULAR,
    "zh_TW": SINGULAR,
}

# A locale with the texts of another: only numbers and dates differ.
SAME_TEXTS = {"zh_CN": "zh"}


def counts_by_form(rule):
    """For each form the counts below 1000 that take it, or None when this is no rule."""
    if not re.fullmatch(r"[n\d%<>=!&|?:() ]+", rule):
        return None
    if rule.startswith("(") and rule.endswith(")"):
        rule = rule[1:-1]
    try:
        form_of = eval(f"lambda n: int({_conditional(rule.replace('&&', ' and ').replace('||', ' or '))})")
    except SyntaxError:
        return None
    counts = {}
    for n in range(1000):
        counts.setdefault(form_of(n), []).append(n)
    return [counts.get(form, []) for form in range(max(counts) + 1)]


def _conditional(expression):
    """a ? 0 : b ? 1 : 2, in Python's words."""
    condition, question, rest = expression.partition("?")
    if not question:
        return expression
    value, _, otherwise = rest.partition(":")
    return f"({value}) if ({condition}) else ({_conditional(otherwise)})"
