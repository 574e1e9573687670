"""Prints the texts of a PowerPoint presentation, slide by slide: python3 read_pptx.py talk.pptx"""

import posixpath
import sys
import zipfile
from xml.etree import ElementTree

A = "{http://schemas.openxmlformats.org/drawingml/2006/main}"
P = "{http://schemas.openxmlformats.org/presentationml/2006/main}"
R = "{http://schemas.openxmlformats.org/officeDocument/2006/relationships}"


def links_of(package, part):
    """The parts to which this one refers, by their ids."""
    folder, name = posixpath.split(part)
    links = ElementTree.fromstring(package.read(f"{folder}/_rels/{name}.rels"))
    return {link.get("Id"): posixpath.normpath(posixpath.join("/", folder, link.get("Target")))[1:] for link in links}


def text_of(element):
    return "".join(part.text or "" for part in element.iter(f"{A}t"))


def print_texts(package, part, mark=""):
    for element in ElementTree.fromstring(package.read(part)).iter():
        if element.tag == f"{A}tr":
            print("|", " | ".join(map(text_of, element.findall(f"{A}tc"))), "|")
        elif element.tag == f"{P}sp":
            holder = element.find(f"{P}nvSpPr/{P}nvPr/{P}ph")
            if holder is not None and holder.get("type") == "sldNum":
                continue
            for paragraph in element.findall(f"{P}txBody/{A}p"):
                if text_of(paragraph):
                    print(mark + text_of(paragraph))


with zipfile.ZipFile(sys.argv[1]) as deck:
    slides = links_of(deck, "ppt/presentation.xml")
    order = ElementTree.fromstring(deck.read("ppt/presentation.xml")).iter(f"{P}sldId")
    for number, slide in enumerate((slides[entry.get(f"{R}id")] for entry in order), 1):
        print(f"\n## Slide {number} ({slide})")
        print_texts(deck, slide)
        for notes in links_of(deck, slide).values():
            if "/notesSlides/" in notes:
                print_texts(deck, notes, "> ")
