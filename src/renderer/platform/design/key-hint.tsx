export const isMac = /mac/i.test(navigator.platform);

const names: Record<string, string> = isMac
  ? { mod: '⌘', shift: '⇧', alt: '⌥', enter: '↩', escape: 'esc', arrowup: '↑', arrowdown: '↓' }
  : { mod: 'Ctrl', enter: 'Enter', escape: 'Esc', arrowup: '↑', arrowdown: '↓' };

/** "mod+shift+k" as the keyboard in front of the person names it. */
export function nameKeys(shortcut: string): string {
  return shortcut
    .split('+')
    .map((key) => names[key] ?? key[0]!.toUpperCase() + key.slice(1))
    .join(isMac ? '' : '+');
}

/** Stands in buttons and menus, and is no part of their names. */
export function KeyHint({ shortcut }: { shortcut: string }) {
  return (
    <kbd aria-hidden className="font-sans text-small tracking-wide opacity-75">
      {nameKeys(shortcut)}
    </kbd>
  );
}
