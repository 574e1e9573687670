import type { Element } from '@xmldom/xmldom';
import { InputError } from '../common/input-error.ts';
import type { Span, TextBlock } from '../common/markdown.ts';
import { fonts } from '../common/theme.ts';
import type { PartRef } from '../ooxml/copy-parts.ts';
import {
  append,
  attribute,
  build,
  child,
  children,
  clone,
  descendants,
  escapeXml,
  insertInOrder,
  is,
  remove,
} from '../ooxml/xml.ts';

/** The indent of one list level, in EMU. */
export const listIndent = 342_900;
const bulletKinds = ['a:buNone', 'a:buAutoNum', 'a:buChar', 'a:buBlip'];

export function getPlaceholder(shape: Element): Element | undefined {
  return child(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph');
}

/** Returns "title", "body" or another kind of placeholder, or undefined for an ordinary shape. */
export function getRole(shape: Element): string | undefined {
  const placeholder = getPlaceholder(shape);
  const type = placeholder && (attribute(placeholder, 'type') ?? 'body');
  return type === 'ctrTitle' ? 'title' : type === 'obj' ? 'body' : type;
}

export function readParagraph(paragraph: Element): string {
  return descendants(paragraph, 'a:t', 'a:br')
    .map((each) => (is(each, 'a:br') ? '\n' : each.textContent))
    .join('');
}

/** Replaces the text of a shape or table cell. New paragraphs take the format of the old ones at their level. */
export function setText(slide: PartRef, shape: Element, blocks: TextBlock[]): void {
  const body = child(shape, 'p:txBody') ?? child(shape, 'a:txBody');
  if (!body) throw new InputError('That shape cannot hold text.');
  const models = children(body, 'a:p');
  remove(...models);
  for (const block of blocks) {
    const level = block.type === 'item' ? block.level : 0;
    const atLevel = models.filter(
      (each) => Number(attribute(child(each, 'a:pPr'), 'lvl') ?? 0) === level,
    );
    const model = atLevel[0] ?? models[0];
    const paragraph = append(body, '<a:p/>');
    const properties = clone(child(model, 'a:pPr') ?? build(body, '<a:pPr/>'));
    paragraph.appendChild(properties);
    setBullet(properties, block, getRole(shape) === 'body');
    const format = child(model, 'a:r', 'a:rPr') ?? build(body, '<a:rPr/>');
    for (const span of block.spans) {
      const isHeading = block.type === 'heading' && block.level > 2;
      appendRuns(slide, paragraph, format, {
        ...span,
        bold: span.bold || isHeading,
        italic: span.italic || block.type === 'quote',
      });
    }
  }
  if (blocks.length === 0) append(body, '<a:p/>');
}

function setBullet(properties: Element, block: TextBlock, inheritsBullets: boolean): void {
  const add = (xml: string) =>
    insertInOrder(properties, build(properties, xml), ['tabLst', 'defRPr', 'extLst']);
  const indent = (left: number, first: number) => {
    properties.setAttribute('marL', String(left));
    properties.setAttribute('indent', String(first));
  };
  const ownBullet = child(properties, 'a:buChar');
  remove(...descendants(properties, ...bulletKinds));
  if (block.type !== 'item') {
    indent(0, 0);
    add('<a:buNone/>');
    return;
  }
  properties.setAttribute('lvl', String(Math.min(block.level, 8)));
  if (inheritsBullets && !ownBullet)
    for (const name of ['marL', 'indent']) properties.removeAttribute(name);
  else indent((block.level + 1) * listIndent, -listIndent);
  if (block.numbering)
    add(`<a:buAutoNum type="arabicPeriod" startAt="${Math.max(block.numbering.start, 1)}"/>`);
  else if (ownBullet || !inheritsBullets)
    add(`<a:buChar char="${escapeXml(attribute(ownBullet, 'char') ?? '•')}"/>`);
}

function appendRuns(
  { archive, part }: PartRef,
  paragraph: Element,
  model: Element,
  span: Span,
): void {
  for (const [index, line] of span.text.split('\n').entries()) {
    if (index > 0) append(paragraph, '<a:br/>');
    const format = clone(model);
    remove(child(format, 'a:hlinkClick'));
    if (span.bold) format.setAttribute('b', '1');
    if (span.italic) format.setAttribute('i', '1');
    if (span.strike) format.setAttribute('strike', 'sngStrike');
    if (span.code && !child(format, 'a:latin')) {
      insertInOrder(format, build(format, `<a:latin typeface="${fonts.code}"/>`), [
        'ea',
        'cs',
        'sym',
        'extLst',
      ]);
    }
    if (span.link) {
      const id = archive.relate(part, 'hyperlink', span.link, true);
      insertInOrder(format, build(format, `<a:hlinkClick r:id="${id}"/>`), ['extLst']);
    }
    const run = append(paragraph, `<a:r><a:t>${escapeXml(line)}</a:t></a:r>`);
    run.insertBefore(format, run.firstChild);
  }
}
