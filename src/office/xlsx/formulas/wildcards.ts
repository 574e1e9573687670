import { errors } from './values.ts';

/** Longer patterns are an error in spreadsheets, and would take long to match. */
const maxPatternLength = 255;

/** The text between two asterisks. `undefined` stands for any character. */
type Segment = (string | undefined)[];
export type Pattern = [Segment, ...Segment[]];

/** Parses a text in which * stands for any characters, ? for one, and ~ makes the next one literal. Ignores case. */
export function parsePattern(text: string): Pattern {
  if (text.length > maxPatternLength) throw errors.value;
  const pattern: Pattern = [[]];
  for (const [part] of text.toLowerCase().matchAll(/~[*?~]|[^]/g)) {
    if (part === '*') pattern.push([]);
    else pattern.at(-1)!.push(part === '?' ? undefined : part.at(-1));
  }
  return pattern;
}

/** Returns where the first match begins at or after `start`, or -1. */
export function findPattern(pattern: Pattern, text: string, start = 0): number {
  const [first, ...others] = pattern;
  const lower = text.toLowerCase();
  const position = findSegment(first, lower, start);
  return position >= 0 && follow(others, lower, position + first.length) ? position : -1;
}

/** Returns whether the pattern matches the whole text. */
export function matchesPattern([first, ...others]: Pattern, text: string): boolean {
  const lower = text.toLowerCase();
  const last = others.pop();
  if (!last) return lower.length === first.length && isAt(first, lower, 0);
  const end = lower.length - last.length;
  return (
    first.length <= end &&
    isAt(first, lower, 0) &&
    isAt(last, lower, end) &&
    follow(others, lower.slice(0, end), first.length)
  );
}

/** Looks for each segment behind the one before. Taking the first place for each leaves most for the others. */
function follow(segments: Segment[], text: string, start: number): boolean {
  let end = start;
  return segments.every((segment) => {
    const position = findSegment(segment, text, end);
    end = position + segment.length;
    return position >= 0;
  });
}

function findSegment(segment: Segment, text: string, start: number): number {
  for (let position = start; position + segment.length <= text.length; position++) {
    if (isAt(segment, text, position)) return position;
  }
  return -1;
}

function isAt(segment: Segment, text: string, position: number): boolean {
  return segment.every(
    (character, index) => character === undefined || character === text[position + index],
  );
}
