/** The modifier words of a keybinding such as "ctrl+shift+k". "mod" means "cmd" on every system. */
const modifierWords = new Set([
  'mod',
  'cmd',
  'ctrl',
  'alt',
  'opt',
  'shift',
  'meta',
  'win',
  'super',
]);

const keyNames: Readonly<Record<string, string>> = {
  ' ': 'space',
  esc: 'escape',
  return: 'enter',
  del: 'delete',
  ins: 'insert',
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
  slash: '/',
  comma: ',',
};

const keysOfCodes: Readonly<Record<string, string>> = {
  Slash: '/',
  Backslash: '\\',
  Comma: ',',
  Period: '.',
  BracketLeft: '[',
  BracketRight: ']',
  Minus: '-',
  Equal: '=',
  Semicolon: ';',
  Quote: "'",
  Backquote: '`',
};

const keysByPosition = new Set(['/', '\\', ',', '[', ']']);

export interface Keybinding {
  modifiers: string[];
  key: string;
}

export interface KeyPress {
  key: string;
  code: string;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/** Splits a keybinding at its "+" signs. The last token is the key, which may itself be "+". */
export function parseKeybinding(binding: string): Keybinding {
  const tokens = binding.replace(/\+\+$/, '+plus').split('+');
  const key = tokens.pop() ?? '';
  const modifiers = tokens.map((token) => token.trim()).filter((token) => modifierWords.has(token));
  return { modifiers, key: key === 'plus' ? '+' : key };
}

/** Returns whether a global shortcut leaves all characters to other programs. Shift alone would take one away. */
export function isUsableEverywhere(binding: string): boolean {
  const { modifiers, key } = parseKeybinding(binding.toLowerCase());
  return modifiers.some((modifier) => modifier !== 'shift') || /^f\d+$/.test(key);
}

export function normalizeKey(key: string): string {
  const name = key === ' ' ? key : key.trim().toLowerCase();
  return keyNames[name] ?? name;
}

/**
 * Returns whether the key press is the keybinding. Letters and a few signs also match by their position, so that a
 * keybinding works on other keyboard layouts.
 */
export function matchesKeybinding(event: KeyPress, binding: string, isMac: boolean): boolean {
  const { modifiers, key: name } = parseKeybinding(binding.toLowerCase());
  const key = normalizeKey(name);
  const wants = (...words: string[]): boolean => words.some((word) => modifiers.includes(word));
  const command = wants('cmd', 'mod');
  const meta = wants('meta', 'win', 'super');
  const isShifted = wants('shift') || key === '?';
  if (event.metaKey !== (isMac ? command || meta : meta)) return false;
  if (event.ctrlKey !== (isMac ? wants('ctrl') : command || wants('ctrl'))) return false;
  if (event.altKey !== wants('opt', 'alt') || event.shiftKey !== isShifted) return false;
  if (key === '') return false;
  if (normalizeKey(event.key) === key) return true;
  if (keyOfCode(event.code) !== key) return false;
  const hasMacModifier = isMac && (event.altKey || event.ctrlKey || event.metaKey);
  return /^Key[A-Z]$/.test(event.code) || keysByPosition.has(key) || hasMacModifier;
}

/** Returns the key that a physical key has on a US keyboard. */
function keyOfCode(code: string): string | undefined {
  return /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase() ?? keysOfCodes[code];
}
