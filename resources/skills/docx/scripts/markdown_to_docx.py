"""Turns Markdown into a Word document. Needs nothing but Python.

    python3 markdown_to_docx.py report.md report.docx [--title "Quarterly report"]

With "-" in place of the file, it reads what is piped in.

Understands headings, paragraphs, **bold**, *italic*, `code`, [links](https://example.com), lists (nested
by two blanks), numbered lists, tables, > quotes, fenced code, images of this computer and --- as a page
break.
"""

import argparse
import re
import struct
import sys
import zipfile
from pathlib import Path
from xml.sax.saxutils import escape, quoteattr

WORD = "http://schemas.openxmlformats.org/wordprocessingml/2006/main"
RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
PACKAGE = "http://schemas.openxmlformats.org/package/2006"
EMU_PER_PIXEL = 9525
EMU_PER_TWIP = 635
# Between the margins, in twips.
TEXT_WIDTH = 9298
CHARACTER_WIDTH = 125
MAX_IMAGE_HEIGHT = 12000

# A document with one of these does not open.
CONTROL = re.compile(r"[\x00-\x08\x0b\x0c\x0e-\x1f]")
INLINE = re.compile(
    r"(?P<code>`[^`]+`)|(?<!\\)(?:(?P<bold>\*\*.+?\*\*|__.+?__)|(?P<italic>\*[^*\s][^*]*\*|(?<!\w)_[^_]+_(?!\w))"
    r"|(?P<link>\[[^\]]+\]\([^)\s]+\))|(?P<address>https?://[^\s<>]*[\w/]))"
)
NUMBER = re.compile(r"^[-+−]?[\d.,\s]*\d[\d.,]*(?:\s?[%€$£¥]|\s[A-Z]{3})?$")
LIST_ITEM = re.compile(r"^(?P<indent> *)(?P<mark>[-*+]|\d+[.)]) +(?P<text>.+)$")
IMAGE = re.compile(r"^!\[(?P<text>[^\]]*)\]\((?P<file>[^)]+)\)$")


