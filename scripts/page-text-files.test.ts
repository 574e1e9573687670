import path from 'node:path';
import { expect, it } from 'vitest';
import { assignTexts } from './page-text-files.ts';

const { page, screens } = assignTexts();

it.each([
  ['network/network-page.tsx', 'networkDiagnostics.entryTitle'],
  // Its code composes the key, in a module that both sides share.
  ['chat/chat-view.tsx', 'error.400.title'],
] as const)('the texts of %s load with it', (file, key) => {
  expect(screens.get(path.resolve('src/renderer/features', file))).toContain(key);
  expect(page).not.toContain(key);
});

it('the names of screens that are not open load with the page', () => {
  expect(page).toContain('settings.network');
});
