import { describe, expect, it, vi } from 'vitest';
import { FakeGuests } from '#main/lib/in-app-browser/test/fake-guests.ts';
import type { Page } from '#platform/shell/api.ts';
import type { GuestCookie } from '#platform/shell/guests/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import {
  computeRefreshDelay,
  MIN_REFRESH_DELAY_MS,
  readCookieSnapshot,
} from './cookies-and-delays.ts';
import { loadInHiddenGuest } from './hidden-guest.ts';
import { type RefreshHost, type RefreshPolicy, SessionRefresh } from './session-refresh.ts';

const hour = 3_600_000;
const now = Date.UTC(2030, 0, 1);
const wiki = { route: 'wiki', url: 'https://wiki.test/home' };

describe('the delay', () => {
  const params = { maxIntervalHours: 24, refreshLeadRatio: 0.2, jitterRatio: 0.1 };
  it.each([
    ['cookie-expiry', 8 * hour, { cookieExpiryMs: now + 10 * hour }],
    ['cookie-expiry', 4 * hour, { cookieExpiryMs: now + 10 * hour, maxIntervalHours: 4 }],
    ['cookie-expiry', MIN_REFRESH_DELAY_MS, { cookieExpiryMs: now + 60_000 }],
    ['cookie-expired', 0, { cookieExpiryMs: now }],
    ['first-run', 0, {}],
    ['max-interval', 0, { lastSuccessAt: now - 30 * hour }],
    ['max-interval', MIN_REFRESH_DELAY_MS, { lastSuccessAt: now - 24 * hour + 60_000 }],
  ])('is by "%s" %d ms for %j', (reason, delayMs, facts) => {
    const { maxIntervalHours = 24, ...rest } = facts as { maxIntervalHours?: number };
    const known = { now, cookieExpiryMs: null, lastSuccessAt: null, ...rest };
    const request = { ...known, params: { ...params, maxIntervalHours } };
    expect(computeRefreshDelay({ ...request, random: () => 0 })).toEqual({ delayMs, reason });
    const earliest = computeRefreshDelay({ ...request, random: () => 1 }).delayMs;
    expect(earliest).toBe(Math.round(delayMs * 0.9));
  });
});

it('describes cookies without their values', async () => {
  const cookie = { domain: 'wiki.test', path: '/' };
  const token = { ...cookie, name: 'token', value: 'secret', expires: now / 1000 + 60 };
  const user = { ...cookie, name: 'user', value: 'ann' };
  const read = (...cookies: GuestCookie[]) =>
    readCookieSnapshot(
      wiki.url,
      ['token', 'user'],
      async () => ({ cookies: async () => cookies }),
      now,
    );
  const first = await read(token, user, { ...cookie, name: 'theme', value: 'dark' });
  expect(first).toMatchObject({ present: true, expiryMs: now + 60_000 });
  expect(first.digest).toMatch(/^[\da-f]{16}$/);
  expect(await read(user, token)).toEqual(first);
  expect((await read(token, { ...user, value: 'bob' })).digest).not.toBe(first.digest);
  expect(await read(user)).toMatchObject({ present: true, expiryMs: null });
  const absent = { present: false, expiryMs: null, digest: '' };
  expect(await read({ ...token, expires: now / 1000 - 1 })).toEqual(absent);
  const broken = readCookieSnapshot(wiki.url, ['token'], () => Promise.reject(new Error('closed')));
  expect(await broken).toEqual(absent);
});

it('stops loading a site as soon as its identity has left', async () => {
  let scope = testIdentityScope('ann');
  const changes = new Emitter();
  const guests = new FakeGuests();
  const loading = loadInHiddenGuest(wiki.url, {
    host: {} as Page,
    guests,
    accounts: {
      getLocalIdentityStatus: () => ({ scope }),
      onLocalIdentityStatusChanged: changes.on,
    },
  });
  await vi.waitFor(() => expect(guests.opened[0]?.loads).toHaveLength(1));
  expect(guests.opened[0]!.isClosed).toBe(false);
  scope = testIdentityScope('bob');
  changes.emit();
  expect(guests.opened[0]!.isClosed).toBe(true);
  await expect(loading).rejects.toThrow('aborted');
});

