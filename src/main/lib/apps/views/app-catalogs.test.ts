import { expect, test } from 'vitest';
import { AppCatalog } from './app-catalogs.ts';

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
