import type { Dispose } from '#shared/async/disposable.ts';
import type { CommandRegistry } from './commands.ts';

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
      .find(({ presentation }) => matchesShortcut(event, presentation.shortcut, isMac));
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
  const key = keys.pop();
  const modifiers = new Set(
    keys.map((name) => (name === 'mod' ? (isMac ? 'meta' : 'ctrl') : name)),
  );
  return (
    event.ctrlKey === modifiers.has('ctrl') &&
    event.metaKey === modifiers.has('meta') &&
    event.altKey === modifiers.has('alt') &&
    event.shiftKey === modifiers.has('shift') &&
    // Matching the physical key keeps shortcuts working on non-Latin keyboard layouts.
    (event.key.toLowerCase() === key || event.code.toLowerCase() === `key${key}`)
  );
}
