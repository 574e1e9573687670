import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { CookieChanges } from './cookie-changes.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('tells each application whose site has new cookies, except the one that has just loaded', async () => {
  const values: Record<string, string> = { 'wiki.test': 'ann', '.corp.test': 'ann' };
  const told: string[] = [];
  const changes = new CookieChanges({
    readCookies: async () =>
      Object.entries(values).map(([domain, value]) => ({ name: 'user', domain, value, path: '/' })),
    listApps: () =>
      Object.entries({
        wiki: 'https://wiki.test/',
        pages: 'https://pages.wiki.test/',
        mail: 'https://mail.corp.test/',
        crm: 'https://crm.corp.test/',
        stray: 'https://evilcorp.test/',
      }).map(([embeddedAppId, url]) => ({ embeddedAppId, url })),
    broadcast: ({ embeddedAppId }) => void told.push(embeddedAppId),
    log: silentLogger,
  });
  const load = async (...apps: (string | undefined)[]): Promise<string[]> => {
    for (const app of apps) changes.check(app);
    await vi.advanceTimersByTimeAsync(1010);
    return told.splice(0);
  };
  expect(await load('wiki')).toEqual([]);
  values['.corp.test'] = 'bob';
  expect(await load('mail')).toEqual(['crm']);
  values['wiki.test'] = 'bob';
  values['.corp.test'] = 'cid';
  // The other application has been told a moment ago.
  expect(await load(undefined, undefined)).toEqual(['wiki', 'mail']);
  expect(await load(undefined)).toEqual([]);
  await vi.advanceTimersByTimeAsync(60_000);
  delete values['.corp.test'];
  expect(await load(undefined)).toEqual(['mail', 'crm']);
});
