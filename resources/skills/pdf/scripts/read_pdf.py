"""Prints the text of PDF files, page by page. Needs nothing but Python.

    python3 read_pdf.py contract.pdf
    python3 read_pdf.py contract.pdf:3-5,9      only these pages
"""

import re
import sys
import unicodedata

# Nothing is left behind in the folder of the skill.
sys.dont_write_bytecode = True

from pdf_file import Name, Stream, choose_pages, operations

def multiply(a, b):
    return (
        a[0] * b[0] + a[1] * b[2], a[0] * b[1] + a[1] * b[3], a[2] * b[0] + a[3] * b[2],
        a[2] * b[1] + a[3] * b[3], a[4] * b[0] + a[5] * b[2] + b[4], a[4] * b[1] + a[5] * b[3] + b[5],
    )  # fmt: skip


ACCENTS = dict(grave="\u0300", acute="\u0301", circumflex="\u0302", tilde="\u0303", dieresis="\u0308", cedilla="\u0327", caron="\u030c", ring="\u030a")
SIGNS = dict(zip(
    "space hyphen minus endash emdash period comma colon semicolon slash parenleft parenright quoteleft quoteright quotedblleft "
    "quotedblright quotesingle quotedbl bullet percent ampersand at plus equal underscore dollar Euro section germandbls fi fl ff ffi ffl "
    "zero one two three four five six seven eight nine exclam question bracketleft bracketright asterisk numbersign copyright registered degree ellipsis".split(),
    [*" -−–—.,:;/()‘’“”'\"•%&@+=_$€§ß", "fi", "fl", "ff", "ffi", "ffl", *"0123456789!?[]*#©®°…"],
))  # fmt: skip


def character(glyph):
    if glyph in SIGNS or len(glyph) == 1:
        return SIGNS.get(glyph, glyph)
    if code := re.fullmatch(r"u(?:ni)?([0-9A-F]{4,6})", glyph):
        return chr(int(code[1], 16))
    accent = ACCENTS.get(glyph[1:])
    return unicodedata.normalize("NFC", glyph[0] + accent) if accent else ""


class Font:
    def __init__(self, document, values):
        get = document.get
        self.characters, self.widths = {}, {}
        descendant = get(get(values.get("DescendantFonts"), [{}])[0], {})
        self.size = 2 if descendant else 1
        self.scale = get(values.get("FontMatrix"), [0.001])[0]
        self.default_width = get(descendant.get("DW"), 1000) if descendant else 500
        if descendant:
            self.read_wide_widths([get(value) for value in get(descendant.get("W"), [])])
        else:
            first = get(values.get("FirstChar"), 0)
            self.widths = {first + n: get(width) for n, width in enumerate(get(values.get("Widths"), []))}
            self.read_encoding(get(values.get("Encoding")), get)
        if isinstance(mapping := get(values.get("ToUnicode")), Stream):
            self.read_mapping(document.decode(mapping))

    def read_wide_widths(self, entries):
        while len(entries) > 1:
            first, second = entries[:2]
            if isinstance(second, list):
                self.widths.update(enumerate(second, first))
                entries = entries[2:]
            else:
                self.widths.update(dict.fromkeys(range(first, second + 1), entries[2]))
                entries = entries[3:]

    def read_encoding(self, encoding, get):
        base = encoding.get("BaseEncoding") if isinstance(encoding, dict) else encoding
        codec = "mac_roman" if base == "MacRomanEncoding" else "cp1252"
        self.characters = {code: bytes([code]).decode(codec, "replace") for code in range(32, 256)}
        code = 0
        for value in get(encoding.get("Differences"), []) if isinstance(encoding, dict) else []:
            if isinstance(value, Name):
                self.characters[code] = character(value)
                code += 1
            else:
                code = value

    def read_mapping(self, data):
        number = lambda text: int.from_bytes(text, "big")
        for operator, values in operations(data):
            if operator == b"endcodespacerange" and values:
                self.size = len(values[0])
            elif operator == b"endbfchar":
                for code, text in zip(values[::2], values[1::2]):
                    self.characters[number(code)] = text.decode("utf-16-be", "replace")
            elif operator == b"endbfrange":
                for first, last, target in zip(values[::3], values[1::3], values[2::3]):
                    for n, code in enumerate(range(number(first), number(last) + 1)):
                        text = target[n] if isinstance(target, list) else target[:-2] + (number(target[-2:]) + n & 65535).to_bytes(2, "big")
                        self.characters[code] = text.decode("utf-16-be", "replace")

    def read(self, text):
        """The characters of a text, each with its width."""
        for start in range(0, len(text), self.size):
            code = int.from_bytes(text[start : start + self.size], "big")
            yield self.characters.get(code, ""), self.widths.get(code, self.default_width) * self.scale


