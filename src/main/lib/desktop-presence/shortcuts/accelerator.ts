import { parseKeybinding } from '#shared/keyboard/keybinding.ts';

const isMac = process.platform === 'darwin';

const modifierNames: Readonly<Record<string, string>> = {
  mod: 'CommandOrControl',
  cmd: 'CommandOrControl',
  ctrl: 'Control',
  alt: 'Alt',
  opt: 'Alt',
  shift: 'Shift',
  meta: isMac ? 'Command' : 'Super',
  win: 'Super',
  super: 'Super',
};

const keyNames: Readonly<Record<string, string>> = {
  ' ': 'Space',
  arrowup: 'Up',
  arrowdown: 'Down',
  arrowleft: 'Left',
  arrowright: 'Right',
  enter: 'Return',
  esc: 'Escape',
  '+': 'Plus',
};

/** Converts a keybinding such as "ctrl+shift+k" into the shell's form, "Control+Shift+K". */
export function convertToShellAccelerator(keybinding: string): string {
  const { modifiers, key } = parseKeybinding(keybinding.toLowerCase());
  return [...modifiers, key].map(toAcceleratorToken).join('+');
}

function toAcceleratorToken(token: string): string {
  const name = token === ' ' ? token : token.trim();
  const known = modifierNames[name] ?? keyNames[name];
  if (known) return known;
  if (name.length === 1 || /^f\d{1,2}$/.test(name)) return name.toUpperCase();
  return name.charAt(0).toUpperCase() + name.slice(1);
}
