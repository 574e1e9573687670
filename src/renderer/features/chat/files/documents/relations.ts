import type { ReadEntry } from './read-zip.ts';
import { findAll, readXml } from './xml.ts';

/** Finds the file in the archive that an element of the main document, such as "xl/workbook.xml", refers to. */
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
