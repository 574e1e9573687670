import { expect, it, onTestFinished, vi } from 'vitest';
import { CommandRegistry, RENDERER_COMMANDS } from './commands.ts';
import { listenForShortcuts, matchesShortcut } from './shortcuts.ts';

it('runs the latest handler of a command, from anywhere but under a dialog', async () => {
  const commands = new CommandRegistry();
  const { SETTINGS_OPEN } = RENDERER_COMMANDS;
  await expect(commands.execute(SETTINGS_OPEN)).rejects.toThrow('COMMAND_UNKNOWN');
  const first = vi.fn<() => void>();
  const second = vi.fn<(page?: string) => void>();
  const removeFirst = commands.register(SETTINGS_OPEN, first);
  const presentation = { title: 'settings.title', shortcut: 'mod+,' } as const;
  const removeSecond = commands.register(SETTINGS_OPEN, second, presentation);
  removeFirst();
  await commands.execute(SETTINGS_OPEN, 'general');
  expect(second).toHaveBeenCalledExactlyOnceWith('general');

  onTestFinished(
    listenForShortcuts({ commands, onFailure: () => expect.unreachable(), isMac: false }),
  );
  const press = (init: KeyboardEventInit): boolean =>
    window.dispatchEvent(new KeyboardEvent('keydown', { ...init, cancelable: true }));
  press({ key: ',', ctrlKey: true });
  expect(second).toHaveBeenCalledTimes(2);
  const goesBack = (): boolean => press({ key: 'ArrowLeft', altKey: true });
  expect(goesBack()).toBe(true);

  // A form that is open keeps the window as it is.
  const dialog = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => dialog.remove());
  dialog.role = 'dialog';
  dialog.dataset.state = 'open';
  press({ key: ',', ctrlKey: true });
  expect([second.mock.calls.length, goesBack()]).toEqual([2, false]);
  removeSecond();
  expect(commands.has(SETTINGS_OPEN)).toBe(false);
  expect(first).not.toHaveBeenCalled();
});

it.each([
  ['mod+n', { key: 'n', ctrlKey: true }, false, true],
  ['mod+n', { key: 'n', metaKey: true }, true, true],
  ['mod+n', { key: 'n', ctrlKey: true }, true, false],
  ['mod+n', { key: 'N', ctrlKey: true, shiftKey: true }, false, false],
  ['mod+shift+n', { key: 'N', ctrlKey: true, shiftKey: true }, false, true],
  ['mod+n', { key: 'т', code: 'KeyN', ctrlKey: true }, false, true],
  // A French layout, where undoing must not close the window.
  ['mod+w', { key: 'z', code: 'KeyW', ctrlKey: true }, false, false],
  ['mod+w', { key: 'w', code: 'KeyZ', ctrlKey: true }, false, true],
  // A Dvorak layout, where opening the settings must not close the window.
  ['mod+w', { key: ',', code: 'KeyW', ctrlKey: true }, false, false],
  ['escape', { key: 'Escape' }, false, true],
])('%s and %j (Mac: %s) match: %s', (shortcut, event, isMac, isMatch) => {
  expect(matchesShortcut(new KeyboardEvent('keydown', event), shortcut, isMac)).toBe(isMatch);
});
