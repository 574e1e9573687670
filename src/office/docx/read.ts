import type { Element } from '@xmldom/xmldom';
import { formatTable, parseNumberList, printNumbered } from '../common/paging.ts';
import { describeChart } from '../ooxml/charts.ts';
import { attribute, child, children, descendants, is } from '../ooxml/xml.ts';
import {
  findDefinitions,
  listContent,
  openDocument,
  sideParts,
  type WordDocument,
} from './word-document.ts';

const valueOf = (parent: Element | undefined, ...path: string[]) =>
  attribute(child(parent, ...path), 'w:val');

/** Returns the numbered blocks of a document. The first block is preceded by headers, footnotes and comments. */
export async function readDocument(file: string, list?: string): Promise<string> {
  const reader = new Reader(openDocument(file));
  // Every block is described, because the number of a list item depends on those before it.
  const texts = reader.describeBlocks();
  const numbers = parseNumberList(list, texts.length);
  const body = await printNumbered(numbers, 'blocks', (number) => {
    const text = texts[number - 1];
    return text ? `[${number}] ${text}` : '';
  });
  const extras = numbers[0] === 1 ? reader.describeSideParts() : [];
  return [`${texts.length} blocks`, ...extras, body].join('\n');
}

/** Returns the texts of a document's blocks, with the markers of headings and lists. */
export function listBlockTexts(file: string): string[] {
  return new Reader(openDocument(file)).describeBlocks();
}

class Reader {
  readonly #document: WordDocument;
  readonly #styles: Map<string | undefined, Element>;
  readonly #counters = new Map<string, number[]>();

  constructor(document: WordDocument) {
    this.#document = document;
    const styles = children(findDefinitions(document, 'styles'), 'w:style');
    this.#styles = new Map(styles.map((style) => [attribute(style, 'w:styleId'), style]));
  }

  describeBlocks(): string[] {
    return this.#document.blocks.map((block) => this.#describeBlock(block));
  }

  describeSideParts(): string[] {
    const { archive, part } = this.#document;
    return archive.related(part, ...sideParts, 'comments').flatMap((name) => {
      const root = archive.xml(name);
      const isMargin = is(root, 'w:hdr') || is(root, 'w:ftr');
      return (isMargin ? [root] : children(root)).flatMap((entry) => {
        const kind = isMargin ? (is(root, 'w:hdr') ? 'header' : 'footer') : entry.localName;
        const label = [kind, attribute(entry, 'w:id'), attribute(entry, 'w:author')].filter(
          Boolean,
        );
        const text = this.#describeContent(entry).trim();
        return text ? `(${label.join(' ')}) ${text}` : [];
      });
    });
  }

  #describeContent(parent: Element): string {
    return listContent(parent, 'w:p', 'w:tbl')
      .map((block) => this.#describeBlock(block))
      .join('\n');
  }

  #describeBlock(block: Element): string {
    if (is(block, 'w:p')) {
      const text = this.#describeChildren(block);
      return text && this.#getPrefix(child(block, 'w:pPr')) + text;
    }
    const rows = listContent(block, 'w:tr').map((row) =>
      listContent(row, 'w:tc').map((cell) => this.#describeContent(cell)),
    );
    return `(table)\n${formatTable(rows)}`;
  }

  #describeChildren(parent: Element): string {
    return children(parent)
      .map((element) => this.#describeInline(element))
      .join('');
  }

  #describeInline(element: Element): string {
    const { archive, part } = this.#document;
    switch (element.localName ?? '') {
      case 't':
      case 'delText':
        return element.textContent ?? '';
      case 'tab':
        return '\t';
      case 'br':
        return '\n';
      case 'noBreakHyphen':
        return '-';
      // A fallback repeats the content that precedes it.
      case 'Fallback':
      case 'pPr':
      case 'rPr':
        return '';
      case 'ins':
      case 'moveTo':
        return `{+${this.#describeChildren(element)}+}`;
      case 'del':
      case 'moveFrom':
        return `{-${this.#describeChildren(element)}-}`;
      case 'footnoteReference':
      case 'endnoteReference':
      case 'commentReference':
        return `(${element.localName?.replace('Reference', '')} ${attribute(element, 'w:id')})`;
      case 'txbxContent':
        return `(text box: ${this.#describeContent(element)})`;
      case 'pic':
        return '(picture)';
      case 'chart': {
        const chart = archive.targetOf(part, element);
        return chart ? describeChart(archive.xml(chart)) : '(chart)';
      }
      default:
        return this.#describeChildren(element);
    }
  }

  #getPrefix(properties: Element | undefined): string {
    const style = this.#styles.get(valueOf(properties, 'w:pStyle') ?? '');
    const name = valueOf(style, 'w:name')?.toLowerCase() ?? '';
    const level = name === 'title' ? 0 : Number(/^heading (\d)$/.exec(name)?.[1] ?? -1);
    if (level >= 0) return `${'#'.repeat(level + 1)} `;
    const list = child(properties, 'w:numPr') ?? child(style, 'w:pPr', 'w:numPr');
    const id = valueOf(list, 'w:numId') ?? '0';
    return id === '0' ? '' : this.#getListMarker(id, Number(valueOf(list, 'w:ilvl') ?? 0));
  }

  #getListMarker(id: string, level: number): string {
    const numbering = findDefinitions(this.#document, 'numbering');
    const list = children(numbering, 'w:num').find((each) => attribute(each, 'w:numId') === id);
    const definition = children(numbering, 'w:abstractNum').find(
      (each) => attribute(each, 'w:abstractNumId') === valueOf(list, 'w:abstractNumId'),
    );
    const levels = descendants(definition, 'w:lvl');
    const indent = '  '.repeat(level);
    if ((valueOf(levels[level], 'w:numFmt') ?? 'bullet') === 'bullet') return `${indent}- `;
    const counters = (this.#counters.get(id) ?? []).slice(0, level + 1);
    const start = Number(valueOf(levels[level], 'w:start') ?? 1);
    counters[level] = (counters[level] ?? start - 1) + 1;
    this.#counters.set(id, counters);
    const pattern = valueOf(levels[level], 'w:lvlText') ?? '';
    return `${indent}${pattern.replace(/%(\d)/g, (_, place) => String(counters[place - 1] ?? 1))} `;
  }
}
