import { expect, onTestFinished, test } from 'vitest';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { eventually } from '#test/eventually.ts';
import { holdCommand } from '#test/held-command.ts';
import { arrangeLongTurn } from '../test/long-turn.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';
import type { SubmittedTurn, TurnRequest } from './turn-submitter.ts';

const conversation = { chatId: 'chat', subChatId: 'sub-chat' };

function submit(chat: TestChat, request: Partial<TurnRequest> = {}): Promise<SubmittedTurn> {
  return chat.asUser(() =>
    chat.submitter.submit({ ...conversation, source: 'cron', prompt: 'Report', ...request }),
  );
}

function recordEvents(chat: TestChat): { events: AgentTurnEvent[]; lifecycle: () => string[] } {
  const events: AgentTurnEvent[] = [];
  chat.turnEvents.subscribe(() => {
    throw new Error('A broken listener');
  });
  chat.turnEvents.subscribe((_subChatId, event) => events.push(event));
  const lifecycle = () => events.map(({ type }) => type).filter((type) => type.startsWith('turn.'));
  return { events, lifecycle };
}

test('a channel follows its turn and learns the outcome, once for a repeated message', async () => {
  const chat = await createTestChat();
  const { events } = recordEvents(chat);
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  const request = { source: 'im', userMessageId: 'm1', callerContext: { channelId: 'c' } } as const;
  const { outcome } = await submit(chat, request);
  await begun();
  expect(chat.sessions.getRunningTurn('sub-chat')).toMatchObject({
    source: 'im',
    callerContext: { source: 'im', channelId: 'c' },
    policy: { approvals: { timeoutMs: expect.any(Number) } },
  });
  await expect(submit(chat, { whenBusy: 'reject' })).rejects.toThrow('SESSION_BUSY');
  end();
  expect(await outcome).toMatchObject({
    type: 'turn.completed',
    finalText: 'Wait.\n\nDone.',
    forkCheckpoint: {
      messageId: chat.messages()[1]?.id,
      sdkSessionId: expect.any(String),
      execution: { runtimeStrategy: 'zezezizi-native' },
    },
  });
  expect(events.map(({ type }) => type).filter((type) => type !== 'assistant.delta')).toEqual([
    'turn.started',
    'user.message',
    'assistant.segment-finalized',
    'tool.started',
    'tool.updated',
    'tool.completed',
    'assistant.segment-finalized',
    'turn.completed',
  ]);
  expect(await (await submit(chat, request)).outcome).toEqual({ type: 'input.already-handled' });
});

type Ending = (chat: TestChat, submitted: SubmittedTurn) => Promise<unknown>;

test.each<[string, Ending, string]>([
  ['the user', (chat) => chat.executor.stopTaskByUser('sub-chat'), 'turn.cancelled'],
  ['its submitter', (_chat, turn) => turn.cancel('Took too long'), 'turn.failed'],
  ['the system', async (chat) => chat.executor.abortTask('sub-chat'), 'turn.cancelled'],
  ['a shutdown', (chat) => chat.sessions.dispose(), 'turn.cancelled'],
  ['a sign-out', (chat) => chat.account.manager.logout(), 'turn.cancelled'],
])('a turn that is ended by %s has exactly one terminal event', async (_name, end, type) => {
  const chat = await createTestChat();
  onTestFinished(chat.start(chat.account.manager));
  const { lifecycle } = recordEvents(chat);
  const { begun } = arrangeLongTurn(chat, []);
  const submitted = await submit(chat, { whenBusy: 'reject' });
  await begun();
  await chat.asUser(() => end(chat, submitted));
  expect(await submitted.outcome).toMatchObject({ type });
  await chat.idle();
  expect(lifecycle()).toEqual(['turn.started', type]);
});

test('a turn that cannot start fails for its submitter and leaves its input in the queue only', async () => {
  let isDiskFull = true;
  const save: typeof saveMessage = (input) => {
    if (isDiskFull) throw new Error('database or disk is full');
    return saveMessage(input);
  };
  const chat = await createTestChat({ messages: { saveMessage: save } });
  const { lifecycle } = recordEvents(chat);
  expect(await (await submit(chat)).outcome).toMatchObject({ type: 'turn.failed' });
  expect(lifecycle()).toEqual(['turn.started', 'turn.failed']);
  expect(chat.messages()).toEqual([]);
  isDiskFull = false;
  await chat.asUser(() => chat.queue.resumeQueue('sub-chat'));
  await chat.idle();
  expect(chat.messages().map(({ role }) => role)).toEqual(['user', 'assistant']);
});

test("after a crash the inputs of schedules run ahead of the user's paused ones", async () => {
  const before = await createTestChat();
  const { begun } = arrangeLongTurn(before, ['Scheduled.']);
  await before.submit('First');
  await begun();
  await before.submit('Mine');
  const removed = await submit(before);
  await before.asUser(() => removed.cancel());
  expect(await removed.outcome).toEqual({ type: 'input.discarded' });
  const scheduled = await submit(before);

  const chat = await before.crash();
  expect(await scheduled.outcome).toEqual({ type: 'input.deferred' });
  onTestFinished(chat.start(chat.account.manager));
  chat.asUser(() => chat.queue.resumeUnattendedInputs());
  await eventually(() => chat.messages().map(({ id }) => id)).toContain(scheduled.inputId);
  const questions = chat.messages().filter(({ role }) => role === 'user');
  expect(questions[1]?.id).toBe(scheduled.inputId);
});

