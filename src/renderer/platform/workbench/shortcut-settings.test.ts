import { expect, it } from 'vitest';
import { readHotkey, resolveShortcutKeyCodes } from './key-codes.ts';
import { toggleShortcutBinding } from './shortcut-settings.ts';
import { matchesShortcut } from './shortcuts.ts';

it('switches a shortcut off and on again with the keys that it had', () => {
  const settings = { bindings: { 'open:alt': 'ctrl+k' }, disabledBindings: {} };
  const off = toggleShortcutBinding(settings, 'open', false);
  expect(off.bindings).toEqual({ open: null, 'open:alt': null });
  expect(toggleShortcutBinding(off, 'open', false)).toBe(off);
  expect(toggleShortcutBinding(off, 'open', true)).toStrictEqual(settings);
  const emptied = { bindings: { open: '' }, disabledBindings: {} };
  expect(toggleShortcutBinding(emptied, 'open', true).bindings).toEqual({});
});

it('maps key names to the physical keys of the platform', () => {
  const names = ['Cmd', 'ctrl', 'k', 'f13'];
  expect(resolveShortcutKeyCodes(names, true)).toEqual(['MetaLeft', 'ControlLeft', 'KeyK']);
  expect(resolveShortcutKeyCodes(names, false)).toEqual(['ControlLeft', 'KeyK']);
});

it.each([
  [{ key: '+', code: 'Equal', ctrlKey: true, shiftKey: true }, false, 'mod+shift+='],
  [{ key: 'π', code: 'KeyP', metaKey: true, altKey: true }, true, 'mod+alt+p'],
  [{ key: 'F7', code: 'F7' }, false, 'f7'],
  // A French layout.
  [{ key: ',', code: 'KeyM', ctrlKey: true }, false, 'mod+,'],
])('records %j as a hotkey that matches it', (init, isMac, hotkey) => {
  const event = new KeyboardEvent('keydown', init);
  expect(readHotkey(event, isMac)).toBe(hotkey);
  expect(matchesShortcut(event, hotkey, isMac)).toBe(true);
});
