"""Turns an outline in Markdown into a PowerPoint presentation. Needs nothing but Python.

    python3 markdown_to_pptx.py talk.md talk.pptx [--accent 1F5FBF]

    # Title of the talk          the first "#" is the title slide; a text below it is its subtitle
    ## Title of a slide          every "##" begins a slide
    - A point                   indent it for a point below another
    A sentence without a mark   becomes a paragraph
    ![Sales](chart.png)         a picture, or a table in Markdown, stands beside the text or alone
    > What to say               goes into the notes of the speaker

With "-" in place of the file, it reads what is piped in.
"""

import argparse
import re
import struct
import sys
import zipfile
from pathlib import Path
from xml.sax.saxutils import escape, quoteattr

DRAWING = "http://schemas.openxmlformats.org/drawingml/2006/main"
DECK = "http://schemas.openxmlformats.org/presentationml/2006/main"
RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
PACKAGE = "http://schemas.openxmlformats.org/package/2006"
CONTENT = "application/vnd.openxmlformats-officedocument.presentationml"
NAMESPACES = f'xmlns:a="{DRAWING}" xmlns:p="{DECK}" xmlns:r="{RELATIONS}"'
KEEP_COLORS = "<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>"
COLOR_MAP = (
    '<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" '
    'accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/>'
)
TREE = '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>'

# A presentation with one of these does not open.
CONTROL = re.compile(r"[\x00-\x08\x0b\x0c\x0e-\x1f]")
BOLD = ' b="1"'
# The kinds of texts that layouts and slides share.
TITLE_TEXT, BODY_TEXT, PAGE_TEXT = 'type="title"', 'idx="1"', 'type="sldNum" idx="2"'
COVER_TITLE, COVER_TEXT, NOTES_TEXT = 'type="ctrTitle"', 'type="subTitle" idx="1"', 'type="body" idx="1"'

# Left, top, width and height of what stands on a slide, which is 12192000 wide and 6858000 high.
TITLE = (762000, 457200, 10668000, 990600)
BODY = (762000, 1676400, 10668000, 4419600)
LEFT_HALF = (762000, 1676400, 5105400, 4419600)
RIGHT_HALF = (6324600, 1676400, 5105400, 4419600)
NUMBER = (10058400, 6248400, 1371600, 304800)


def read_outline(text):
    slides, indents = [], []
    for line in text.splitlines():
        line = CONTROL.sub("", line)
        heading = re.match(r"^(#{1,2}) +(.+)", line)
        picture = re.fullmatch(r"!\[(.*)\]\((.+)\)", line.strip())
        if heading:
            slides.append({"title": heading[2].strip(), "is_cover": heading[1] == "#", "lines": [], "notes": []})
        elif not line.strip():
            indents = []
        elif not slides:
            raise SystemExit('The outline has to begin with "# Title".')
        elif line.startswith(">"):
            slides[-1]["notes"].append(line.lstrip("> "))
        elif picture:
            slides[-1]["picture"] = picture.groups()
        elif line.startswith("|"):
            if not re.fullmatch(r"[|\s:-]+", line):
                row = [cell.strip() for cell in line.strip().strip("|").split("|")]
                slides[-1].setdefault("table", []).append(row)
        else:
            mark = re.match(r"^( *)(?:[-*+]|\d+[.)]) +", line)
            if mark:
                indents = [indent for indent in indents if indent < len(mark[1])] + [len(mark[1])]
            slides[-1]["lines"].append((len(indents) if mark else 0, line[mark.end() :] if mark else line.strip()))
    return slides


def runs(text, style=""):
    """Every second piece stands between two asterisks."""
    return "".join(
        f'<a:r><a:rPr lang="en-US"{style}{BOLD if n % 2 and BOLD not in style else ""}/><a:t>{escape(piece)}</a:t></a:r>'
        for n, piece in enumerate(re.split(r"\*\*(.+?)\*\*", text))
        if piece
    )


def frame(place, tag="a:xfrm"):
    x, y, width, height = map(int, place)
    return f'<{tag}><a:off x="{x}" y="{y}"/><a:ext cx="{width}" cy="{height}"/></{tag}>'


def holder(number, kind, paragraphs="<a:p/>", place=None, body="<a:bodyPr/>", style=""):
    """A text whose place and looks come from the layout, unless they are given."""
    return (
        f'<p:sp><p:nvSpPr><p:cNvPr id="{number}" name="Text {number}"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr>'
        f"<p:nvPr><p:ph {kind}/></p:nvPr></p:nvSpPr><p:spPr>{frame(place) if place else ''}</p:spPr>"
        f"<p:txBody>{body}<a:lstStyle>{style}</a:lstStyle>{paragraphs}</p:txBody></p:sp>"
    )


