"""Prints an Excel workbook as CSV: python3 read_xlsx.py budget.xlsx [SHEET] [--formulas]

Without a sheet, lists the sheets with their sizes and the first lines of each. A formula stands for itself
where nobody has calculated it yet.
"""

import csv
import datetime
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


def date_styles(package):
    """The cell formats that show a number as a date."""
    if "xl/styles.xml" not in package.namelist():
        return set()
    styles = ElementTree.fromstring(package.read("xl/styles.xml"))
    codes = {code.get("numFmtId"): code.get("formatCode", "") for code in styles.iter(f"{S}numFmt")}
    dates = {str(number) for number in (*range(14, 18), 22, *range(27, 37), *range(50, 59))}
    # Colours, texts and conditions stand in brackets and quotes.
    dates |= {number for number, code in codes.items() if re.search("[dy]", re.sub(r'\[.*?\]|".*?"|\\.', "", code.lower()))}
    return {str(n) for n, look in enumerate(styles.iterfind(f"{S}cellXfs/{S}xf")) if look.get("numFmtId") in dates}


def show(cell, shared, dates, shows_formulas):
    value, formula, kind = cell.findtext(f"{S}v", ""), cell.findtext(f"{S}f"), cell.get("t")
    if formula and (shows_formulas or value == ""):
        return f"={formula}"
    if kind == "s":
        return shared[int(value)]
    if kind == "inlineStr":
        return text_of(cell)
    if kind == "b":
        return "TRUE" if value == "1" else "FALSE"
    if value and cell.get("s") in dates:
        moment = datetime.datetime(1899, 12, 30) + datetime.timedelta(days=float(value))
        return moment.isoformat(" ", "minutes").removesuffix(" 00:00")
    return value


def read(package, target, shared, dates, shows_formulas):
    rows = []
    for row in ElementTree.fromstring(package.read(target)).iter(f"{S}row"):
        values = []
        for cell in row.iter(f"{S}c"):
            place = cell.get("r")
            index = column_index(place) if place else len(values)
            values += [""] * (index - len(values))
            values.append(show(cell, shared, dates, shows_formulas))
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
        dates = date_styles(package)
        relations = ElementTree.fromstring(package.read("xl/_rels/workbook.xml.rels"))
        targets = {relation.get("Id"): relation.get("Target") for relation in relations}
        for sheet in ElementTree.fromstring(package.read("xl/workbook.xml")).iter(f"{S}sheet"):
            name, target = sheet.get("name"), targets[sheet.get(f"{R}id")]
            path = target.lstrip("/") if target.startswith("/") else f"xl/{target}"
            if path not in names or (len(arguments) > 1 and name != arguments[1]):
                continue
            rows = read(package, path, shared, dates, "--formulas" in sys.argv)
            if len(arguments) == 1:
                print(f"## {name}: {len(rows)} rows")
            csv.writer(sys.stdout).writerows(rows if len(arguments) > 1 else rows[:5])


main()
