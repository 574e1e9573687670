import type { ReadEntry } from './read-zip.ts';
import { findAll, readXml } from './xml.ts';

/** Returns a lookup from the elements of a document, such as "xl/workbook.xml", to the entries they refer to. */
export async function readRelations(
  readEntry: ReadEntry,
  document: string,
): Promise<(element: Element) => string> {
  const [folder = '', name = ''] = document.split('/');
  const relations = await readXml(readEntry, `${folder}/_rels/${name}.rels`);
  const targets = new Map(
    findAll(relations, 'Relationship').map((each) => [
      each.getAttribute('Id'),
      each.getAttribute('Target') ?? '',
    ]),
  );
  return (element) => {
    const id = Array.from(element.attributes).find((each) => each.name.endsWith(':id'))?.value;
    const target = targets.get(id ?? '') ?? '';
    return target.startsWith('/') ? target.slice(1) : `${folder}/${target}`;
  };
}
