import { readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { statusFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { messages } from '#main/lib/data/messages/schema.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { BACKGROUND_SHELL_COMPLETION_KIND } from '#shared/chat-session/shell-notice.ts';
import type { ModelAnswerInput } from '#services/local-backend/models/model-answer.ts';
import { CodedError } from '#shared/errors.ts';
import { MessagePartProjectionAccumulator } from '#shared/messages/message-accumulator.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { TestAccount } from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { holdCommand } from '#test/held-command.ts';
import { isRunning } from '#test/processes.ts';
import { arrangeLongTurn } from './test/long-turn.ts';
import { createTestChat, type TestChat } from './test/test-chat.ts';

const textsOf = (chat: TestChat) =>
  chat.messages().map(({ role, parts }) => `${role}: ${getUserMessageText(parts)}`);

test('the first message tells the agent which services have tools that load on demand', async () => {
  const chat = await createTestChat({ getDeferredServices: (id) => [`Mail of ${id}`] });
  chat.account.backend.models.arrange([{ text: 'Hello.' }]);
  await chat.submit('hello');
  await chat.idle();
  expect(chat.lastModelRequest()).toMatch(/nuvikwork_mcp_tool_search.*Mail of sub-chat.*hello/);
});

test('a message is answered in a stream and kept', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ thinking: 'Hm.', text: ['Hello ', 'there.'], pause: 20 }]);
  const { queued } = await chat.submit('hello');
  expect(queued).toBe(false);
  await chat.idle();

  const [question, answer] = chat.messages();
  expect(question).toMatchObject({ role: 'user', parts: [{ type: 'text', text: 'hello' }] });
  expect(answer).toMatchObject({
    role: 'assistant',
    metadata: { status: 'completed', taskStatus: 'completed' },
  });
  const page = new MessagePartProjectionAccumulator();
  for (const { channel, payload } of chat.events) {
    if (channel === 'chat:stream-chunk' && payload.chunk.type !== 'message-parts-snapshot') {
      page.apply(payload.chunk);
    }
  }
  expect(page.getProjectedPartsSnapshot()).toEqual(answer?.parts);
  expect(chat.events.at(0)).toMatchObject({
    channel: 'chat:stream-segment-start',
    payload: { assistantMessageId: answer?.id, userMessages: [{ id: question?.id }] },
  });
  const end = chat.events.findLast(({ channel }) => channel !== 'chat:queue-changed');
  expect(end).toMatchObject({
    channel: 'chat:stream-complete',
    payload: { taskStatus: 'completed' },
  });
});

test('stores the context usage after each turn', async () => {
  const chat = await createTestChat();
  await chat.submit('hello');
  await eventually(() => {
    const row = getDatabase().select({ ext: subChats.ext }).from(subChats).get();
    return JSON.parse(row?.ext ?? '{}').contextUsageSnapshot;
  }).toMatchObject({ totalTokens: expect.any(Number), updatedAt: expect.any(Number) });
  await chat.idle();
});

test('messages sent at once are answered one after the other, each once', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'One.', wait: 50 }, { text: 'Two.' }]);
  const userMessageId = '4f1c2f3e-0000-4000-8000-000000000001';
  const receipts = await Promise.all([
    chat.submit('first'),
    chat.submit('second', { userMessageId }),
    // The page missed the response and sends the message again.
    chat.submit('second', { userMessageId }),
  ]);
  expect(receipts.map(({ queued }) => queued)).toEqual([false, true, true]);
  await expect(chat.submit('other', { userMessageId })).rejects.toMatchObject({
    code: 'IDEMPOTENCY_CONFLICT',
  });
  await chat.idle();
  expect(textsOf(chat)).toEqual([
    'user: first',
    'assistant: One.',
    'user: second',
    'assistant: Two.',
  ]);
  expect(await chat.submit('second', { userMessageId })).toMatchObject({ queued: false });
  expect(chat.messages()).toHaveLength(4);
});

