"""Turns an outline in Markdown into a PowerPoint presentation. Needs nothing but Python.

    python3 markdown_to_pptx.py talk.md talk.pptx [--accent 1F5FBF]

    # Title of the talk          the first "#" is the title slide; a text below it is its subtitle
    ## Title of a slide          every "##" begins a slide
    - A point                   indent by two blanks for a point below it
    A sentence without a mark   becomes a paragraph
    > What to say               goes into the notes of the speaker
"""

import argparse
import re
import zipfile
from pathlib import Path
from xml.sax.saxutils import escape

DRAWING = "http://schemas.openxmlformats.org/drawingml/2006/main"
DECK = "http://schemas.openxmlformats.org/presentationml/2006/main"
RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
PACKAGE = "http://schemas.openxmlformats.org/package/2006"
CONTENT = "application/vnd.openxmlformats-officedocument.presentationml"
NAMESPACES = f'xmlns:a="{DRAWING}" xmlns:p="{DECK}" xmlns:r="{RELATIONS}"'
TREE = '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>'
BOLD = ' b="1"'
SIZE = ' sz="{}"'


def read_outline(text):
    slides = []
    for line in text.splitlines():
        heading = re.match(r"^(#{1,2}) +(.+)", line)
        if heading:
            slides.append({"title": heading[2].strip(), "is_cover": heading[1] == "#", "lines": [], "notes": []})
        elif not line.strip():
            continue
        elif not slides:
            raise SystemExit('The outline has to begin with "# Title".')
        elif line.startswith(">"):
            slides[-1]["notes"].append(line.lstrip("> "))
        else:
            mark = re.match(r"^( *)(?:[-*+]|\d+[.)]) +", line)
            level = len(mark[1]) // 2 if mark else None
            slides[-1]["lines"].append((level, line[mark.end() :] if mark else line.strip()))
    return slides


def runs(text, size="", color=""):
    """Every second piece stands between two asterisks."""
    return "".join(
        f'<a:r><a:rPr lang="en-US"{size}{BOLD if n % 2 else ""}>{color}</a:rPr><a:t>{escape(piece)}</a:t></a:r>'
        for n, piece in enumerate(re.split(r"\*\*(.+?)\*\*", text))
        if piece
    )


def shape(number, place, size, color, paragraphs, anchor="t", kind=""):
    x, y, width, height = place
    text = "".join(
        f"<a:p><a:pPr {indent}>{bullet}</a:pPr>{runs(words, SIZE.format(size - 200 * level), fill(color))}</a:p>"
        for level, indent, bullet, words in paragraphs
    )
    holder = f'<p:ph type="{kind}"/>' if kind else ""
    return (
        f'<p:sp><p:nvSpPr><p:cNvPr id="{number}" name="Text {number}"/><p:cNvSpPr/><p:nvPr>{holder}</p:nvPr>'
        f'</p:nvSpPr><p:spPr><a:xfrm><a:off x="{x}" y="{y}"/><a:ext cx="{width}" cy="{height}"/></a:xfrm>'
        f'<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody><a:bodyPr anchor="{anchor}">'
        f"<a:normAutofit/></a:bodyPr>{text or '<a:p/>'}</p:txBody></p:sp>"
    )


def fill(color):
    return f'<a:solidFill><a:srgbClr val="{color}"/></a:solidFill>'


def paragraphs_of(lines):
    space = '<a:spcBef><a:spcPts val="900"/></a:spcBef>'
    for level, words in lines:
        if level is None:
            yield 0, "", space + "<a:buNone/>", words
        else:
            indent = f'marL="{342900 * (level + 1)}" indent="-342900"'
            yield min(level, 3), indent, space + '<a:buChar char="•"/>', words


def slide(content, accent):
    title = [(0, "", "<a:buNone/>", content["title"])]
    if content["is_cover"]:
        subtitle = [(0, "", "<a:buNone/>", words) for _, words in content["lines"]]
        shapes = shape(2, (914400, 2057400, 10363200, 1371600), 4400, "FFFFFF", title, "b", "ctrTitle")
        shapes += shape(3, (914400, 3505200, 10363200, 1219200), 2200, "FFFFFF", subtitle)
        background = f"<p:bg><p:bgPr>{fill(accent)}<a:effectLst/></p:bgPr></p:bg>"
    else:
        shapes = shape(2, (762000, 457200, 10668000, 914400), 3200, accent, title, "ctr", "title")
        shapes += shape(3, (762000, 1524000, 10668000, 4724400), 2200, "262626", paragraphs_of(content["lines"]))
        background = ""
    return (
        f"<p:sld {NAMESPACES}><p:cSld>{background}<p:spTree>{TREE}{shapes}</p:spTree></p:cSld>"
        "<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sld>"
    )


def notes(lines):
    text = "".join(f"<a:p>{runs(line)}</a:p>" for line in lines)
    return (
        f'<p:notes {NAMESPACES}><p:cSld><p:spTree>{TREE}<p:sp><p:nvSpPr><p:cNvPr id="2" name="Notes"/><p:cNvSpPr/>'
        f'<p:nvPr><p:ph type="body" idx="1"/></p:nvPr></p:nvSpPr><p:spPr/><p:txBody><a:bodyPr/>{text}</p:txBody>'
        "</p:sp></p:spTree></p:cSld></p:notes>"
    )