class Document:
    def __init__(self, folder):
        self.folder = folder
        self.body = []
        self.relations = []
        self.media = []
        self.numbered_lists = 0

    def relate(self, kind, target, is_outside=False):
        name = f"r{len(self.relations) + 10}"
        mode = ' TargetMode="External"' if is_outside else ""
        self.relations.append(
            f'<Relationship Id="{name}" Type="{RELATIONS}/{kind}" Target={quoteattr(target)}{mode}/>'
        )
        return name

    def runs(self, text, style=""):
        parts, position = [], 0
        for match in INLINE.finditer(text):
            parts.append(run(text[position : match.start()], style))
            position = match.end()
            found = match.group()
            if match["code"]:
                parts.append(run(found[1:-1], '<w:rStyle w:val="Code"/>' + style))
            elif match["bold"]:
                parts.append(self.runs(found[2:-2], style + "<w:b/>"))
            elif match["italic"]:
                parts.append(self.runs(found[1:-1], style + "<w:i/>"))
            else:
                label, target = found[1:-1].split("](", 1) if match["link"] else (found, found)
                name = self.relate("hyperlink", target, is_outside=True)
                words = run(label, '<w:rStyle w:val="Hyperlink"/>' + style)
                parts.append(f'<w:hyperlink r:id="{name}">{words}</w:hyperlink>')
        parts.append(run(text[position:], style))
        return "".join(parts)

    def paragraph(self, text, style=None, extra=""):
        properties = (f'<w:pStyle w:val="{style}"/>' if style else "") + extra
        self.body.append(f"<w:p><w:pPr>{properties}</w:pPr>{self.runs(text)}</w:p>")

    def code(self, lines):
        text = "<w:br/>".join(f'<w:t xml:space="preserve">{escape(line)}</w:t>' for line in lines)
        self.body.append(f'<w:p><w:pPr><w:pStyle w:val="CodeBlock"/></w:pPr><w:r>{text}</w:r></w:p>')

    def table(self, rows, marks):
        columns = range(max(len(row) for row in rows))
        cells = [[row[n] if n < len(row) else "" for n in columns] for row in rows]
        sides = [side_of(marks[n] if n < len(marks) else "", [row[n] for row in cells[1:]]) for n in columns]
        widths = column_widths([[row[n] for row in cells] for n in columns])
        lines = []
        for number, row in enumerate(cells):
            shade = '<w:shd w:val="clear" w:fill="E7ECF4"/>' if number == 0 else ""
            line = "".join(
                f'<w:tc><w:tcPr><w:tcW w:w="{width:.0f}" w:type="dxa"/>{shade}</w:tcPr><w:p><w:pPr><w:jc w:val="{side}"/>'
                f'</w:pPr>{self.runs(cell, "<w:b/>" if number == 0 else "")}</w:p></w:tc>'
                for cell, side, width in zip(row, sides, widths)
            )
            header = "<w:trPr><w:cantSplit/><w:tblHeader/></w:trPr>" if number == 0 else "<w:trPr><w:cantSplit/></w:trPr>"
            lines.append(f"<w:tr>{header}{line}</w:tr>")
        grid = "".join(f'<w:gridCol w:w="{width:.0f}"/>' for width in widths)
        self.body.append(
            f'<w:tbl><w:tblPr><w:tblStyle w:val="Grid"/><w:tblW w:w="{sum(widths):.0f}" w:type="dxa"/></w:tblPr>'
            f'<w:tblGrid>{grid}</w:tblGrid>{"".join(lines)}</w:tbl><w:p/>'
        )

    def image(self, text, file):
        content = (self.folder / file).read_bytes()
        width, height = image_size(content)
        scale = min(EMU_PER_PIXEL, TEXT_WIDTH * EMU_PER_TWIP / width, MAX_IMAGE_HEIGHT * EMU_PER_TWIP / height)
        number = len(self.media) + 1
        name = f"media/image{number}{Path(file).suffix.lower()}"
        self.media.append((name, content))
        relation = self.relate("image", name)
        size = f'cx="{int(width * scale)}" cy="{int(height * scale)}"'
        main = "http://schemas.openxmlformats.org/drawingml/2006"
        self.body.append(
            f'<w:p><w:r><w:drawing><wp:inline distT="0" distB="0" distL="0" distR="0" xmlns:wp="{main}/wordprocessingDrawing"><wp:extent {size}/>'
            f'<wp:docPr id="{number}" name="Image {number}" descr={quoteattr(text)}/>'
            f'<a:graphic xmlns:a="{main}/main"><a:graphicData uri="{main}/picture">'
            f'<pic:pic xmlns:pic="{main}/picture"><pic:nvPicPr><pic:cNvPr id="{number}" name="Image"/>'
            f'<pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip r:embed="{relation}"/>'
            "<a:stretch><a:fillRect/></a:stretch></pic:blipFill><pic:spPr><a:xfrm>"
            f'<a:off x="0" y="0"/><a:ext {size}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom>'
            "</pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>"
        )


def run(text, style=""):
    if not text:
        return ""
    if "Code" not in style:
        text = re.sub(r"\\([!-/:-@\[-`{-~])", r"\1", text)
    lines = "<w:br/>".join(f'<w:t xml:space="preserve">{escape(line)}</w:t>' for line in re.split(r"\n|<br ?/?>", text))
    return f"<w:r><w:rPr>{style}</w:rPr>{lines}</w:r>"


def column_widths(columns):
    """Each is as wide as its longest cell, as far as there is room, and no word is broken before all room is used."""
    needs = [min(max(map(len, cells)) + 3, 38) * CHARACTER_WIDTH for cells in columns]
    if sum(needs) <= TEXT_WIDTH:
        return needs
    words = [min(max(len(word) for cell in cells for word in cell.split() or [""]) + 3, 38) * CHARACTER_WIDTH for cells in columns]
    spare = max(TEXT_WIDTH - sum(words), 0)
    wishes = [need - word for need, word in zip(needs, words)]
    widths = [word + spare * wish / (sum(wishes) or 1) for word, wish in zip(words, wishes)]
    return [width * min(TEXT_WIDTH / sum(widths), 1) for width in widths]


