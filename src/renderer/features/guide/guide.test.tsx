import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { screen } from '@testing-library/react';
import { expect, it, onTestFinished } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { findGuidePage } from '#renderer/platform/workbench/guide-pages.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import GuideView from './guide-view.tsx';

const docs = path.resolve('docs');

it('leads from one page to another', async () => {
  onTestFinished(
    contributionRegistry.register({ id: 'workbench.contrib.test', views: { guide: () => null } }),
  );
  onTestFinished(() => history.replaceState(null, '', '#'));
  const { user } = await renderScreen(<GuideView view={{ type: 'guide' }} />);
  await user.click(await screen.findByRole('button', { name: 'Connect a model' }));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'guide', page: 'models' });
});

it('has every page to which the application and other pages lead', () => {
  const ofViews = [
    { type: 'connectors', detail: 'google' },
    { type: 'connectors' },
    { type: 'cron' },
    { type: 'settings', page: 'models' },
    { type: 'settings', page: 'phone' },
    { type: 'settings' },
  ] as const;
  const wanted = [...ofViews.map((view) => `${findGuidePage(view)}.md`), 'for-it.md'];
  const pages = readdirSync(docs, { recursive: true, encoding: 'utf8' });
  for (const page of pages.filter((name) => name.endsWith('.md'))) {
    const text = readFileSync(path.join(docs, page), 'utf8');
    for (const [, target] of text.matchAll(/\]\(((?:\.\.\/)?[\w-]+\.md)\)/g))
      wanted.push(path.join(path.dirname(page), target!));
  }
  expect(wanted.filter((name) => !pages.includes(name))).toEqual([]);
});
