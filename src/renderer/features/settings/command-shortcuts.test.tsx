import { act, screen } from '@testing-library/react';
import { getDefaultStore } from 'jotai';
import { expect, it, onTestFinished } from 'vitest';
import { commandRegistry } from '#renderer/platform/workbench/commands.ts';
import {
  defaultShortcutSettings,
  hotkeysOf,
  shortcutSettingsAtom,
} from '#renderer/platform/workbench/shortcut-settings.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { CommandShortcuts } from './command-shortcuts.tsx';

it('switches a shortcut on without the keys that another command has got meanwhile', async () => {
  const store = getDefaultStore();
  const disposals = [
    commandRegistry.register('search', () => {}, { title: 'search.open', shortcut: 'mod+k' }),
    commandRegistry.register('settings', () => {}, { title: 'settings.title', shortcut: 'mod+,' }),
    () => store.set(shortcutSettingsAtom, defaultShortcutSettings),
  ];
  onTestFinished(() => disposals.forEach((dispose) => dispose()));
  const { user } = await renderScreen(<CommandShortcuts />);
  const [search] = await screen.findAllByRole('switch');
  await user.click(search!);
  const settings = store.get(shortcutSettingsAtom);
  const bindings = { ...settings.bindings, settings: 'mod+k' };
  act(() => store.set(shortcutSettingsAtom, { ...settings, bindings }));
  await user.click(search!);
  expect(store.get(shortcutSettingsAtom).disabledBindings).toEqual({});
  expect([hotkeysOf('search').primary, hotkeysOf('settings').primary]).toEqual([
    undefined,
    'mod+k',
  ]);
});
