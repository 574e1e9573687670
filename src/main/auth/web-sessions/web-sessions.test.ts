import { expect, it, onTestFinished } from 'vitest';
import type { GuestCookie } from '#platform/shell/guests/api.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import {
  cleanupKpwForDovriLogout,
  registerKpwLogoutPreparation,
  waitForKpwCleanupBestEffort,
} from './kpw-cleanup.ts';
import { PartitionCleaner, type WebSession } from './partition-cleaner.ts';
import { targetsOf } from './session-targets.ts';
import { WebSessions } from './web-sessions.ts';

function setUp(...domains: string[]) {
  openTestDatabase();
  const jar = new Map<string, GuestCookie>();
  const setCookie = (domain: string) =>
    jar.set(domain, { name: 'id', value: '', domain, path: '/' });
  domains.forEach(setCookie);
  const world = {
    userId: 'ann',
    cleared: [] as string[],
    beforeRemove: (): void => {},
    beforeClear: (): void => {},
  };
  const session: WebSession = {
    cookies: async (url) =>
      [...jar.values()].filter(({ domain }) => !url || new URL(url).hostname === domain),
    async removeCookie(url) {
      world.beforeRemove();
      jar.delete(new URL(url).hostname);
    },
    clearStorage: async (origin) => void world.cleared.push(origin),
    async clear() {
      world.beforeClear();
      jar.clear();
    },
  };
  const cleaner = new PartitionCleaner({ mainPartition: async () => session, log });
  const getUser = () => ({ id: world.userId, orgId: null });
  const sessions = new WebSessions({ cleaner, getUser, log });
  return { world, cleaner, sessions, setCookie, hosts: () => [...jar.keys()] };
}

it('clears subdomains, but not hosts that only end alike', async () => {
  const { world, cleaner, hosts } = setUp('market.test', 'id.market.test', 'supermarket.test');
  const targets = { ...targetsOf(['https://market.test']), includeSubdomains: true };
  expect(await cleaner.clearEnterpriseMarketSession(targets, 'test', () => true)).toBe(true);
  expect(hosts()).toEqual(['supermarket.test']);
  expect(world.cleared).toEqual(['https://market.test', 'https://id.market.test']);
});

it('removes what the former account has left, although it never signed out', async () => {
  const { world, sessions, setCookie, hosts } = setUp('crm.test');
  await sessions.prepareForAccount();
  setCookie('crm.test');
  await sessions.prepareForAccount();
  expect(hosts()).toEqual(['crm.test']);
  world.userId = 'bob';
  world.beforeClear = () => {
    throw new Error('locked');
  };
  await expect(sessions.prepareForAccount()).rejects.toThrow('locked');
  world.beforeClear = () => {};
  await Promise.all([sessions.prepareForAccount(), sessions.prepareForAccount()]);
  expect(hosts()).toEqual([]);
});

it('goes on with a sign-out after a cookie could not be removed', async () => {
  const { world, sessions, hosts } = setUp('a.test', 'b.test');
  world.beforeRemove = () => {
    world.beforeRemove = () => {};
    throw new Error('locked');
  };
  expect(await sessions.clearForLogout(targetsOf(['https://a.test']), 'test')).toBe(false);
  expect([hosts(), world.cleared]).toEqual([['a.test'], ['https://a.test']]);
});

it('stops clearing a premium sign-in when the next one starts, and keeps its addresses', async () => {
  const { world, sessions, hosts } = setUp('a.test', 'b.test');
  for (const host of hosts()) sessions.rememberPremiumLoginUrl(`https://${host}/login`);
  world.beforeRemove = () => void sessions.beginPremiumLoginRound();
  expect(await sessions.clearPremiumLoginSession('test', { wipeAllCookies: true })).toBe(false);
  expect(hosts()).toEqual(['b.test']);
  world.beforeRemove = () => {};
  expect(await sessions.clearPremiumLoginSession('test')).toBe(true);
  expect(hosts()).toEqual([]);
});

it('does not wait for a workspace CLI that hangs', async () => {
  onTestFinished(registerKpwLogoutPreparation(() => new Promise(() => {})));
  const waiting = waitForKpwCleanupBestEffort(cleanupKpwForDovriLogout(log), log, 1);
  await expect(waiting).resolves.toBeUndefined();
});
