import type { Element } from '@xmldom/xmldom';
import { OfficePackage } from '../ooxml/office-package.ts';
import { child, children, closest, descendants, is } from '../ooxml/xml.ts';

export interface WordDocument {
  archive: OfficePackage;
  part: string;
  body: Element;
  /** The paragraphs and tables of the body. Commands count them from 1. */
  blocks: Element[];
}

/** The kinds of parts that hold text outside the body. */
export const sideParts = ['header', 'footer', 'footnotes', 'endnotes'];

export function openDocument(file: string): WordDocument {
  const archive = OfficePackage.open(file);
  const part = archive.mainPart('w:document', 'Word (.docx)');
  const body = child(archive.xml(part), 'w:body') ?? archive.xml(part);
  return { archive, part, body, blocks: listContent(body, 'w:p', 'w:tbl') };
}

/** Lists the children with one of the names, including those inside content controls. */
export function listContent(parent: Element | undefined, ...names: string[]): Element[] {
  return children(parent).flatMap((element) => {
    if (names.some((name) => is(element, name))) return [element];
    if (is(element, 'w:customXml')) return listContent(element, ...names);
    return is(element, 'w:sdt') ? listContent(child(element, 'w:sdtContent'), ...names) : [];
  });
}

/** Returns a paragraph's own text elements, without those of the text boxes that it anchors. */
export function listTextElements(paragraph: Element): Element[] {
  return descendants(paragraph, 'w:t').filter((text) => closest(text, 'w:p') === paragraph);
}

/** Returns the root element of the styles or the numbering definitions, if the document has them. */
export function findDefinitions(
  { archive, part }: Pick<WordDocument, 'archive' | 'part'>,
  kind: 'styles' | 'numbering',
): Element | undefined {
  const [name] = archive.related(part, kind);
  return name ? archive.xml(name) : undefined;
}
