import PptxGenJS from 'pptxgenjs';
import type { Output } from '../common/command-line.ts';
import { InputError } from '../common/input-error.ts';
import { type Block, plainText, type TextBlock } from '../common/markdown.ts';
import { colors, fonts } from '../common/theme.ts';
import { pointsPerInch, toPackage } from '../ooxml/charts.ts';
import { descendants, stripControls } from '../ooxml/xml.ts';
import {
  bodySize,
  type Box,
  completeTemplate,
  contentBox,
  defineLayouts,
  gap,
  layouts,
  sideTextBox,
  titleBox,
} from './masters.ts';
import { planSlides, type SlidePlan } from './outline.ts';
import { setText } from './shape-text.ts';
import { addVisual, estimateHeight } from './visuals.ts';

const cardPadding = 0.25;
const cardHeadingHeight = 0.8;
const cardHeadingSize = 26;
/** A short list is written in this size and spread, so that it does not leave the slide half empty. */
const shortListSize = 28;
const maxSpreadInches = 0.5;

/** Creates a presentation. The notes of the result name the slides that are too full. */
export async function createPresentation(
  blocks: Block[],
  accent: string,
  footer?: string,
): Promise<Output> {
  const plans = planSlides(blocks);
  if (!plans[0]) throw new InputError('There are no slides. Begin each one with "## Slide title".');
  const deck = new PptxGenJS();
  deck.layout = 'LAYOUT_WIDE';
  deck.theme = { headFontFace: fonts.latin, bodyFontFace: fonts.latin };
  Object.assign(deck, {
    title: stripControls(plainText(plans[0].title.spans)),
    author: '',
    company: '',
    subject: '',
  });
  defineLayouts(deck, accent, footer);
  const writers = plans.map((plan) => new SlideWriter(deck, plan, accent));
  const archive = await toPackage(deck);
  completeTemplate(archive, accent);
  for (const [index, { texts }] of writers.entries()) {
    const part = `ppt/slides/slide${index + 1}.xml`;
    for (const shape of descendants(archive.xml(part), 'p:sp')) {
      const text = texts.get(descendants(shape, 'a:t')[0]?.textContent ?? '');
      if (text) setText({ archive, part }, shape, text);
    }
  }
  const notes = writers.flatMap(({ fits }, index) =>
    fits ? [] : `Slide ${index + 1} is too full. Shorten or split it.`,
  );
  return { content: archive.save(), notes };
}

/** Lays out one slide. The library cannot format text inside list items, so it gets markers in place of texts. */
class SlideWriter {
  readonly texts = new Map<string, TextBlock[]>();
  fits = true;
  readonly #slide: PptxGenJS.Slide;
  readonly #accent: string;

