"""Prints the text of a Word document as Markdown: python3 read_docx.py report.docx"""

import sys
import zipfile
from xml.etree import ElementTree

W = "{http://schemas.openxmlformats.org/wordprocessingml/2006/main}"


def text_of(element):
    pieces = {f"{W}tab": "\t", f"{W}br": "\n"}
    return "".join(
        (part.text or "") if part.tag == f"{W}t" else pieces.get(part.tag, "") for part in element.iter()
    )


def print_block(block):
    if block.tag == f"{W}tbl":
        for number, row in enumerate(block.iter(f"{W}tr")):
            cells = [text_of(cell).replace("\n", " ") for cell in row.findall(f"{W}tc")]
            print("|", " | ".join(cells), "|")
            if number == 0:
                print("|" + " --- |" * len(cells))
        print()
    elif block.tag == f"{W}p":
        style = block.find(f"{W}pPr/{W}pStyle")
        name = style.get(f"{W}val", "") if style is not None else ""
        level = int(name[-1]) if name.startswith("Heading") and name[-1].isdigit() else 0
        is_item = block.find(f"{W}pPr/{W}numPr") is not None
        print(("#" * level + " " if level else "- " if is_item else "") + text_of(block) + "\n")


with zipfile.ZipFile(sys.argv[1]) as package:
    body = ElementTree.fromstring(package.read("word/document.xml")).find(f"{W}body")
for child in body:
    print_block(child)
