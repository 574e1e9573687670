import { Fragment } from 'react';

/** Renders a text with the query's words highlighted. */
export function Highlighted({ text, query }: { text: string; query: string }) {
  return splitAtWords(text, query).map((part, index) =>
    // The split puts the matches at the odd indexes.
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
  // Longer words come first, so that a prefix does not shadow them.
  const alternatives = words
    .toSorted((a, b) => b.length - a.length)
    .map((word) => word.replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`));
  return text.split(new RegExp(`(${alternatives.join('|')})`, 'giu'));
}
