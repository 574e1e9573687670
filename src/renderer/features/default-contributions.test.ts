import { beforeAll, expect, it, vi } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { settingsPageIds } from '#shared/settings-tab-manifest.ts';
import { registerDefaultContributions } from './default-contributions.ts';

beforeAll(() => {
  vi.stubGlobal('requestIdleCallback', () => 0);
  registerDefaultContributions();
});

const listPages = () => contributionRegistry.list('settingsPages').map(({ id }) => id);

it('shows every section of the settings on a page that exists', () => {
  const pages = new Set(listPages());
  const sections = contributionRegistry.list('settingsSections');
  expect(sections.filter(({ page }) => !pages.has(page))).toEqual([]);
});

it('leads no link to a page of the settings that does not exist', () => {
  expect(settingsPageIds).not.toEqual([]);
  expect(settingsPageIds.filter((id) => !listPages().includes(id))).toEqual([]);
});
