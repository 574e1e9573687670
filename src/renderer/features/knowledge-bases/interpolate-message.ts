import type { ReactNode } from 'react';

const placeholder = /\{\{\s*(\w+)\s*\}\}|\{\s*(\w+)\s*\}/g;

/**
 * Replaces placeholders such as {name} or {{name}}. Returns text if every value is text, and otherwise the pieces.
 * A placeholder without a value stays.
 */
export function interpolateMessage(
  text: string,
  values: Readonly<Record<string, string | number>>,
): string;
export function interpolateMessage(
  text: string,
  values: Readonly<Record<string, ReactNode>>,
): string | ReactNode[];
export function interpolateMessage(
  text: string,
  values: Readonly<Record<string, ReactNode>>,
): string | ReactNode[] {
  const pieces: ReactNode[] = [];
  let position = 0;
  for (const match of text.matchAll(placeholder)) {
    const value = values[match[1] ?? match[2] ?? ''];
    if (value === undefined) continue;
    pieces.push(text.slice(position, match.index), typeof value === 'number' ? `${value}` : value);
    position = match.index + match[0].length;
  }
  if (position === 0) return text;
  pieces.push(text.slice(position));
  return pieces.every((piece) => typeof piece === 'string') ? pieces.join('') : pieces;
}
