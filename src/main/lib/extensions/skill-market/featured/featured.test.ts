import { expect, test } from 'vitest';
import * as z from 'zod';
import {
  type FeaturedAudience,
  type FeaturedViewer,
  matchesAudience,
  withAbortSignals,
} from './audience.ts';
import { featuredCard, featuredListPath } from './featured-lists.ts';

test('a featured list is asked for by its tag, a search and the language', () => {
  const tagId = '5f0c1b1e-7a5e-4d8e-9f6b-2f1c3a4b5c6d';
  const ask = (input: object) => featuredListPath('/featured/law/lawyer', 'desktop', 'zh', input);
  expect(ask({ kind: 'expertKit', tagId, configId: tagId, search: ' ' })).toEqual({
    kind: 'expertKit',
    path: `/featured/law/lawyer/expert-kits?client=desktop&tag_id=${tagId}&search=+&locale=zh`,
    tagId,
    configId: tagId,
    isSearch: false,
  });
  expect(ask({ kind: 'skill', search: '合'.repeat(255) }).isSearch).toBe(true);
  for (const more of [{ search: '合'.repeat(256) }, { tagId: '1' }, { page: 1 }, { kind: 'x' }]) {
    expect(() => ask({ kind: 'skill', ...more })).toThrow(z.ZodError);
  }
});

test('each kind of card shows what it has', () => {
  const card = { id: 'a', name: 'A', nameI18n: { zh: '甲' }, description: '', author: 'Ann' };
  expect(featuredCard('skill', 'zh-CN')({ ...card, authorName: '' })).toEqual({
    id: 'a',
    kind: 'skill',
    name: '甲',
    description: '',
    authorName: 'Ann',
  });
  const connector = { ...card, connectionStatus: 'not_connected', configured: false };
  expect(featuredCard('connector', 'en')(connector)).toMatchObject({
    name: 'A',
    connectionStatus: 'notConnected',
    configured: false,
  });
  expect(featuredCard('expertKit', 'en')(card)).toMatchObject({ externalRef: '' });
});

const person: FeaturedViewer = {
  type: 'personal',
  premiumSession: false,
  torvaneOrganization: false,
};
const company: FeaturedViewer = {
  ...person,
  type: 'organization',
  organizationType: 'enterprise',
};

test.each<[string, FeaturedAudience, FeaturedViewer, boolean]>([
  ['everybody', {}, person, true],
  ['nobody', { audiences: [] }, person, false],
  ['people', { audiences: ['personal'] }, person, true],
  [
    'people, in a premium session',
    { audiences: ['personal'] },
    { ...person, premiumSession: true },
    false,
  ],
  ['companies', { audiences: ['enterprise'] }, company, true],
  ['companies, to a person', { audiences: ['enterprise'] }, person, false],
  [
    'hosted organisations',
    { audiences: ['school'] },
    { ...company, tier: 'enterpriseStandard', deployment: 'saas' },
    true,
  ],
  [
    'everybody but the makers',
    { audienceExclusions: ['torvaneOrganization'] },
    { ...company, torvaneOrganization: true },
    false,
  ],
])('a card for %s', (_case, card, viewer, isShown) => {
  expect(matchesAudience(card, viewer)).toBe(isShown);
});

test('a task ends with the first of its signals', async () => {
  const [first, second] = [new AbortController(), new AbortController()];
  const signals = [first.signal, undefined, second.signal, first.signal];
  expect(await withAbortSignals([first.signal, undefined], async (signal) => signal)).toBe(
    first.signal,
  );
  const task = withAbortSignals(
    signals,
    (signal) =>
      new Promise((_resolve, reject) => {
        signal!.addEventListener('abort', () => reject(signal!.reason as Error));
      }),
  );
  second.abort(new Error('Moved on'));
  await expect(task).rejects.toThrow('Moved on');
  await expect(withAbortSignals(signals, async () => 1)).rejects.toThrow('Moved on');
});
