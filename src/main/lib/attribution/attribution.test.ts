import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, onTestFinished, test, vi } from 'vitest';
import { fetchSource } from '#main/lib/observability/usage/desktop-growth.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger } from '#shared/logger.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getGrowthQueryEndpoint } from './endpoints.ts';
import { GrowthReportRepository } from './growth-journal.ts';
import { DesktopGrowthReportService } from './growth-report-service.ts';
import {
  getDesktopGrowthReporter,
  reportDesktopGrowthHomepageExposure,
  startDesktopGrowthReporting,
} from './reporting.ts';

afterEach(() => void vi.useRealTimers());

const variable = 'NUVIKWORK_GROWTH_BASE_URL';
const endpoint = new URL('https://growth.example/attribution/report');

function endpointOf(address: string): string | undefined {
  const environment = { [variable]: address };
  return getGrowthQueryEndpoint({ environment, readDeviceEnvironment: () => ({}) })?.href;
}

test.each([
  [' https://growth.example ', 'https://growth.example/attribution/query'],
  ['http://127.0.0.1:8080', 'http://127.0.0.1:8080/attribution/query'],
  ['http://growth.example', undefined],
  ['https://growth.example/v1', undefined],
  ['https://growth.example/?a=1', undefined],
  ['https://growth.example/#a', undefined],
  ['https://ann@growth.example', undefined],
  ['growth', undefined],
])('the service at "%s" is queried at %s', (address, expected) => {
  expect(endpointOf(address)).toBe(expected);
});

test('an empty variable switches the service off, and only packages read the profile', () => {
  const readProfile = () => 'https://growth.example';
  const read = (environment: object, device: object, isPackaged = true) =>
    getGrowthQueryEndpoint({
      environment: { ...environment },
      readDeviceEnvironment: () => ({ ...device }),
      isPackaged,
      readProfile,
    })?.host;
  expect(read({}, {})).toBe('growth.example');
  expect(read({}, { [variable]: 'https://device.example' })).toBe('device.example');
  expect(read({ [variable]: '' }, { [variable]: 'https://device.example' })).toBeUndefined();
  expect(read({}, {}, false)).toBeUndefined();
});

test('each purpose of a campaign has one reporter, and only packages have any', () => {
  const options = { isPackaged: true, directory: temporaryDirectory() };
  const get = (suffix?: string) => getDesktopGrowthReporter('spring', endpoint, suffix, options);
  expect(get()).toBe(get('-login'));
  expect(get('-homepage')).not.toBe(get());
  expect(
    getDesktopGrowthReporter('spring', endpoint, '', { ...options, isPackaged: false }),
  ).toBeUndefined();
});

test('a journal holds up to 2 MiB, and a failed write keeps the old one', async () => {
  const file = path.join(temporaryDirectory(), 'growth', 'a.json');
  const journal = new GrowthReportRepository(file);
  expect(await journal.read()).toEqual([]);
  const entry = { key: 'a', event: 'first_open' as const, eventId: '1', occurredAt: 1 };
  await journal.save([entry]);
  await expect(journal.save([{ ...entry, key: 'x'.repeat(2 ** 21) }])).rejects.toThrow(
    'growth journal exceeds limit',
  );
  expect(await journal.read()).toEqual([entry]);
  expect(readdirSync(path.dirname(file))).toEqual(['a.json']);

  const text = readFileSync(file, 'utf8');
  writeFileSync(file, text.padEnd(2 ** 21));
  expect(await journal.read()).toEqual([entry]);
  writeFileSync(file, text.padEnd(2 ** 21 + 1));
  await expect(journal.read()).rejects.toThrow('growth journal exceeds limit');
  writeFileSync(file, '{');
  await expect(journal.read()).rejects.toThrow('JSON');
});

