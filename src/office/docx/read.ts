import type { Element } from '@xmldom/xmldom';
import { formatTable, parseNumberList, printNumbered } from '../common/paging.ts';
import { describeChart } from '../ooxml/charts.ts';
import { attribute, child, children, is, namespaces } from '../ooxml/xml.ts';
import { ListNumbers } from './numbering.ts';
import { describeSymbol } from './symbols.ts';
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
  const numbers = parseNumberList(list, texts.length, { isForReading: true });
  const body = await printNumbered(numbers, 'blocks', (number) => {
    const text = texts[number - 1];
    return text ? `[${number}] ${text}` : '';
  });
  const extras = numbers[0] === 1 ? reader.describeSideParts() : [];
  return [`${texts.length} blocks`, ...extras, body].join('\n');
}

/**
 * Returns the texts of a document's blocks, with the markers of headings and lists, and then its notes. A letterhead has
 * text only in its headers and footers.
 */
export function listBlockTexts(file: string): string[] {
  const reader = new Reader(openDocument(file));
  const texts = [
    ...reader.describeBlocks(),
    ...reader.describeSideParts(['footnotes', 'endnotes']),
  ];
  return texts.some((text) => text.trim()) ? texts : reader.describeSideParts();
}

/** Returns whether the box of an old form is ticked. */
function isTicked(box: Element): boolean {
  const state = child(box, 'w:checked') ?? child(box, 'w:default');
  return state !== undefined && !/^(?:0|false|off)$/.test(attribute(state, 'w:val') ?? '');
}

class Reader {
  readonly #document: WordDocument;
  readonly #styles: Map<string | undefined, Element>;
  readonly #numbers: ListNumbers;

  constructor(document: WordDocument) {
    this.#document = document;
    const styles = children(findDefinitions(document, 'styles'), 'w:style');
    this.#styles = new Map(styles.map((style) => [attribute(style, 'w:styleId'), style]));
    this.#numbers = new ListNumbers(findDefinitions(document, 'numbering'));
  }

  describeBlocks(): string[] {
    return this.#document.blocks.map((block) => this.#describeBlock(block));
  }

  describeSideParts(kinds = [...sideParts, 'comments']): string[] {
    const { archive, part } = this.#document;
    return archive.related(part, ...kinds).flatMap((name) => {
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
      // An empty item has a number too.
      const prefix = this.#getPrefix(child(block, 'w:pPr'));
      return text && prefix + text;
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
    if (element.namespaceURI === namespaces.m) return this.#describeMath(element);
    switch (element.localName ?? '') {
      case 't':
      case 'delText':
        return element.textContent ?? '';
      case 'sym':
        return describeSymbol(element);
      case 'checkBox':
        return isTicked(element) ? '☒' : '☐';
      case 'tab':
      case 'ptab':
        return '\t';
      case 'br':
      case 'cr':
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

  /** Writes a formula in one line. Without its signs, a half would read as 12. */
  #describeMath(element: Element): string {
    if (is(element, 'm:t')) return element.textContent ?? '';
    const text = this.#describeChildren(element);
    // More than a number, a letter or a parenthesis would read as something else: 1/2x.
    const operand = /^(?:[\p{N}.,]*|\p{L}|\([^()]*\))$/u.test(text) ? text : `(${text})`;
    switch (element.localName ?? '') {
      case 'f':
        return `(${text})`;
      case 'num':
        return operand;
      case 'den':
        return `/${operand}`;
      case 'sup':
        return text && `^${operand}`;
      case 'sub':
        return text && `_${operand}`;
      case 'rad':
        return `√(${text})`;
      case 'deg':
        return text && `[${text}]`;
      case 'nary':
        return `${attribute(child(element, 'm:naryPr', 'm:chr'), 'm:val') ?? '∫'}${text}`;
      // A matrix or a list of cases.
      case 'e':
      case 'mr': {
        const { previousSibling } = element;
        const isFirst = !previousSibling || !is(previousSibling, `m:${element.localName}`);
        return isFirst ? text : `; ${text}`;
      }
      case 'd': {
        const sign = (name: string) => attribute(child(element, 'm:dPr', name), 'm:val');
        return `${sign('m:begChr') ?? '('}${text}${sign('m:endChr') ?? ')'}`;
      }
      default:
        return text;
    }
  }

  #getPrefix(properties: Element | undefined): string {
    const styles = this.#listStyles(valueOf(properties, 'w:pStyle'));
    const name = valueOf(styles[0], 'w:name')?.toLowerCase() ?? '';
    const heading = name === 'title' ? 0 : Number(/^heading (\d)$/.exec(name)?.[1] ?? -1);
    const holders = [properties, ...styles.map((style) => child(style, 'w:pPr'))];
    const find = (key: string) =>
      holders.map((each) => valueOf(each, 'w:numPr', key)).find((value) => value !== undefined);
    const id = find('w:numId') ?? '0';
    const level = Number(find('w:ilvl') ?? 0);
    const label = id === '0' ? '' : this.#numbers.next(id, level);
    if (heading >= 0) return `${'#'.repeat(heading + 1)} ${label ? `${label} ` : ''}`;
    return id === '0' ? '' : `${'  '.repeat(level)}${label ?? '-'} `;
  }

  /** Returns a paragraph style and those that it is based on. */
  #listStyles(id: string | undefined): Element[] {
    const found = new Set<Element>();
    let style = this.#styles.get(id);
    while (style && !found.has(style)) {
      found.add(style);
      style = this.#styles.get(valueOf(style, 'w:basedOn'));
    }
    return [...found];
  }
}
