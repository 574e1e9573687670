export const isMac = /mac/i.test(navigator.platform);

const names: Record<string, string> = {
  arrowup: '↑',
  arrowdown: '↓',
  pageup: 'Page Up',
  pagedown: 'Page Down',
  ...(isMac
    ? { mod: '⌘', shift: '⇧', alt: '⌥', enter: '↩', escape: 'esc' }
    : { mod: 'Ctrl', escape: 'Esc' }),
};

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
    <kbd aria-hidden className="font-sans text-small tracking-wide">
      {nameKeys(shortcut)}
    </kbd>
  );
}
