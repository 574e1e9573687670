import { expect, onTestFinished, test } from 'vitest';
import {
  DEVICE_SOCKET_PATH,
  GATEWAY_ROUTE,
  type GatewayFrame,
} from '#shared/device-sync/gateway-frames.ts';
import { featureOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { type AssistantProfile, PERSONAL_ASSISTANT_PATH } from '#shared/spaces/assistant.ts';
import { eventually } from '#test/eventually.ts';
import { ScriptedRunner } from '../sessions/test-runner.ts';
import { callerOf } from '../spaces/test-spaces.ts';
import { openMappedSocket, startTestBackend } from '../test-backend.ts';
import { TestMember } from './test/test-member.ts';

const record = {
  sessionId: 'budget',
  runtimeId: 'studio',
  title: 'Budget',
  runtimeState: 'idle',
  pinned: false,
  archived: false,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
  eventStreamId: 'first',
  lastEventSeq: 0,
};

/** Returns what a tool has answered. */
function read(response: string): Record<string, string> {
  const data = JSON.parse(response.replace(/^[^]*?data: /, '')) as {
    result: { content: { text: string }[] };
  };
  return JSON.parse(data.result.content[0]!.text) as Record<string, string>;
}

test('the assistant begins tasks now, later and on the computer, and continues those of others only when asked', async () => {
  const backend = await startTestBackend({ taskRunner: new ScriptedRunner() });
  onTestFinished(() => backend.close());
  const call = callerOf(backend, 'local');
  const body = { name: 'Ada', user_title: '' };
  const key = { 'idempotency-key': 'once' };
  const { data } = await call<AssistantProfile>('POST', PERSONAL_ASSISTANT_PATH, body, key);
  const { space_id: id, conversation_id } = data.assistant!;
  const alex = await TestMember.connect(backend, 'local', { id, conversation_id });

  const { accessToken } = backend.signIn();
  const address = serviceOrigins.api + DEVICE_SOCKET_PATH;
  const socket = await openMappedSocket(backend.addressMap, address, accessToken);
  onTestFinished(() => socket.terminate());
  const asked: string[] = [];
  socket.on('message', (text: Buffer) => {
    const frame = JSON.parse(text.toString()) as GatewayFrame;
    if (frame.type !== 'request') return;
    const { context } = frame.params as { context: { actorType: string } };
    asked.push(`${frame.method} as ${context.actorType}`);
    const session = { ...record, sessionId: 'mail' };
    const result = frame.method === 'createSession' ? { session } : {};
    socket.send(JSON.stringify({ type: 'response', id: frame.id, result }));
  });
  const send = (frame: object): void => socket.send(JSON.stringify(frame));
  const device = {
    id: 'studio',
    name: 'Studio',
    platform: 'linux',
    version: '1',
    connectable: true,
  };
  send({ type: 'register', device });
  const payload = Buffer.from(JSON.stringify({ records: [record] })).toString('base64');
  send({ type: 'call', id: 1, route: GATEWAY_ROUTE.publishRecords, payload });

  const use = async (name: string, input: object): Promise<string> => {
    const request = {
      jsonrpc: '2.0',
      id: 1,
      method: 'tools/call',
      params: { name, arguments: input },
    };
    const response = await backend.fetch(`${featureOrigins.mcp}/personal-assistant/tasks`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${accessToken}`,
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
      },
      body: JSON.stringify(request),
    });
    return response.text();
  };
  await eventually(() => use('list_tasks', {})).toContain('Studio');
  const message = { task_id: 'budget', message: 'Add March' };
  await use('continue_task', message);
  expect(asked.splice(0)).toEqual(['dispatchAcp as personal_assistant']);

  await alex.send('Please wait for @[task:budget:Budget]');
  await eventually(async () => (await alex.read()).assistant.state).toBe('running');
  await use('continue_task', message);
  const handOver = ['changeOperationControl as user', 'dispatchAcp as personal_assistant'];
  expect(asked.splice(0)).toEqual(handOver);

  const look = { name: 'Mail', instructions: 'Who waits for an answer?' };
  expect(await use('start_task', { ...look, place: 'computer' })).toContain('mail');
  expect(asked.splice(0)).toEqual(['createSession as user', ...handOver]);
  const daily = { ...look, schedule: { kind: 'cron', expr: '0 8 * * 1-5' }, place: 'computer' };
  expect(await use('schedule_task', daily)).toContain('asked on the computer');
  expect(asked.splice(0)).toEqual(['createSession as user', ...handOver]);

  const own = read(await use('start_task', { name: 'Trip', instructions: 'Plan it' }));
  const more = { task_id: own.task_id, message: 'Add a museum' };
  await eventually(() => use('continue_task', more)).toContain('running');
  const body2 = { prompt: [{ type: 'text' as const, text: 'Hi' }] };
  const { session_id: theirs } = backend.sessions.create('local', 'theirs', body2);
  expect(await use('continue_task', { ...more, task_id: theirs })).toContain('mentioned it');

  const reminder = { name: 'Call Jana', instructions: 'Remind the user to call Jana' };
  const past = { kind: 'at', at: '2020-01-01T09:00' };
  expect(await use('schedule_task', { ...reminder, schedule: past })).toContain('has passed');
  const schedule = { kind: 'at', at: '2099-01-01T09:00' };
  const lost = { ...reminder, instructions: 'Use @[skill:lost]', schedule };
  expect(await use('schedule_task', lost)).toContain('not in the market');
  const plan = async (optionId: string): Promise<Record<string, string>> => {
    const planning = use('schedule_task', { ...reminder, schedule });
    await eventually(async () => (await alex.read()).assistant.state).toBe('waiting');
    const { messageId, text } = (await alex.messages()).at(-1)!;
    expect(JSON.parse(text)).toEqual({ ...reminder, schedule });
    await alex.answer(messageId, { kind: 'select', optionId });
    return read(await planning);
  };
  expect((await plan('no')).error).toContain('The user refused');
  expect(await use('list_tasks', {})).not.toContain('2099-01-01 09:00');
  const planned = await plan('yes');
  expect(planned).toMatchObject({ next_run: 'Thursday, 2099-01-01 09:00' });
  expect(await use('list_tasks', {})).toContain('2099-01-01 09:00');
  await use('remove_schedule', { schedule_id: planned.schedule_id });
  expect(await use('list_tasks', {})).not.toContain('2099-01-01 09:00');
});
