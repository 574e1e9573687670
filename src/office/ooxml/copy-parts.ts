import type { Element } from '@xmldom/xmldom';
import type { OfficePackage, Relationship } from './office-package.ts';
import { attribute, descendants, namespaces } from './xml.ts';

export interface PartRef {
  archive: OfficePackage;
  part: string;
}

/**
 * Copies a part into the top folder (such as "word") of a package, together with the parts that it refers to.
 * Targets for which `isShared` is true are referred to rather than copied. Returns the name of the copy.
 */
export function copyPart(
  source: PartRef,
  archive: OfficePackage,
  folder: string,
  isShared: (relationship: Relationship) => boolean = () => false,
): string {
  const part = archive.add(
    source.part.replace(/^[^/]+/, folder),
    source.archive.contentType(source.part),
    source.archive.bytes(source.part),
  );
  for (const relationship of source.archive.relationships(source.part)) {
    const { kind, target, isExternal, element } = relationship;
    const copy =
      isExternal || isShared(relationship)
        ? target
        : copyPart({ ...source, part: target }, archive, folder, isShared);
    archive.relate(part, kind, copy, isExternal);
    // The copied XML still uses the original's ids, and not every type has the standard prefix.
    const added = archive.relationships(part).at(-1)!.element;
    for (const name of ['Id', 'Type']) added.setAttribute(name, attribute(element, name) ?? '');
  }
  return part;
}

/** Returns a copy of an element for use in another package, with its pictures, charts and links. */
export function importElement(element: Element, source: PartRef, target: PartRef): Element {
  const { archive, part } = target;
  const copy = archive.xml(part).ownerDocument!.importNode(element, true);
  const relationships = source.archive.relationships(source.part);
  for (const each of [copy, ...descendants(copy)]) {
    for (const { namespaceURI, name, value } of Array.from(each.attributes)) {
      const found = namespaceURI === namespaces.r && relationships.find(({ id }) => id === value);
      if (!found) continue;
      const destination = found.isExternal
        ? found.target
        : copyPart({ ...source, part: found.target }, archive, topFolder(part));
      const id = archive.relate(part, found.kind, destination, found.isExternal);
      each.setAttributeNS(namespaceURI, name, id);
    }
  }
  return copy;
}

export function topFolder(part: string): string {
  return part.split('/')[0]!;
}
