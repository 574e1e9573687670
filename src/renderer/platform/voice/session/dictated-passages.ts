import type { DictationResult } from '#shared/voice/dictation.ts';

export interface Dictated extends Pick<DictationResult, 'rawText'> {
  sessionId: string;
  /** The text as it was inserted. */
  insertedText: string;
}

interface Passage extends Dictated {
  start: number;
  end: number;
  /** Set once its first or its last words were deleted. What the user types there next takes their place. */
  isStartOpen?: boolean;
  /** How many spaces the text that takes the place of the last words may have. */
  spacesAtEnd?: number;
}

/** Follows dictated passages through the user's edits of a text, to learn from the corrections. */
export class DictatedPassages {
  #text = '';
  #passages: Passage[] = [];

  /** `text` already contains the passage, which begins at `start`. */
  add(dictated: Dictated, text: string, start: number): void {
    this.follow(text);
    this.#passages.push({ ...dictated, start, end: start + dictated.insertedText.length });
  }

  follow(text: string): void {
    const before = this.#text;
    this.#text = text;
    if (this.#passages.length === 0 || text === before) return;
    const from = countCommon(before, text, (line, index) => line[index]);
    const rest = [before.slice(from), text.slice(from)] as const;
    const tail = countCommon(...rest, (line, index) => line[line.length - 1 - index]);
    const edit = {
      from,
      to: before.length - tail,
      removed: before.slice(from, before.length - tail),
      added: text.slice(from, text.length - tail),
    };
    this.#passages = this.#passages.flatMap((passage) => {
      if (isWithin(passage, edit)) return [changeWithin(passage, edit)];
      const { start, end, insertedText } = passage;
      if (from >= end) return [passage];
      const growth = text.length - before.length;
      if (edit.to <= start) return [{ ...passage, start: start + growth, end: end + growth }];
      // The user has replaced more than the passage, which is known only if it is still there as a whole.
      const found = text.indexOf(insertedText);
      return found < 0 ? [] : [{ ...passage, start: found, end: found + insertedText.length }];
    });
  }

  /** Returns the passages that the user has changed, and forgets all. */
  takeCorrections(): (Dictated & { finalText: string })[] {
    const passages = this.#passages;
    this.#passages = [];
    return passages
      .map(({ start, end, ...dictated }) => ({
        ...dictated,
        finalText: this.#text.slice(start, end).trim(),
      }))
      .filter(({ insertedText, finalText }) => finalText && finalText !== insertedText.trim());
  }
}

interface Edit {
  from: number;
  to: number;
  removed: string;
  added: string;
}

function isWithin(passage: Passage, { from, to, added }: Edit): boolean {
  const { start, end, isStartOpen, spacesAtEnd = -1 } = passage;
  if (from < start || to > end) return false;
  if (from < to || (from > start && from < end)) return true;
  return from === end ? countSpaces(added) <= spacesAtEnd : isStartOpen === true;
}

function changeWithin(passage: Passage, { from, to, removed, added }: Edit): Passage {
  const { start, end, spacesAtEnd = 0 } = passage;
  return {
    ...passage,
    end: end + added.length - removed.length,
    isStartOpen: from === start && !added,
    ...(to === end && { spacesAtEnd: spacesAtEnd + countSpaces(removed) - countSpaces(added) }),
  };
}

function countSpaces(text: string): number {
  return text.split(/\s/).length - 1;
}

function countCommon(
  one: string,
  other: string,
  at: (text: string, index: number) => string | undefined,
): number {
  const most = Math.min(one.length, other.length);
  let count = 0;
  while (count < most && at(one, count) === at(other, count)) count += 1;
  return count;
}