it('reports each milestone once, also after a restart and a lost answer', async () => {
  const folder = temporaryDirectory();
  const attribution = { spring: { utm_source: 'fair' } };
  writeFileSync(path.join(folder, 'marketing.json'), JSON.stringify({ attribution }));
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  const address = (name: string) => new URL(`/attribution/${name}`, featureOrigins.growth);
  expect(
    await fetchSource(address('query'), 'spring', (url, init) => backend.fetch(url, init)),
  ).toEqual({ source: { attributionId: 'spring', trackingParams: { utm_source: 'fair' } } });

  let losesAnswers = true;
  const file = path.join(temporaryDirectory(), 'reports.json');
  const open = () =>
    new DesktopGrowthReportService({
      endpoint: address('report'),
      attributionId: 'spring',
      file,
      deviceId: () => 'device',
      security: async () => ({ zuvoToken: 'token' }),
      async fetch(input, init) {
        const answer = await backend.fetch(input, init);
        if (losesAnswers) throw new Error('connection lost');
        return answer;
      },
      log: silentLogger,
    });
  const first = open();
  expect(first.captureFirstOpen()).toBe(true);
  first.homepageRegistrationSucceeded('ann');
  await first.flush();
  losesAnswers = false;
  const second = open();
  second.homepageRegistrationSucceeded('ann');
  await second.flush();
  await eventually(() => second.captureFirstOpen()).toBe(false);
  const reports = JSON.parse(readFileSync(path.join(folder, 'growth-reports.json'), 'utf8'));
  expect(reports).toMatchObject([
    { event: 'first_open', attribution_id: 'spring', device_id: 'device' },
    { event: 'homepage_registration', user_id: 'ann' },
  ]);
  const sent = backend.faultInjector.received.filter(({ method }) => method === 'POST');
  expect(sent.every(({ headers }) => headers['ozr-zuvotoken'] === 'token')).toBe(true);
  // The journal forgets the user once they are reported.
  expect(readFileSync(file, 'utf8')).not.toContain('"ann"');
});

it('tries again every 30 s until the first start is reported', () => {
  vi.useFakeTimers();
  let attempts = 0;
  const captureFirstOpen = () => ++attempts < 3;
  const deps = {
    isPackaged: true,
    readSource: () => ({}),
    getReporter: () => ({ captureFirstOpen }),
  };
  const stop = startDesktopGrowthReporting(deps);
  expect(startDesktopGrowthReporting(deps)).toBe(stop);
  expect(attempts).toBe(1);
  vi.advanceTimersByTime(300_000);
  expect(attempts).toBe(3);
  stop();
});

it.each(['after 5 s', 'when the application quits'])(
  'reads the campaign again %s if the installer has not written it yet',
  (moment) => {
    vi.useFakeTimers();
    const attributionIds: (string | null)[] = [];
    const source = { attributionId: 'spring', trackingParams: {} };
    const sources = [{ cfgUnavailable: true }, { source }];
    const stop = startDesktopGrowthReporting({
      isPackaged: true,
      readSource: () => sources.shift() ?? {},
      getReporter(attributionId) {
        attributionIds.push(attributionId);
        return { captureFirstOpen: () => false };
      },
    });
    expect(attributionIds).toEqual([]);
    if (moment === 'after 5 s') vi.advanceTimersByTime(5000);
    stop();
    stop();
    expect(attributionIds).toEqual(['spring']);
  },
);

it('never fails because of the home page', async () => {
  const homepageRegistrationSucceeded = vi.fn<(userId: string) => void>();
  const flush = async () => {
    throw new Error('offline');
  };
  const getReporter = () => ({ homepageRegistrationSucceeded, flush }) as never;
  const readSource = () => ({});
  await reportDesktopGrowthHomepageExposure({
    getUserId: () => undefined,
    readSource,
    getReporter,
  });
  expect(homepageRegistrationSucceeded).not.toHaveBeenCalled();
  await reportDesktopGrowthHomepageExposure({ getUserId: () => 'ann', readSource, getReporter });
  expect(homepageRegistrationSucceeded).toHaveBeenCalledWith('ann');
});
