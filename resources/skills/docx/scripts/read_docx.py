"""Prints the text of a Word document as Markdown: python3 read_docx.py report.docx"""

import re
import sys
import zipfile
from xml.etree import ElementTree

W = "{http://schemas.openxmlformats.org/wordprocessingml/2006/main}"
BREAKS = {f"{W}tab": "\t", f"{W}br": "\n", f"{W}cr": "\n", f"{W}noBreakHyphen": "-"}
# Formats, and what stands there a second time for older programs.
NO_TEXT = (f"{W}pPr", "{http://schemas.openxmlformats.org/markup-compatibility/2006}Fallback")


def text_of(element):
    if element.tag in NO_TEXT:
        return ""
    if element.tag == f"{W}t":
        return element.text or ""
    return BREAKS.get(element.tag, "") + "".join(map(text_of, element))


def heading_levels(package):
    """By the names of the styles, whose ids differ with the language of the program that wrote them."""
    if "word/styles.xml" not in package.namelist():
        return {}
    levels = {}
    for style in ElementTree.fromstring(package.read("word/styles.xml")).findall(f"{W}style"):
        name = style.find(f"{W}name")
        title = name.get(f"{W}val", "").lower() if name is not None else ""
        heading = re.fullmatch(r"heading ([1-6])", title)
        if heading or title == "title":
            levels[style.get(f"{W}styleId")] = int(heading[1]) if heading else 1
    return levels


def print_blocks(parent, levels):
    for block in parent:
        if block.tag == f"{W}tbl":
            print_table(block)
        elif block.tag == f"{W}p":
            style = block.find(f"{W}pPr/{W}pStyle")
            level = levels.get(style.get(f"{W}val"), 0) if style is not None else 0
            depth = block.find(f"{W}pPr/{W}numPr/{W}ilvl")
            mark = "#" * level + " " if level else "  " * int(depth.get(f"{W}val")) + "- " if depth is not None else ""
            text = text_of(block)
            if text.strip():
                print(mark + text + "\n")
        elif block.tag in (f"{W}sdt", f"{W}sdtContent"):
            print_blocks(block, levels)


def print_table(table):
    for number, row in enumerate(table.findall(f"{W}tr")):
        cells = [" ".join(filter(None, map(text_of, cell))).replace("\n", " ") for cell in row.findall(f"{W}tc")]
        print("|", " | ".join(cells), "|")
        if number == 0:
            print("|" + " --- |" * len(cells))
    print()


with zipfile.ZipFile(sys.argv[1]) as document:
    body = ElementTree.fromstring(document.read("word/document.xml")).find(f"{W}body")
    print_blocks(body, heading_levels(document))