test('after a crash a queue that holds a message from a channel waits until that can be answered', async () => {
  const before = await createTestChat();
  const { begun } = arrangeLongTurn(before, []);
  await before.submit('First');
  await begun();
  const asked = await submit(before, { source: 'im' });
  await submit(before);
  const chat = await before.crash();
  onTestFinished(chat.start(chat.account.manager));
  const { queue, sessions } = chat;
  await chat.asUser(async () => {
    queue.resumeUnattendedInputs();
    // It comes after whatever the call has started.
    await queue.cancelQueuedMessageEdit('sub-chat', asked.inputId);
    expect(sessions.isTaskRunning('sub-chat')).toBe(false);
    queue.resumeUnattendedInputs({ fromChannels: true });
  });
  await eventually(() => chat.messages().map(({ id }) => id)).toContain(asked.inputId);
});

test('an input for the running turn never gets a turn of its own, not even after a crash', async () => {
  const before = await createTestChat();
  const join = () => submit(before, { source: 'nkapp', whenBusy: 'join' });
  expect(await (await join()).outcome).toEqual({ type: 'input.discarded' });
  for (const isCrash of [false, true]) {
    const { begun, end } = arrangeLongTurn(before, ['Done.']);
    await before.submit('Mine');
    await begun();
    // It may not join either, because the user has asked for this turn.
    const { outcome } = await join();
    if (isCrash) break;
    end();
    expect(await outcome).toEqual({ type: 'input.discarded' });
    await before.idle();
  }
  const chat = await before.crash();
  onTestFinished(chat.start(chat.account.manager));
  const readQueue = () => chat.asUser(() => chat.queue.getQueueState('sub-chat').items);
  expect(readQueue()).toHaveLength(1);
  chat.asUser(() => chat.queue.resumeUnattendedInputs());
  await eventually(readQueue).toEqual([]);
  expect(JSON.stringify(chat.messages())).not.toContain('Report');
});

test('the answer to a background command belongs to the caller that started the command', async () => {
  const chat = await createTestChat();
  const { command, end } = holdCommand();
  chat.account.backend.models.arrange([
    { toolCalls: [{ name: 'Bash', input: { command, run_in_background: true } }] },
    ...['It builds.', 'Hello.', 'It is built.'].map((text) => ({ text })),
  ]);
  const callers: unknown[] = [];
  chat.extensions.consumers.register({
    onSegmentStart: (turn) => callers.push(turn.callerContext),
  });
  for (const conversationId of ['a', 'b']) {
    await (
      await submit(chat, { source: 'im', callerContext: { conversationId } })
    ).outcome;
  }
  end();
  await eventually(() => callers).toHaveLength(3);
  expect(callers[2]).toEqual({ source: 'im', conversationId: 'a' });
  await chat.idle();
});

test('locks, reservations and guards keep turns from starting', async () => {
  const chat = await createTestChat();
  const { asUser, sessions, controlTurns } = chat;
  await asUser(async () => {
    const first = await sessions.stopTaskAndWait('sub-chat');
    const second = await sessions.stopTaskAndWait('sub-chat');
    first.release();
    first.release();
    expect(sessions.getExecutionEnvironmentState('sub-chat').type).toBe('pending');
    second.release();

    const reserve = (key: string) => controlTurns.reserveControlTurn('sub-chat', key);
    expect([await reserve('a'), await reserve('a'), await reserve('b')]).toEqual([
      true,
      true,
      false,
    ]);
  });
  const { queued, outcome } = await submit(chat);
  expect(queued).toBe(true);
  const control = { ...conversation, controlAction: 'compact' } as const;
  await asUser(() => controlTurns.startControlTurn(control, 'a'));
  await outcome;
  expect(chat.messages().map(({ role }) => role)).toEqual(['assistant', 'user', 'assistant']);

  const forged = chat.submit('x', {
    userMessageParts: [{ type: 'data-annotation', data: {} as never }],
  });
  await expect(forged).rejects.toMatchObject({ code: 'invalid_annotation' });
  chat.extensions.guards.register((operation) => {
    throw new Error(`No ${operation}`);
  });
  await expect(submit(chat)).rejects.toThrow('No submit-message');
});

test('an application stops only its own run, and its waiting turns stay paused', async () => {
  const chat = await createTestChat();
  const { asUser, sessions, applicationTurns } = chat;
  const { begun } = arrangeLongTurn(chat, ['Next.']);
  const input = {
    ...conversation,
    prompt: 'Go',
    cwd: '',
    mode: 'agent',
    ownerRunId: 'run',
  } as const;
  await asUser(async () => {
    expect(applicationTurns.submitOrQueueVolatile(input)).toEqual({ queued: false });
    const { queueItemId = '' } = applicationTurns.submitOrQueueVolatile(input);
    expect(await sessions.waitForInputReady('sub-chat', 'run')).toBe(true);
    await begun();
    await sessions.stopTaskAndWait('sub-chat', { ownerRunId: 'other', failureReason: 'No' });
    expect(sessions.isTaskRunning('sub-chat')).toBe(true);
    const owner = { ownerRunId: 'run', failureReason: 'App closed' };
    (await sessions.stopTaskAndWait('sub-chat', owner)).release();
    expect(chat.messages()[1]?.metadata.taskStatus).toBe('failed');
    expect(JSON.stringify(chat.messages()[1]?.parts)).toContain('App closed');
    expect(sessions.isTaskRunning('sub-chat')).toBe(false);
    expect(await applicationTurns.sendAppQueuedNow('sub-chat', queueItemId)).toBe(true);
  });
  await chat.idle();
});
