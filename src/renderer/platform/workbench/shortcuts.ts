import type { Dispose } from '#shared/async/disposable.ts';
import type { CommandRegistry } from './commands.ts';
import { resolveShortcutKeyCodes } from './key-codes.ts';
import { hotkeysOf } from './shortcut-settings.ts';

interface Deps {
  commands: CommandRegistry;
  onFailure: (error: unknown) => void;
  isMac: boolean;
}

/** Runs commands when their shortcuts are pressed, wherever the focus is. */
export function listenForShortcuts({ commands, onFailure, isMac }: Deps): Dispose {
  const listen = (event: KeyboardEvent): void => {
    if (event.defaultPrevented || event.isComposing || event.repeat) return;
    const found = commands
      .list()
      .find(({ command }) =>
        Object.values(hotkeysOf(command, undefined, commands)).some((hotkey) =>
          matchesShortcut(event, hotkey, isMac),
        ),
      );
    if (!found) return;
    event.preventDefault();
    commands.execute(found.command).catch(onFailure);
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
