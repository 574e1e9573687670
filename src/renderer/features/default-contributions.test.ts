import { expect, it, vi } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { registerDefaultContributions } from './default-contributions.ts';

it('shows every section of the settings on a page that exists', () => {
  vi.stubGlobal('requestIdleCallback', () => 0);
  registerDefaultContributions();
  const pages = new Set(contributionRegistry.list('settingsPages').map(({ id }) => id));
  const sections = contributionRegistry.list('settingsSections');
  expect(sections.filter(({ page }) => !pages.has(page))).toEqual([]);
});
