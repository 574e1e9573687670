"""What the other programs here know of the inside of a PDF file."""

import base64
import re
import zlib
from collections import namedtuple
from pathlib import Path

SPACE = rb"(?:[\x00\s]|%[^\r\n]*)*"
TOKEN = re.compile(
    SPACE + rb"(?:(?P<ref>(\d+)\s+\d+\s+R\b)|(?P<number>[+-]?(?:\d+\.?\d*|\.\d+))|/(?P<name>[^\x00\s()<>\[\]{}/%]*)"
    rb"|(?P<open><<|\[)|(?P<close>>>|\])|<(?P<hex>[0-9A-Fa-f\s]*)>|(?P<text>\()|(?P<word>[^\x00\s()<>\[\]{}/%]+|.))",
    re.DOTALL,
)
OBJECT = re.compile(rb"(?<!\d)(\d+)\s+\d+\s+obj\b|\btrailer\b")
CONSTANTS = {b"true": True, b"false": False, b"null": None}
ESCAPES = {b"n": b"\n", b"r": b"\r", b"t": b"\t", b"b": b"\b", b"f": b"\f"}
INHERITED = ("Resources", "MediaBox", "CropBox", "Rotate")

Stream = namedtuple("Stream", "values data")
Word = namedtuple("Word", "text")


class Name(str):
    pass


class Ref(int):
    """The number of another object."""


def read_value(data, position):
    """The value at that place, and where it ends. What is no value, such as an operator, is a Word."""
    match = TOKEN.match(data, position)
    if not match:
        return Word(b""), len(data)
    kind, end = match.lastgroup, match.end()
    text = match[kind]
    if kind == "ref":
        return Ref(match[2]), end
    if kind == "number":
        return (float(text) if b"." in text else int(text)), end
    if kind == "name":
        return Name(text.decode("latin-1")), end
    if kind == "hex":
        digits = re.sub(rb"\s", b"", text)
        return bytes.fromhex((digits + b"0" * (len(digits) % 2)).decode()), end
    if kind == "text":
        return read_text(data, end)
    if kind != "open":
        return (CONSTANTS[text] if text in CONSTANTS else Word(text)), end
    values = []
    while True:
        value, end = read_value(data, end)
        if isinstance(value, Word) and value.text in (b"]", b">>", b""):
            break
        values.append(value)
    return (values if text == b"[" else dict(zip(values[::2], values[1::2]))), end


def read_text(data, position):
    parts, depth = [], 1
    for match in re.compile(rb"\\(\d{1,3}|\r\n|.)|[()]|[^\\()]+", re.DOTALL).finditer(data, position):
        piece, escaped = match[0], match[1]
        depth += (piece == b"(") - (piece == b")")
        if depth == 0:
            return b"".join(parts), match.end()
        if escaped is None:
            parts.append(piece)
        elif escaped.isdigit():
            parts.append(bytes([int(escaped, 8) & 255]) if re.fullmatch(rb"[0-7]+", escaped) else escaped)
        elif escaped not in (b"\n", b"\r", b"\r\n"):
            parts.append(ESCAPES.get(escaped, escaped))
    return b"".join(parts), len(data)


class Document:
    """Finds the objects by reading the whole file, so that one with a damaged index opens as well."""

    def __init__(self, file):
        data = Path(file).read_bytes()
        if b"%PDF" not in data[:1024]:
            raise SystemExit(f"{file} is no PDF file.")
        self.objects, self.trailer = {}, {}
        position = 0
        while match := OBJECT.search(data, position):
            value, position = read_value(data, match.end())
            start = re.compile(rb"\s*stream\r?\n").match(data, position)
            if start and isinstance(value, dict):
                value, position = self.read_stream(value, data, start.end())
            if match[1]:
                self.objects[int(match[1])] = value
            if isinstance(value, Stream) and value.values.get("Type") == "ObjStm":
                self.unpack(value)
            values = value.values if isinstance(value, Stream) else value
            if isinstance(values, dict) and "Root" in values and (not match[1] or values.get("Type") == "XRef"):
                self.trailer |= values
        if "Encrypt" in self.trailer:
            raise SystemExit(f"{file} is protected with a password. Ask the user for a copy without one.")
        self.pages = list(self.find_pages(self.get(self.get(self.trailer.get("Root"), {}).get("Pages"), {}), {}, set()))

    def read_stream(self, values, data, start):
        length = values.get("Length")
        end = start + length if type(length) is int else -1
        if not re.compile(rb"\s*endstream").match(data, end if end >= 0 else len(data)):
            end = data.find(b"endstream", start)
            end = len(data) if end < 0 else end
        return Stream(values, data[start:end]), end

    def unpack(self, stream):
        data, first = self.decode(stream), stream.values["First"]
        numbers = [int(number) for number in data[:first].split()]
        for number, offset in zip(numbers[::2], numbers[1::2]):
            self.objects[number] = read_value(data, first + offset)[0]

    def get(self, value, default=None):
        for _ in range(10):
            if not isinstance(value, Ref):
                break
            value = self.objects.get(value)
        return default if value is None else value

    def decode(self, stream):
        data = stream.data
        filters = self.get(stream.values.get("Filter"), [])
        for name in [filters] if isinstance(filters, Name) else filters:
            if name in ("FlateDecode", "Fl"):
                data = zlib.decompressobj().decompress(data)
            elif name in ("ASCII85Decode", "A85"):
                data = base64.a85decode(data.split(b"~>")[0].removeprefix(b"<~"))
            elif name in ("ASCIIHexDecode", "AHx"):
                data = bytes.fromhex(data.split(b">")[0].decode())
            else:
                return b""
        return data

    def find_pages(self, node, inherited, seen):
        if not isinstance(node, dict) or id(node) in seen:
            return
        seen.add(id(node))
        inherited = inherited | {key: node[key] for key in INHERITED if key in node}
        if "Kids" not in node:
            yield node, inherited
        for kid in self.get(node.get("Kids"), []):
            yield from self.find_pages(self.get(kid), inherited, seen)


def choose_pages(text):
    """The file and its pages: "a.pdf:2-4,7" means these, in that order."""
    file, wanted = re.fullmatch(r"(.+?)(?::([\d,-]+))?", text, re.DOTALL).groups()
    document = Document(file)
    count = len(document.pages)
    numbers = []
    for part in wanted.split(",") if wanted else [f"1-{count}"]:
        first, _, last = part.partition("-")
        numbers += range(int(first or 1), int(last or (count if "-" in part else first)) + 1)
    if any(not 1 <= number <= count for number in numbers):
        raise SystemExit(f"The last page of {file} is page {count}.")
    return document, numbers


def operations(data):
    position, values = 0, []
    while position < len(data):
        value, position = read_value(data, position)
        if not isinstance(value, Word):
            values.append(value)
            continue
        if value.text == b"ID":
            end = re.compile(rb"\sEI\b").search(data, position)
            position = end.end() if end else len(data)
        yield value.text, values
        values = []
