// The functions of this file also run in frames, to which they are sent as text. They may reference only their arguments.

/** What the document of a frame passes on to the page around it. */
export type FrameInput =
  | { type: 'dragenter' | 'pointerdown' }
  | ({ type: 'keydown' } & Pick<
      KeyboardEvent,
      'key' | 'code' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey' | 'repeat'
    >);

interface Options {
  isMac: boolean;
  isBrowserKey: typeof isBrowserKey;
  /** Given in a frame. Receives the keys that its document has no use for, and files that are dragged over it. */
  passOn?: (input: FrameInput) => void;
}

/**
 * Suppresses browser behaviour that a desktop application does not have: shortcuts that open the browser's own
 * pages, navigation to what is dropped, and the browser's context menu.
 */
export function suppressBrowserHabits({ isMac, isBrowserKey, passOn }: Options): void {
  /** Handles an event after all of the page's own listeners have had the chance to. */
  function handleLast<Type extends 'keydown' | 'contextmenu' | 'dragover' | 'drop'>(
    type: Type,
    handle: (event: WindowEventMap[Type]) => void,
  ): void {
    const handleUnclaimed = (event: WindowEventMap[Type]): void => {
      if (!event.defaultPrevented) handle(event);
    };
    const moveToEnd = (): void => {
      window.removeEventListener(type, handleUnclaimed);
      window.addEventListener(type, handleUnclaimed);
    };
    window.addEventListener(type, moveToEnd, true);
  }

  const isInTextField = (event: Event): boolean => {
    const [target] = event.composedPath();
    return (
      target instanceof HTMLElement &&
      (target.isContentEditable || target.matches('input, textarea'))
    );
  };

  handleLast('keydown', (event) => {
    const { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat, isComposing } = event;
    const isSuppressed = isBrowserKey(event, isMac, passOn !== undefined);
    if (isSuppressed) event.preventDefault();
    const isCommand = ctrlKey || metaKey || altKey || /^(?:F\d+|Escape)$/.test(key);
    // The other letters belong to the document that has the focus, such as copy and find.
    const isEditing = !isSuppressed && !altKey && code.startsWith('Key');
    if (!event.isTrusted || isComposing || !isCommand || isEditing) return;
    passOn?.({ type: 'keydown', key, code, ctrlKey, metaKey, shiftKey, altKey, repeat });
  });

  handleLast('contextmenu', (event) => {
    // The application's own menu does not reach into frames, so that texts there keep the browser's.
    const hasText = passOn && (isInTextField(event) || String(getSelection()) !== '');
    if (!hasText) event.preventDefault();
  });

  for (const type of ['dragover', 'drop'] as const) {
    handleLast(type, (event) => {
      const { dataTransfer } = event;
      const isFile = dataTransfer?.types.includes('Files');
      const isLink = dataTransfer?.types.includes('text/uri-list') && !isInTextField(event);
      if (!dataTransfer || !(isFile || isLink)) return;
      dataTransfer.dropEffect = 'none';
      event.preventDefault();
    });
  }
  const passOnPress = ({ isTrusted }: Event): void => {
    if (isTrusted) passOn?.({ type: 'pointerdown' });
  };
  window.addEventListener('pointerdown', passOnPress, true);
  window.addEventListener(
    'dragenter',
    ({ dataTransfer }) => {
      if (dataTransfer?.types.includes('Files')) passOn?.({ type: 'dragenter' });
    },
    true,
  );
}

/** Returns whether the browser would answer the key with something that a desktop application does not have. */
export function isBrowserKey(event: KeyboardEvent, isMac: boolean, isInFrame = false): boolean {
  // The browser may handle these letters: editing, finding and closing. It cannot know that a frame is in a tab.
  const commandLetters = isInFrame ? 'ACFGVXYZ' : 'ACFGVWXYZ';
  // With Shift: paste as plain text, redo, find previous and the developer tools.
  const shiftedLetters = 'CGIJVZ';
  // On macOS also hiding, minimizing and quitting.
  const macLetters = 'HMQ';

  const { key, code, ctrlKey, metaKey, shiftKey, altKey } = event;
  // Help, reload and caret browsing.
  if (['F1', 'F5', 'F7'].includes(key)) return true;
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

/** Repeats in the page around a frame what the frame has passed on. */
export function repeatFrameInput(input: FrameInput): void {
  if (input.type === 'dragenter') {
    window.dispatchEvent(new DragEvent('dragenter'));
    return;
  }
  if (input.type === 'pointerdown') {
    window.dispatchEvent(new Event('framepointerdown'));
    return;
  }
  const frame = document.activeElement;
  if (!(frame instanceof HTMLIFrameElement)) return;
  frame.dispatchEvent(new KeyboardEvent('keydown', { ...input, bubbles: true, cancelable: true }));
}
