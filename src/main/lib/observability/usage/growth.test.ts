import { describe, expect, it } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { fetchSource, readDesktopGrowthSource } from './desktop-growth.ts';
import {
  getActivityManifestFingerprint,
  selectActivityConfigForSlot,
} from './growth-activities.ts';
import { appendDesktopGrowthSource, normalizeDesktopGrowthSource } from './growth-source.ts';

const origin = 'https://www.example';
const source = { attributionId: 'fair', trackingParams: { utm_source: 'booth' } };

it.each([
  [{ utm_source: ' ', other: 1 }, {}],
  [{ utm_source: 'x'.repeat(128) }, { utm_source: 'x'.repeat(128) }],
  [{ utm_source: 'x'.repeat(129) }, undefined],
  [{ utm_source: 1 }, undefined],
])('validates the campaign parameters %j', (trackingParams, expected) => {
  expect(
    normalizeDesktopGrowthSource({ attributionId: 'a', trackingParams })?.trackingParams,
  ).toEqual(expected);
  expect(normalizeDesktopGrowthSource({ attributionId: ' ', trackingParams })).toBeUndefined();
});

it.each([
  ['/subscribe/', true],
  ['/pricing?plan=1', true],
  ['/pricing?gclid=1', true],
  ['/pricing?utm_medium=1', false],
  ['/pricing?UTM_SOURCE=1', false],
  ['/pricing?attribution_id=1', false],
  ['/subscribe/plans', false],
])('names the campaign in a link to %s: %s', (address, isAppended) => {
  for (const [base, isAllowed] of [
    [origin, true],
    ['http://www.example', false],
    ['https://me@www.example', false],
    ['https://other.example', false],
  ] as const) {
    const url = new URL(address, base);
    const expected = Object.fromEntries(url.searchParams);
    const hasChanged = isAppended && isAllowed;
    const appended = { attribution_id: 'fair', origin_client_type: 'pc', utm_source: 'booth' };
    if (hasChanged) Object.assign(expected, appended);
    expect(appendDesktopGrowthSource(url, [origin], source)).toBe(hasChanged);
    expect(Object.fromEntries(url.searchParams)).toEqual(expected);
  }
});

it('reads the campaign of a Windows installation', () => {
  const read = (effective: string, platform = 'win32') =>
    readDesktopGrowthSource({
      platform,
      readChannels: () => ({ effective, cfgUnavailable: false }),
    }).source?.attributionId;
  expect([read('fair'), read('website'), read('fair', 'linux')]).toEqual([
    'fair',
    undefined,
    undefined,
  ]);
  const fail = (): never => {
    throw new Error('x');
  };
  expect(readDesktopGrowthSource({ platform: 'win32', readChannels: fail })).toEqual({});
});

describe('the growth service', () => {
  const answer = { attribution_id: 'fair', source_type: 'x', tracking_params: { utm_source: 'a' } };

  interface Reply {
    status?: number;
    headers?: Record<string, string>;
    body?: object;
    isSilent?: boolean;
  }

  it.each<[Reply, object]>([
    [{ body: answer }, { source: { attributionId: 'fair', trackingParams: { utm_source: 'a' } } }],
    [{ body: { ...answer, attribution_id: 'other' } }, {}],
    [{ body: { ...answer, source_type: 'x'.repeat(65) } }, {}],
    [{ status: 503, headers: { 'retry-after': '7' } }, { retryAfter: '7' }],
    [{ status: 503 }, {}],
    [{ status: 500, headers: { 'retry-after': '7' } }, {}],
    [{ status: 302, headers: { location: '/' } }, {}],
    [{ isSilent: true }, {}],
  ])('answers %j', async (reply, expected) => {
    const { status = 200, headers, body, isSilent } = reply;
    const port = await startServer((request, response) => {
      if (isSilent || request.url !== '/query?attribution_id=fair') return;
      response.writeHead(status, headers).end(JSON.stringify(body ?? {}));
    });
    const endpoint = `http://127.0.0.1:${port}/query`;
    expect(await fetchSource(endpoint, 'fair', fetch, isSilent ? 20 : 3000)).toEqual(expected);
  });
});

it('shows the activity of the highest priority, then version, then the first by name', () => {
  const activity = { slotId: 'home', enabled: true, priority: 1 };
  const activities = [
    { ...activity, activityId: 'disabled', enabled: false, priority: 9 },
    { ...activity, activityId: 'old', version: '10.0' },
    { ...activity, activityId: 'b', version: '9.0' },
    { ...activity, activityId: 'a', version: '9.0' },
  ];
  expect(selectActivityConfigForSlot({ activities }, 'home')?.activityId).toBe('a');
  expect(selectActivityConfigForSlot({ activities }, 'other')).toBeNull();
  expect(getActivityManifestFingerprint({ slotId: 'x', activityId: 'a', theme: 1 })).toBe(
    '{"activityId":"a","slotId":"x","size":null,"frequency":null}',
  );
  expect(getActivityManifestFingerprint(null)).toBe('null');
});
