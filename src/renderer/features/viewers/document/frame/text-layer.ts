import { findScroller } from './office.ts';

interface Point {
  clientX: number;
  clientY: number;
}

const textLayer = '[data-ooxml-selection-surface]';

/**
 * Selects text by dragging, from and to the text nearest to the pointer. The library positions each word
 * absolutely, so the browser's own selection jumps to the start of the page whenever the pointer is beside a word.
 */
export function enableDragSelection(container: HTMLElement): void {
  container.addEventListener('mousedown', (down) => {
    const isOnPage = (down.target as Element).closest(`canvas, ${textLayer}`) !== null;
    if (!isOnPage || down.button !== 0 || down.detail !== 1 || down.shiftKey) return;
    const anchor = findCaret(container, down);
    if (!anchor) return;
    down.preventDefault();
    focus();
    findScroller(container)?.focus({ preventScroll: true });
    getSelection()?.collapse(...anchor);

    const drag = new AbortController();
    const extend = (move: MouseEvent): void => {
      if (move.buttons === 0) return drag.abort();
      const caret = findCaret(container, move);
      if (caret) getSelection()?.setBaseAndExtent(...anchor, ...caret);
    };
    addEventListener('mousemove', extend, { signal: drag.signal });
    addEventListener('mouseup', () => drag.abort(), { signal: drag.signal });
  });
}

/** Returns the text in the range with breaks between its paragraphs, which the text layer leaves out. */
export function readSelectedText(container: HTMLElement, range: Range): string {
  const texts = [...listTexts(container)].filter((text) => range.intersectsNode(text));
  const pieces = texts.map((text, index) => {
    const start = text === range.startContainer ? range.startOffset : 0;
    const end = text === range.endContainer ? range.endOffset : text.length;
    const startsParagraph = index > 0 && paragraphOf(text) !== paragraphOf(texts[index - 1]!);
    return (startsParagraph ? '\n' : '') + text.data.slice(start, end);
  });
  return pieces.join('');
}

/** Returns a key for the paragraph of a text. Slides do not name their paragraphs, so there it is the line. */
function paragraphOf(text: Text): string {
  const { dataset, style } = text.parentElement!;
  return dataset.sourcePath ?? `${dataset.elementIndex} ${style.top}`;
}

/** Returns the position between two characters that is nearest to the point, preferring the point's line. */
function findCaret(
  container: HTMLElement,
  { clientX, clientY }: Point,
): [Text, number] | undefined {
  let nearest: { text: Text; distance: number } | undefined;
  for (const text of listTexts(container)) {
    const { left, right, top, bottom } = measure(text, 0, text.length);
    const distance =
      Math.max(top - clientY, clientY - bottom, 0) * 100 +
      Math.max(left - clientX, clientX - right, 0);
    if (!nearest || distance < nearest.distance) nearest = { text, distance };
  }
  if (!nearest) return undefined;
  const { text } = nearest;
  const distances = Array.from({ length: text.length + 1 }, (_, offset) =>
    Math.abs(measure(text, offset, offset).left - clientX),
  );
  return [text, distances.indexOf(Math.min(...distances))];
}

function* listTexts(container: HTMLElement): Generator<Text> {
  for (const layer of container.querySelectorAll(textLayer)) {
    const walker = document.createTreeWalker(layer, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) yield walker.currentNode as Text;
  }
}

function measure(text: Text, start: number, end: number): DOMRect {
  const range = new Range();
  range.setStart(text, start);
  range.setEnd(text, end);
  return range.getBoundingClientRect();
}
