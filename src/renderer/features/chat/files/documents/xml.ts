import type { ReadEntry } from './read-zip.ts';

/** Parses an XML entry. Returns an empty document if the archive lacks it. */
export async function readXml(readEntry: ReadEntry, name: string): Promise<Document> {
  const source = (await readEntry(name)) ?? '<none/>';
  return new DOMParser().parseFromString(source, 'application/xml');
}

/** Returns all descendants with this local name, whatever their namespace prefix. */
export function findAll(parent: Document | Element, localName: string): Element[] {
  return Array.from(parent.getElementsByTagName('*')).filter(
    (each) => each.localName === localName,
  );
}
