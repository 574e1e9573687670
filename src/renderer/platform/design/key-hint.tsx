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

/** Formats a shortcut such as "mod+shift+k" with the key names of the user's platform. */
export function nameKeys(shortcut: string): string {
  return shortcut
    .split('+')
    .map((key) => names[key] ?? key[0]!.toUpperCase() + key.slice(1))
    .join(isMac ? '' : '+');
}

/** Shows a shortcut in a button or menu item without becoming part of its accessible name. */
export function KeyHint({ shortcut }: { shortcut: string }) {
  return (
    <kbd aria-hidden className="font-sans text-small tracking-wide">
      {nameKeys(shortcut)}
    </kbd>
  );
}