def side_of(mark, values):
    """Where the cells of a column stand: as their Markdown says, and numbers below each other."""
    if mark.endswith(":"):
        return "center" if mark.startswith(":") else "right"
    filled = [value.strip("*") for value in values if value]
    return "right" if not mark.startswith(":") and filled and all(map(NUMBER.match, filled)) else "left"


def image_size(content):
    if content.startswith(b"\x89PNG"):
        return struct.unpack(">II", content[16:24])
    position = 2
    while content.startswith(b"\xff\xd8") and position < len(content):
        marker, length = struct.unpack(">HH", content[position : position + 4])
        if 0xFFC0 <= marker <= 0xFFC3:
            height, width = struct.unpack(">HH", content[position + 5 : position + 9])
            return width, height
        position += 2 + length
    raise SystemExit("Only PNG and JPEG images can be put into the document.")


def read_markdown(text, document):
    lines = [CONTROL.sub("", line) for line in text.splitlines()]
    position = 0
    while position < len(lines):
        line = lines[position]
        position += 1
        heading = re.match(r"^(#{1,6}) +(.+?) *#*$", line)
        item = LIST_ITEM.match(line)
        image = IMAGE.match(line.strip())
        if not line.strip():
            continue
        if line.startswith("```"):
            end = next((n for n in range(position, len(lines)) if lines[n].startswith("```")), len(lines))
            document.code(lines[position:end])
            position = end + 1
        elif heading:
            document.paragraph(heading[2], f"Heading{len(heading[1])}")
        elif re.match(r"^(?:-{3,}|\*{3,})$", line.strip()):
            document.body.append('<w:p><w:r><w:br w:type="page"/></w:r></w:p>')
        elif image:
            document.image(image["text"], image["file"])
        elif item:
            position = read_list(lines, position - 1, document)
        elif is_table(lines, position - 1):
            rows = []
            while position <= len(lines) and lines[position - 1].strip().startswith("|"):
                rows.append([cell.strip() for cell in re.split(r"(?<!\\)\|", lines[position - 1].strip().strip("|"))])
                position += 1
            position -= 1
            document.table([rows[0], *rows[2:]], rows[1])
        else:
            words = [line]
            while position < len(lines) and lines[position].strip() and not starts_block(lines, position):
                words.append(lines[position])
                position += 1
            quoted = all(word.startswith(">") for word in words)
            text = join_lines(word.lstrip("> ") for word in words) if quoted else join_lines(words)
            document.paragraph(text, "Quote" if quoted else None)


def join_lines(lines):
    """The text of one paragraph. Two blanks or a backslash at the end of a line keep its break."""
    return "".join(re.sub(r"(?: {2,}|\\|)$", lambda end: "\n" if end[0] else " ", line, count=1) for line in lines).strip()


def is_table(lines, position):
    following = lines[position + 1] if position + 1 < len(lines) else ""
    return lines[position].strip().startswith("|") and re.match(r"^[|\s:-]+$", following) is not None


def starts_block(lines, position):
    return is_table(lines, position) or re.match(r"^(?:#{1,6} |```|!\[)|^ *(?:[-*+]|\d+[.)]) ", lines[position])


def read_list(lines, position, document):
    numbers = {}
    indents = []
    while position < len(lines):
        item = LIST_ITEM.match(lines[position])
        if not item:
            break
        indents = [indent for indent in indents if indent < len(item["indent"])] + [len(item["indent"])]
        level = min(len(indents) - 1, 8)
        is_numbered = item["mark"][0].isdigit()
        key = (level, is_numbered)
        if key not in numbers:
            document.numbered_lists += is_numbered
            numbers[key] = document.numbered_lists + 1 if is_numbered else 1
        text = re.sub(r"^\[([ xX])\] ", lambda box: "☐ " if box[1] == " " else "☑ ", item["text"])
        # A box stands in place of the mark.
        has_box = text != item["text"]
        numbering = f'<w:numPr><w:ilvl w:val="{level}"/><w:numId w:val="{0 if has_box else numbers[key]}"/></w:numPr>'
        if has_box:
            numbering += f'<w:ind w:left="{360 * (level + 1)}" w:hanging="280"/>'
        document.paragraph(text, "ListParagraph", numbering)
        position += 1
    return position


