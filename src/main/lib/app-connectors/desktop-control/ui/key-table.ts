import type { PageKey } from '#platform/shell/api.ts';

/** The keys that a program may press. */
export const keyNames = [
  'Enter',
  'Tab',
  'Escape',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Backspace',
  'Delete',
  'Space',
  'Home',
  'End',
] as const;

const keyCodes: Readonly<Record<(typeof keyNames)[number], number>> = {
  Enter: 13,
  Tab: 9,
  Escape: 27,
  ArrowUp: 38,
  ArrowDown: 40,
  ArrowLeft: 37,
  ArrowRight: 39,
  Backspace: 8,
  Delete: 46,
  Space: 32,
  Home: 36,
  End: 35,
};
const texts = new Map([
  ['Enter', '\r'],
  ['Space', ' '],
]);

/** Returns the events' data for a key, or undefined for a name that is not supported. */
export function findKey(name: string): PageKey | undefined {
  const code = keyNames.find((known) => known === name);
  if (!code) return undefined;
  const text = texts.get(code);
  const key = code === 'Space' ? ' ' : code;
  return { key, code, keyCode: keyCodes[code], ...(text !== undefined && { text }) };
}
