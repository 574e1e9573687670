export interface Accelerator {
  /** The X11 modifier mask. */
  modifiers: number;
  /** The X11 number of the character or key. */
  keysym: number;
}

const modifierMasks: Record<string, number> = {
  shift: 1,
  control: 4,
  ctrl: 4,
  commandorcontrol: 4,
  cmdorctrl: 4,
  alt: 8,
  option: 8,
  super: 64,
  meta: 64,
  command: 64,
  cmd: 64,
  altgr: 128,
};

const namedKeys: Record<string, number> = {
  space: 0x20,
  plus: 0x2b,
  backspace: 0xff08,
  tab: 0xff09,
  enter: 0xff0d,
  return: 0xff0d,
  pause: 0xff13,
  scrolllock: 0xff14,
  esc: 0xff1b,
  escape: 0xff1b,
  home: 0xff50,
  left: 0xff51,
  up: 0xff52,
  right: 0xff53,
  down: 0xff54,
  pageup: 0xff55,
  pagedown: 0xff56,
  end: 0xff57,
  printscreen: 0xff61,
  insert: 0xff63,
  numlock: 0xff7f,
  capslock: 0xffe5,
  delete: 0xffff,
  volumedown: 0x1008ff11,
  volumemute: 0x1008ff12,
  volumeup: 0x1008ff13,
  mediaplaypause: 0x1008ff14,
  mediastop: 0x1008ff15,
  mediaprevioustrack: 0x1008ff16,
  medianexttrack: 0x1008ff17,
};

/** Parses an accelerator such as "Control+Shift+K". Returns undefined if it has no key or an unknown part. */
export function parseAccelerator(text: string): Accelerator | undefined {
  // A plus sign at the end is the key itself.
  const parts = text.replace(/\+$/, 'Plus').toLowerCase().split('+');
  const key = parts.pop() ?? '';
  let modifiers = 0;
  for (const part of parts) {
    const mask = modifierMasks[part.trim()];
    if (!mask) return undefined;
    modifiers |= mask;
  }
  const keysym = findKeysym(key === ' ' ? 'space' : key.trim());
  return keysym === undefined ? undefined : { modifiers, keysym };
}

function findKeysym(key: string): number | undefined {
  const functionKey = /^f([1-9]|1\d|2[0-4])$/.exec(key);
  if (functionKey) return 0xffbd + Number(functionKey[1]);
  // Latin-1 characters are their own numbers.
  if (/^[!-~\u00A1-\u00FF]$/.test(key)) return key.charCodeAt(0);
  return Object.hasOwn(namedKeys, key) ? namedKeys[key] : undefined;
}
