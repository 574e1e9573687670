"""Turns CSV files into one Excel workbook, a sheet for each. Needs nothing but Python.

    python3 csv_to_xlsx.py sales.csv costs.csv --to budget.xlsx

The first line of a file is its header. Numbers, percentages (12.5%) and dates (2026-03-31) become real
values, and what begins with "=" becomes a formula, such as =SUM(B2:B9) or ='costs'!B4*1.2. An apostrophe
in front keeps anything as text.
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

# The order of the cell formats in `styles`.
PLAIN, HEADER, INTEGER, DECIMAL, PERCENT, DATE = range(6)


def column_name(index):
    name = ""
    while index >= 0:
        name = chr(65 + index % 26) + name
        index = index // 26 - 1
    return name


def cell(place, text, is_header):
    if text == "":
        return ""
    if not is_header:
        if text.startswith("=") and len(text) > 1:
            return f'<c r="{place}" s="{DECIMAL}"><f>{escape(text[1:])}</f></c>'
        # A number with a leading zero is a code, and one with more digits would lose some.
        if re.fullmatch(r"-?(?:0|[1-9]\d{0,14})(?:\.\d+)?", text):
            # Years and other short numbers read better without a separator.
            style = DECIMAL if "." in text else INTEGER if len(text) > 4 else PLAIN
            return f'<c r="{place}" s="{style}"><v>{text}</v></c>'
        if re.fullmatch(r"-?\d{1,10}(?:\.\d+)?%", text):
            return f'<c r="{place}" s="{PERCENT}"><v>{float(text[:-1]) / 100!r}</v></c>'
        if re.fullmatch(r"\d{4}-\d\d-\d\d", text):
            try:
                days = (datetime.date.fromisoformat(text) - datetime.date(1899, 12, 30)).days
                return f'<c r="{place}" s="{DATE}"><v>{days}</v></c>'
            except ValueError:
                pass
        text = text.removeprefix("'")
    style = HEADER if is_header else PLAIN
    return f'<c r="{place}" s="{style}" t="inlineStr"><is><t xml:space="preserve">{escape(text)}</t></is></c>'


def sheet(rows):
    count = max((len(row) for row in rows), default=1)
    lengths = [max((len(row[n]) for row in rows if n < len(row)), default=0) for n in range(count)]
    columns = "".join(
        f'<col min="{n}" max="{n}" width="{min(max(length + 3, 9), 60)}" customWidth="1"/>'
        for n, length in enumerate(lengths, 1)
    )
    lines = "".join(
        f'<row r="{y}">'
        + "".join(cell(f"{column_name(x)}{y}", text.strip(), y == 1) for x, text in enumerate(row))
        + "</row>"
        for y, row in enumerate(rows, 1)
    )
    area = f"A1:{column_name(count - 1)}{max(len(rows), 1)}"
    return (
        f'<worksheet xmlns="{SHEET}"><sheetViews><sheetView workbookViewId="0">'
        '<pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>'
        f'<cols>{columns}</cols><sheetData>{lines}</sheetData><autoFilter ref="{area}"/></worksheet>'
    )


def styles():
    formats = "".join(
        f'<xf numFmtId="{number}" fontId="{int(style == HEADER)}" fillId="{2 if style == HEADER else 0}" '
        'borderId="0" xfId="0" applyNumberFormat="1" applyFont="1" applyFill="1"/>'
        for style, number in enumerate([0, 0, 3, 4, 10, 14])
    )
    return (
        f'<styleSheet xmlns="{SHEET}"><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font>'
        '<font><b/><sz val="11"/><name val="Calibri"/></font></fonts><fills count="3"><fill><patternFill '
        'patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill><fill><patternFill '
        'patternType="solid"><fgColor rgb="FFE7ECF4"/></patternFill></fill></fills><borders count="1">'
        '<border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs>'
        f'<cellXfs count="6">{formats}</cellXfs></styleSheet>'
    )


def sheet_names(files):
    names = []
    for file in files:
        name = re.sub(r"[\[\]:*?/\\']", " ", file.stem)[:28].strip() or "Sheet"
        same = sum(other.lower().startswith(name.lower()) for other in names)
        names.append(f"{name} {same + 1}" if same else name)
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