describe('a stop', () => {
  test('keeps the partial answer and pauses the queue until the user resumes it', async () => {
    const chat = await createTestChat();
    const { asUser, queue, sessions } = chat;
    const { models } = chat.account.backend;
    models.arrange([{ text: ['The answer ', 'is'], pause: 30, end: 'hang' }, { text: 'Next.' }]);
    await chat.submit('question');
    await chat.submit('and then?');
    const readText = () => asUser(() => sessions.getSnapshot('sub-chat'))?.currentTextAcc;
    await eventually(readText).toBe('The answer is');
    expect(await asUser(() => sessions.stopByUser('sub-chat', { hostTurnId: 'earlier' }))).toBe(
      false,
    );
    expect(await asUser(() => sessions.stopByUser('sub-chat'))).toBe(true);
    expect(sessions.isTaskRunning('sub-chat')).toBe(false);
    expect(chat.messages()[1]).toMatchObject({
      parts: [{ type: 'text', text: 'The answer is' }],
      metadata: { status: 'cancelled', taskStatus: 'cancelled' },
    });
    expect(asUser(() => queue.getQueueState('sub-chat'))).toMatchObject({
      paused: true,
      pauseReason: 'user_stop',
      items: [{ prompt: 'and then?', state: 'queued' }],
    });

    await asUser(() => queue.resumeQueue('sub-chat'));
    await chat.idle();
    expect(textsOf(chat).slice(2)).toEqual(['user: and then?', 'assistant: Next.']);
  });

  test('holds back a notice to the agent, which no page shows, until the next answer', async () => {
    const chat = await createTestChat();
    const { asUser, queue, sessions, submitter } = chat;
    const { models } = chat.account.backend;
    models.arrange([{ text: 'I work', end: 'hang' }, { text: 'Sure.' }, { text: 'Noted.' }]);
    await chat.submit('question');
    const readText = () => asUser(() => sessions.getSnapshot('sub-chat'))?.currentTextAcc;
    await eventually(readText).toBe('I work');
    const userMessageMetadata = {
      isSystemNotification: true,
      systemNotificationKind: BACKGROUND_SHELL_COMPLETION_KIND,
    };
    const notice = {
      source: 'system',
      prompt: 'The command has ended',
      userMessageMetadata,
    } as const;
    await asUser(() => submitter.submit({ chatId: 'chat', subChatId: 'sub-chat', ...notice }));
    await asUser(() => sessions.stopByUser('sub-chat'));
    const { items } = asUser(() => queue.getQueueState('sub-chat'));
    expect(items).toMatchObject([{ blockedByPause: true, hiddenFromUserQueue: true }]);

    await chat.submit('Go on');
    await chat.idle();
    expect(textsOf(chat).slice(2)).toEqual([
      'user: Go on',
      'assistant: Sure.',
      'user: The command has ended',
      'assistant: Noted.',
    ]);
  });

  test('ends a running command before it is reported', async () => {
    const chat = await createTestChat();
    const input = { command: 'sleep 600 & echo $! > child; wait' };
    chat.account.backend.models.arrange([{ toolCalls: [{ name: 'Bash', input }] }]);
    await chat.submit('wait');
    const readChild = () => Number(readFileSync(path.join(chat.directory, 'work/child'), 'utf8'));
    await eventually(readChild).toBeGreaterThan(0);
    const child = readChild();
    await chat.asUser(() => chat.sessions.stopByUser('sub-chat'));
    expect(isRunning(child)).toBe(false);
    expect(chat.messages()[1]?.parts).toMatchObject([{ toolName: 'Bash', state: 'call' }]);
  });

  test('spares the background work of earlier turns, however early it comes', async () => {
    const chat = await createTestChat();
    const input = { command: 'echo $$ > job; sleep 600', run_in_background: true };
    chat.account.backend.models.arrange([
      { toolCalls: [{ name: 'Bash', input }] },
      { text: 'The export is running.' },
      // The model thinks for a while before it says anything.
      { text: 'Hm.', wait: 20_000 },
    ]);
    await chat.submit('Export all orders');
    await chat.idle();
    const readJob = () => Number(readFileSync(path.join(chat.directory, 'work/job'), 'utf8'));
    await eventually(readJob).toBeGreaterThan(0);
    await chat.submit('What is the weather?');
    await eventually(() => chat.lastModelRequest()).toContain('weather');
    await chat.asUser(() => chat.sessions.stopByUser('sub-chat'));
    expect(isRunning(readJob())).toBe(true);
  });
});

