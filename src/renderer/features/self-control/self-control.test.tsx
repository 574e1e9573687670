import { act } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { commandRegistry } from '#renderer/platform/workbench/commands.ts';
import { followTheme } from '#renderer/platform/theme/theme.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { PagePreferenceUpdate } from '#shared/app-connectors/self-control.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { shortcutDefinitions } from '#shared/keyboard/shortcut-definitions.ts';
import { registerDefaultContributions } from '../default-contributions.ts';
import { PreferenceUpdates } from './preference-updates.tsx';

afterEach(() => {
  vi.unstubAllGlobals();
  localStorage.clear();
});

it('applies the theme and the font that an agent has set', async () => {
  const stop = followTheme();
  const updates = new Emitter<PagePreferenceUpdate>();
  vi.stubGlobal('desktopApi', { onDevizOvevConnectorUpdatePreference: updates.on });
  await renderScreen(<PreferenceUpdates />);
  act(() => {
    updates.emit({ key: 'themeBrightness', value: 'dark' });
    updates.emit({ key: 'fontStyle', value: 'serif' });
    updates.emit({ key: 'somethingElse', value: 1 });
  });
  expect(document.documentElement.dataset).toMatchObject({ theme: 'dark', font: 'serif' });
  expect(localStorage.getItem('theme')).toBe('"dark"');
  stop();
});

it('tells agents the shortcuts that the commands really have', () => {
  vi.stubGlobal('requestIdleCallback', () => 0);
  registerDefaultContributions();
  const commands = commandRegistry
    .list()
    .flatMap(({ command, presentation: { title, shortcut } }) =>
      shortcut ? { id: command, title, keys: [shortcut] } : [],
    );
  const known = shortcutDefinitions
    .filter(({ place }) => !place)
    .map(({ id, title, keys }) => ({ id, title, keys }));
  const byId = (left: { id: string }, right: { id: string }) => left.id.localeCompare(right.id);
  expect(known.toSorted(byId)).toEqual(commands.toSorted(byId));
});
