import { Fragment } from 'react';

/** A text in which the words that somebody looked for stand out. */
export function Highlighted({ text, query }: { text: string; query: string }) {
  return splitAtWords(text, query).map((part, index) =>
    // Every second part is one of the words.
    index % 2 === 1 ? (
      <mark key={index} className="rounded-xs bg-accent-soft text-accent">
        {part}
      </mark>
    ) : (
      <Fragment key={index}>{part}</Fragment>
    ),
  );
}

export function splitAtWords(text: string, query: string): string[] {
  const words = query.split(/\s+/).filter(Boolean);
  if (words.length === 0) return [text];
  // The longest first, or a part of a word would hide the whole.
  const alternatives = words
    .toSorted((a, b) => b.length - a.length)
    .map((word) => word.replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`));
  return text.split(new RegExp(`(${alternatives.join('|')})`, 'giu'));
}
