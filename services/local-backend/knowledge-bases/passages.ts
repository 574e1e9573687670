import { cutText } from '#shared/cut-text.ts';
import type { Section } from '#shared/knowledge-bases/records.ts';

const passageLength = 1200;

/** Splits the sections into passages that are short enough to quote, at paragraphs, lines or sentences. */
export function splitIntoPassages(sections: readonly Section[]): Section[] {
  return sections.flatMap(({ text, ...place }) =>
    splitText(text).map((piece) => ({ ...place, text: piece })),
  );
}

function splitText(text: string): string[] {
  const pieces: string[] = [];
  let rest = text.trim();
  while (rest.length > passageLength) {
    const end = findBreak(rest);
    pieces.push(rest.slice(0, end).trim());
    rest = rest.slice(end).trim();
  }
  return rest ? [...pieces, rest] : pieces;
}

function findBreak(text: string): number {
  const start = text.slice(0, passageLength);
  for (const boundary of [/\n\s*\n/g, /\n/g, /[.!?]\s|[。！？]/g, /\s/g]) {
    const last = [...start.matchAll(boundary)].at(-1);
    const end = last ? last.index + last[0].length : 0;
    // A break near the beginning would leave a passage without context.
    if (end > passageLength / 3) return end;
  }
  return cutText(start, passageLength).length;
}
