import type { Element } from '@xmldom/xmldom';
import PptxGenJS from 'pptxgenjs';
import * as z from 'zod';
import { applyEach, type Output } from '../common/command-line.ts';
import { InputError, pickNumbered } from '../common/input-error.ts';
import { isText, parseMarkdown, type TextBlock } from '../common/markdown.ts';
import { colors } from '../common/theme.ts';
import { emuPerPoint, pointsPerInch, toPackage } from '../ooxml/charts.ts';
import { importElement } from '../ooxml/copy-parts.ts';
import { listRelationshipIds } from '../ooxml/office-package.ts';
import { replacementFields, replaceText } from '../ooxml/replace-text.ts';
import {
  attribute,
  child,
  children,
  descendants,
  insertInOrder,
  is,
  nextId,
  remove,
} from '../ooxml/xml.ts';
import { findNotes, getShapeTree, listShapes, Presentation, type Slide } from './presentation.ts';
import { getRole, setText } from './shape-text.ts';
import { addVisual } from './visuals.ts';

const number = z.int().min(1);
const percent = z.number().min(0).max(100);
/** A slide's number in the file as it was read, or "new" for the slide that was added last. */
const slide = z.union([number, z.literal('new')]);
const after = z.union([z.int().min(0), z.literal('new')]);
const text = z.string();

export const operationSchema = z.discriminatedUnion('op', [
  z.strictObject({ op: z.literal('replace'), ...replacementFields, slide: slide.optional() }),
  z.strictObject({ op: z.literal('setText'), slide, shape: number, markdown: text }),
  z.strictObject({
    op: z.literal('setCell'),
    slide,
    shape: number,
    row: number,
    column: number,
    text,
  }),
  z.strictObject({ op: z.literal('setNotes'), slide, text }),
  z.strictObject({ op: z.literal('deleteShape'), slide, shape: number }),
  z.strictObject({
    op: z.literal('add'),
    slide,
    markdown: text,
    box: z.tuple([percent, percent, percent, percent]).optional(),
  }),
  z.strictObject({
    op: z.literal('addSlide'),
    layout: text,
    after: after.optional(),
    texts: z.array(text),
  }),
  z.strictObject({ op: z.literal('duplicateSlide'), slide, after: after.optional() }),
  z.strictObject({ op: z.literal('moveSlide'), slide, after }),
  z.strictObject({ op: z.literal('deleteSlide'), slide }),
]);

type Operation = z.infer<typeof operationSchema>;
/** Left, top, width and height in percent of the slide. */
type Place = [number, number, number, number];

export async function editPresentation(file: string, operations: Operation[]): Promise<Output> {
  const presentation = new Presentation(file);
  const editor = new Editor(presentation);
  await applyEach(operations, (operation) => editor.apply(operation));
  editor.finish();
  presentation.archive.removeOrphans();
  return { content: presentation.archive.save(), notes: editor.notes };
}

/** Slides and shapes are deleted last, so that their numbers hold for all operations. */
class Editor {
  readonly notes: string[] = [];
  readonly #presentation: Presentation;
  readonly #slides: Slide[];
  readonly #deletedSlides = new Set<Slide>();
  readonly #deletedShapes = new Map<Element, Slide>();
  readonly #freePlaces: [Slide, Element][] = [];
  #newest: Slide | undefined;

  constructor(presentation: Presentation) {
    this.#presentation = presentation;
    this.#slides = presentation.listSlides();
  }