const half = { text: ['Half an ', 'answer'] };
// The model is asked once to go on.
const halves = ['Half an answer', 'Half an answer'];
test.each([
  ['401', { error: { status: 401 } }, [], 'relogin'],
  ['402', { error: { status: 402 } }, [], 'open-usage'],
  ['429', { error: { status: 429 } }, [], 'retry'],
  ['500', { error: { status: 500 } }, [], 'retry'],
  ['a cut stream', { ...half, end: 'cut' }, halves, 'open-network-diagnostics'],
  ['a stream that falls silent', { ...half, end: 'hang' }, halves, 'retry'],
] as const)('%s ends in one error with its next step', async (_name, answer, texts, action) => {
  const isSilent = 'end' in answer && answer.end === 'hang';
  const chat = await createTestChat({ silenceLimit: isSilent ? 1500 : undefined });
  chat.account.backend.models.arrange([answer, answer, answer] as ModelAnswerInput[]);
  await chat.submit('hello');
  await chat.idle();
  const [, reply] = chat.messages();
  expect(reply?.metadata).toMatchObject({ status: 'failed', taskStatus: 'failed' });
  expect(reply?.parts).toMatchObject([
    ...texts.map((text) => ({ type: 'text', text })),
    { type: 'api-error', primaryAction: { type: action } },
  ]);
});

test('reports that a conversation needs a new engine session', async () => {
  const tracked: unknown[] = [];
  const chat = await createTestChat({ tracking: { track: (event) => void tracked.push(event) } });
  chat.account.backend.models.arrange([{ error: { status: 400 } }, { error: { status: 429 } }]);
  for (const message of ['hello', 'again']) {
    await chat.submit(message);
    await chat.idle();
  }
  expect(tracked).toEqual([
    { event_type: 'chat_session_auto_reset', sub_chat_id: 'sub-chat', error_code: 400 },
  ]);
});

test('no agent sees the original text of a replaced or refused message', async () => {
  const chat = await createTestChat({
    async approvePrompt({ prompt }) {
      if (!prompt.includes('never')) return prompt.replace('0123', '[number]');
      throw new CodedError('CLIENT_APPROVAL_REFUSED', {
        details: { kind: 'hook', reason: 'Too private.' },
      });
    },
  });
  const { models, faultInjector } = chat.account.backend;
  models.arrange([{ text: 'Noted.' }, { text: 'Fine.' }]);
  await chat.submit('My card is 0123');
  await chat.idle();
  await chat.submit('Tell this never');
  await chat.idle();
  expect(textsOf(chat)).toEqual([
    'user: My card is [number]',
    'assistant: Noted.',
    'user: Tell this never',
    'assistant: ',
  ]);
  expect(chat.messages()[3]?.parts).toMatchObject([
    { errorText: expect.stringMatching(/private/) },
  ]);

  // An agent without a transcript gets the conversation from the stored history.
  await chat.runtimes.closeMainSessionRuntimeSet('shutdown');
  rmSync(path.join(chat.directory, 'config'), { recursive: true });
  await chat.submit('Go on');
  await chat.idle();
  const last = JSON.stringify(
    faultInjector.received.findLast(({ path: at }) => at === '/v1/messages'),
  );
  expect(last).toContain('[number]');
  expect(last).not.toContain('never');
});

test('while the sign-in has expired the queue waits', async () => {
  const chat = await createTestChat();
  const refusal = { error: { status: 401 }, wait: 50 };
  // The request is retried once with a new key.
  chat.account.backend.models.arrange([refusal, refusal]);
  await chat.submit('first');
  await chat.submit('second');
  await chat.idle();
  expect(chat.asUser(() => chat.queue.getQueueState('sub-chat'))).toMatchObject({
    paused: true,
    items: [{ prompt: 'second', state: 'queued' }],
  });
});

test('exclusive submissions and idle work run only in a free conversation', async () => {
  const chat = await createTestChat();
  const { asUser, sessions } = chat;
  chat.account.backend.models.arrange([{ text: 'One.', wait: 50 }, { text: 'Two.' }]);
  const ask = (prompt: string) =>
    asUser(() =>
      sessions.submitExclusive({
        chatId: 'chat',
        subChatId: 'sub-chat',
        userMessageId: prompt,
        prompt,
        cwd: '',
        mode: 'agent',
      }),
    );
  await ask('first');
  const { hostTurnId } = sessions.getRunningTurn('sub-chat')!;
  expect(sessions.getExecutionEnvironmentState('sub-chat')).toEqual({
    type: 'turn',
    turnId: hostTurnId,
  });
  await expect(ask('second')).rejects.toThrow('SESSION_BUSY');
  expect(asUser(() => sessions.getDiagnostics())).toMatchObject({
    runningTurnCount: 1,
    queuedMessageCount: 0,
  });
  expect(await asUser(() => sessions.runIfIdle('sub-chat', () => 'idle'))).toEqual({ ran: false });
  expect(await sessions.waitForTurnCompletion('sub-chat', hostTurnId, 0)).toBe(false);
  expect(await sessions.waitForTurnCompletion('sub-chat', hostTurnId)).toBe(true);

  let later: Promise<unknown> | undefined;
  const held = await asUser(() =>
    sessions.runIfIdle('sub-chat', () => {
      later = chat.submit('later');
      return sessions.getExecutionEnvironmentState('sub-chat').type;
    }),
  );
  expect(held).toEqual({ ran: true, result: 'pending' });
  await later;
  await chat.idle();
  expect(textsOf(chat)).toContain('assistant: Two.');
});

