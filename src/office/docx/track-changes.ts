import type { Element } from '@xmldom/xmldom';
import { diffArrays } from 'diff';
import {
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
  namespaces,
  nextId,
  remove,
} from '../ooxml/xml.ts';

type Change = 'ins' | 'del';

interface Known {
  element: Element;
  parent: Element;
  previous: Element | null;
  /** The text of a text element. */
  text: string | undefined;
}

const holders = ['w:p', 'w:tr', 'w:r'];

const words = new Intl.Segmenter(undefined, { granularity: 'word' });
/** Keeps an amount such as "25,000.00" and a date in one piece. */
const splitWords = (text: string) => Array.from(words.segment(text), ({ segment }) => segment);

/**
 * Compares a document with what it was when this was created, and marks the differences as tracked changes. An edit needs
 * to know nothing of it.
 */
export class ChangeTracker {
  readonly #roots: Element[];
  readonly #known: Map<Element, Known>;
  readonly #deleted = new Set<Element>();
  readonly #attributes: string;
  #nextId: number;

  constructor(roots: Element[], author: string) {
    this.#roots = roots;
    const elements = roots.flatMap((root) => descendants(root));
    this.#known = new Map(elements.map((element) => [element, describe(element)]));
    this.#nextId = nextId(elements, 'w:id');
    const date = new Date().toISOString().replace(/\.\d+/, '');
    this.#attributes = `w:author="${escapeXml(author)}" w:date="${date}"`;
  }

  mark(): void {
    for (const known of this.#known.values()) this.#restore(known);
    for (const element of this.#roots.flatMap((root) => descendants(root, ...holders))) {
      const change = this.#changeOf(element);
      const outer = closest(element, 'w:r');
      // A text box changes together with the run that holds it.
      if (outer && this.#changeOf(outer)) continue;
      if (!is(element, 'w:r')) {
        if (change) this.#markEnd(this.#findEnd(element), change);
      } else if (change) this.#wrap(element, change);
      else this.#markTexts(element);
    }
  }

  #changeOf(element: Element): Change | undefined {
    if (this.#deleted.has(element)) return 'del';
    return this.#known.has(element) ? undefined : 'ins';
  }

  /** Puts a removed element back, with the text that it had. */
  #restore({ element, parent, previous, text }: Known): void {
    if (this.#deleted.has(element)) {
      if (text !== undefined) element.textContent = text;
      return;
    }
    if (element.parentNode) return;
    const content = [element, ...descendants(element)];
    // What else an edit removes are properties, and the codes of fields that have become text.
    if (!content.some((each) => holders.some((name) => is(each, name)))) return;
    if (previous?.parentNode === parent) insertAfter(previous, element);
    else parent.insertBefore(element, parent.firstChild);
    for (const each of content) this.#deleted.add(each);
  }

  /** Returns what ends with an element. A new paragraph at the end of a section takes over the section's own end. */
  #findEnd(element: Element): Element {
    const section = child(element, 'w:pPr', 'w:sectPr');
    const known = section && this.#known.get(section);
    return known ? (known.parent.parentNode as Element) : element;
  }

  /** Marks the end of a paragraph, which joins it with the next one when it goes, or a table row. */
  #markEnd(element: Element, change: Change): void {
    const isRow = is(element, 'w:tr');
    const getProperties = (parent: Element, name: string, successors?: string[]): Element => {
      const known = child(parent, name);
      if (known) return known;
      const created = build(parent, `<${name}/>`);
      if (successors) return insertInOrder(parent, created, successors);
      parent.insertBefore(created, parent.firstChild);
      return created;
    };
    if (isRow) {
      const properties = getProperties(element, 'w:trPr', ['tc', 'customXml', 'sdt']);
      insertInOrder(properties, this.#create(element, change), ['del', 'trPrChange']);
      return;
    }
    const properties = getProperties(element, 'w:pPr');
    const format = getProperties(properties, 'w:rPr', ['sectPr', 'pPrChange']);
    if (child(format, `w:${change}`)) return;
    const first =
      change === 'ins'
        ? format.firstChild
        : (child(format, 'w:ins')?.nextSibling ?? format.firstChild);
    format.insertBefore(this.#create(element, change), first);
  }

  #create(owner: Element, change: Change): Element {
    return build(owner, `<w:${change} w:id="${this.#nextId++}" ${this.#attributes}/>`);
  }

  #wrap(run: Element, change: Change): void {
    if (change === 'del' && closest(run, 'w:del')) return;
    const parent = run.parentNode as Element;
    const wrapper = this.#create(run, change);
    if (change === 'ins' && is(parent, 'w:ins')) {
      // New words in the insertion of somebody else are not theirs.
      const rest = parent.cloneNode(false) as Element;
      rest.setAttributeNS(namespaces.w, 'w:id', String(this.#nextId++));
      while (run.nextSibling) rest.appendChild(run.nextSibling);
      insertAfter(parent, rest);
      insertAfter(parent, wrapper);
    } else parent.insertBefore(wrapper, run);
    wrapper.appendChild(run);
    if (change === 'ins') return;
    for (const [name, deleted] of [
      ['w:t', 'w:delText'],
      ['w:instrText', 'w:delInstrText'],
    ] as const) {
      for (const text of children(run, name)) {
        const content = escapeXml(text.textContent ?? '');
        run.replaceChild(
          build(run, `<${deleted} xml:space="preserve">${content}</${deleted}>`),
          text,
        );
      }
    }
  }

  /** Divides a run in which text has changed, so that only the changed words are marked. */
  #markTexts(run: Element): void {
    const content = children(run).filter((each) => !is(each, 'w:rPr'));
    const pieces = content.flatMap((each) => this.#compare(each));
    if (pieces.every(({ change }) => !change)) return;
    const format = child(run, 'w:rPr');
    for (const { element, change } of pieces) {
      const part = run.cloneNode(false) as Element;
      if (format) part.appendChild(clone(format));
      part.appendChild(element);
      run.parentNode!.insertBefore(part, run);
      if (change) this.#wrap(part, change);
    }
    remove(run);
  }

  #compare(element: Element): { element: Element; change?: Change }[] {
    const known = this.#known.get(element);
    if (!known) return [{ element, change: 'ins' }];
    const { text: before } = known;
    const after = element.textContent ?? '';
    if (before === undefined || before === after) return [{ element }];
    return diffArrays(splitWords(before), splitWords(after)).map(({ added, removed, value }) => {
      const content = escapeXml(value.join(''));
      const text = build(element, `<w:t xml:space="preserve">${content}</w:t>`);
      return { element: text, change: added ? 'ins' : removed ? 'del' : undefined };
    });
  }
}

function describe(element: Element): Known {
  return {
    element,
    parent: element.parentNode as Element,
    previous: element.previousSibling as Element | null,
    text: is(element, 'w:t') ? (element.textContent ?? '') : undefined,
  };
}
