import { type Document, DOMParser, type Element, type Node, XMLSerializer } from '@xmldom/xmldom';

const schemas = 'http://schemas.openxmlformats.org';

/** The prefixes that this code uses, whichever ones a file declares. Names without one are SpreadsheetML. */
export const namespaces = {
  '': `${schemas}/spreadsheetml/2006/main`,
  a: `${schemas}/drawingml/2006/main`,
  c: `${schemas}/drawingml/2006/chart`,
  m: `${schemas}/officeDocument/2006/math`,
  mc: `${schemas}/markup-compatibility/2006`,
  p: `${schemas}/presentationml/2006/main`,
  r: `${schemas}/officeDocument/2006/relationships`,
  w: `${schemas}/wordprocessingml/2006/main`,
  wp: `${schemas}/drawingml/2006/wordprocessingDrawing`,
  xdr: `${schemas}/drawingml/2006/spreadsheetDrawing`,
  p14: 'http://schemas.microsoft.com/office/powerpoint/2010/main',
  xm: 'http://schemas.microsoft.com/office/excel/2006/main',
};

const namespaceByPrefix = new Map(Object.entries(namespaces));
const declarations = Array.from(
  namespaceByPrefix,
  ([prefix, uri]) => `xmlns${prefix && ':'}${prefix}="${uri}"`,
).join(' ');

const maxPieceLength = 2 ** 22;

/** Parses XML. Throws if it is not well-formed. Entities of a document type are never expanded. */
export function parseXml(xml: string): Document {
  return new DOMParser({
    onError(level, message) {
      if (level !== 'warning') throw new Error(message);
    },
    // The default also rewrites Unicode line separators, which belong to the text.
    normalizeLineEndings: (source) => source.replace(/\r\n?/g, '\n'),
  }).parseFromString(xml, 'text/xml');
}

/**
 * Reads the elements with one name, such as the rows of a sheet, one after the other, because a document of them all
 * takes gigabytes. `readPlain` may read the text of a simple one, up to its end tag, without parsing it. The returned
 * root lacks most of these elements. Returns undefined if the XML cannot be divided into small pieces.
 */
export function readEach<Item>(
  xml: string,
  name: string,
  read: (element: Element) => Item,
  readPlain: (text: string) => Item | undefined,
): { root: Element; items: Item[] } | undefined {
  const endTag = `</${name}>`;
  const start = xml.search(new RegExp(`<${name}[\\s/>]`));
  const end = xml.lastIndexOf(endTag);
  if (start !== -1 && start < end) {
    try {
      const rest = xml.slice(0, start) + xml.slice(end + endTag.length);
      if (rest.length > maxPieceLength) return undefined;
      const root = parseXml(rest).documentElement!;
      const wrapper = new XMLSerializer().serializeToString(root.cloneNode(false));
      const startTag = wrapper.replace(/\/>$/, '>');
      const parse = (text: string) =>
        parseXml(`${startTag}${text}${endTag}</${root.nodeName}>`).documentElement!;
      const items: Item[] = [];
      for (const text of xml.slice(start, end).split(endTag)) {
        const item = readPlain(text);
        if (item === undefined && text.length > maxPieceLength) return undefined;
        if (item === undefined) items.push(...children(parse(text), name).map(read));
        else items.push(item);
      }
      // Empty elements can follow the last end tag.
      return { root, items: [...items, ...descendants(root, name).map(read)] };
    } catch {
      // An end tag in a comment or a CDATA section splits the text in the wrong place.
    }
  }
  return undefined;
}

/** Parses one element that uses the prefixes of `namespaces`, for insertion into the document of `owner`. */
export function build(owner: Element, xml: string): Element {
  const wrapper = parseXml(`<wrapper ${declarations}>${xml}</wrapper>`).documentElement!;
  return owner.ownerDocument!.importNode(children(wrapper)[0]!, true);
}

export function append(parent: Element, xml: string): Element {
  const element = build(parent, xml);
  parent.appendChild(element);
  return element;
}

/** Inserts an element before the first of the siblings that the schema orders after it. */
export function insertInOrder(parent: Element, element: Element, successors: string[]): Element {
  const next = children(parent).find((sibling) => successors.includes(sibling.localName ?? ''));
  parent.insertBefore(element, next ?? null);
  return element;
}

export function insertAfter(anchor: Element, element: Element): void {
  anchor.parentNode!.insertBefore(element, anchor.nextSibling);
}

export function remove(...nodes: (Node | undefined)[]): void {
  for (const node of nodes) node?.parentNode?.removeChild(node);
}

export function clone(element: Element): Element {
  return element.cloneNode(true) as Element;
}

export function is(node: Node, name: string): boolean {
  const colon = name.indexOf(':');
  return (
    node.localName === name.slice(colon + 1) &&
    node.namespaceURI === namespaceByPrefix.get(name.slice(0, Math.max(colon, 0)))
  );
}

export function children(parent: Element | undefined, name?: string): Element[] {
  const found: Element[] = [];
  for (let node = parent?.firstChild; node; node = node.nextSibling) {
    if (node.nodeType === node.ELEMENT_NODE && (!name || is(node, name)))
      found.push(node as Element);
  }
  return found;
}

/** Follows a path of child names. */
export function child(parent: Element | undefined, ...path: string[]): Element | undefined {
  return path.reduce((element, name) => children(element, name)[0], parent);
}

/** Returns the descendants with one of the names, or all of them, in document order. */
export function descendants(parent: Element | undefined, ...names: string[]): Element[] {
  return children(parent).flatMap((element) => {
    const below = descendants(element, ...names);
    return names.length === 0 || names.some((name) => is(element, name))
      ? [element, ...below]
      : below;
  });
}

export function closest(node: Node, name: string): Element | undefined {
  const { parentNode } = node;
  if (!parentNode) return undefined;
  return is(parentNode, name) ? (parentNode as Element) : closest(parentNode, name);
}

export function attribute(element: Element | undefined, name: string): string | undefined {
  const [prefix = '', localName] = name.split(':');
  const value = localName
    ? element?.getAttributeNS(namespaceByPrefix.get(prefix) ?? null, localName)
    : element?.getAttribute(name);
  return value ?? undefined;
}

/** Returns a number above every value that the elements have for the attribute. */
export function nextId(elements: Element[], name: string, minimum = 1): number {
  return elements.reduce(
    (id, each) => Math.max(id, Number(attribute(each, name) ?? 0) + 1),
    minimum,
  );
}

/** Removes the control characters that XML cannot hold. */
export function stripControls(text: string): string {
  return text.replace(/(?![\t\n\r])\p{Cc}/gu, '');
}

export function escapeXml(text: string): string {
  return stripControls(text).replace(/[<>&"]/g, (character) => `&#${character.charCodeAt(0)};`);
}