def numbering(numbered_lists):
    def levels(kind, texts):
        return "".join(
            f'<w:lvl w:ilvl="{level}"><w:start w:val="1"/><w:numFmt w:val="{kind}"/>'
            f'<w:lvlText w:val="{texts(level)}"/><w:pPr><w:ind w:left="{360 * (level + 1)}" w:hanging="360"/>'
            "</w:pPr></w:lvl>"
            for level in range(9)
        )

    bullets = levels("bullet", lambda level: "•◦▪"[level % 3])
    numbers = levels("decimal", lambda level: f"%{level + 1}.")
    restart = "".join(
        f'<w:lvlOverride w:ilvl="{level}"><w:startOverride w:val="1"/></w:lvlOverride>' for level in range(9)
    )
    lists = "".join(
        f'<w:num w:numId="{number + 2}"><w:abstractNumId w:val="1"/>{restart}</w:num>'
        for number in range(numbered_lists)
    )
    return (
        f'<w:numbering xmlns:w="{WORD}"><w:abstractNum w:abstractNumId="0">{bullets}</w:abstractNum>'
        f'<w:abstractNum w:abstractNumId="1">{numbers}</w:abstractNum>'
        f'<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>{lists}</w:numbering>'
    )


def styles():
    def style(kind, name, title, paragraph="", text="", base="Normal"):
        based_on = f'<w:basedOn w:val="{base}"/>' if kind == "paragraph" and name != "Normal" else ""
        default = ' w:default="1"' if name == "Normal" else ""
        return (
            f'<w:style w:type="{kind}"{default} w:styleId="{name}"><w:name w:val="{title}"/>{based_on}'
            f"<w:qFormat/>" + (f"<w:pPr>{paragraph}</w:pPr>" if paragraph else "") + f"<w:rPr>{text}</w:rPr></w:style>"
        )

    mono = '<w:rFonts w:ascii="Consolas" w:hAnsi="Consolas" w:cs="Consolas"/>'
    headings = "".join(
        style(
            "paragraph",
            f"Heading{level}",
            f"heading {level}",
            f'<w:keepNext/><w:spacing w:before="{before}" w:after="100"/><w:outlineLvl w:val="{level - 1}"/>',
            f'<w:b/><w:color w:val="1F3864"/><w:sz w:val="{size}"/>',
        )
        for level, (size, before) in enumerate([(36, 360), (28, 300), (24, 240), (22, 200), (22, 200), (22, 200)], 1)
    )
    edges = "".join(
        f'<w:{edge} w:val="single" w:sz="4" w:space="0" w:color="BFBFBF"/>'
        for edge in ("top", "bottom", "insideH")
    )
    return (
        f'<w:styles xmlns:w="{WORD}"><w:docDefaults><w:rPrDefault><w:rPr>'
        '<w:rFonts w:ascii="Calibri" w:hAnsi="Calibri" w:eastAsia="Microsoft YaHei" w:cs="Calibri"/>'
        '<w:sz w:val="22"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr>'
        '<w:spacing w:after="140" w:line="276" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults>'
        + style("paragraph", "Normal", "Normal")
        + headings
        + style("paragraph", "ListParagraph", "List Paragraph", '<w:contextualSpacing/>')
        + style("paragraph", "Quote", "Quote", '<w:ind w:left="480"/>', '<w:i/><w:color w:val="595959"/>')
        + style("paragraph", "CodeBlock", "Code Block", '<w:shd w:val="clear" w:fill="F2F2F2"/>', mono + '<w:sz w:val="19"/>')
        + style("character", "Code", "Code", text=mono)
        + style("character", "Hyperlink", "Hyperlink", text='<w:color w:val="0563C1"/><w:u w:val="single"/>')
        + '<w:style w:type="table" w:styleId="Grid"><w:name w:val="Table Grid"/><w:pPr><w:spacing w:after="0"/></w:pPr>'
        f'<w:tblPr><w:tblBorders>{edges}</w:tblBorders><w:tblCellMar><w:top w:w="60" w:type="dxa"/>'
        '<w:left w:w="100" w:type="dxa"/><w:bottom w:w="60" w:type="dxa"/><w:right w:w="100" w:type="dxa"/>'
        "</w:tblCellMar></w:tblPr></w:style></w:styles>"
    )


