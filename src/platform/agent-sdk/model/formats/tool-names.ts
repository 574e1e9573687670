import { createHash } from 'node:crypto';

/** Chat Completions and Responses servers reject longer tool names. */
const maxNameLength = 64;

export function toWireName(name: string): string {
  return shorten(name, maxNameLength);
}

/** Shortens an identifier to `maxLength`. A digest keeps identifiers with the same beginning apart. */
export function shorten(identifier: string, maxLength: number): string {
  if (identifier.length <= maxLength) return identifier;
  const digest = digestOf(identifier, 8);
  return `${identifier.slice(0, maxLength - digest.length - 1)}_${digest}`;
}

/** Returns hexadecimal digits that stand for the identifier. */
export function digestOf(identifier: string, length: number): string {
  return createHash('sha256').update(identifier).digest('hex').slice(0, length);
}
