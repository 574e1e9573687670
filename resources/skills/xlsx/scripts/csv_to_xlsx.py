"""Turns CSV files into one Excel workbook, a sheet for each. Needs nothing but Python.

    python3 csv_to_xlsx.py sales.csv costs.csv --to budget.xlsx

The first line of a file is its header. Numbers, percentages (12.5%) and dates (2026-03-31) become real
values, and what begins with "=" becomes a formula, such as =SUM(B2:B9) or ='costs'!B4*1.2. An apostrophe
in front keeps anything as text. Formulas are shown like the other numbers of their column, and as
percentages where its header has a "%".
"""

import argparse
import csv
import datetime
import re
import zipfile
from pathlib import Path
from xml.sax.saxutils import escape, quoteattr

SHEET = "http://schemas.openxmlformats.org/spreadsheetml/2006/main"
RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
PACKAGE = "http://schemas.openxmlformats.org/package/2006"
CONTENT = "application/vnd.openxmlformats-officedocument.spreadsheetml"

# The order of the cell formats in `styles`; those of a line of totals follow in the same order.
PLAIN, TEXT, HEADER, NUMBER_HEADER, INTEGER, DECIMAL, PERCENT, DATE = range(8)
NUMBER_FORMATS = [0, 0, 0, 0, 3, 4, 10, 14]

# A workbook with one of these does not open.
CONTROL = re.compile(r"[\x00-\x08\x0b\x0c\x0e-\x1f]")
COLUMN_SUM = re.compile(r"=(?:SUM|SUBTOTAL)\((?:\d+,)?([A-Z]+)\d+:\1\d+\)", re.IGNORECASE)


def column_name(index):
    name = ""
    while index >= 0:
        name = chr(65 + index % 26) + name
        index = index // 26 - 1
    return name


def kind_of(text):
    if text.startswith("=") and len(text) > 1:
        return "formula"
    # A number with a leading zero is a code, and one with more digits would lose some.
    if re.fullmatch(r"-?(?:0|[1-9]\d{0,14})(?:\.\d+)?", text):
        return "number"
    if re.fullmatch(r"-?\d{1,10}(?:\.\d+)?%", text):
        return "percentage"
    try:
        return "date" if re.fullmatch(r"\d{4}-\d\d-\d\d", text) and datetime.date.fromisoformat(text) else "text"
    except ValueError:
        return "text"


def number_format(title, texts):
    """How the numbers and formulas of a column are shown."""
    numbers = [text for text in texts if kind_of(text) == "number"]
    if "%" in title:
        return PERCENT
    if any("." in number for number in numbers) or (not numbers and "formula" in map(kind_of, texts)):
        return DECIMAL
    # Short ones, such as years, read better without a separator.
    return INTEGER if any(len(number) > 4 for number in numbers) or any(map(COLUMN_SUM.fullmatch, texts)) else PLAIN


def width_of(title, texts):
    """In characters. A number without room is shown as "###", and a formula may add up the whole column."""
    amount = sum(abs(float(text)) for text in texts if kind_of(text) == "number")
    shown = [title, f"{amount:,.2f}", *(text for text in texts if kind_of(text) != "formula")]
    return min(max(map(len, shown)) + 3, 60)


def cell(place, text, style, total):
    kind = kind_of(text)
    if text == "":
        return f'<c r="{place}" s="{PLAIN + total}"/>' if total else ""
    if kind == "formula":
        return f'<c r="{place}" s="{style + total}"><f>{escape(text[1:])}</f></c>'
    if kind == "number":
        return f'<c r="{place}" s="{style + total}"><v>{text}</v></c>'
    if kind == "percentage":
        return f'<c r="{place}" s="{PERCENT + total}"><v>{float(text[:-1]) / 100!r}</v></c>'
    if kind == "date":
        days = (datetime.date.fromisoformat(text) - datetime.date(1899, 12, 30)).days
        return f'<c r="{place}" s="{DATE + total}"><v>{days}</v></c>'
    return text_cell(place, text.removeprefix("'"), TEXT + total)


def text_cell(place, text, style):
    return f'<c r="{place}" s="{style}" t="inlineStr"><is><t xml:space="preserve">{escape(text)}</t></is></c>'


def sheet(rows):
    count = max((len(row) for row in rows), default=1)
    header, *body = [[CONTROL.sub("", row[n]).strip() if n < len(row) else "" for n in range(count)] for row in rows] or [[""]]
    columns = [[row[n] for row in body] for n in range(count)]
    formats = list(map(number_format, header, columns))
    cells = '<row r="1">'
    for x, title in enumerate(header):
        kinds = set(map(kind_of, filter(None, columns[x])))
        is_numeric = bool(kinds) and kinds <= {"formula", "number", "percentage"}
        cells += text_cell(f"{column_name(x)}1", title, NUMBER_HEADER if is_numeric else HEADER)
    for y, row in enumerate(body, 2):
        total = len(NUMBER_FORMATS) if any(map(COLUMN_SUM.fullmatch, row)) else 0
        line = "".join(cell(f"{column_name(x)}{y}", text, formats[x], total) for x, text in enumerate(row))
        cells += f'</row><row r="{y}">{line}'
    widths = list(map(width_of, header, columns))
    sizes = "".join(f'<col min="{n}" max="{n}" width="{width}" customWidth="1"/>' for n, width in enumerate(widths, 1))
    # On paper, all columns fit on one page.
    return (
        f'<worksheet xmlns="{SHEET}"><sheetPr><pageSetUpPr fitToPage="1"/></sheetPr><sheetViews><sheetView '
        'workbookViewId="0"><pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>'
        f'<cols>{sizes}</cols><sheetData>{cells}</row></sheetData><autoFilter ref="A1:{column_name(count - 1)}{len(body) + 1}"/>'
        f'<pageSetup paperSize="9" orientation="{"landscape" if sum(widths) > 90 else "portrait"}" fitToHeight="0"/></worksheet>'
    )


