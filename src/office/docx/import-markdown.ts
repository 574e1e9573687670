import type { Element } from '@xmldom/xmldom';
import { parseMarkdown } from '../common/markdown.ts';
import { colors, parsePaper } from '../common/theme.ts';
import { importElement, type PartRef } from '../ooxml/copy-parts.ts';
import {
  attribute,
  child,
  children,
  descendants,
  insertInOrder,
  namespaces,
  nextId,
  remove,
} from '../ooxml/xml.ts';
import { createDocument, createdPart, marginPoints, twipsPerPoint } from './create.ts';
import { findDefinitions, listContent, type WordDocument } from './word-document.ts';

/** Renders Markdown as blocks for an existing document. They use its styles wherever it has matching ones. */
export async function importMarkdown(target: WordDocument, markdown: string): Promise<Element[]> {
  const archive = await createDocument(await parseMarkdown(markdown), {
    accent: findAccent(target),
    paper: [getTextWidth(target) + 2 * marginPoints, parsePaper()[1]],
    target: target.body.textContent?.trim() ? 'text' : 'letterhead',
  });
  const source = { archive, part: createdPart };
  const blocks = listContent(child(archive.xml(createdPart), 'w:body'), 'w:p', 'w:tbl').map(
    (block) => importElement(block, source, target),
  );
  const findAll = (...names: string[]) => blocks.flatMap((block) => descendants(block, ...names));
  importStyles(findAll('w:pStyle', 'w:rStyle'), source, target);
  importLists(findAll('w:numId'), source, target);
  let id = nextId(descendants(target.body, 'wp:docPr'), 'id');
  for (const drawing of findAll('wp:docPr')) drawing.setAttribute('id', String(id++));
  return blocks;
}

/** Returns the colour of the letterhead, or of the headings, if white text is legible on it. */
function findAccent(target: WordDocument): string {
  const { archive, part } = target;
  const heading = children(findDefinitions(target, 'styles'), 'w:style').find(
    (style) => nameOf(style) === 'heading 1',
  );
  const margins = archive.related(part, 'header', 'footer').map((name) => archive.xml(name));
  const used = [...margins, heading].flatMap((root) =>
    descendants(root, 'w:color', 'w:shd', 'w:top', 'w:bottom', 'a:srgbClr').map(
      (element) =>
        attribute(element, 'w:fill') ?? attribute(element, 'w:val') ?? attribute(element, 'val'),
    ),
  );
  return used.find((color) => color && isDarkColor(color)) ?? colors.accent;
}

/** Returns whether a colour, given as RRGGBB, is no grey and dark enough for white text. */
function isDarkColor(color: string): boolean {
  if (!/^[\da-f]{6}$/i.test(color)) return false;
  const [red, green, blue] = Buffer.from(color, 'hex') as unknown as [number, number, number];
  const isGrey = Math.max(red, green, blue) - Math.min(red, green, blue) < 40;
  return !isGrey && 0.3 * red + 0.59 * green + 0.11 * blue < 150;
}

const nameOf = (style: Element) => attribute(child(style, 'w:name'), 'w:val')?.toLowerCase();

function getTextWidth({ body }: WordDocument): number {
  const read = (element: string, name: string) =>
    Number(attribute(child(body, 'w:sectPr', element), name));
  const twips = read('w:pgSz', 'w:w') - read('w:pgMar', 'w:left') - read('w:pgMar', 'w:right');
  return twips > 0 ? twips / twipsPerPoint : parsePaper()[0] - 2 * marginPoints;
}

/** Matches styles by name, because their ids depend on the language of the program that wrote the file. */
function importStyles(references: Element[], source: PartRef, target: WordDocument): void {
  const offered = children(findDefinitions(source, 'styles'), 'w:style');
  for (const reference of references) {
    const id = attribute(reference, 'w:val');
    const wanted = offered.find((style) => attribute(style, 'w:styleId') === id);
    if (!wanted) continue;
    const root = ensureDefinitions(target, 'styles');
    const existing = children(root, 'w:style').find(
      (style) => nameOf(style) === nameOf(wanted) || attribute(style, 'w:styleId') === id,
    );
    if (existing) setValue(reference, 'w:val', attribute(existing, 'w:styleId') ?? '');
    else root.appendChild(importElement(wanted, source, target));
  }
}

function importLists(references: Element[], source: PartRef, target: WordDocument): void {
  const imported = new Map<string | undefined, number>();
  for (const reference of references) {
    const id = attribute(reference, 'w:val');
    if (!imported.has(id)) imported.set(id, importList(id, source, target));
    setValue(reference, 'w:val', imported.get(id)!);
  }
}

function importList(id: string | undefined, source: PartRef, target: WordDocument): number {
  const root = ensureDefinitions(target, 'numbering');
  const copy = (name: string, key: string, value: string | undefined) => {
    const offered = children(findDefinitions(source, 'numbering'), name);
    const element = importElement(
      offered.find((each) => attribute(each, key) === value)!,
      source,
      target,
    );
    const newId = nextId(children(root, name), key);
    setValue(element, key, newId);
    return { element, newId };
  };
  const list = copy('w:num', 'w:numId', id);
  const link = child(list.element, 'w:abstractNumId')!;
  const definition = copy('w:abstractNum', 'w:abstractNumId', attribute(link, 'w:val'));
  setValue(link, 'w:val', definition.newId);
  // The target may not declare the namespaces of later Word versions as ignorable.
  for (const each of [definition.element, ...descendants(definition.element)]) {
    for (const { name } of Array.from(each.attributes)) {
      if (name.startsWith('w15:')) each.removeAttribute(name);
    }
  }
  remove(...children(list.element, 'w:lvlOverride'));
  insertInOrder(root, definition.element, ['num', 'numIdMacAtCleanup']);
  insertInOrder(root, list.element, ['numIdMacAtCleanup']);
  return list.newId;
}

function ensureDefinitions(document: WordDocument, kind: 'styles' | 'numbering'): Element {
  const existing = findDefinitions(document, kind);
  if (existing) return existing;
  const { archive, part } = document;
  const type = `application/vnd.openxmlformats-officedocument.wordprocessingml.${kind}+xml`;
  const added = archive.add(`word/${kind}.xml`, type, `<w:${kind} xmlns:w="${namespaces.w}"/>`);
  archive.relate(part, kind, added);
  return archive.xml(added);
}

function setValue(element: Element, name: string, value: string | number): void {
  element.setAttributeNS(namespaces.w, name, String(value));
}
