import { expect, onTestFinished, test, vi } from 'vitest';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import type { AppCapability } from '../../../host/runtime-source.ts';
import { type EventBatch, EventStreams } from '../../bridge/event-streams.ts';
import { AppTaskForks } from '../../forks/task-forks.ts';
import { serveTaskSessions } from './task-capability.ts';
import { appId, openTask } from './test/open-task.ts';

type Call = Parameters<AppCapability>;

/** Calls the capability as the code of an application does. */
async function openCapability() {
  const task = await openTask();
  const streams = new EventStreams();
  onTestFinished(() => streams.dispose());
  let isInstalled = true;
  const serve = serveTaskSessions(
    {
      ...task,
      createSession: (caller, request) =>
        task.creation.create(caller, request, caller.assertCurrent),
      refreshAgent: async () => task.session,
      forks: new AppTaskForks(() => ({ ...task, chats: task.chatForks })),
      getBridge: () => ({ workers: { streamsOf: () => streams }, awaitResponse() {} }),
      isCurrent: () => isInstalled,
    },
    (_app, operation) => `own agent: ${operation}`,
  );
  const context = { signal: new AbortController().signal, deadlineAt: Date.now() + 60_000 };
  const callAs = async (app: string, operation: string, payload?: unknown): Promise<unknown> =>
    task.chat.asUser(() =>
      serve(
        { appId: app, installationId: 'installation' } as Call[0],
        operation,
        payload,
        context as Call[3],
      ),
    );
  const call = (operation: string, payload?: unknown) => callAs(appId, operation, payload);
  return { ...task, call, callAs, uninstall: () => (isInstalled = false) };
}

test('an application opens a task and asks its agent there', async () => {
  const { chat, call, uninstall } = await openCapability();
  chat.account.backend.models.arrange([{ text: 'Dear all' }]);
  const request = { kind: 'desk', clientRequestId: 'key', title: 'Letter' };
  const { id: sessionId } = (await call('createSession', request)) as { id: string };
  expect(await call('getSession', { sessionId })).toMatchObject({ kind: 'desk', state: null });
  const ask = { sessionId, clientRequestId: 'ask', input: 'Draft it', context: { line: 1 } };
  const answers = await Promise.all([call('createResponse', ask), call('createResponse', ask)]);
  const { id: responseId } = answers[0] as { id: string };
  expect(answers).toMatchObject([{ id: responseId, context: { line: 1 } }, { id: responseId }]);
  const stream = await call('openResponseStream', { responseId, startingAfter: 1 });
  const types: unknown[] = [];
  for (;;) {
    const { events, done } = (await call('nextResponseStream', stream)) as EventBatch;
    types.push(...events.map(({ type }) => type));
    if (done) break;
  }
  expect(types.at(-1)).toBe('response.completed');
  await call('closeResponseStream', stream);
  expect(await call('listResponses', { sessionId })).toMatchObject({ data: [{ id: responseId }] });
  const change = { sessionId, expectedRevision: 1, state: 'sent' };
  expect(await call('updateSession', change)).toMatchObject({ revision: 2 });
  await call('deleteSession', { sessionId, expectedRevision: 2 });
  expect(await call('listSessions', { kind: 'desk' })).toMatchObject({ data: [{ revision: 1 }] });
  uninstall();
  await expect(call('createSession', request)).rejects.toThrow('The application has changed');
});

test('an application changes and withdraws what it has sent while it waits', async () => {
  const { chat, call, session } = await openCapability();
  const { begun, end } = arrangeLongTurn(chat, ['First.', 'Second.']);
  const send = async (input: string, mode = 'followup') => {
    const request = { sessionId: session.id, clientRequestId: input, mode, input };
    return (await call('inputSession', request)) as { inputId: string; revision: number };
  };
  await send('One');
  await begun();
  const [changed, removed] = [await send('Two'), await send('Three')];
  const toRequest = ({ inputId, revision: expectedRevision }: typeof changed, more = {}) => ({
    sessionId: session.id,
    inputId,
    expectedRevision,
    ...more,
  });
  await call('updateInput', toRequest(changed, { input: 'Two, but shorter' }));
  await call('removeInput', toRequest(removed));
  const stale = call('updateInput', toRequest(changed, { input: 'Late' }));
  await expect(stale).rejects.toMatchObject({ code: 'REVISION_CONFLICT' });
  await expect(call('removeInput', { inputId: 'x' })).resolves.toBe('own agent: removeInput');
  end();
  const read = async () => JSON.stringify(await call('listResponses', { sessionId: session.id }));
  await vi.waitFor(async () => expect(await read()).toContain('Second.'), { timeout: 20_000 });
  expect(chat.lastModelRequest()).toContain('Two, but shorter');
  expect(chat.lastModelRequest()).not.toContain('Three');
});

test('everything else is left to the agents of the application', async () => {
  const { call, callAs, session } = await openCapability();
  expect(await call('createSession', { clientRequestId: 'own' })).toBe('own agent: createSession');
  const stranger = 'com.example.other';
  const target = { sessionId: session.id };
  expect(await callAs(stranger, 'getSession', target)).toBe('own agent: getSession');
  expect(await call('getSession', { sessionId: 'sub-chat' })).toBe('own agent: getSession');
  await expect(call('createSession', { kind: 'desk', clientRequestId: ' ' })).rejects.toThrow(
    'clientRequestId',
  );
});