def styles():
    def look(kind, is_total):
        is_header = kind in (HEADER, NUMBER_HEADER)
        side = {PLAIN: "general", TEXT: "left", HEADER: "left", DATE: "left"}.get(kind, "right")
        return (
            f'<xf numFmtId="{NUMBER_FORMATS[kind]}" fontId="{int(is_header or is_total)}" fillId="{2 if is_header else 0}" '
            f'borderId="{int(is_total)}" xfId="0" applyNumberFormat="1" applyFont="1" applyFill="1" applyBorder="1" '
            f'applyAlignment="1"><alignment horizontal="{side}" indent="{int(side == "left")}"/></xf>'
        )

    looks = [look(kind, is_total) for is_total in (False, True) for kind in range(len(NUMBER_FORMATS))]
    return (
        f'<styleSheet xmlns="{SHEET}"><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font>'
        '<font><b/><sz val="11"/><name val="Calibri"/></font></fonts><fills count="3"><fill><patternFill '
        'patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill><fill><patternFill '
        'patternType="solid"><fgColor rgb="FFE7ECF4"/></patternFill></fill></fills><borders count="2"><border/>'
        '<border><left/><right/><top style="thin"><color rgb="FF7F7F7F"/></top><bottom/></border></borders>'
        f'<cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="{len(looks)}">{"".join(looks)}</cellXfs></styleSheet>'
    )


def sheet_names(files):
    names = []
    for file in files:
        name = re.sub(r"[\[\]:*?/\\']", " ", file.stem)[:28].strip() or "Sheet"
        title, number = name, 1
        while title.lower() in map(str.lower, names):
            number += 1
            title = f"{name} {number}"
        names.append(title)
    return names


def write(files, target):
    tables = []
    for file in files:
        with file.open(newline="", encoding="utf-8-sig") as source:
            tables.append(list(csv.reader(source)))
    numbers = range(1, len(tables) + 1)
    overrides = "".join(
        f'<Override PartName="/xl/worksheets/sheet{n}.xml" ContentType="{CONTENT}.worksheet+xml"/>' for n in numbers
    )
    sheets = "".join(
        f'<sheet name={quoteattr(name)} sheetId="{n}" r:id="r{n}"/>' for n, name in zip(numbers, sheet_names(files))
    )
    relations = "".join(
        f'<Relationship Id="r{n}" Type="{RELATIONS}/worksheet" Target="worksheets/sheet{n}.xml"/>' for n in numbers
    )
    parts = {
        "[Content_Types].xml": f'<Types xmlns="{PACKAGE}/content-types"><Default Extension="rels" '
        'ContentType="application/vnd.openxmlformats-package.relationships+xml"/>'
        f'<Override PartName="/xl/workbook.xml" ContentType="{CONTENT}.sheet.main+xml"/>'
        f'<Override PartName="/xl/styles.xml" ContentType="{CONTENT}.styles+xml"/>{overrides}</Types>',
        "_rels/.rels": f'<Relationships xmlns="{PACKAGE}/relationships"><Relationship Id="r1" '
        f'Type="{RELATIONS}/officeDocument" Target="xl/workbook.xml"/></Relationships>',
        # Whoever opens the workbook calculates its formulas.
        "xl/workbook.xml": f'<workbook xmlns="{SHEET}" xmlns:r="{RELATIONS}"><sheets>{sheets}</sheets>'
        '<calcPr fullCalcOnLoad="1"/></workbook>',
        "xl/_rels/workbook.xml.rels": f'<Relationships xmlns="{PACKAGE}/relationships">{relations}'
        f'<Relationship Id="styles" Type="{RELATIONS}/styles" Target="styles.xml"/></Relationships>',
        "xl/styles.xml": styles(),
    }
    parts.update({f"xl/worksheets/sheet{n}.xml": sheet(rows) for n, rows in zip(numbers, tables)})
    with zipfile.ZipFile(target, "w", zipfile.ZIP_DEFLATED) as package:
        for name, content in parts.items():
            package.writestr(name, '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' + content)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("sources", type=Path, nargs="+")
    parser.add_argument("--to", type=Path, required=True)
    arguments = parser.parse_args()
    write(arguments.sources, arguments.to)
    print(f"Saved to {arguments.to.resolve()}")


if __name__ == "__main__":
    main()
