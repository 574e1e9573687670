import { InputError } from '../common/input-error.ts';
import {
  type Block,
  isText,
  plainText,
  type TextBlock,
  type VisualBlock,
} from '../common/markdown.ts';

export interface SlidePlan {
  isCover: boolean;
  title: TextBlock;
  /** The text before the first column. */
  text: TextBlock[];
  /** Each column begins with its heading. */
  columns: TextBlock[][];
  visuals: VisualBlock[];
  notes: string[];
}

const notesLabel = /^(?:Notes?|备注)[:：]\s*/;

/** Splits blocks into slides: "#" begins a cover, "##" a slide and "###" a column. */
export function planSlides(blocks: Block[]): SlidePlan[] {
  const slides: SlidePlan[] = [];
  for (const block of blocks) {
    const slide = slides.at(-1);
    if (block.type === 'break') continue;
    if (block.type === 'heading' && block.level <= 2) {
      slides.push({
        isCover: block.level === 1,
        title: block,
        text: [],
        columns: [],
        visuals: [],
        notes: [],
      });
    } else if (!slide) throw new InputError('Begin with "# Title" or "## Slide title".');
    else if (!isText(block)) slide.visuals.push(block);
    else addText(slide, block);
  }
  return slides;
}

function addText(slide: SlidePlan, block: TextBlock): void {
  const text = plainText(block.spans);
  if (slide.notes.length > 0 || (block.type === 'paragraph' && notesLabel.test(text))) {
    slide.notes.push(text.replace(notesLabel, ''));
  } else if (block.type === 'heading' && block.level === 3) slide.columns.push([block]);
  else (slide.columns.at(-1) ?? slide.text).push(block);
}