def theme(accent):
    colors = {"dk1": "262626", "lt1": "FFFFFF", "dk2": "44546A", "lt2": "E7E6E6", "accent1": accent}
    colors |= {f"accent{n}": color for n, color in enumerate(["ED7D31", "A5A5A5", "FFC000", "5B9BD5", "70AD47"], 2)}
    colors |= {"hlink": "0563C1", "folHlink": "954F72"}
    scheme = "".join(f'<a:{name}><a:srgbClr val="{color}"/></a:{name}>' for name, color in colors.items())
    font = '<a:latin typeface="Calibri"/><a:ea typeface="Microsoft YaHei"/><a:cs typeface=""/>'
    solid = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'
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


def write(slides, target, accent):
    color_map = (
        '<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" '
        'accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/>'
    )
    empty = f"<p:cSld><p:spTree>{TREE}</p:spTree></p:cSld>"
    numbers = range(1, len(slides) + 1)
    ids = "".join(f'<p:sldId id="{255 + n}" r:id="r{n + 2}"/>' for n in numbers)
    parts = {
        "ppt/presentation.xml": (
            f'<p:presentation {NAMESPACES}><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="r1"/>'
            f'</p:sldMasterIdLst><p:notesMasterIdLst><p:notesMasterId r:id="r2"/></p:notesMasterIdLst>'
            f'<p:sldIdLst>{ids}</p:sldIdLst><p:sldSz cx="12192000" cy="6858000"/>'
            '<p:notesSz cx="6858000" cy="9144000"/></p:presentation>',
            "presentation.main",
            [("slideMaster", "slideMasters/slideMaster1.xml"), ("notesMaster", "notesMasters/notesMaster1.xml")]
            + [("slide", f"slides/slide{n}.xml") for n in numbers],
        ),
        "ppt/slideMasters/slideMaster1.xml": (
            f"<p:sldMaster {NAMESPACES}>{empty}{color_map}<p:sldLayoutIdLst>"
            '<p:sldLayoutId id="2147483649" r:id="r1"/></p:sldLayoutIdLst></p:sldMaster>',
            "slideMaster",
            [("slideLayout", "../slideLayouts/slideLayout1.xml"), ("theme", "../theme/theme1.xml")],
        ),
        "ppt/slideLayouts/slideLayout1.xml": (
            f"<p:sldLayout {NAMESPACES}>{empty}</p:sldLayout>",
            "slideLayout",
            [("slideMaster", "../slideMasters/slideMaster1.xml")],
        ),
        "ppt/notesMasters/notesMaster1.xml": (
            f"<p:notesMaster {NAMESPACES}>{empty}{color_map}</p:notesMaster>",
            "notesMaster",
            [("theme", "../theme/theme2.xml")],
        ),
    }
    for n, content in zip(numbers, slides):
        links = [("slideLayout", "../slideLayouts/slideLayout1.xml")]
        if content["notes"]:
            links.append(("notesSlide", f"../notesSlides/notesSlide{n}.xml"))
            back = [("notesMaster", "../notesMasters/notesMaster1.xml"), ("slide", f"../slides/slide{n}.xml")]
            parts[f"ppt/notesSlides/notesSlide{n}.xml"] = (notes(content["notes"]), "notesSlide", back)
        parts[f"ppt/slides/slide{n}.xml"] = (slide(content, accent), "slide", links)
    overrides = "".join(
        f'<Override PartName="/{name}" ContentType="{CONTENT}.{kind}+xml"/>' for name, (_, kind, _) in parts.items()
    )
    themes = "".join(
        f'<Override PartName="/ppt/theme/theme{n}.xml" ContentType="application/vnd.openxmlformats-officedocument.theme+xml"/>'
        for n in (1, 2)
    )
    files = {
        "[Content_Types].xml": f'<Types xmlns="{PACKAGE}/content-types"><Default Extension="rels" ContentType='
        f'"application/vnd.openxmlformats-package.relationships+xml"/>{overrides}{themes}</Types>',
        "_rels/.rels": relationships([("officeDocument", "ppt/presentation.xml")]),
        "ppt/theme/theme1.xml": theme(accent),
        "ppt/theme/theme2.xml": theme(accent),
    }
    for name, (content, _, links) in parts.items():
        folder, file = name.rsplit("/", 1)
        files[name] = content
        files[f"{folder}/_rels/{file}.rels"] = relationships(links)
    with zipfile.ZipFile(target, "w", zipfile.ZIP_DEFLATED) as package:
        for name, content in files.items():
            package.writestr(name, '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' + content)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("source", type=Path)
    parser.add_argument("target", type=Path)
    parser.add_argument("--accent", default="1F5FBF", help="six hexadecimal digits")
    arguments = parser.parse_args()
    if not re.fullmatch(r"[0-9A-Fa-f]{6}", arguments.accent):
        parser.error("--accent takes six hexadecimal digits")
    write(read_outline(arguments.source.read_text(encoding="utf-8")), arguments.target, arguments.accent.upper())
    print(f"Saved to {arguments.target.resolve()}")


if __name__ == "__main__":
    main()
