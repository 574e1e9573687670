import type { Element } from '@xmldom/xmldom';
import { diffWordsWithSpace } from 'diff';
import * as z from 'zod';
import { InputError } from '../common/input-error.ts';
import { build, child, clone, insertAfter, is, stripControls } from './xml.ts';

export const replacementFields = {
  find: z.string().min(1),
  with: z.string(),
  all: z.boolean().optional(),
};

type Replacement = z.infer<z.ZodObject<typeof replacementFields>>;

/**
 * Replaces text in paragraphs, each given as its text elements. A match may span several of them, and the
 * characters that do not change keep their format. Throws if there is no match, or several without `all`.
 */
export function replaceText(paragraphs: Element[][], replacement: Replacement): void {
  const { find, all } = replacement;
  const matches = paragraphs.flatMap((elements) => {
    const text = elements.map(({ textContent }) => textContent).join('');
    return findOffsets(text, find).map((offset) => ({ elements, offset }));
  });
  if (matches.length === 0) {
    throw new InputError(
      `"${find}" was not found. Copy it from one line of the output of "read", without its number.`,
    );
  }
  if (matches.length > 1 && !all) {
    throw new InputError(
      `"${find}" occurs ${matches.length} times. Narrow it down, or add "all": true.`,
    );
  }
  const changes = findChanges(find, stripControls(replacement.with));
  for (const { elements, offset } of matches.toReversed()) {
    for (const { start, end, text } of changes.toReversed())
      splice(elements, offset + start, offset + end, text);
  }
  if (!replacement.with.includes('\n')) return;
  for (const element of new Set(matches.flatMap(({ elements }) => elements))) breakLines(element);
}

/** Gives each line of a text an element of its own in the same format. Slides have line breaks between their runs. */
function breakLines(element: Element): void {
  const isInSlide = is(element, 'a:t');
  const run = isInSlide ? (element.parentNode as Element) : element;
  const [first = '', ...lines] = element.textContent!.split('\n');
  element.textContent = first;
  for (const line of lines.toReversed()) {
    const next = clone(run);
    (isInSlide ? child(next, 'a:t')! : next).textContent = line;
    insertAfter(run, next);
    insertAfter(run, build(run, isInSlide ? '<a:br/>' : '<w:br/>'));
  }
}

/** Finds the text with any kind of blank, because those that keep a line together look like the others. */
function findOffsets(original: string, wanted: string): number[] {
  const [text, find] = [original, wanted].map((each) =>
    each.replaceAll(/[\u00A0\u202F]/g, ' '),
  ) as [string, string];
  const offsets = [];
  for (let at = text.indexOf(find); at >= 0; at = text.indexOf(find, at + find.length))
    offsets.push(at);
  return offsets;
}

interface Change {
  start: number;
  end: number;
  text: string;
}

/**
 * Returns the ranges of `before` that change, with their new texts. They are single words where each new word has an
 * old one whose format it can take over, and otherwise the whole passage between words that stay.
 */
function findChanges(before: string, after: string): Change[] {
  const passages: Change[][] = [[]];
  let offset = 0;
  for (const { added, removed, value } of diffWordsWithSpace(before, after)) {
    const start = offset;
    if (!added) offset += value.length;
    if (!added && !removed) {
      if (value.trim() !== '') passages.push([]);
      continue;
    }
    const changes = passages.at(-1)!;
    if (changes.at(-1)?.end !== start) changes.push({ start, end: start, text: '' });
    const change = changes.at(-1)!;
    change.end = offset;
    if (added) change.text += value;
  }
  const changes = passages.flatMap((passage) => joinUnlessPaired(passage, before));
  // An insertion also rewrites a neighbouring character, whose format it takes over.
  return changes.map(({ start, end, text }) => {
    if (start < end) return { start, end, text };
    return start > 0
      ? { start: start - 1, end, text: before[start - 1] + text }
      : { start, end: 1, text: text + before[0] };
  });
}

function joinUnlessPaired(changes: Change[], before: string): Change[] {
  const countWords = (text: string): number => text.trim().split(/\s+/).length;
  const isPaired = changes.every(
    ({ start, end, text }) => countWords(before.slice(start, end)) === countWords(text),
  );
  if (isPaired) return changes;
  return [
    changes.reduce((joined, { start, end, text }) => ({
      start: joined.start,
      end,
      text: joined.text + before.slice(joined.end, start) + text,
    })),
  ];
}

function splice(elements: Element[], start: number, end: number, inserted: string): void {
  let offset = 0;
  for (const element of elements) {
    const text = element.textContent ?? '';
    const [from, to] = [start - offset, end - offset];
    offset += text.length;
    if (to <= 0 || from >= text.length) continue;
    element.textContent = (from >= 0 ? text.slice(0, from) + inserted : '') + text.slice(to);
    if (is(element, 'w:t')) element.setAttribute('xml:space', 'preserve');
  }
}