test('after a failure the queue waits for a successful turn', async () => {
  const chat = await createTestChat();
  const failure = { text: 'Half', end: 'cut', wait: 50 } as const;
  chat.account.backend.models.arrange([failure, failure, { text: 'One.' }, { text: 'Two.' }]);
  await chat.submit('first');
  await chat.submit('second');
  await chat.idle();
  expect(chat.asUser(() => chat.queue.getQueueState('sub-chat'))).toMatchObject({
    pauseReason: 'turn_failed',
    items: [{ prompt: 'second', state: 'queued' }],
  });
  await chat.submit('once more');
  await chat.idle();
  expect(textsOf(chat)).toEqual([
    'user: first',
    'assistant: Half\nHalf',
    'user: once more',
    'assistant: One.',
    'user: second',
    'assistant: Two.',
  ]);
});

test('a failed question can be asked again, and the agent reads it once', async () => {
  const chat = await createTestChat();
  const { models, faultInjector } = chat.account.backend;
  const failure = { text: 'Half', end: 'cut' } as const;
  models.arrange([failure, failure, { text: 'Whole.' }]);
  const { queueItemId: userMessageId } = await chat.submit('How much?');
  await chat.idle();
  const replay = () =>
    chat.asUser(() =>
      chat.replays.replayTurn({
        chatId: 'chat',
        subChatId: 'sub-chat',
        userMessageId,
        mode: 'agent',
      }),
    );
  await replay();
  await expect(replay()).rejects.toThrow('SESSION_BUSY');
  await chat.idle();
  expect(textsOf(chat)).toEqual(['user: How much?', 'assistant: Whole.']);
  const requests = faultInjector.received.filter(({ path: at }) => at === '/v1/messages');
  expect(JSON.stringify(requests.at(-1)?.body).match(/How much/g)).toHaveLength(1);
});

test('a crash in the middle of an answer leaves it and its question, and the agent knows both', async () => {
  const before = await createTestChat();
  const { models, faultInjector } = before.account.backend;
  models.arrange([{ text: ['Once upon ', 'a time'], end: 'hang' }, { text: 'The end.' }]);
  await before.submit('Tell me a story');
  await before.submit('A short one');
  await eventually(() => textsOf(before)[1]).toBe('assistant: Once upon a time');

  const chat = await before.crash();
  const { asUser, queue, sessions } = chat;
  expect(asUser(() => sessions.getSnapshot('sub-chat'))).toBeNull();
  expect(textsOf(chat)).toEqual(['user: Tell me a story', 'assistant: Once upon a time']);
  expect(chat.messages()[1]?.metadata).toMatchObject({
    status: 'cancelled',
    taskStatus: 'interrupted',
  });
  const { items, paused } = asUser(() => queue.getQueueState('sub-chat'));
  expect(items).toMatchObject([{ prompt: 'A short one', state: 'queued' }]);
  expect(paused).toBe(true);

  expect(await asUser(() => queue.sendQueuedNow('sub-chat', items[0]!.id))).toBe(true);
  await chat.idle();
  expect(textsOf(chat).slice(2)).toEqual(['user: A short one', 'assistant: The end.']);
  const requests = faultInjector.received.filter(({ path: at }) => at === '/v1/messages');
  expect(JSON.stringify(requests.at(-1)?.body)).toMatch(/a story.*Once upon a time.*A short one/);
});

test('a crash before the first words of an answer shows as an interrupted one', async () => {
  const before = await createTestChat();
  before.account.backend.models.arrange([{ text: [], end: 'hang' }]);
  await before.submit('Tell me a story');
  const chat = await before.crash();
  chat.asUser(() => chat.sessions.settleInterruptedTurns());
  expect(chat.messages()).toMatchObject([
    { role: 'user' },
    { role: 'assistant', parts: [], metadata: { taskStatus: 'interrupted' } },
  ]);
});

