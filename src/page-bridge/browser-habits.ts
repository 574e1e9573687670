/** Of the keys with the command modifier, the browser may act on these: editing, finding, closing. */
const commandLetters = 'ACFGVWXYZ';
/** The ones with Shift: pasting as plain text, repeating, and the developer tools. */
const shiftedLetters = 'CGIJVZ';
/** Hiding, minimising and quitting, which the system's menu offers on a Mac. */
const macLetters = 'HMQ';

/** Help, reloading, and a text cursor in everything. */
const functionKeys = ['F1', 'F5', 'F7'];

/**
 * Our windows are those of a browser. It must not do what a desktop program never does: open pages of its own
 * on a key, show a dropped file instead of the application, offer its menu everywhere.
 */
export function suppressBrowserHabits({ isMac }: { isMac: boolean }): void {
  suppressLast('keydown', (event) => isBrowserKey(event, isMac));
  suppressLast('contextmenu', ({ target }) => !hasOwnMenu(target));
  for (const type of ['dragover', 'drop'] as const) {
    suppressLast(type, ({ dataTransfer }) => {
      if (!dataTransfer?.types.includes('Files')) return false;
      dataTransfer.dropEffect = 'none';
      return true;
    });
  }
}

/** Asked after all listeners of the page, which may want the event for themselves. */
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
  // Its list of processes.
  if (key === 'Escape') return shiftKey;
  const hasCommand = isMac ? metaKey : ctrlKey;
  // With Alt too, some keyboards write characters.
  if (!hasCommand || altKey) return false;
  // "Clear browsing data".
  if (key === (isMac ? 'Backspace' : 'Delete')) return shiftKey;
  // The code finds a letter's key where the keyboard writes another script.
  const letter = /^[a-z]$/i.test(key) ? key.toUpperCase() : /^Key([A-Z])$/.exec(code)?.[1];
  if (!letter || (isMac && macLetters.includes(letter))) return false;
  return !(shiftKey ? shiftedLetters : commandLetters).includes(letter);
}

/** Text, links and pictures can be copied there. */
function hasOwnMenu(target: EventTarget | null): boolean {
  if (getSelection()?.isCollapsed === false) return true;
  const useful = 'input, textarea, [contenteditable], a[href], img';
  return target instanceof Element && target.closest(useful) !== null;
}
