import type { ReadEntry } from './read-zip.ts';

/** An empty document when the archive has no such file. */
export async function readXml(readEntry: ReadEntry, name: string): Promise<Document> {
  const source = (await readEntry(name)) ?? '<none/>';
  return new DOMParser().parseFromString(source, 'application/xml');
}

/** All within the element, whatever prefix the program that wrote the document gave to their names. */
export function findAll(parent: Document | Element, localName: string): Element[] {
  return Array.from(parent.getElementsByTagName('*')).filter(
    (each) => each.localName === localName,
  );
}