/** Nothing can be stored while its disk is full. */
async function createChatOnSmallDisk() {
  const disk = { isFull: false };
  const chat = await createTestChat({
    messages: {
      saveMessage(input) {
        if (disk.isFull) throw new Error('database or disk is full');
        saveMessage(input);
      },
    },
  });
  return { chat, disk };
}

test('an answer that cannot be stored ends with an error, and is stored once there is space', async () => {
  const { chat, disk } = await createChatOnSmallDisk();
  const { begun, end } = arrangeLongTurn(chat, ['Done.', 'Again.']);
  await chat.submit('Begin');
  await begun();
  disk.isFull = true;
  end();
  await chat.idle();
  const told = chat.events.filter(({ channel }) => channel.startsWith('chat:stream')).slice(-2);
  expect(told).toMatchObject([
    { payload: { chunk: { type: 'error', errorText: expect.stringContaining('disk') } } },
    { channel: 'chat:stream-complete', payload: { taskStatus: 'failed' } },
  ]);
  chat.failedWrites.retry();
  expect(JSON.stringify(chat.messages())).not.toContain('Done.');
  disk.isFull = false;
  await chat.submit('And now?');
  await chat.asUser(() => chat.queue.resumeQueue('sub-chat'));
  await chat.idle();
  const statuses = () => chat.messages().map(({ metadata }) => metadata.taskStatus);
  expect(statuses()).toEqual([undefined, 'interrupted', undefined, 'completed']);
  chat.failedWrites.retry();
  expect(statuses()).toEqual([undefined, 'completed', undefined, 'completed']);
  expect(JSON.stringify(chat.messages()[1])).toContain('Done.');
  expect(chat.events.at(-1)?.channel).toBe('chat:messages-invalidated');
});

test.each([
  ['at the next sign-in', (account: TestAccount) => account.signInAs('local')],
  ['when the application quits', undefined],
])('an answer for which there was no space is stored after a sign-out: %s', async (_, signIn) => {
  const { chat, disk } = await createChatOnSmallDisk();
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Begin');
  await begun();
  disk.isFull = true;
  end();
  await chat.idle();
  await chat.account.manager.logout();
  disk.isFull = false;
  const readMessages = () => JSON.stringify(getDatabase().select().from(messages).all());
  chat.failedWrites.retry();
  expect(readMessages()).not.toContain('Done.');
  const stop = chat.start(chat.account.manager);
  await signIn?.(chat.account);
  expect(readMessages().includes('Done.')).toBe(signIn !== undefined);
  await stop();
  expect(readMessages()).toContain('Done.');
  const row = getDatabase().select().from(chats).get();
  expect(statusFields.taskStatus.read(row)).toBe('completed');
});

test('signing out stops the turn and its runtime', async () => {
  const chat = await createTestChat();
  const { manager, backend, signInAs } = chat.account;
  const end = chat.start(manager);
  backend.models.arrange([{ text: ['A secret ', 'is'], pause: 10, end: 'hang' }]);
  await chat.submit('hello');
  await chat.submit('more');
  await eventually(() => chat.events.at(-1)?.channel).toBe('chat:stream-chunk');
  await manager.logout();
  await chat.idle();
  expect(chat.runtimes.isMainSessionPhysicallyStopped('sub-chat')).toBe(true);
  await signInAs('local');
  const scope = captureLocalIdentityScope();
  const snapshot = runWithChatIdentityScope(scope, () => chat.sessions.getSnapshot('sub-chat'));
  expect(snapshot).toBeNull();
  await end();
});

test('the reaction to a finished background command is a separate answer', async () => {
  const chat = await createTestChat();
  const { command, end } = holdCommand();
  const input = { command, run_in_background: true };
  chat.account.backend.models.arrange([
    { toolCalls: [{ name: 'Bash', input }] },
    { text: 'It builds.' },
    { text: 'It is built.' },
  ]);
  await chat.submit('Build it.');
  await chat.idle();
  end();
  const unasked = { role: 'assistant', metadata: { status: 'completed' } };
  await eventually(() => chat.messages()[2]).toMatchObject(unasked);
  expect(textsOf(chat)).toEqual([
    'user: Build it.',
    'assistant: It builds.',
    'assistant: It is built.',
  ]);
});