/** Starts the service with a clock and a site whose cookie each load renews. */
function start(policy: RefreshPolicy | undefined) {
  const timers = new Map<number, { run: () => void; at: number }>();
  const resumed = new Emitter();
  const state = { policy, time: now, expiryMs: now + 10 * hour, loads: [] as string[], hosts: 0 };
  const notified: object[] = [];
  const successes = new Map<string, number>();
  let lastTimer = 0;
  const createHost = (): RefreshHost => {
    state.hosts += 1;
    return {
      logger: silentLogger,
      isEmbeddedAppsVisible: () => true,
      resolveTarget: (route) => (route === 'wiki' ? wiki : null),
      resolveTargetByPath: () => null,
      readAuthGeneration: () => 'ann',
      onIdentityChanged: () => () => {},
      readCookieSnapshot: async () => ({
        present: true,
        expiryMs: state.expiryMs,
        digest: String(state.expiryMs),
      }),
      loadInHiddenWindow: async ({ url }) => {
        state.loads.push(url);
        state.expiryMs = state.time + 10 * hour;
      },
      notifyRefreshed: (event) => notified.push(event),
      track: () => {},
      readLastSuccessAt: (url) => successes.get(url) ?? null,
      writeLastSuccessAt: (url, time) => successes.set(url, time),
      now: () => state.time,
      setTimeout: (run, ms) => {
        lastTimer += 1;
        timers.set(lastTimer, { run, at: state.time + ms });
        return lastTimer;
      },
      clearTimeout: (timer) => timers.delete(timer as number),
    };
  };
  const service = new SessionRefresh({
    readPolicy: () => state.policy,
    createHost,
    onAppActivated: () => () => {},
    onSystemResumed: resumed.on,
    log: silentLogger,
  });
  service.applyConfiguration();
  const settle = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));
  return {
    service,
    state,
    notified,
    timers,
    resumed,
    settle,
    /** Moves the clock and runs what is due. */
    pass: async (ms: number): Promise<void> => {
      await settle();
      state.time += ms;
      for (const [id, { run, at }] of Array.from(timers)) {
        if (at <= state.time && timers.delete(id)) run();
      }
      await settle();
    },
  };
}

const params = { routes: ['wiki'], cookieNames: ['token'], maxIntervalHours: 24, jitterRatio: 0 };

it('loads a site before its cookies expire, and tells its pages', async () => {
  const { state, notified, pass, service, timers } = start({ id: 'reload', params });
  await pass(7 * hour);
  expect(state.loads).toEqual([]);
  await pass(hour);
  expect(state.loads).toEqual([wiki.url]);
  expect(notified).toEqual([{ embeddedAppId: 'wiki', refreshGeneration: now + 8 * hour }]);
  await pass(8 * hour);
  expect(state.loads).toHaveLength(2);
  service.stop();
  await pass(100 * hour);
  expect(timers.size).toBe(0);
  expect(state.loads).toHaveLength(2);
});

it('starts a strategy once, and none whose parameters are invalid', async () => {
  const { state, service, resumed, settle, timers } = start(undefined);
  expect(state.hosts).toBe(0);
  state.policy = { id: 'reload', params };
  service.applyConfiguration();
  service.applyConfiguration();
  expect(state.hosts).toBe(1);
  await settle();
  resumed.emit();
  await settle();
  expect(timers.size).toBe(1);
  for (const policy of [
    { id: 'reload', params: { ...params, cookieNames: [] } },
    { id: 'unknown' },
  ]) {
    state.policy = policy;
    service.applyConfiguration();
    expect(timers.size).toBe(0);
  }
  expect(state.hosts).toBe(1);
});
