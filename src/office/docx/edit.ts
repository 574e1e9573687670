import type { Element } from '@xmldom/xmldom';
import * as z from 'zod';
import { applyEach, type Output } from '../common/command-line.ts';
import { InputError, pickNumbered } from '../common/input-error.ts';
import { listRelationshipIds } from '../ooxml/office-package.ts';
import { replacementFields, replaceText } from '../ooxml/replace-text.ts';
import {
  append,
  attribute,
  build,
  child,
  children,
  clone,
  closest,
  descendants,
  escapeXml,
  insertAfter,
  insertInOrder,
  is,
  remove,
} from '../ooxml/xml.ts';
import { importMarkdown } from './import-markdown.ts';
import { ChangeTracker } from './track-changes.ts';
import {
  findDefinitions,
  listContent,
  listTextElements,
  openDocument,
  sideParts,
  type WordDocument,
} from './word-document.ts';

/** These say that somebody inserted, deleted or changed what they are in, which is not true of a copy. */
const revisionMarks = 'w:ins w:del w:moveFrom w:moveTo w:pPrChange w:rPrChange w:trPrChange'.split(
  ' ',
);

const otherContent = ['w:drawing', 'w:pict', 'w:object', 'w:br', 'w:fldChar'];
/** The text of these fields is the author's own. */
const keptFields = /^\s*(?:HYPERLINK|FORM|TOC)/i;

const block = z.int().min(1);
const row = z.int().min(1);

export const operationSchema = z.discriminatedUnion('op', [
  z.strictObject({ op: z.literal('replace'), ...replacementFields, block: block.optional() }),
  z.strictObject({
    op: z.literal('insert'),
    after: z.int().min(0).optional(),
    markdown: z.string(),
  }),
  z.strictObject({
    op: z.literal('insertLike'),
    block,
    after: z.int().min(0).optional(),
    text: z.string(),
  }),
  z.strictObject({ op: z.literal('delete'), block, to: block.optional() }),
  z.strictObject({
    op: z.literal('setCell'),
    block,
    row,
    column: z.int().min(1),
    text: z.string(),
  }),
  z.strictObject({
    op: z.literal('addRow'),
    block,
    after: row.optional(),
    cells: z.array(z.string()),
  }),
  z.strictObject({ op: z.literal('deleteRow'), block, row }),
]);

type Operation = z.infer<typeof operationSchema>;

/**
 * Edits a document. Block numbers refer to the document as it was before the first operation. With an author, the edits are
 * tracked changes.
 */
export async function editDocument(
  file: string,
  operations: Operation[],
  author?: string,
): Promise<Output> {
  const document = openDocument(file);
  const { archive, part, body } = document;
  const usedBefore = listRelationshipIds(body);
  const tracker = author === undefined ? undefined : new ChangeTracker(listRoots(document), author);
  const editor = new Editor(document);
  await applyEach(operations, (operation) => editor.apply(operation));
  editor.finish();
  tracker?.mark();
  archive.release(part, usedBefore);
  archive.removeOrphans();
  return { content: archive.save() };
}

class Editor {
  readonly #document: WordDocument;
  /** Maps a block number to the last element inserted after it, so that insertions keep their order. */
  readonly #lastInserted = new Map<number, Element>();
  /** Deleted blocks stay until the end, so that later operations can still insert after them. */
  readonly #deleted = new Set<Element>();
  /** The tables that the author has put directly before another one. */
  readonly #joinedTables: Map<Element, Element>;

  constructor(document: WordDocument) {
    this.#document = document;
    this.#joinedTables = findJoinedTables(document.body);
  }