def points(lines):
    plain = '<a:pPr marL="0" indent="0"><a:buNone/></a:pPr>'
    return "".join(
        f"<a:p>{f'<a:pPr lvl={quoteattr(str(min(level, 4) - 1))}/>' if level else plain}{runs(words)}</a:p>"
        for level, words in lines
    )


def fill(color):
    return f'<a:solidFill><a:schemeClr val="{color}"/></a:solidFill>'


def table(rows, place):
    columns = range(max(map(len, rows)))
    cells = [[row[n] if n < len(row) else "" for n in columns] for row in rows]
    lengths = [min(max(len(row[n]) for row in cells) + 3, 30) for n in columns]
    height = min(place[3] // len(rows), 457200)
    size = ' sz="1800"' if len(rows) < 8 else ' sz="1400"'
    lines = ""
    for number, row in enumerate(cells):
        line = fill("accent1" if number == 0 else "bg2")
        looks = size + (BOLD if number == 0 else "")
        lines += f'<a:tr h="{height}">' + "".join(
            f'<a:tc><a:txBody><a:bodyPr/><a:p><a:pPr algn="{"r" if n and re.match("[-+]?[0-9]", cells[-1][n]) else "l"}"/>'
            f'{runs(cell, looks)}</a:p></a:txBody><a:tcPr anchor="ctr"><a:lnB w="12700">{line}</a:lnB></a:tcPr></a:tc>'
            for n, cell in enumerate(row)
        ) + "</a:tr>"
    grid = "".join(f'<a:gridCol w="{place[2] * length // sum(lengths)}"/>' for length in lengths)
    return (
        '<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="5" name="Table"/><p:cNvGraphicFramePr/><p:nvPr/>'
        f'</p:nvGraphicFramePr>{frame((*place[:3], height * len(rows)), "p:xfrm")}<a:graphic><a:graphicData uri="{DRAWING[:-4]}table">'
        f'<a:tbl><a:tblPr firstRow="1"/><a:tblGrid>{grid}</a:tblGrid>{lines}</a:tbl></a:graphicData></a:graphic></p:graphicFrame>'
    )


def picture(text, content, place):
    width, height = image_size(content)
    x, y, room, depth = place
    scale = min(room / width, depth / height)
    box = (x + (room - width * scale) / 2, y, width * scale, height * scale)
    return (
        f'<p:pic><p:nvPicPr><p:cNvPr id="5" name="Picture" descr={quoteattr(text)}/><p:cNvPicPr/><p:nvPr/></p:nvPicPr>'
        '<p:blipFill><a:blip r:embed="r2"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>'
        f'<p:spPr>{frame(box)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic>'
    )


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
    raise SystemExit("Only PNG and JPEG images can be put on a slide.")


def slide(content, number, image):
    title = f"<a:p>{runs(content['title'])}</a:p>"
    if content["is_cover"]:
        shapes = holder(2, COVER_TITLE, title) + holder(3, COVER_TEXT, points(content["lines"]) or "<a:p/>")
    else:
        beside = RIGHT_HALF if content["lines"] else BODY
        aside = picture(content["picture"][0], image, beside) if image else ""
        aside = aside or (table(content["table"], beside) if "table" in content else "")
        shapes = holder(2, TITLE_TEXT, title)
        if content["lines"]:
            shapes += holder(3, BODY_TEXT, points(content["lines"]), LEFT_HALF if aside else None)
        shapes += aside + holder(4, PAGE_TEXT, page_number(number))
    return f"<p:sld {NAMESPACES}><p:cSld><p:spTree>{TREE}{shapes}</p:spTree></p:cSld>{KEEP_COLORS}</p:sld>"


def page_number(number):
    field = "{B6F15528-21DE-4FAA-801E-634DDDAF4B2B}"
    return f'<a:p><a:fld id="{field}" type="slidenum"><a:rPr lang="en-US"/><a:t>{number}</a:t></a:fld></a:p>'


def notes(lines):
    text = "".join(f"<a:p>{runs(line)}</a:p>" for line in lines)
    return f'<p:notes {NAMESPACES}><p:cSld><p:spTree>{TREE}{holder(2, NOTES_TEXT, text)}</p:spTree></p:cSld></p:notes>'


def looks(level, size, color, paragraph="", mark="", bold=""):
    font = '<a:latin typeface="+mn-lt"/><a:ea typeface="+mn-ea"/>'
    text = f'<a:defRPr sz="{size}"{bold}>{fill(color)}{font}</a:defRPr>'
    return f"<a:lvl{level}pPr {paragraph}>{mark}{text}</a:lvl{level}pPr>"


def master():
    shapes = holder(2, TITLE_TEXT, place=TITLE, body='<a:bodyPr anchor="b"><a:normAutofit/></a:bodyPr>')
    shapes += holder(3, NOTES_TEXT, place=BODY, body="<a:bodyPr><a:normAutofit/></a:bodyPr>")
    shapes += holder(4, PAGE_TEXT, page_number("‹#›"), NUMBER, style=looks(1, 1200, "tx2", 'algn="r"'))
    bullet = '<a:spcBef><a:spcPts val="900"/></a:spcBef><a:buChar char="•"/>'
    points = "".join(
        looks(level, 2400 - 200 * level, "tx1", f'marL="{285750 * level}" indent="-285750"', bullet) for level in range(1, 5)
    )
    return (
        f"<p:sldMaster {NAMESPACES}><p:cSld><p:bg><p:bgPr>{fill('bg1')}<a:effectLst/></p:bgPr></p:bg><p:spTree>{TREE}{shapes}"
        f'</p:spTree></p:cSld>{COLOR_MAP}<p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="r1"/>'
        '<p:sldLayoutId id="2147483650" r:id="r2"/></p:sldLayoutIdLst><p:txStyles>'
        f"<p:titleStyle>{looks(1, 3000, 'accent1', bold=BOLD)}</p:titleStyle><p:bodyStyle>{points}</p:bodyStyle>"
        f"<p:otherStyle>{looks(1, 1800, 'tx1')}</p:otherStyle></p:txStyles></p:sldMaster>"
    )


def layout(kind, name, shapes, background=""):
    return (
        f'<p:sldLayout {NAMESPACES} type="{kind}"><p:cSld name="{name}">{background}<p:spTree>{TREE}{shapes}</p:spTree>'
        f"</p:cSld>{KEEP_COLORS}</p:sldLayout>"
    )


def layouts():
    white = looks(1, 4400, "bg1", bold=BOLD)
    below = looks(1, 2200, "bg1", 'marL="0" indent="0"', "<a:buNone/>")
    cover = holder(2, COVER_TITLE, "<a:p/>", (914400, 1752600, 10363200, 1676400), '<a:bodyPr anchor="b"/>', white)
    cover += holder(3, COVER_TEXT, "<a:p/>", (914400, 3581400, 10363200, 1219200), style=below)
    background = f"<p:bg><p:bgPr>{fill('accent1')}<a:effectLst/></p:bgPr></p:bg>"
    content = holder(2, TITLE_TEXT) + holder(3, BODY_TEXT) + holder(4, PAGE_TEXT, page_number("‹#›"))
    return layout("title", "Title", cover, background), layout("obj", "Title and text", content)


def theme(accent):
    colors = {"dk1": "262626", "lt1": "FFFFFF", "dk2": "595959", "lt2": "D9DCE1", "accent1": accent}
    colors |= {f"accent{n}": color for n, color in enumerate(["ED7D31", "A5A5A5", "FFC000", "5B9BD5", "70AD47"], 2)}
    colors |= {"hlink": "0563C1", "folHlink": "954F72"}
    scheme = "".join(f'<a:{name}><a:srgbClr val="{color}"/></a:{name}>' for name, color in colors.items())
    font = '<a:latin typeface="Calibri"/><a:ea typeface="Microsoft YaHei"/><a:cs typeface=""/>'
    solid = fill("phClr")
    return (
        f'<a:theme xmlns:a="{DRAWING}" name="Plain"><a:themeElements><a:clrScheme name="Plain">{scheme}</a:clrScheme>'
        f'<a:fontScheme name="Plain"><a:majorFont>{font}</a:majorFont><a:minorFont>{font}</a:minorFont></a:fontScheme>'
        f'<a:fmtScheme name="Plain"><a:fillStyleLst>{solid * 3}</a:fillStyleLst><a:lnStyleLst>'
        f'{f"<a:ln>{solid}</a:ln>" * 3}</a:lnStyleLst><a:effectStyleLst>'
        f'{"<a:effectStyle><a:effectLst/></a:effectStyle>" * 3}</a:effectStyleLst><a:bgFillStyleLst>{solid * 3}'
        "</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>"
    )


def relationships(targets):
    entries = "".join(
        f'<Relationship Id="r{n}" Type="{RELATIONS}/{kind}" Target="{target}"/>' for n, (kind, target) in enumerate(targets, 1)
    )
    return f'<Relationships xmlns="{PACKAGE}/relationships">{entries}</Relationships>'


def presentation(count):
    ids = "".join(f'<p:sldId id="{255 + n}" r:id="r{n + 2}"/>' for n in range(1, count + 1))
    return (
        f'<p:presentation {NAMESPACES}><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="r1"/></p:sldMasterIdLst>'
        f'<p:notesMasterIdLst><p:notesMasterId r:id="r2"/></p:notesMasterIdLst><p:sldIdLst>{ids}</p:sldIdLst>'
        '<p:sldSz cx="12192000" cy="6858000"/><p:notesSz cx="6858000" cy="9144000"/>'
        f"<p:defaultTextStyle>{looks(1, 1800, 'tx1')}</p:defaultTextStyle></p:presentation>"
    )


def write(slides, folder, target, accent):
    to_master = [("slideMaster", "../slideMasters/slideMaster1.xml")]
    to_layouts = [("slideLayout", f"../slideLayouts/slideLayout{n}.xml") for n in (1, 2)]
    to_slides = [("slide", f"slides/slide{n}.xml") for n in range(1, len(slides) + 1)]
    masters = [("slideMaster", "slideMasters/slideMaster1.xml"), ("notesMaster", "notesMasters/notesMaster1.xml")]
    cover, content = layouts()
    notes_master = f"<p:notesMaster {NAMESPACES}><p:cSld><p:spTree>{TREE}{holder(2, NOTES_TEXT)}</p:spTree></p:cSld>{COLOR_MAP}</p:notesMaster>"
    # The text of each part, its kind, and what it refers to.
    parts = {
        "ppt/presentation.xml": (presentation(len(slides)), "presentation.main", masters + to_slides),
        "ppt/slideMasters/slideMaster1.xml": (master(), "slideMaster", [*to_layouts, ("theme", "../theme/theme1.xml")]),
        "ppt/slideLayouts/slideLayout1.xml": (cover, "slideLayout", to_master),
        "ppt/slideLayouts/slideLayout2.xml": (content, "slideLayout", to_master),
        "ppt/notesMasters/notesMaster1.xml": (notes_master, "notesMaster", [("theme", "../theme/theme2.xml")]),
    }
    media = {}
    for n, outline in enumerate(slides, 1):
        links = [to_layouts[0 if outline["is_cover"] else 1]]
        image = None
        if "picture" in outline:
            file = folder / outline["picture"][1]
            image = file.read_bytes()
            media[f"ppt/media/image{n}{file.suffix.lower()}"] = image
            links.append(("image", f"../media/image{n}{file.suffix.lower()}"))
        if outline["notes"]:
            links.append(("notesSlide", f"../notesSlides/notesSlide{n}.xml"))
            back = [("notesMaster", "../notesMasters/notesMaster1.xml"), ("slide", f"../slides/slide{n}.xml")]
            parts[f"ppt/notesSlides/notesSlide{n}.xml"] = (notes(outline["notes"]), "notesSlide", back)
        parts[f"ppt/slides/slide{n}.xml"] = (slide(outline, n, image), "slide", links)
    overrides = "".join(
        f'<Override PartName="/{name}" ContentType="{CONTENT}.{kind}+xml"/>' for name, (_, kind, _) in parts.items()
    )
    overrides += "".join(
        f'<Override PartName="/ppt/theme/theme{n}.xml" ContentType="application/vnd.openxmlformats-officedocument.theme+xml"/>'
        for n in (1, 2)
    )
    files = {
        "[Content_Types].xml": f'<Types xmlns="{PACKAGE}/content-types"><Default Extension="rels" ContentType='
        '"application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="png" ContentType="image/png"/>'
        '<Default Extension="jpg" ContentType="image/jpeg"/><Default Extension="jpeg" ContentType="image/jpeg"/>'
        f"{overrides}</Types>",
        "_rels/.rels": relationships([("officeDocument", "ppt/presentation.xml")]),
        "ppt/theme/theme1.xml": theme(accent),
        "ppt/theme/theme2.xml": theme(accent),
    }
    for name, (text, _, links) in parts.items():
        place, file = name.rsplit("/", 1)
        files[name] = text
        files[f"{place}/_rels/{file}.rels"] = relationships(links)
    with zipfile.ZipFile(target, "w", zipfile.ZIP_DEFLATED) as package:
        for name, text in files.items():
            package.writestr(name, '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' + text)
        for name, image in media.items():
            package.writestr(name, image)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("source", type=Path)
    parser.add_argument("target", type=Path)
    parser.add_argument("--accent", default="1F5FBF", help="six hexadecimal digits")
    arguments = parser.parse_args()
    if not re.fullmatch(r"[0-9A-Fa-f]{6}", arguments.accent):
        parser.error("--accent takes six hexadecimal digits")
    source = sys.stdin.buffer.read() if str(arguments.source) == "-" else arguments.source.read_bytes()
    write(read_outline(source.decode("utf-8")), arguments.source.parent, arguments.target, arguments.accent.upper())
    print(f"Saved to {arguments.target.resolve()}")


if __name__ == "__main__":
    main()
