const primaryModifiers = new Set(['mod', 'cmd', 'meta', 'win', 'super']);

const namedCodes = new Map(
  Object.entries({
    ctrl: 'ControlLeft',
    alt: 'AltLeft',
    opt: 'AltLeft',
    shift: 'ShiftLeft',
    enter: 'Enter',
    return: 'Enter',
    escape: 'Escape',
    esc: 'Escape',
    tab: 'Tab',
    space: 'Space',
    ',': 'Comma',
    '.': 'Period',
    '/': 'Slash',
    '\\': 'Backslash',
    '-': 'Minus',
    '=': 'Equal',
    '[': 'BracketLeft',
    ']': 'BracketRight',
    "'": 'Quote',
    ';': 'Semicolon',
  }),
);

/** Returns the physical keys for key names, without duplicates. Names without a known key are left out. */
export function resolveShortcutKeyCodes(names: readonly string[], isMac: boolean): string[] {
  return [...new Set(names.flatMap((name) => codeOf(name.toLowerCase(), isMac) ?? []))];
}

function codeOf(name: string, isMac: boolean): string | undefined {
  if (primaryModifiers.has(name)) return isMac ? 'MetaLeft' : 'ControlLeft';
  if (/^[a-z]$/.test(name)) return `Key${name.toUpperCase()}`;
  if (/^\d$/.test(name)) return `Digit${name}`;
  return /^f([1-9]|1[0-2])$/.test(name) ? name.toUpperCase() : namedCodes.get(name);
}

/** Returns the hotkey text for a key press, or undefined if that is only a modifier or has no name. */
export function readHotkey(event: KeyboardEvent, isMac: boolean): string | undefined {
  // The character comes first, because layouts put the same letter, and the comma, on different keys.
  const key = /^([a-z,]|F\d+|Arrow\w+)$/i.test(event.key)
    ? event.key.toLowerCase()
    : nameOfCode(event.code);
  if (!key || ['ctrl', 'alt', 'shift'].includes(key) || (event.metaKey && !isMac)) return undefined;
  const modifiers = [
    (isMac ? event.metaKey : event.ctrlKey) && 'mod',
    isMac && event.ctrlKey && 'ctrl',
    event.altKey && 'alt',
    event.shiftKey && 'shift',
  ];
  return [...modifiers.filter(Boolean), key].join('+');
}

function nameOfCode(code: string): string | undefined {
  const character = /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase();
  return character ?? [...namedCodes].find(([, each]) => each === code)?.[0];
}
