"""Prints an Excel workbook as CSV: python3 read_xlsx.py budget.xlsx [SHEET] [--formulas]

Without a sheet, lists the sheets with their sizes and the first lines of each.
"""

import csv
import re
import sys
import zipfile
from xml.etree import ElementTree

S = "{http://schemas.openxmlformats.org/spreadsheetml/2006/main}"
R = "{http://schemas.openxmlformats.org/officeDocument/2006/relationships}"


def column_index(place):
    index = 0
    for letter in re.match(r"[A-Z]+", place).group():
        index = index * 26 + ord(letter) - 64
    return index - 1


def text_of(element):
    return "".join(part.text or "" for part in element.iter(f"{S}t"))


def read(package, target, shared, shows_formulas):
    rows = []
    for row in ElementTree.fromstring(package.read(target)).iter(f"{S}row"):
        values = []
        for cell in row.iter(f"{S}c"):
            place = cell.get("r")
            index = column_index(place) if place else len(values)
            values += [""] * (index - len(values))
            value, formula = cell.findtext(f"{S}v", ""), cell.findtext(f"{S}f")
            if shows_formulas and formula:
                value = f"={formula}"
            elif cell.get("t") == "s":
                value = shared[int(value)]
            elif cell.get("t") == "inlineStr":
                value = text_of(cell)
            values.append(value)
        number = int(row.get("r", len(rows) + 1))
        rows += [[] for _ in range(number - 1 - len(rows))]
        rows.append(values)
    return rows


def main():
    arguments = [argument for argument in sys.argv[1:] if argument != "--formulas"]
    if not arguments:
        raise SystemExit(__doc__)
    with zipfile.ZipFile(arguments[0]) as package:
        names = package.namelist()
        shared = []
        if "xl/sharedStrings.xml" in names:
            strings = ElementTree.fromstring(package.read("xl/sharedStrings.xml"))
            shared = [text_of(item) for item in strings.findall(f"{S}si")]
        relations = ElementTree.fromstring(package.read("xl/_rels/workbook.xml.rels"))
        targets = {relation.get("Id"): relation.get("Target") for relation in relations}
        for sheet in ElementTree.fromstring(package.read("xl/workbook.xml")).iter(f"{S}sheet"):
            name, target = sheet.get("name"), targets[sheet.get(f"{R}id")]
            path = target.lstrip("/") if target.startswith("/") else f"xl/{target}"
            if path not in names or (len(arguments) > 1 and name != arguments[1]):
                continue
            rows = read(package, path, shared, "--formulas" in sys.argv)
            if len(arguments) == 1:
                print(f"## {name}: {len(rows)} rows")
            csv.writer(sys.stdout).writerows(rows if len(arguments) > 1 else rows[:5])


main()
