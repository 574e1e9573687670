import { expect, test } from 'vitest';
import { signInTestAccount } from '#test/account.ts';
import { silentLogger } from '#shared/logger.ts';
import { minute, TestScheduler } from '../test/test-scheduler.ts';
import {
  type AdmissionSources,
  resolveScheduledTaskAdmissionEndpoint,
} from './admission-endpoint.ts';
import { ScheduledTaskSlotClient } from './slot-client.ts';
import { parseAdmissionTimestamp } from './slot-responses.ts';

const nine = Date.parse('2027-01-04T09:00:00Z');

/** Builds the answer of a server whose clock is `aheadMs` ahead of ours. */
function answer(status: string, times: Record<string, number>, aheadMs = 0) {
  const stamps = Object.entries({ server_time: Date.now(), ...times }).map(([name, at]) => [
    name,
    new Date(at + aheadMs).toJSON(),
  ]);
  return { data: { data: { occurrence_id: 'slot', status, ...Object.fromEntries(stamps) } } };
}

const grant = (at: number, aheadMs?: number) =>
  answer('granted', { execute_at: at, expires_at: at + minute }, aheadMs);
const queue = () => answer('queued', { next_poll_at: Date.now() + minute });
const unreachable = (): never => {
  throw new TypeError('fetch failed');
};

test.each<[string, NonNullable<TestScheduler['server']>, string]>([
  [
    'a grant sets the time, on the server’s clock',
    () => grant(nine + 7 * minute, 90 * minute),
    '09:07 ok',
  ],
  [
    'a queued occurrence polls',
    () => (Date.now() < nine + minute ? queue() : grant(nine + 5 * minute)),
    '09:05 ok',
  ],
  [
    'an expired grant is requeued',
    ({ path }) =>
      path.endsWith('requeue') ? grant(nine + 3 * minute) : answer('expired', { execute_at: nine }),
    '09:03 ok',
  ],
  ['an unreachable server', unreachable, '09:00 ok'],
  ['a failing server', () => ({ status: 503, data: {} }), '09:00 ok'],
  ['a server without the service', () => ({ status: 404, data: {} }), '09:00 ok'],
  ['a malformed answer', () => answer('granted', {}), '09:00 ok'],
  ['a late registration', () => ({ status: 409, data: { error_code: 'too_late' } }), '09:00 ok'],
  ['a refusal', () => ({ status: 403, data: {} }), '09:00 missed authentication_failed 1'],
  ['an endless queue', queue, '09:00 missed request_deadline 1'],
])('%s', async (_, server, outcome) => {
  const clock = new TestScheduler('2027-01-04T08:40:00Z');
  clock.server = server;
  const id = await clock.create({ kind: 'cron', expr: '0 9 * * *', tz: 'UTC' });
  await clock.pass(60 * minute);
  expect(clock.history(id)).toEqual([outcome]);
});

test('a server that goes away after queueing a due occurrence costs no run', async () => {
  const clock = new TestScheduler('2027-01-04T08:40:00Z');
  clock.server = () => (Date.now() < nine + 10 * minute ? queue() : unreachable());
  const id = await clock.create({ kind: 'at', at: new Date(nine).toJSON() });
  await clock.pass(40 * minute);
  expect(clock.runs(id)).toMatchObject([{ status: 'ok' }]);
});

test('a queued occurrence runs on time if the account is no longer there to ask with', async () => {
  const clock = new TestScheduler('2027-01-04T08:40:00Z');
  clock.server = queue;
  const id = await clock.create({ kind: 'at', at: new Date(nine).toJSON() });
  await clock.pass(18 * minute);
  clock.accountId = undefined;
  await clock.pass(5 * minute);
  expect(clock.history(id)).toEqual(['09:00 ok']);
});

test('a grant to another account is not used', async () => {
  const clock = new TestScheduler('2027-01-04T08:40:00Z');
  clock.server = () => grant(nine + 7 * minute);
  const id = await clock.create({ kind: 'at', at: new Date(nine).toJSON() });
  await clock.pass(18 * minute);
  clock.accountId = 'another';
  await clock.pass(20 * minute);
  expect(clock.history(id)).toEqual(['09:00 ok']);
});

test('the local back end grants, describes and requeues an occurrence', async () => {
  const { api } = await signInTestAccount();
  const expectedContext = { accountId: 'account', environmentKey: 'production' };
  const client = new ScheduledTaskSlotClient({
    getEndpoint: () =>
      resolveScheduledTaskAdmissionEndpoint(
        'production',
        sources({ admissionProdBaseUrl: 'https://a.test' }),
      ),
    getContext: () => expectedContext,
    createSession: () => api,
    now: Date.now,
    log: silentLogger,
  });
  const options = { signal: new AbortController().signal, expectedContext };
  const register = (at: number) =>
    client.register(
      { client_instance_id: 'machine', task_id: 'task', scheduled_at: new Date(at) },
      options,
    );
  const at = Date.now() + 10 * minute;
  const registered = await register(at);
  const granted = { occurrence: { status: 'granted', executeAt: { floorMs: at } } };
  expect(registered).toMatchObject(granted);
  const id = registered.kind === 'occurrence' ? registered.occurrence.occurrenceId : '';
  expect(await client.query(id, options)).toMatchObject(granted);
  expect(await client.requeue(id, { execute_at: '', not_started: true }, options)).toMatchObject(
    granted,
  );
  expect(await client.query('unknown', options)).toMatchObject({
    kind: 'refused',
    httpStatus: 404,
  });
  expect(await register(0)).toMatchObject({ kind: 'refused', errorCode: 'too_late' });
});

function sources(values: Record<string, string>, strategyId?: string): AdmissionSources {
  return {
    strategyId,
    bizSource: (key) => values[key],
    getOpenApiBaseOverride: () => values.override,
    getMainServiceUrl: () => 'https://main.test',
  };
}

test.each<[string | undefined, Record<string, string>, object]>([
  [undefined, {}, { kind: 'local' }],
  [
    'enterprisePremium',
    { admissionProdBaseUrl: 'https://a.test' },
    { reason: 'endpoint_unconfigured' },
  ],
  ['enterprisePremium', { override: 'https://b.test' }, { baseUrl: 'https://b.test/' }],
  [
    'enterprisePremium',
    { premiumAdmissionProdBaseUrl: 'x', override: 'https://b.test' },
    { reason: 'endpoint_invalid' },
  ],
  ['native-main-service', {}, { baseUrl: 'https://main.test/', registerNotFoundMode: 'local' }],
  ['from-a-newer-profile', { admissionProdBaseUrl: 'https://a.test' }, { kind: 'unavailable' }],
])('the strategy %s finds its endpoint in %j', (strategyId, values, endpoint) => {
  expect(
    resolveScheduledTaskAdmissionEndpoint('production', sources(values, strategyId)),
  ).toMatchObject(endpoint);
});

test.each([
  ['1970-01-01t01:00:00.1234+01:00', [123, 124]],
  ['1970-01-01T00:00:00.1230z', [123, 123]],
  ['1972-02-29T00:00:00Z', [68_169_600_000, 68_169_600_000]],
  ['1970-02-29T00:00:00Z', null],
  ['1970-01-01T00:00:60Z', null],
  ['1970-01-01T00:00Z', null],
  ['1970-01-01T00:00:00+0100', null],
])('the timestamp %s', (text, bounds) => {
  const parsed = parseAdmissionTimestamp(text);
  expect(parsed && [parsed.floorMs, parsed.ceilMs]).toEqual(bounds);
});