  async apply(operation: Operation): Promise<void> {
    if (operation.op === 'replace') {
      const slides = operation.slide
        ? [this.#getSlide(operation.slide)]
        : this.#presentation.listSlides();
      const paragraphs = slides.flatMap((each) => descendants(getShapeTree(each), 'a:p'));
      return replaceText(
        paragraphs.map((each) => descendants(each, 'a:t')),
        operation,
      );
    }
    if (operation.op === 'addSlide') {
      const position =
        operation.after === undefined
          ? this.#presentation.listSlides().at(-1)
          : this.#getPosition(operation.after);
      const added = this.#place(this.#presentation.addSlide(operation.layout, position), position);
      return fillPlaceholders(added, operation.texts);
    }
    const target = this.#getSlide(operation.slide);
    const getShape = (shape: number) => pickNumbered(listShapes(target), shape, 'shape');
    switch (operation.op) {
      case 'setText':
        return setText(target, getShape(operation.shape), await parseText(operation.markdown));
      case 'setCell': {
        const row = pickNumbered(
          descendants(getShape(operation.shape), 'a:tr'),
          operation.row,
          'row',
        );
        return setText(
          target,
          pickNumbered(children(row, 'a:tc'), operation.column, 'column'),
          toParagraphs(operation.text),
        );
      }
      case 'setNotes': {
        const notes = findNotes(target);
        if (!notes)
          throw new InputError('The slide has no notes page. Duplicate a slide that has one.');
        return setText(notes, notes.shape, toParagraphs(operation.text));
      }
      case 'deleteShape':
        this.#deletedShapes.set(getShape(operation.shape), target);
        this.#freePlaces.push([target, getShape(operation.shape)]);
        return;
      case 'add':
        return this.#addVisual(
          target,
          operation.markdown,
          operation.box ?? this.#takeFreePlace(target) ?? [6, 23, 88, 67],
        );
      case 'duplicateSlide':
        this.#place(
          this.#presentation.duplicate(target),
          this.#getPosition(operation.after ?? operation.slide),
        );
        return;
      case 'moveSlide':
        return this.#presentation.move(target, this.#getPosition(operation.after));
      case 'deleteSlide':
        this.#deletedSlides.add(target);
    }
  }

  finish(): void {
    for (const [shape, { archive, part }] of this.#deletedShapes) {
      const id = attribute(descendants(shape, 'p:cNvPr')[0], 'id');
      const timing = child(archive.xml(part), 'p:timing');
      // PowerPoint reports an animation without its shape as damage.
      if (descendants(timing).some((each) => attribute(each, 'spid') === id)) {
        remove(timing);
        this.notes.push(
          'A deleted shape was animated, so the animations of its slide were removed.',
        );
      }
      remove(shape);
      archive.release(part, listRelationshipIds(shape));
    }
    for (const each of this.#deletedSlides) this.#presentation.delete(each);
  }

  #getSlide(reference: number | 'new'): Slide {
    if (reference !== 'new') return pickNumbered(this.#slides, reference, 'slide');
    if (!this.#newest) throw new InputError('No slide has been added yet.');
    return this.#newest;
  }

  #getPosition(reference: number | 'new'): Slide | undefined {
    return reference === 0 ? undefined : this.#getSlide(reference);
  }

  #place(added: Slide, position: Slide | undefined): Slide {
    this.#presentation.move(added, position);
    this.#newest = added;
    return added;
  }

  /** Returns the place of a table, picture or chart that was deleted from the slide, for the one that replaces it. */
  #takeFreePlace(target: Slide): Place | undefined {
    const index = this.#freePlaces.findIndex(
      ([slide, shape]) => slide === target && (is(shape, 'p:graphicFrame') || is(shape, 'p:pic')),
    );
    const [, shape] = (index < 0 ? undefined : this.#freePlaces.splice(index, 1)[0]) ?? [];
    const place = child(shape, 'p:xfrm') ?? child(shape, 'p:spPr', 'a:xfrm');
    if (!place) return undefined;
    const size = child(this.#presentation.root, 'p:sldSz');
    const read = (part: string, name: string, whole: string) =>
      (100 * Number(attribute(child(place, part), name))) / Number(attribute(size, whole));
    return [
      read('a:off', 'x', 'cx'),
      read('a:off', 'y', 'cy'),
      read('a:ext', 'cx', 'cx'),
      read('a:ext', 'cy', 'cy'),
    ];
  }

  /** Draws the visual in a presentation of its own, and moves it over. */
  async #addVisual(target: Slide, markdown: string, [x, y, w, h]: Place): Promise<void> {
    const [visual, ...more] = await parseMarkdown(markdown);
    if (!visual || isText(visual) || visual.type === 'break' || more.length > 0) {
      throw new InputError('The Markdown must be exactly one table, picture or chart.');
    }
    const size = child(this.#presentation.root, 'p:sldSz');
    const onePercent = (name: string) =>
      Number(attribute(size, name)) / emuPerPoint / pointsPerInch / 100;
    const [across, down] = [onePercent('cx'), onePercent('cy')];
    const deck = new PptxGenJS();
    const box = { x: x * across, y: y * down, w: w * across, h: h * down };
    if (!addVisual(deck.addSlide(), visual, box, findAccent(target)))
      this.notes.push('A table is too long for its box.');
    const source = { archive: await toPackage(deck), part: 'ppt/slides/slide1.xml' };
    const shape = importElement(listShapes(source)[0]!, source, target);
    const tree = getShapeTree(target);
    descendants(shape, 'p:cNvPr')[0]!.setAttribute(
      'id',
      String(nextId(descendants(tree, 'p:cNvPr'), 'id')),
    );
    insertInOrder(tree, shape, ['extLst']);
  }
}

function findAccent({ archive, part }: Slide): string {
  const follow = (parts: string[], kind: string) =>
    parts.flatMap((each) => archive.related(each, kind));
  const [theme] = ['slideLayout', 'slideMaster', 'theme'].reduce(follow, [part]);
  const [accent] = theme ? descendants(archive.xml(theme), 'a:accent1') : [];
  return attribute(child(accent, 'a:srgbClr'), 'val') ?? colors.accent;
}

/** Fills the title and then the other placeholders, and removes those that stay empty. */
async function fillPlaceholders(target: Slide, texts: string[]): Promise<void> {
  const shapes = listShapes(target).filter((shape) => getRole(shape) !== 'sldNum');
  shapes.sort((a, b) => Number(getRole(b) === 'title') - Number(getRole(a) === 'title'));
  if (texts.length > shapes.length)
    throw new InputError(`The layout has room for ${shapes.length} texts.`);
  for (const [index, shape] of shapes.entries()) {
    const markdown = texts[index];
    if (!markdown) remove(shape);
    else
      setText(
        target,
        shape,
        getRole(shape) === 'title' ? toParagraphs(markdown) : await parseText(markdown),
      );
  }
}

async function parseText(markdown: string): Promise<TextBlock[]> {
  const blocks = await parseMarkdown(markdown);
  if (!blocks.every(isText))
    throw new InputError('Add tables, pictures and charts with the operation "add".');
  return blocks;
}

function toParagraphs(plain: string): TextBlock[] {
  return plain.split('\n').map((line) => ({ type: 'paragraph', spans: [{ text: line }] }));
}
