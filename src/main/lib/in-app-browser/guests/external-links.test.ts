import { createTranslator } from '#shared/locale/translate.ts';
import { expect, test } from 'vitest';
import { ExternalLinks } from './external-links.ts';

test.each<[string, { hasUserGesture?: boolean; isAllowed?: boolean }, string | undefined]>([
  ['https://a.example/', {}, 'outside https://a.example/'],
  ['mailto:a@b.example', {}, 'outside mailto:a@b.example'],
  ['mailto:a@b.example', { hasUserGesture: false }, undefined],
  ['zoommtg://join', {}, 'application zoommtg://join'],
  ['zoommtg://join', { isAllowed: false }, undefined],
  ['zoommtg://join', { hasUserGesture: false }, undefined],
  ['file:///usr/bin/program', {}, undefined],
  ['FILE:///usr/bin/program', {}, undefined],
  ['javascript:alert(1)', {}, undefined],
  ['/usr/bin/program', {}, undefined],
])(
  'a page follows a link to %s %j: %s',
  async (url, { hasUserGesture = true, isAllowed = true }, opened) => {
    const calls: string[] = [];
    const links = new ExternalLinks({
      openExternalWithAuth: async (address) => void calls.push(`outside ${address}`),
      openApplicationLink: async (address) => void calls.push(`application ${address}`),
      ask: async () => isAllowed,
      findWindow: () => undefined,
      t: createTranslator('en'),
    });
    await links.follow({ url, hasUserGesture, windowId: 1, site: 'site.example' });
    expect(calls).toEqual(opened === undefined ? [] : [opened]);
  },
);
