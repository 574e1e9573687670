import { posix } from 'node:path';
import { type Document, type Element, XMLSerializer } from '@xmldom/xmldom';
import { zipSync } from 'fflate';
import { megabyte, readInputFile } from '../common/files.ts';
import { InputError } from '../common/input-error.ts';
import { unpack } from './archive.ts';
import {
  attribute,
  children,
  descendants,
  is,
  namespaces,
  parseXml,
  readEach,
  remove,
} from './xml.ts';

/** A parsed document takes about fifty times the size of its text. */
const maxXmlBytes = 30 * megabyte;
/** One that is read piece by piece takes about ten times the size of its text. */
const piecewiseShare = 1 / 4;
const contentTypesPart = '[Content_Types].xml';
const emptyRelationships =
  '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"/>';

// Files in the format "Strict Open XML" differ from the usual ones mainly in their namespaces.
const strictSchemas = 'http://purl.oclc.org/ooxml';
const strictSchema =
  /(\s(?:xmlns(?::[\w.-]+)?|Type|uri)\s*=\s*["'])http:\/\/purl\.oclc\.org\/ooxml\/(\w+)\/([\w/]+)/g;
const strictConformance = /(<[^<>]*)\sconformance\s*=\s*["']strict["']/;

export interface Relationship {
  id: string;
  /** The last segment of the type's URI, such as "image". */
  kind: string;
  /** The name of a part, or an address if the relationship is external. */
  target: string;
  isExternal: boolean;
  element: Element;
}

/** The parts of a docx, xlsx or pptx file. Parts that were not changed are saved byte for byte. */
export class OfficePackage {
  readonly #name: string;
  readonly #parts: Map<string, Uint8Array>;
  readonly #parsed = new Map<string, { document: Document; original: string }>();
  #parsedBytes = 0;

  constructor(content: Buffer, name = 'The new document') {
    this.#name = name;
    this.#parts = convertStrictParts(unpack(content, name));
  }

  static open(file: string): OfficePackage {
    return new OfficePackage(readInputFile(file), file);
  }

  /** Returns the name of the main part. Throws unless its root element has the expected name. */
  mainPart(root: string, format: string): string {
    const [part] = this.related('', 'officeDocument');
    if (part && is(this.xml(part), root)) return part;
    throw new InputError(`${this.#name} is not a standard ${format} file.`);
  }

  bytes(part: string): Uint8Array {
    const parsed = this.#parsed.get(part);
    const current = parsed && serialize(parsed.document);
    if (current && current !== parsed.original) return Buffer.from(current);
    const bytes = this.#parts.get(part);
    if (!bytes) throw new InputError(`${this.#name} is damaged: ${part} is missing.`);
    return bytes;
  }

  /** Returns the root element of a part. Changes to it are saved. */
  xml(part: string): Element {
    const document = this.#parsed.get(part)?.document ?? this.#parseDocument(part);
    return document.documentElement!;
  }

  /** Reads the elements of a part that have one name. The returned root is for reading only. */
  readEach<Item>(
    part: string,
    name: string,
    read: (element: Element) => Item,
    readPlain: (text: string) => Item | undefined,
  ): { root: Element; items: Item[] } {
    const pieces = this.#parse(part, (xml) => readEach(xml, name, read, readPlain), piecewiseShare);
    if (pieces) return pieces;
    const root = this.#parse(part, parseXml).documentElement!;
    return { root, items: descendants(root, name).map(read) };
  }

  /** Returns whether the parts can be parsed together. Finding out by parsing them takes a minute. */
  isParsable(parts: string[]): boolean {
    return parts.reduce((total, part) => total + this.bytes(part).length, 0) <= maxXmlBytes;
  }

  #assertSize(xmlBytes: number): void {
    if (xmlBytes <= maxXmlBytes) return;
    throw new InputError(
      `${this.#name} is too large: it holds more than ${maxXmlBytes / megabyte} MB of XML. Ask for a smaller part of it, or for CSV if it is a table.`,
    );
  }

  #parseDocument(part: string): Document {
    const document = this.#parse(part, parseXml);
    this.#parsed.set(part, { document, original: serialize(document) });
    return document;
  }

  #parse<Result>(part: string, parse: (xml: string) => Result, share = 1): Result {
    const bytes = this.bytes(part);
    this.#parsedBytes += bytes.length * share;
    this.#assertSize(this.#parsedBytes);
    try {
      return parse(new TextDecoder().decode(bytes));
    } catch {
      throw new InputError(`${this.#name} is damaged: ${part} is not valid XML.`);
    }
  }

  /** Adds a part under a free name like `pattern`, and returns that name. */
  add(pattern: string, contentType: string, content: Uint8Array | string): string {
    const [, stem, extension] = /^(.*?)(?<![\d-])[\d-]*(\.\w+)?$/.exec(pattern)!;
    let number = 1;
    const name = () => `${stem}${number}${extension ?? ''}`;
    while (this.#parts.has(name())) number++;
    this.#parts.set(name(), Buffer.from(content));
    const attributes = { PartName: `/${name()}`, ContentType: contentType };
    appendEntry(this.xml(contentTypesPart), 'Override', attributes);
    return name();
  }

  contentType(part: string): string {
    const entries = children(this.xml(contentTypesPart));
    const extension = posix.extname(part).slice(1).toLowerCase();
    const entry =
      entries.find((each) => attribute(each, 'PartName') === `/${part}`) ??
      entries.find((each) => attribute(each, 'Extension')?.toLowerCase() === extension);
    return attribute(entry, 'ContentType') ?? 'application/octet-stream';
  }

  /** Lists the relationships of a part, or those of the package for "". */
  relationships(part: string): Relationship[] {
    if (!this.#parts.has(relationshipsPart(part))) return [];
    return children(this.xml(relationshipsPart(part))).map((element) => {
      const target = attribute(element, 'Target') ?? '';
      const isExternal = attribute(element, 'TargetMode') === 'External';
      return {
        id: attribute(element, 'Id') ?? '',
        kind: posix.basename(attribute(element, 'Type') ?? ''),
        target: isExternal ? target : posix.resolve('/', posix.dirname(part), target).slice(1),
        isExternal,
        element,
      };
    });
  }

  related(part: string, ...kinds: string[]): string[] {
    return this.relationships(part)
      .filter(({ kind, isExternal }) => kinds.includes(kind) && !isExternal)
      .map(({ target }) => target);
  }

  /** Returns the target of the relationship that an element names with `r:id`. */
  targetOf(part: string, element: Element | undefined): string | undefined {
    return this.relationships(part).find(({ id }) => id === attribute(element, 'r:id'))?.target;
  }

  /** Adds a relationship and returns its id. */
  relate(part: string, kind: string, target: string, isExternal = false): string {
    const name = relationshipsPart(part);
    if (!this.#parts.has(name)) this.#parts.set(name, Buffer.from(emptyRelationships));
    const taken = new Set(this.relationships(part).map(({ id }) => id));
    let number = taken.size + 1;
    while (taken.has(`rId${number}`)) number++;
    appendEntry(this.xml(name), 'Relationship', {
      Id: `rId${number}`,
      Type: `${namespaces.r}/${kind}`,
      Target: isExternal ? target : posix.relative(`/${posix.dirname(part)}`, `/${target}`),
      ...(isExternal && { TargetMode: 'External' }),
    });
    return `rId${number}`;
  }

  /** Removes those of the relationships that the part no longer uses. */
  release(part: string, ids: string[]): void {
    const used = new Set(listRelationshipIds(this.xml(part)));
    const unused = this.relationships(part).filter(({ id }) => ids.includes(id) && !used.has(id));
    remove(...unused.map(({ element }) => element));
  }

  /** Deletes the parts that no relationship leads to, so that deleted content does not stay in the file. */
  removeOrphans(): void {
    const reachable = new Set(['']);
    for (const part of reachable) {
      // The address of a link may be anything, also one that is no valid URL.
      for (const { target, isExternal } of this.relationships(part)) {
        if (!isExternal) reachable.add(target);
      }
    }
    const kept = [...reachable].flatMap((part) => [part, relationshipsPart(part)]);
    const keys = new Set([contentTypesPart, ...kept].map(toComparableName));
    for (const part of this.#parts.keys()) {
      if (keys.has(toComparableName(part))) continue;
      this.#parts.delete(part);
      this.#parsed.delete(part);
    }
    for (const entry of children(this.xml(contentTypesPart))) {
      const part = attribute(entry, 'PartName')?.slice(1);
      if (part && !keys.has(toComparableName(part))) remove(entry);
    }
  }

  save(): Uint8Array {
    const names = new Set([contentTypesPart, ...this.#parts.keys()]);
    return zipSync(Object.fromEntries(Array.from(names, (part) => [part, this.bytes(part)])));
  }
}

/** Lists the ids of the relationships that an element and its descendants use. */
export function listRelationshipIds(root: Element): string[] {
  return [root, ...descendants(root)]
    .flatMap((element) => Array.from(element.attributes))
    .filter(({ namespaceURI }) => namespaceURI === namespaces.r)
    .map(({ value }) => value);
}

/** Part names ignore case, and may be percent-encoded in one place but not in another. */
function toComparableName(part: string): string {
  return new URL(part, 'file:///').pathname.toLowerCase();
}

function relationshipsPart(part: string): string {
  return posix.join(posix.dirname(part), '_rels', `${posix.basename(part)}.rels`);
}

function appendEntry(root: Element, name: string, attributes: Record<string, string>): void {
  const entry = root.ownerDocument!.createElementNS(root.namespaceURI, name);
  for (const [key, value] of Object.entries(attributes)) entry.setAttribute(key, value);
  root.appendChild(entry);
}

function serialize(document: Document): string {
  return new XMLSerializer().serializeToString(document);
}

/**
 * Converts the parts of a strict file to the usual format, which allows all that the strict one does. The opposite is
 * not true, so content that is added here would not fit into a strict file.
 */
function convertStrictParts(parts: Map<string, Uint8Array>): Map<string, Uint8Array> {
  const root = Buffer.from(parts.get('_rels/.rels') ?? []);
  if (!root.includes(strictSchemas)) return parts;
  return new Map(Array.from(parts, ([name, bytes]) => [name, convertPart(name, bytes)]));
}

function convertPart(name: string, bytes: Uint8Array): Uint8Array {
  if (!/\.(?:xml|rels|vml)$/i.test(name)) return bytes;
  // This encoding keeps every byte, and the names to replace are ASCII.
  const xml = Buffer.from(bytes).toString('latin1');
  if (!xml.includes(strictSchemas)) return bytes;
  const converted = xml
    .replace(strictSchema, (_, start: string, area: string, schema: string) => {
      const usual = schema.replace(/(?<=^|\/)(extended|custom)Properties$/, '$1-properties');
      return `${start}http://schemas.openxmlformats.org/${area}/2006/${usual}`;
    })
    .replace(strictConformance, '$1');
  return Buffer.from(converted, 'latin1');
}
