import { expect, onTestFinished, test } from 'vitest';
import { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { silentLogger } from '#shared/logger.ts';
import type { InstalledApp } from '../host/installed-app.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import {
  type ActivityRequest,
  AgentActivityTaskService,
  type AppActivity,
} from './agent-activities.ts';

const context = {
  signal: new AbortController().signal,
  deadlineAt: Date.now() + 30_000,
} as CapabilityContext;

function setUp({ endsAtOnce = false, isAllowed = true } = {}) {
  const turnEvents = new AgentTurnEventStream({ log: silentLogger });
  const started: ActivityRequest[] = [];
  const calls: unknown[] = [];
  const note = async (...call: unknown[]): Promise<void> => void calls.push(call);
  const service = new AgentActivityTaskService({
    turnEvents,
    async startTask(request) {
      started.push(request);
      const subChatId = `conversation ${started.length}`;
      turnEvents.begin(subChatId, 'turn');
      if (endsAtOnce) turnEvents.fail(subChatId, { message: 'No model' });
      return { chatId: 'task', subChatId };
    },
    stopTask: (subChatId) => note('stop', subChatId),
    openTask: ({ chatId }) => note('open', chatId),
    confirmTask: async (_app, prompt) => (calls.push(['confirm', prompt]), isAllowed),
  });
  onTestFinished(() => service.dispose());
  const callAs =
    (installationId: string) =>
    (operation: string, payload: object = {}) =>
      service.serve({ installationId } as InstalledApp, operation, payload, context) as Promise<{
        activityId: string;
        version: string;
        activities: readonly AppActivity[];
      }>;
  return { service, turnEvents, started, calls, call: callAs('one'), callAsOther: callAs('two') };
}

const request = { prompt: 'Sort the invoices', clientRequestId: 'a' };

test('an application follows a task that the user has allowed, and no other application does', async () => {
  const { turnEvents, started, calls, call, callAsOther } = setUp();
  const { activityId } = await call('submit', request);
  expect(await call('submit', request)).toEqual({ activityId });
  expect([started.length, calls]).toEqual([1, [['confirm', 'Sort the invoices']]]);
  const first = await call('watch', { previews: true });
  expect(first.activities).toMatchObject([
    { activityId, state: 'running', prompt: request.prompt },
  ]);
  const next = call('watch', { previews: true, version: first.version });
  turnEvents.observeSessionEvent('conversation 1', {
    type: 'text',
    id: 't',
    text: 'Done.',
  } as never);
  turnEvents.complete('conversation 1');
  await next;
  expect((await call('watch')).activities).toMatchObject([{ state: 'completed' }]);
  await expect(callAsOther('stop', { activityId })).rejects.toMatchObject({
    code: 'TASK_NOT_FOUND',
  });
  expect((await callAsOther('watch')).activities).toEqual([]);
  await call('stop', { activityId });
  await call('open', { activityId });
  expect(calls.slice(1)).toEqual([
    ['stop', 'conversation 1'],
    ['open', 'task'],
  ]);
  await call('dismiss', { activityId });
  expect((await call('watch')).activities).toEqual([]);
});

test('nothing starts that the user refuses', async () => {
  const { started, call } = setUp({ isAllowed: false });
  await expect(call('submit', request)).rejects.toMatchObject({ code: 'PERMISSION_DENIED' });
  expect(started).toEqual([]);
});

test('of what the user writes, the application learns only how it goes', async () => {
  const { service, call, calls, started } = setUp({ endsAtOnce: true });
  await service.submitForUser('one', request);
  const { activities } = await call('watch', { previews: true });
  expect(activities).toEqual([
    { activityId: expect.any(String), state: 'failed', startedAt: expect.any(Number) },
  ]);
  expect(calls).toEqual([]);
  // An application must not reach a message of the user by its id.
  expect(started[0]!.clientRequestId).not.toBe(request.clientRequestId);
});
