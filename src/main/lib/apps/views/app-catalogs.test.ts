import { expect, onTestFinished, test } from 'vitest';
import {
  AppCatalog,
  nameInstalledApp,
  nkappInstalledDeskComponentCatalog,
} from './app-catalogs.ts';

test('an unsupported catalog stays so, and a failing listener disturbs nobody', () => {
  const [catalog, unsupported] = [new AppCatalog<string>(), new AppCatalog<string>()];
  unsupported.markUnsupported();
  const heard: string[] = [];
  for (const each of [catalog, unsupported]) {
    each.subscribe(() => {
      throw new Error('Broken');
    });
    each.subscribe(({ status }) => heard.push(status));
    each.publish(['one']);
  }
  expect(heard).toEqual(['ready']);
  expect(unsupported.read()).toEqual({ status: 'unsupported', entries: [] });
});

test('a question tells an application from another one whose name looks the same', () => {
  const apps = { 'ann.notes': 'Notes', 'eve.notes': ' ｎotes', mail: 'Mail' };
  const entries = Object.entries(apps).map(([appId, name]) => ({ appId, name }));
  nkappInstalledDeskComponentCatalog.publish(entries as never);
  onTestFinished(() => nkappInstalledDeskComponentCatalog.publish([]));
  expect(entries.map((app) => nameInstalledApp(app.appId, app))).toEqual([
    'Notes (ann.notes)',
    ' ｎotes (eve.notes)',
    'Mail',
  ]);
});
