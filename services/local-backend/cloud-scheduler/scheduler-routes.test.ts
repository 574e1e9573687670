import { expect, onTestFinished, test } from 'vitest';
import { SCHEDULER_PATH } from '#shared/cloud-schedules/records.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { EchoRunner } from '../sessions/test-runner.ts';
import { startTestBackend } from '../test-backend.ts';

const hourly = { kind: 'cron', spec: { expr: '0 * * * *', tz: 'UTC' } };

async function open() {
  const backend = await startTestBackend({ taskRunner: new EchoRunner() });
  onTestFinished(() => backend.close());
  const [local, , robin] = backend.accounts.identities;
  const callAs = (identity = local) => {
    const { accessToken } = backend.signIn(identity);
    return async (method: string, target: string, body?: object) => {
      const response = await backend.fetch(serviceOrigins.api + SCHEDULER_PATH + target, {
        method,
        headers: { authorization: `Bearer ${accessToken}` },
        body: body && JSON.stringify(body),
      });
      const answer = (await response.json()) as Record<string, unknown>;
      return { status: response.status, body: answer };
    };
  };
  const call = callAs();
  const create = (trigger: object = hourly, prompt = 'write') =>
    call('POST', '/tasks', {
      owner: { user_id: local.userId },
      name: 'Report',
      trigger,
      target: { kind: 'cloud_session', payload: { delivery_mode: 'isolated', prompt } },
      schedule_by: 'cloud',
    });
  return { call, callAsRobin: callAs(robin), create, user: { user_id: local.userId } };
}

test('nobody else can see or change a schedule', async () => {
  const { call, callAsRobin, create, user } = await open();
  const task = `/tasks/${String((await create()).body.id)}`;
  expect((await callAsRobin('GET', '/tasks')).body).toMatchObject({ items: [] });
  for (const [method, target] of [
    ['GET', task],
    ['GET', `${task}/executions`],
    ['DELETE', `${task}?user_id=user-robin`],
  ] as const)
    expect(await callAsRobin(method, target)).toMatchObject({ status: 404 });
  expect(await callAsRobin('POST', `${task}/run-once`, user)).toMatchObject({ status: 403 });
  expect((await call('GET', `${task}/executions`)).body).toEqual({ items: [], has_more: false });
});

test.each([
  { kind: 'every', spec: { interval_ns: 1_000_000_000, start_from: '2027-01-01T00:00:00Z' } },
  { kind: 'cron', spec: { expr: 'often', tz: 'UTC' } },
  { kind: 'at', spec: { fire: '2020-01-01T00:00:00Z' } },
  { kind: 'moon', spec: {} },
])('the trigger %j is refused', async (trigger) => {
  const { create } = await open();
  expect(await create(trigger)).toMatchObject({ status: 400, body: { code: 'INVALID_TRIGGER' } });
});

test('a prompt is refused that mentions a connector no run could use', async () => {
  const { create } = await open();
  expect(await create(hourly, 'Ask @[mcp-server:notes:Notes]')).toMatchObject({
    status: 422,
    body: { code: 'RESOURCE_UNAVAILABLE', reason: expect.stringContaining('Notes') as string },
  });
});

test('a run says that it waits for its user', async () => {
  const { call, create, user } = await open();
  const task = `/tasks/${String((await create(hourly, 'Which?')).body.id)}`;
  await call('POST', `${task}/run-once`, user);
  const { body } = await call('GET', `${task}/executions`);
  expect(body).toMatchObject({ items: [{ status: 'action_required' }] });
});

test('the pages of the runs hold each run once', async () => {
  const { call, create, user } = await open();
  const task = `/tasks/${String((await create()).body.id)}`;
  for (let count = 0; count < 4; count++) await call('POST', `${task}/run-once`, user);
  const ids: string[] = [];
  for (let next: string | undefined = ''; next !== undefined;) {
    const { body } = await call('GET', `/executions?limit=1${next}`);
    const page = body as { items: { id: string }[]; next_cursor?: string };
    ids.push(...page.items.map(({ id }) => id));
    next = page.next_cursor && `&cursor=${page.next_cursor}`;
  }
  expect(new Set(ids).size).toBe(4);
  expect(ids).toHaveLength(4);
});
