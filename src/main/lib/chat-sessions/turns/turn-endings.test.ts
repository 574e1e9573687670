import { expect, test } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { eventually } from '#test/eventually.ts';
import { holdCommand } from '#test/held-command.ts';
import { arrangeLongTurn } from '../test/long-turn.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';
import type { SubmittedTurn } from '../queue/turn-submitter.ts';

const conversation = { chatId: 'chat', subChatId: 'sub-chat' };

function submit(chat: TestChat): Promise<SubmittedTurn> {
  return chat.asUser(() =>
    chat.submitter.submit({ ...conversation, source: 'cron', prompt: 'Go' }),
  );
}

function recordLifecycle(chat: TestChat): string[] {
  const types: string[] = [];
  chat.turnEvents.subscribe((_subChatId, { type }) => {
    if (type.startsWith('turn.')) types.push(type);
  });
  return types;
}

test('a turn whose engine is closed under it fails instead of completing', async () => {
  const chat = await createTestChat();
  const lifecycle = recordLifecycle(chat);
  const { begun } = arrangeLongTurn(chat, []);
  const { outcome } = await submit(chat);
  await begun();
  await chat.engines.release('sub-chat', 'remote-idle-reclaim');
  await outcome;
  expect(lifecycle).toEqual(['turn.started', 'turn.failed']);
  expect(chat.messages()[1]?.metadata.taskStatus).toBe('failed');
});

test('a stop ends a turn whose scope is still being entered, and the late scope is released', async () => {
  const chat = await createTestChat();
  const lifecycle = recordLifecycle(chat);
  let enter: ((release: () => void) => void) | undefined;
  chat.extensions.scopes.register(() => new Promise((resolve) => (enter = resolve)));
  await submit(chat);
  await eventually(() => enter).toBeDefined();
  await chat.asUser(() => chat.executor.stopTaskByUser('sub-chat'));
  expect(lifecycle).toEqual(['turn.started', 'turn.cancelled']);
  await new Promise<void>((release) => enter?.(release));
});

test('the next message starts as soon as the database can be written again', async () => {
  const chat = await createTestChat();
  const { begun, end } = arrangeLongTurn(chat, ['One.', 'Two.']);
  await submit(chat);
  await begun();
  const next = await submit(chat);
  const database = getDatabase().$client;
  database.pragma('query_only = on');
  end();
  await chat.idle();
  chat.failedWrites.retry();
  expect(chat.messages()).toHaveLength(2);
  database.pragma('query_only = off');
  chat.failedWrites.retry();
  expect(await next.outcome).toMatchObject({ type: 'turn.completed' });
  expect(chat.messages().map(({ metadata }) => metadata.taskStatus)).toEqual([
    undefined,
    'completed',
    undefined,
    'completed',
  ]);
});

test('a submitter can cancel its running turn although the queue may not be edited', async () => {
  const chat = await createTestChat();
  chat.extensions.guards.register((operation) => {
    if (operation === 'edit-queue') throw new Error('Locked');
  });
  const { begun } = arrangeLongTurn(chat, []);
  const submitted = await submit(chat);
  await begun();
  await chat.asUser(() => submitted.cancel());
  expect(await submitted.outcome).toMatchObject({ type: 'turn.cancelled' });
});

test('a background command that ends while the conversation is locked is answered afterwards', async () => {
  const chat = await createTestChat();
  const { command, end } = holdCommand();
  chat.account.backend.models.arrange([
    { toolCalls: [{ name: 'Bash', input: { command, run_in_background: true } }] },
    { text: 'It builds.' },
    { text: 'It is built.' },
  ]);
  await (
    await submit(chat)
  ).outcome;
  const lastRequest = chat.lastModelRequest();
  await chat.asUser(() =>
    chat.sessions.runIfIdle('sub-chat', async () => {
      end();
      await eventually(chat.lastModelRequest).not.toBe(lastRequest);
    }),
  );
  await eventually(() => JSON.stringify(chat.messages())).toContain('It is built.');
  await chat.idle();
  expect(chat.messages().map(({ role }) => role)).toEqual(['user', 'assistant', 'assistant']);
});

test('an answer that waits for the user when the application ends says so', async () => {
  const chat = await createTestChat();
  const quit = chat.start(chat.account.manager);
  const turn = arrangeLongTurn(chat, []);
  await chat.submit('Send the offers');
  await turn.begun();
  const surfaceDetails = { title: 'Run a command', subject: 'ls' };
  const approval = { subChatId: 'sub-chat', toolName: 'Bash', toolInput: {}, surfaceDetails };
  chat.asUser(() => chat.interactions.register({ ...approval, kind: 'permission' }, () => {}));
  await quit();
  expect(chat.messages().at(-1)?.metadata).toMatchObject({
    taskStatus: 'interrupted',
    isWaitingForUser: true,
  });
});
