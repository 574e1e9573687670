/** The shortcut letters that the browser may handle: editing, finding and closing. */
const commandLetters = 'ACFGVWXYZ';
/** The shortcut letters with Shift: paste as plain text, redo, find previous and the developer tools. */
const shiftedLetters = 'CGIJVZ';
/** The macOS shortcuts for hiding, minimizing and quitting. */
const macLetters = 'HMQ';

/** The browser's keys for help, reload and caret browsing. */
const functionKeys = ['F1', 'F5', 'F7'];

/**
 * Suppresses browser behaviour that a desktop application does not have: shortcuts that open the browser's own
 * pages, navigation to a dropped file, and the browser's context menu.
 */
export function suppressBrowserHabits({ isMac }: { isMac: boolean }): void {
  suppressLast('keydown', (event) => isBrowserKey(event, isMac));
  suppressLast('contextmenu', () => true);
  for (const type of ['dragover', 'drop'] as const) {
    suppressLast(type, ({ dataTransfer }) => {
      if (!dataTransfer?.types.includes('Files')) return false;
      dataTransfer.dropEffect = 'none';
      return true;
    });
  }
}

/** Prevents the default action after all of the page's own listeners have had the chance to handle the event. */
function suppressLast<Type extends 'keydown' | 'contextmenu' | 'dragover' | 'drop'>(
  type: Type,
  isUnwanted: (event: WindowEventMap[Type]) => boolean,
): void {
  const suppress = (event: WindowEventMap[Type]): void => {
    if (!event.defaultPrevented && isUnwanted(event)) event.preventDefault();
  };
  const moveToEnd = (): void => {
    window.removeEventListener(type, suppress);
    window.addEventListener(type, suppress);
  };
  window.addEventListener(type, moveToEnd, true);
}

export function isBrowserKey(event: KeyboardEvent, isMac: boolean): boolean {
  const { key, code, ctrlKey, metaKey, shiftKey, altKey } = event;
  if (functionKeys.includes(key)) return true;
  // Shift+Escape opens the browser's task manager.
  if (key === 'Escape') return shiftKey;
  const hasCommand = isMac ? metaKey : ctrlKey;
  // Some keyboard layouts type characters with Ctrl+Alt.
  if (!hasCommand || altKey) return false;
  // This shortcut opens "Clear browsing data".
  if (key === (isMac ? 'Backspace' : 'Delete')) return shiftKey;
  // On a non-Latin keyboard layout, only the key code identifies the letter.
  const letter = /^[a-z]$/i.test(key) ? key.toUpperCase() : /^Key([A-Z])$/.exec(code)?.[1];
  if (!letter || (isMac && macLetters.includes(letter))) return false;
  return !(shiftKey ? shiftedLetters : commandLetters).includes(letter);
}
