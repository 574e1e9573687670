import type { Element } from '@xmldom/xmldom';
import { InputError } from '../common/input-error.ts';
import { copyPart, type PartRef } from '../ooxml/copy-parts.ts';
import { OfficePackage } from '../ooxml/office-package.ts';
import {
  append,
  attribute,
  build,
  child,
  children,
  descendants,
  insertAfter,
  insertInOrder,
  namespaces,
  nextId,
  remove,
} from '../ooxml/xml.ts';
import { getPlaceholder, getRole } from './shape-text.ts';

const slideType = 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml';
const firstSlideId = 256;
/** A copy of a slide refers to the same parts of these kinds, and gets its own of all others. */
const sharedKinds = new Set([
  'slideLayout',
  'notesMaster',
  'slide',
  'image',
  'media',
  'video',
  'audio',
]);

export interface Slide extends PartRef {
  /** The slide's element in the presentation's list. */
  entry: Element;
}

/** The list of slides in a presentation. */
export class Presentation {
  readonly archive: OfficePackage;
  readonly root: Element;
  readonly #part: string;

  constructor(file: string) {
    this.archive = OfficePackage.open(file);
    this.#part = this.archive.mainPart('p:presentation', 'PowerPoint (.pptx)');
    this.root = this.archive.xml(this.#part);
  }

  listSlides(): Slide[] {
    const { archive } = this;
    return children(child(this.root, 'p:sldIdLst')).map((entry) => ({
      archive,
      entry,
      part: archive.targetOf(this.#part, entry) ?? 'a slide',
    }));
  }

  listLayouts(): string[] {
    return this.archive
      .related(this.#part, 'slideMaster')
      .flatMap((master) => this.archive.related(master, 'slideLayout'));
  }

  getLayoutName(layout: string): string {
    return attribute(child(this.archive.xml(layout), 'p:cSld'), 'name') ?? layout;
  }

  #listMasters(layouts: string[]): string[] {
    return layouts.flatMap((layout) => this.archive.related(layout, 'slideMaster'));
  }

  /** Appends a slide with the empty title and text placeholders of a layout, in the design of its neighbour. */
  addSlide(layoutName: string, neighbour: Slide | undefined): Slide {
    const { archive } = this;
    // Each design has a layout of that name.
    const offered = this.listLayouts().filter((each) => this.getLayoutName(each) === layoutName);
    const [master] = neighbour
      ? this.#listMasters(archive.related(neighbour.part, 'slideLayout'))
      : [];
    const layout = offered.find((each) => this.#listMasters([each])[0] === master) ?? offered[0];
    if (!layout)
      throw new InputError(`There is no layout "${layoutName}". The output of "read" lists them.`);
    const part = archive.add(
      'ppt/slides/slide.xml',
      slideType,
      `<p:sld xmlns:p="${namespaces.p}" xmlns:a="${namespaces.a}"><p:cSld><p:spTree>
        <p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>
      </p:spTree></p:cSld></p:sld>`,
    );
    archive.relate(part, 'slideLayout', layout);
    const tree = getShapeTree({ archive, part });
    for (const [index, model] of descendants(archive.xml(layout), 'p:sp').entries()) {
      const role = getRole(model) ?? '';
      if (role === 'sldNum') tree.appendChild(tree.ownerDocument!.importNode(model, true));
      if (!['title', 'subTitle', 'body'].includes(role)) continue;
      const shape = append(
        tree,
        `<p:sp><p:nvSpPr><p:cNvPr id="0" name="${role} ${index}"/><p:cNvSpPr/><p:nvPr/></p:nvSpPr>
        <p:spPr/><p:txBody><a:bodyPr/><a:p/></p:txBody></p:sp>`,
      );
      child(shape, 'p:nvSpPr', 'p:nvPr')!.appendChild(
        tree.ownerDocument!.importNode(getPlaceholder(model)!, false),
      );
    }
    for (const [index, each] of descendants(tree, 'p:cNvPr').entries())
      each.setAttribute('id', String(index + 1));
    return this.#register(part);
  }

  /** Appends a copy of a slide, with its own notes and charts. */
  duplicate(slide: Slide): Slide {
    const { archive } = this;
    const part = copyPart(slide, archive, 'ppt', ({ kind }) => sharedKinds.has(kind));
    for (const notes of archive.related(part, 'notesSlide')) {
      remove(
        ...archive
          .relationships(notes)
          .flatMap(({ kind, element }) => (kind === 'slide' ? [element] : [])),
      );
      archive.relate(notes, 'slide', part);
    }
    return this.#register(part);
  }

  /** Moves a slide behind another one and into its section, or to the start. */
  move(slide: Slide, after: Slide | undefined): void {
    if (slide.part === after?.part) return;
    const list = child(this.root, 'p:sldIdLst')!;
    remove(slide.entry, this.#findSectionEntry(slide));
    if (after) insertAfter(after.entry, slide.entry);
    else list.insertBefore(slide.entry, list.firstChild);
    const entry = build(list, `<p14:sldId id="${Number(attribute(slide.entry, 'id'))}"/>`);
    const previous = after && this.#findSectionEntry(after);
    const [firstSection] = descendants(this.root, 'p14:sldIdLst');
    if (previous) insertAfter(previous, entry);
    else firstSection?.insertBefore(entry, firstSection.firstChild);
  }

  delete(slide: Slide): void {
    remove(slide.entry, this.#findSectionEntry(slide));
    // Links and custom shows would keep the slide in the file.
    for (const part of [this.#part, ...this.listSlides().map((each) => each.part)]) {
      for (const { id, element } of this.archive
        .relationships(part)
        .filter(({ target }) => target === slide.part)) {
        remove(
          element,
          ...descendants(this.archive.xml(part)).filter((each) => attribute(each, 'r:id') === id),
        );
      }
    }
  }

  #findSectionEntry({ entry }: Slide): Element | undefined {
    return descendants(this.root, 'p14:sldId').find(
      (each) => attribute(each, 'id') === attribute(entry, 'id'),
    );
  }

  #register(part: string): Slide {
    const list =
      child(this.root, 'p:sldIdLst') ??
      insertInOrder(this.root, build(this.root, '<p:sldIdLst/>'), ['sldSz', 'notesSz']);
    const id = nextId(children(list), 'id', firstSlideId);
    const entry = append(
      list,
      `<p:sldId id="${id}" r:id="${this.archive.relate(this.#part, 'slide', part)}"/>`,
    );
    return { archive: this.archive, part, entry };
  }
}

export function getShapeTree({ archive, part }: PartRef): Element {
  return child(archive.xml(part), 'p:cSld', 'p:spTree')!;
}

/** Lists the shapes of a slide, including those in groups. Commands count them from 1. */
export function listShapes(slide: PartRef): Element[] {
  return descendants(getShapeTree(slide), 'p:sp', 'p:pic', 'p:graphicFrame');
}

/** Returns the shape that holds the speaker's notes, if the slide has a notes page. */
export function findNotes({
  archive,
  part: slide,
}: PartRef): (PartRef & { shape: Element }) | undefined {
  const [part] = archive.related(slide, 'notesSlide');
  const shape = part && listShapes({ archive, part }).find((each) => getRole(each) === 'body');
  return shape ? { archive, part, shape } : undefined;
}