def write(document, target, title):
    text = "application/vnd.openxmlformats-officedocument.wordprocessingml"
    head = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
    files = {
        "[Content_Types].xml": f'<Types xmlns="{PACKAGE}/content-types">'
        '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>'
        '<Default Extension="xml" ContentType="application/xml"/><Default Extension="png" ContentType="image/png"/>'
        '<Default Extension="jpg" ContentType="image/jpeg"/><Default Extension="jpeg" ContentType="image/jpeg"/>'
        f'<Override PartName="/word/document.xml" ContentType="{text}.document.main+xml"/>'
        f'<Override PartName="/word/styles.xml" ContentType="{text}.styles+xml"/>'
        f'<Override PartName="/word/numbering.xml" ContentType="{text}.numbering+xml"/>'
        f'<Override PartName="/word/footer.xml" ContentType="{text}.footer+xml"/>'
        '<Override PartName="/docProps/core.xml" ContentType="application/vnd.openxmlformats-package.core-properties+xml"/>'
        "</Types>",
        "_rels/.rels": f'<Relationships xmlns="{PACKAGE}/relationships">'
        f'<Relationship Id="r1" Type="{RELATIONS}/officeDocument" Target="word/document.xml"/>'
        f'<Relationship Id="r2" Type="{PACKAGE}/relationships/metadata/core-properties" Target="docProps/core.xml"/>'
        "</Relationships>",
        "docProps/core.xml": f'<cp:coreProperties xmlns:cp="{PACKAGE}/metadata/core-properties" '
        f'xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title>{escape(title)}</dc:title></cp:coreProperties>',
        "word/_rels/document.xml.rels": f'<Relationships xmlns="{PACKAGE}/relationships">'
        f'<Relationship Id="r1" Type="{RELATIONS}/styles" Target="styles.xml"/>'
        f'<Relationship Id="r2" Type="{RELATIONS}/numbering" Target="numbering.xml"/>'
        f'<Relationship Id="r3" Type="{RELATIONS}/footer" Target="footer.xml"/>{"".join(document.relations)}'
        "</Relationships>",
        "word/styles.xml": styles(),
        "word/numbering.xml": numbering(document.numbered_lists),
        "word/footer.xml": f'<w:ftr xmlns:w="{WORD}"><w:p><w:pPr><w:jc w:val="center"/></w:pPr>'
        '<w:fldSimple w:instr="PAGE"><w:r><w:t>2</w:t></w:r></w:fldSimple></w:p></w:ftr>',
        "word/document.xml": f'<w:document xmlns:w="{WORD}" xmlns:r="{RELATIONS}"><w:body>{"".join(document.body)}'
        # The first page has no number.
        '<w:sectPr><w:footerReference w:type="default" r:id="r3"/><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1304" w:right="1304" w:bottom="1304" '
        'w:left="1304" w:header="708" w:footer="708" w:gutter="0"/><w:titlePg/></w:sectPr></w:body></w:document>',
    }
    with zipfile.ZipFile(target, "w", zipfile.ZIP_DEFLATED) as package:
        for name, content in files.items():
            package.writestr(name, head + content)
        for name, content in document.media:
            package.writestr(f"word/{name}", content)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("source", type=Path)
    parser.add_argument("target", type=Path)
    parser.add_argument("--title", default="")
    arguments = parser.parse_args()
    source = sys.stdin.buffer.read() if str(arguments.source) == "-" else arguments.source.read_bytes()
    document = Document(arguments.source.parent)
    read_markdown(source.decode("utf-8"), document)
    write(document, arguments.target, arguments.title or arguments.target.stem)
    print(f"Saved to {arguments.target.resolve()}")


if __name__ == "__main__":
    main()
