import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { isUserInFrame, returnFromFrame } from '../design/frame-focus.ts';
import type { CommandRegistry } from './commands.ts';
import { resolveShortcutKeyCodes } from './key-codes.ts';
import { hotkeysOf } from './shortcut-settings.ts';

interface Deps {
  commands: CommandRegistry;
  onFailure: (error: unknown) => void;
  isMac: boolean;
}

/** Matches open dialogs, but neither popovers nor the sidebar, which is a dialog in a narrow window. */
const openDialog =
  '[role=alertdialog][data-state=open], [role=dialog][data-state=open]:not([data-side]):not([data-keeps-shortcuts])';

/** Elements that keep their keys. Whoever presses one in a document or a view does not mean the conversation. */
const keyOwners =
  '[role=dialog], [role=menu], iframe, textarea, input:not([type=radio], [type=checkbox])';

/** Returns whether a key belongs to a dialog, a menu, a text field other than `box`, or a frame, which may have gone. */
export function hasKeyOwner({ target }: KeyboardEvent, box: Element | null): boolean {
  if (isUserInFrame()) return true;
  return target !== box && target instanceof Element && target.closest(keyOwners) !== null;
}

export function countOpenDialogs(): number {
  return document.querySelectorAll(openDialog).length;
}

/**
 * Calls `handle` for each key that is pressed in the window and that nothing else has used. Under an open dialog no key
 * has an effect. The shell also reports the keys that are pressed in a frame; their target is the frame's element.
 */
export function listenForKeys(handle: (event: KeyboardEvent) => void): Dispose {
  const listen = (event: KeyboardEvent): void => {
    if (event.defaultPrevented || event.isComposing || event.repeat) return;
    if (!document.querySelector(openDialog)) handle(event);
  };
  window.addEventListener('keydown', listen);
  return () => window.removeEventListener('keydown', listen);
}

/** Runs commands when their shortcuts are pressed, wherever the focus is. */
export function listenForShortcuts({ commands, onFailure, isMac }: Deps): Dispose {
  const ends = [
    listenForKeys((event) => {
      const found = commands
        .list()
        .find(({ command }) =>
          Object.values(hotkeysOf(command, undefined, commands)).some((hotkey) =>
            matchesShortcut(event, hotkey, isMac),
          ),
        );
      if (!found) return;
      event.preventDefault();
      returnFromFrame();
      commands.execute(found.command).catch(onFailure);
    }),
    keepHistoryUnderDialogs(isMac),
  ];
  return () => disposeAll(ends);
}

/** The browser's keys for going back and forward would close an open dialog. */
function keepHistoryUnderDialogs(isMac: boolean): Dispose {
  const keys = isMac ? ['mod+[', 'mod+]'] : ['alt+arrowleft', 'alt+arrowright'];
  const listen = (event: KeyboardEvent): void => {
    const isHistoryKey = keys.some((keys) => matchesShortcut(event, keys, isMac));
    if (isHistoryKey && document.querySelector(openDialog)) event.preventDefault();
  };
  window.addEventListener('keydown', listen);
  return () => window.removeEventListener('keydown', listen);
}

export function matchesShortcut(
  event: KeyboardEvent,
  shortcut: string | undefined,
  isMac: boolean,
): boolean {
  if (!shortcut) return false;
  const keys = shortcut.toLowerCase().split('+');
  const key = keys.pop() ?? '';
  const modifiers = resolveShortcutKeyCodes(keys, isMac);
  return (
    event.ctrlKey === modifiers.includes('ControlLeft') &&
    event.metaKey === modifiers.includes('MetaLeft') &&
    event.altKey === modifiers.includes('AltLeft') &&
    event.shiftKey === modifiers.includes('ShiftLeft') &&
    // Matching the physical key keeps shortcuts working on non-Latin keyboard layouts. On a Latin one it may be the
    // key of another shortcut: "Z" or the comma can be where "W" is elsewhere.
    (event.key.toLowerCase() === key ||
      (!/^[a-z,]$/i.test(event.key) && resolveShortcutKeyCodes([key], isMac).includes(event.code)))
  );
}