  constructor(deck: PptxGenJS, plan: SlidePlan, accent: string) {
    const { isCover, title, text, columns, visuals, notes } = plan;
    if (isCover && columns.length + visuals.length > 0) {
      throw new InputError(
        `The cover "${plainText(title.spans)}" can hold only text. Begin a slide with "##".`,
      );
    }
    const masterName = chooseLayout(plan);
    this.#slide = deck.addSlide({ masterName });
    this.#accent = accent;
    this.#slide.addNotes(stripControls(notes.join('\n')));
    this.#addText([title], {
      placeholder: 'title',
      fontSize: isCover ? undefined : this.#shrink([title], titleBox, 30, 24),
    });
    if (masterName === layouts.free) this.#addFreeContent(plan);
    else {
      const box = masterName === layouts.textAndVisual ? sideTextBox : contentBox;
      this.#addText(text, { placeholder: 'body', ...this.#fill(text, box) });
      const x = sideTextBox.x + sideTextBox.w + gap;
      this.#addPanels(plan, { ...contentBox, x, w: contentBox.x + contentBox.w - x });
    }
  }

  #addFreeContent(plan: SlidePlan): void {
    const leadHeight = plan.text.length > 0 ? measure(plan.text, 20, contentBox.w) + 0.1 : 0;
    if (leadHeight > 0) {
      this.#addText(plan.text, {
        ...contentBox,
        h: leadHeight,
        fontSize: 20,
        color: colors.text,
        margin: 0,
        valign: 'top',
      });
    }
    this.#addPanels(plan, {
      ...contentBox,
      y: contentBox.y + leadHeight,
      h: Math.max(contentBox.h - leadHeight, 1),
    });
  }

  /** Places columns and visuals side by side. */
  #addPanels({ columns, visuals }: SlidePlan, area: Box): void {
    const count = columns.length + visuals.length;
    const w = (area.w - gap * (count - 1)) / count;
    const boxAt = (index: number) => ({ ...area, x: area.x + index * (w + gap), w });
    if (count > 4) this.fits = false;
    const inner = {
      ...area,
      w: w - 2 * cardPadding,
      h: area.h - cardHeadingHeight - 2 * cardPadding,
    };
    const headingBox = { ...inner, h: cardHeadingHeight - 0.1 };
    const fit = (part: (column: TextBlock[]) => TextBlock[], box: Box, normal: number) =>
      Math.min(
        normal,
        ...columns.map((each) => this.#shrink(part(each), box, normal, 14) ?? normal),
      );
    const headingSize = fit((column) => column.slice(0, 1), headingBox, cardHeadingSize);
    const fontSize = fit((column) => column.slice(1), inner, headingSize - 2);
    const needed = Math.max(
      ...columns.map((column) => measure(column.slice(1), fontSize, inner.w)),
    );
    const h =
      visuals.length > 0 ? area.h : Math.min(area.h, Math.max(needed + cardHeadingHeight + 1, 3.6));
    for (const [index, column] of columns.entries())
      this.#addCard(column, { ...boxAt(index), h }, { fontSize, headingSize });
    for (const [index, visual] of visuals.entries()) {
      if (!addVisual(this.#slide, visual, boxAt(columns.length + index), this.#accent))
        this.fits = false;
    }
  }

  #addCard(
    column: TextBlock[],
    box: Box,
    { fontSize, headingSize }: { fontSize: number; headingSize: number },
  ): void {
    const margin = cardPadding * pointsPerInch;
    this.#addText(column.slice(0, 1), {
      ...box,
      h: cardHeadingHeight,
      margin: [margin, margin, 0, 0],
      fontSize: headingSize,
      color: colors.white,
      fill: { color: this.#accent },
    });
    this.#addText(column.slice(1), {
      ...box,
      y: box.y + cardHeadingHeight,
      h: box.h - cardHeadingHeight,
      margin,
      fontSize,
      color: colors.text,
      fill: { color: colors.shade },
      valign: 'top',
      paraSpaceAfter: 10,
    });
  }

  #addText(blocks: TextBlock[], options: PptxGenJS.TextPropsOptions): void {
    const marker = `{{text ${this.texts.size}}}`;
    this.texts.set(marker, blocks);
    // Options of the run are the only ones that a placeholder's own do not override.
    this.#slide.addText([{ text: marker, options: { fontSize: options.fontSize } }], options);
  }

  /** Returns a larger font and more space between the lines for a short list, and a smaller font for a long one. */
  #fill(blocks: TextBlock[], box: Box): { fontSize?: number; paraSpaceAfter?: number } {
    const isFlat = blocks.every((block) => block.type === 'item' && block.level === 0);
    const size = [shortListSize, 24].find((each) => measure(blocks, each, box.w) < box.h * 0.6);
    if (!isFlat || !size) return { fontSize: this.#shrink(blocks, box, bodySize, 16) };
    const free = (box.h - measure(blocks, size, box.w)) / blocks.length;
    return { fontSize: size, paraSpaceAfter: Math.min(free, maxSpreadInches) * pointsPerInch };
  }

  /** Returns a smaller font size if the text does not fit at the normal one. */
  #shrink(blocks: TextBlock[], box: Box, normal: number, minimum: number): number | undefined {
    let size = normal;
    const overflows = () => measure(blocks, size, box.w) > box.h + 0.2;
    while (size > minimum && overflows()) size -= 2;
    if (overflows()) this.fits = false;
    return size === normal ? undefined : size;
  }
}

function chooseLayout({ isCover, text, columns, visuals }: SlidePlan): string {
  if (isCover) return layouts.cover;
  if (text.length === 0 || columns.length > 0) return layouts.free;
  if (visuals.length === 0) return layouts.text;
  // A single sentence introduces the visual from above, and so does any text before a table.
  const isLead = text.length === 1 || visuals.length > 1 || visuals[0]?.type === 'table';
  return isLead ? layouts.free : layouts.textAndVisual;
}

function measure(blocks: TextBlock[], fontSize: number, width: number): number {
  const spacing = 0.19;
  const heightOf = (block: TextBlock) =>
    estimateHeight(
      plainText(block.spans),
      fontSize,
      width - (block.type === 'item' ? 0.4 * (block.level + 1) : 0),
    );
  return blocks.reduce((sum, block) => sum + heightOf(block) + spacing, 0);
}
