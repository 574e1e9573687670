import { Fragment } from 'react';
import { findMatches } from '#shared/messages/search-snippet.ts';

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
  const parts: string[] = [];
  let end = 0;
  for (const match of findMatches(text, query)) {
    parts.push(text.slice(end, match.start), text.slice(match.start, match.end));
    end = match.end;
  }
  return [...parts, text.slice(end)];
}