  async apply(operation: Operation): Promise<void> {
    switch (operation.op) {
      case 'replace':
        return this.#replace(operation);
      case 'insert': {
        const { after = this.#document.blocks.length, markdown } = operation;
        const elements = await importMarkdown(this.#document, markdown);
        for (const element of elements) this.#matchHeading(element, after);
        return this.#insert(after, elements);
      }
      case 'insertLike': {
        const { block, after = block, text } = operation;
        return this.#insert(after, [createLike(this.#getBlock(block, 'w:p'), text)]);
      }
      case 'delete':
        if ((operation.to ?? Infinity) < operation.block)
          throw new InputError('"to" is before "block".');
        for (let number = operation.block; number <= (operation.to ?? operation.block); number++) {
          this.#deleted.add(this.#getBlock(number));
        }
        return;
      case 'setCell': {
        const cells = listContent(this.#getRow(operation.block, operation.row), 'w:tc');
        return setCellText(pickNumbered(cells, operation.column, 'column'), operation.text);
      }
      case 'addRow':
        return addRow(this.#getRow(operation.block, operation.after), operation.cells);
      case 'deleteRow':
        remove(this.#getRow(operation.block, operation.row));
        if (listContent(this.#getBlock(operation.block), 'w:tr').length > 0) return;
        this.#deleted.add(this.#getBlock(operation.block));
    }
  }

  #replace(operation: Extract<Operation, { op: 'replace' }>): void {
    const paragraphs = this.#listParagraphs(operation.block);
    const isCopy = (paragraph: Element) => closest(paragraph, 'mc:Fallback') !== undefined;
    const shown = paragraphs.filter((paragraph) => !isCopy(paragraph));
    const before = new Map(
      shown.flatMap(listTextElements).map((element) => [element, element.textContent]),
    );
    replaceText(shown.map(listTextElements), operation);
    const changed = [...before].flatMap(([element, text]) =>
      element.textContent === text ? [] : [element],
    );
    for (const paragraph of new Set(changed.map((element) => closest(element, 'w:p')!))) {
      unlinkFields(paragraph, changed);
      // As in mail merge, a line of an address for which there is nothing leaves no gap.
      const isEmpty = !paragraph.textContent && !descendants(paragraph, ...otherContent)[0];
      if (isEmpty && this.#document.blocks.includes(paragraph)) this.#deleted.add(paragraph);
    }
    // Text boxes repeat their text for old programs.
    const copies = paragraphs
      .filter((paragraph) => isCopy(paragraph) && paragraph.textContent?.includes(operation.find))
      .map(listTextElements);
    if (copies.length > 0) replaceText(copies, { ...operation, all: true });
  }

  finish(): void {
    for (const [number, last] of this.#lastInserted) {
      if (number > 0) moveSectionEnd(this.#getBlock(number), last);
    }
    keepFieldMarks(this.#document.body, this.#deleted);
    for (const element of this.#deleted) {
      // The last paragraph of a section carries that section's page layout.
      const endsSection = child(element, 'w:pPr', 'w:sectPr');
      remove(...(endsSection ? children(element).slice(1) : [element]));
    }
    // Word joins tables that have no paragraph between them.
    for (const [table, next] of findJoinedTables(this.#document.body)) {
      if (this.#joinedTables.get(table) !== next) insertAfter(table, build(table, '<w:p/>'));
    }
  }

  #getBlock(number: number, name?: 'w:p' | 'w:tbl'): Element {
    const element = pickNumbered(this.#document.blocks, number, 'block');
    if (!name || is(element, name)) return element;
    if (name === 'w:p') throw new InputError(`Block ${number} is not a paragraph.`);
    const tables = this.#document.blocks.flatMap((block, index) =>
      is(block, 'w:tbl') ? index + 1 : [],
    );
    throw new InputError(
      `Block ${number} is not a table. These blocks are: ${tables.join(', ') || 'none'}.`,
    );
  }

  #getRow(table: number, number?: number): Element {
    const rows = listContent(this.#getBlock(table, 'w:tbl'), 'w:tr');
    return pickNumbered(rows, number ?? rows.length, 'row');
  }

  #listParagraphs(number?: number): Element[] {
    const roots = number ? [this.#getBlock(number)] : listRoots(this.#document);
    return roots
      .flatMap((root) => [root, ...descendants(root, 'w:p')])
      .filter((each) => is(each, 'w:p'));
  }

  /** Gives a heading the format of the one before it, because many authors number headings one by one. */
  #matchHeading(element: Element, after: number): void {
    const styleOf = (block: Element) => attribute(child(block, 'w:pPr', 'w:pStyle'), 'w:val');
    const id = styleOf(element);
    const style = children(findDefinitions(this.#document, 'styles'), 'w:style').find(
      (each) => attribute(each, 'w:styleId') === id,
    );
    const name = attribute(child(style, 'w:name'), 'w:val') ?? '';
    if (!/^heading \d$/i.test(name)) return;
    const { blocks } = this.#document;
    const isAlike = (block: Element) => styleOf(block) === id;
    const model = blocks.slice(0, after).findLast(isAlike) ?? blocks.find(isAlike);
    if (model) copyFormat(model, element);
  }

  #insert(after: number, elements: Element[]): void {
    const { body } = this.#document;
    for (const element of elements) {
      const anchor = this.#lastInserted.get(after) ?? (after > 0 && this.#getBlock(after));
      if (anchor) insertAfter(anchor, element);
      else body.insertBefore(element, body.firstChild);
      this.#lastInserted.set(after, element);
    }
  }
}

/** Returns the elements that hold a document's text. */
function listRoots({ archive, part, body }: WordDocument): Element[] {
  return [body, ...archive.related(part, ...sideParts).map((name) => archive.xml(name))];
}

/** Returns each table that is directly followed by another one, with that one. */
function findJoinedTables(body: Element): Map<Element, Element> {
  const blocks = listContent(body, 'w:p', 'w:tbl');
  const pairs = blocks.map((block, index) => [block, blocks[index + 1]] as const);
  return new Map(
    pairs.filter(
      (pair): pair is readonly [Element, Element] =>
        is(pair[0], 'w:tbl') && pair[1] !== undefined && is(pair[1], 'w:tbl'),
    ),
  );
}

/** Keeps what was inserted after the last paragraph of a section in that section, whose layout this paragraph holds. */
function moveSectionEnd(paragraph: Element, last: Element): void {
  const section = child(paragraph, 'w:pPr', 'w:sectPr');
  if (!section) return;
  let end = last;
  if (!is(last, 'w:p')) insertAfter(last, (end = build(last, '<w:p/>')));
  let properties = child(end, 'w:pPr');
  if (!properties) end.insertBefore((properties = build(end, '<w:pPr/>')), end.firstChild);
  insertInOrder(properties, section, ['pPrChange']);
}

/**
 * Moves the marks of fields that reach beyond the deleted blocks into what remains. Without its last line, a table of
 * contents would otherwise include the rest of the document.
 */
function keepFieldMarks(body: Element, deleted: ReadonlySet<Element>): void {
  const isDeleted = (node: Element): boolean =>
    deleted.has(node) || (node.parentNode !== null && isDeleted(node.parentNode as Element));
  const paragraphs = descendants(body, 'w:p');
  const kept = paragraphs.map((paragraph) => !isDeleted(paragraph));
  for (const marks of listFields(body)) {
    const lost = marks.filter(isDeleted);
    if (lost.length === marks.length) continue;
    for (const mark of lost) {
      const position = paragraphs.indexOf(closest(mark, 'w:p')!);
      if (mark === marks.at(-1)) paragraphs[kept.lastIndexOf(true, position)]?.appendChild(mark);
      else {
        const next = paragraphs[kept.indexOf(true, position)];
        next?.insertBefore(
          mark,
          children(next).find((each) => !is(each, 'w:pPr') && !lost.includes(each)) ?? null,
        );
      }
    }
  }
}

/**
 * Turns the fields of a paragraph that show one of the changed texts into plain text, because updating them, as mail
 * merge does, would bring the old one back.
 */
function unlinkFields(paragraph: Element, changed: readonly Element[]): void {
  const isChanged = (run: Element) =>
    descendants(run, 'w:t').some((text) => changed.includes(text));
  for (const field of descendants(paragraph, 'w:fldSimple').filter(isChanged)) {
    for (const content of children(field)) field.parentNode!.insertBefore(content, field);
    remove(field);
  }
  const runs = descendants(paragraph, 'w:r');
  for (const marks of listFields(paragraph)) {
    const code = marks.map((mark) => child(mark, 'w:instrText')?.textContent ?? '').join('');
    const [first, last] = [marks[0], marks.at(-1)].map((mark) => runs.indexOf(mark!));
    if (keptFields.test(code) || !runs.slice(first, last).some(isChanged)) continue;
    remove(
      ...marks
        .flatMap((mark) => children(mark))
        .filter((each) => is(each, 'w:fldChar') || is(each, 'w:instrText')),
    );
  }
}

/** Returns the runs that hold each field's beginning, code and end, in this order. */
function listFields(body: Element): Element[][] {
  const fields: Element[][] = [];
  const open: Element[][] = [];
  for (const run of descendants(body, 'w:r')) {
    const type = attribute(child(run, 'w:fldChar'), 'w:fldCharType');
    if (type === 'begin') open.push([]);
    if (type || child(run, 'w:instrText')) open.at(-1)?.push(run);
    if (type === 'end') fields.push(open.pop() ?? []);
  }
  return fields;
}

/** Returns a new paragraph with the format of `model`. */
function createLike(model: Element, text: string): Element {
  const paragraph = build(model, '<w:p/>');
  const lines = text
    .split('\n')
    .map((line) => `<w:t xml:space="preserve">${escapeXml(line)}</w:t>`);
  append(paragraph, `<w:r>${lines.join('<w:br/>')}</w:r>`);
  copyFormat(model, paragraph);
  return paragraph;
}

/** Gives a paragraph the format of `model`, and its text that of the longest run there. */
function copyFormat(model: Element, paragraph: Element): void {
  const properties = child(model, 'w:pPr');
  remove(child(paragraph, 'w:pPr'));
  if (properties) paragraph.insertBefore(clone(properties), paragraph.firstChild);
  remove(child(paragraph, 'w:pPr', 'w:sectPr'));
  const lengthOf = (element: Element) => element.textContent?.length ?? 0;
  const [longest] = listTextElements(model).sort((a, b) => lengthOf(b) - lengthOf(a));
  const format = child(longest ? closest(longest, 'w:r') : properties, 'w:rPr');
  for (const run of format ? descendants(paragraph, 'w:r') : []) {
    if (!child(run, 'w:rPr')) run.insertBefore(clone(format!), run.firstChild);
  }
  remove(...descendants(paragraph, ...revisionMarks));
}

/** Keeps the last paragraph, without which a cell is not valid. */
function setCellText(cell: Element, text: string): void {
  const last = children(cell, 'w:p').at(-1) ?? append(cell, '<w:p/>');
  const content = createLike(descendants(cell, 'w:p')[0]!, text);
  remove(...children(cell).filter((element) => !is(element, 'w:tcPr') && element !== last));
  remove(...children(last).filter((element) => !is(element, 'w:pPr')));
  for (const run of children(content, 'w:r')) last.appendChild(run);
}

function addRow(model: Element, texts: string[]): void {
  const copy = clone(model);
  const cells = listContent(copy, 'w:tc');
  if (texts.length !== cells.length) throw new InputError(`The row needs ${cells.length} cells.`);
  for (const each of [copy, ...descendants(copy, 'w:p')]) each.removeAttribute('w14:paraId');
  remove(...descendants(copy, 'w:tblHeader', 'w:vMerge', ...revisionMarks));
  for (const [index, cell] of cells.entries()) setCellText(cell, texts[index]!);
  insertAfter(model, copy);
}