class PageText:
    """Puts the pieces of text on a page into lines, in the order in which they were written."""

    def __init__(self, document):
        self.document = document
        self.text = ""
        self.end = None

    def add(self, piece, x, y, height):
        if self.end:
            gap, drop = x - self.end[0], abs(y - self.end[1])
            if drop > height * 0.4 or gap < -height * 2:
                self.text = self.text.rstrip() + ("\n\n" if drop > height * 2 else "\n")
            elif gap > height * 0.15 and not self.text.endswith(" ") and piece != " ":
                self.text += "   " if gap > height else " "
        self.text += piece

    def draw(self, data, resources, matrix, depth=0):
        get = self.document.get
        fonts = {name: get(font) for name, font in get(resources.get("Font"), {}).items()}
        forms = get(resources.get("XObject"), {})
        known, font, size, leading, spacing, word_spacing, stretch = {}, None, 1, 0, 0, 0, 1
        line = place = (1, 0, 0, 1, 0, 0)
        saved = []
        for operator, values in operations(data):
            if operator == b"q":
                saved.append((matrix, font, size))
            elif operator == b"Q" and saved:
                matrix, font, size = saved.pop()
            elif operator == b"cm" and len(values) == 6:
                matrix = multiply(values, matrix)
            elif operator == b"BT":
                line = place = (1, 0, 0, 1, 0, 0)
            elif operator == b"Tf" and len(values) == 2 and isinstance(fonts.get(values[0]), dict):
                name, size = values
                font = known[name] = known.get(name) or Font(self.document, fonts[name])
            elif operator == b"TL":
                leading = values[0]
            elif operator == b"Tc":
                spacing = values[0]
            elif operator == b"Tw":
                word_spacing = values[0]
            elif operator == b"Tz":
                stretch = values[0] / 100
            elif operator == b"Tm" and len(values) == 6:
                line = place = tuple(values)
            elif operator in (b"Td", b"TD"):
                leading = -values[1] if operator == b"TD" else leading
                line = place = multiply((1, 0, 0, 1, *values), line)
            elif operator == b"Do" and depth < 8 and isinstance(form := get(forms.get(values[0])), Stream):
                if form.values.get("Subtype") == "Form":
                    inner = multiply(get(form.values.get("Matrix"), (1, 0, 0, 1, 0, 0)), matrix)
                    self.draw(self.document.decode(form), get(form.values.get("Resources"), resources), inner, depth + 1)
            if operator in (b"T*", b"'", b'"'):
                line = place = multiply((1, 0, 0, 1, 0, -leading), line)
            if operator not in (b"Tj", b"TJ", b"'", b'"') or not font or not values:
                continue
            for piece in values[-1] if isinstance(values[-1], list) else [values[-1]]:
                if not isinstance(piece, bytes):
                    place = multiply((1, 0, 0, 1, -piece / 1000 * size * stretch, 0), place)
                    continue
                for shown, width in font.read(piece):
                    at = multiply(place, matrix)
                    height = size * (abs(at[1]) + abs(at[3])) or 1
                    if shown:
                        self.add(shown, at[4], at[5], height)
                    advance = (width * size + spacing + (word_spacing if shown == " " else 0)) * stretch
                    place = multiply((1, 0, 0, 1, advance, 0), place)
                    if shown:
                        self.end = multiply(place, matrix)[4:]


def print_text(source):
    document, numbers = choose_pages(source)
    has_text = False
    for number in numbers:
        page, inherited = document.pages[number - 1]
        contents = document.get(page.get("Contents"), [])
        streams = [document.get(part) for part in (contents if isinstance(contents, list) else [contents])]
        text = PageText(document)
        data = b"\n".join(document.decode(stream) for stream in streams if isinstance(stream, Stream))
        text.draw(data, document.get(inherited.get("Resources"), {}), (1, 0, 0, 1, 0, 0))
        has_text |= text.text.strip() != ""
        print(f"## Page {number}\n\n{text.text.strip()}\n")
    if not has_text:
        print("These pages hold pictures and no text that can be read: look at them as pictures.", file=sys.stderr)


if len(sys.argv) < 2:
    raise SystemExit(__doc__)
for source in sys.argv[1:]:
    print_text(source)
