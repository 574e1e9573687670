"""Makes a new PDF file of the pages of others. Needs nothing but Python.

    python3 join_pdf.py offer.pdf terms.pdf --to all.pdf
    python3 join_pdf.py report.pdf:2-4,7 --to part.pdf      only these pages, in this order

Forms can no longer be filled in, and the table of contents beside the pages is left out.
"""

import argparse
import sys
from pathlib import Path

# Nothing is left behind in the folder of the skill.
sys.dont_write_bytecode = True

from pdf_file import Name, Ref, Stream, choose_pages


class Writer:
    """Collects pages of several documents, with all that they need."""

    def __init__(self):
        # The first two are the catalogue and the list of pages.
        self.objects = [b"<</Type/Catalog/Pages 2 0 R>>", b""]
        self.pages = []

    def add_pages(self, document, numbers):
        pages = [document.pages[number - 1] for number in numbers]
        places = {id(page): self.reserve() for page, _ in pages}
        self.pages += [places[id(page)] for page, _ in pages]
        copies, waiting = {}, []

        def refer(ref):
            value = document.get(ref)
            if id(value) in places:
                return places[id(value)]
            # A link to a page that does not come along leads nowhere.
            if isinstance(value, dict) and value.get("Type") in ("Page", "Pages", "Catalog"):
                return None
            if ref not in copies:
                copies[ref] = self.reserve()
                waiting.append(ref)
            return copies[ref]

        for page, inherited in pages:
            kept = {key: value for key, value in page.items() if key not in ("Parent", "StructParents", "B")}
            text = serialize(inherited | kept, refer)
            self.objects[places[id(page)] - 1] = text[:-2] + b"/Parent 2 0 R>>"
        while waiting:
            ref = waiting.pop()
            self.objects[copies[ref] - 1] = serialize(document.get(ref), refer)

    def reserve(self):
        self.objects.append(b"null")
        return len(self.objects)

    def save(self, target):
        kids = b" ".join(b"%d 0 R" % page for page in self.pages)
        self.objects[1] = b"<</Type/Pages/Count %d/Kids[%s]>>" % (len(self.pages), kids)
        data, index = bytearray(b"%PDF-1.7\n%\xe2\xe3\xcf\xd3\n"), b""
        for number, content in enumerate(self.objects, 1):
            index += b"%010d 00000 n \n" % len(data)
            data += b"%d 0 obj\n%s\nendobj\n" % (number, content)
        count = len(self.objects) + 1
        end = b"xref\n0 %d\n0000000000 65535 f \n%strailer\n<</Size %d/Root 1 0 R>>\nstartxref\n%d\n%%%%EOF\n"
        data += end % (count, index, count, len(data))
        target.write_bytes(data)


def serialize(value, refer):
    if isinstance(value, Ref):
        number = refer(value)
        return b"null" if number is None else b"%d 0 R" % number
    if isinstance(value, Name):
        return b"/" + value.encode("latin-1")
    if isinstance(value, bytes):
        return b"<%s>" % value.hex().encode()
    if isinstance(value, list):
        return b"[%s]" % b" ".join(serialize(item, refer) for item in value)
    if isinstance(value, dict):
        return b"<<%s>>" % b" ".join(b"/%s %s" % (key.encode("latin-1"), serialize(item, refer)) for key, item in value.items())
    if isinstance(value, Stream):
        return b"%s\nstream\n%s\nendstream" % (serialize(value.values | {"Length": len(value.data)}, refer), value.data)
    if isinstance(value, bool) or value is None:
        return {True: b"true", False: b"false", None: b"null"}[value]
    return (f"{value:.6f}" if isinstance(value, float) else str(value)).encode()


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("sources", nargs="+", metavar="FILE[:PAGES]")
    parser.add_argument("--to", type=Path, required=True)
    arguments = parser.parse_args()
    writer = Writer()
    for source in arguments.sources:
        writer.add_pages(*choose_pages(source))
    writer.save(arguments.to)
    print(f"Saved to {arguments.to.resolve()}")


if __name__ == "__main__":
    main()
