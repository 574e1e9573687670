import { randomUUID } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { isRecord } from '#shared/json.ts';
import { eventually } from '#test/eventually.ts';
import { followInterruptedTurns } from './interrupted-turns.ts';
import type { RemoteQueue } from './queue-projection.ts';
import { connectPhone, describeEvent, prompt, sessionId } from './test/test-phone.ts';

beforeAll(() => followInterruptedTurns());

test('a phone reads a task, and continues it', async () => {
  const chat = await createTestChat();
  const { models } = chat.account.backend;
  models.arrange([{ text: 'Hello.' }, { text: ['One, ', 'two.'] }, { text: 'Bye.' }]);
  await chat.submit('Hi');
  await chat.idle();

  const phone = await connectPhone(chat);
  const isUnread = async () => (await phone.sdk.getSession(phone.request())).session.unread;
  expect(await isUnread()).toBe(true);
  expect(await phone.read()).toEqual(['> Hi', 'Hello.', 'end_turn']);
  expect(await isUnread()).toBeUndefined();
  const operationId = randomUUID();
  const answer = { turnId: operationId, queued: false };
  for (let attempt = 0; attempt < 2; attempt++) {
    const receipt = await phone.send('session/prompt', prompt('Count'), operationId);
    expect(receipt).toEqual(answer);
  }
  await chat.idle();
  await chat.submit('Stop');
  await chat.idle();
  expect(await phone.read()).toEqual([
    '> Hi',
    'Hello.',
    'end_turn',
    '> Count',
    'One, two.',
    'end_turn',
    '> Stop',
    'Bye.',
    'end_turn',
  ]);
  expect(phone.seen.at(-1)).toBe(chat.messages().at(-1)!.id);
  const ids = (await phone.readLog()).filter(({ method }) => method === 'session/prompt');
  expect(ids[1]?.raw.id).toBe(operationId);
});

test('a phone starts a task in the folder of another one, with one of its files', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'It is empty.' }]);
  let phone = await connectPhone(chat);
  const { session: known } = await phone.sdk.getSession(phone.request());
  const request = {
    ...phone.request(),
    agentId: known.agentId,
    idempotencyKey: 'new',
    workspace: known.workspace,
    initialTurn: { operationId: 'first', prompt: [{ type: 'text', text: 'What is here?' }] },
  };
  const { session } = await phone.sdk.createSession(request);
  expect((await phone.sdk.createSession(request)).session).toEqual(session);
  const readTask = () => phone.read(session.sessionId);
  await eventually(readTask).toEqual(['> What is here?', 'It is empty.', 'end_turn']);
  const { sessions } = await phone.sdk.listSessions(phone.request());
  expect(sessions.map(({ sessionId: id }) => id)).toEqual([session.sessionId, sessionId]);

  writeFileSync(path.join(chat.directory, 'notes.txt'), '');
  const { workspaceId } = known.workspace;
  const attach = (name: string) => ({
    prompt: [{ type: 'resource_link', name, uri: `dovri-artifact://${workspaceId}/${name}` }],
  });
  await phone.send('session/prompt', attach('notes.txt'));
  await chat.idle();
  expect(chat.messages()[0]?.parts).toMatchObject([
    { type: 'data-file', data: { filename: 'notes.txt' } },
  ]);
  for (const name of ['missing.txt', '%2Fetc%2Fpasswd', '.ssh']) {
    await expect(phone.send('session/prompt', attach(name))).rejects.toThrow('is unusable');
  }

  // A request that is repeated because its first turn could not start makes one task.
  const withFile = {
    ...request,
    idempotencyKey: 'file',
    initialTurn: { operationId: 'with-file', ...attach('late.txt') },
  };
  for (let attempt = 0; attempt < 2; attempt++)
    await expect(phone.sdk.createSession(withFile)).rejects.toThrow('is unusable');
  writeFileSync(path.join(chat.directory, 'late.txt'), '');
  await phone.disconnect();
  phone = await connectPhone(chat);
  await phone.sdk.createSession(withFile);
  expect((await phone.sdk.listSessions(phone.request())).sessions).toHaveLength(3);

  rmSync(chat.directory, { recursive: true });
  const { workspace } = known;
  await expect(
    phone.sdk.createSession({ ...request, idempotencyKey: 'gone' }),
  ).rejects.toMatchObject({ message: 'workspace directory is unavailable', details: workspace });
});

test('a phone follows a turn that began before it came, and approves its command', async () => {
  const chat = await createTestChat();
  const phone = await connectPhone(chat);
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Work');
  await begun();
  const ask = (interactionId: string) =>
    chat.asUser(() =>
      chat.interactions.ask(
        {
          interactionId,
          subChatId: 'sub-chat',
          kind: 'permission',
          toolName: 'Bash',
          toolInput: { command: 'ls' },
          surfaceDetails: { title: 'Run a command', subject: 'ls' },
        },
        new AbortController().signal,
      ),
    );
  const asked = ask('call');
  const events = await phone.readLog();
  expect(events.flatMap(describeEvent)).toEqual(['> Work', 'Wait.', 'tool: Bash', '?']);
  const { session } = await phone.sdk.getSession(phone.request());
  expect(session.runtimeState).toBe('action_required');
  const question = events.find(({ method }) => method === 'session/request_permission')!;
  const { options } = question.raw.params as { options: { optionId: string; kind: string }[] };
  const answer = {
    permissionRequestId: String(question.raw.id),
    outcome: 'selected',
    optionId: options.find(({ kind }) => kind === 'allow_once')!.optionId,
  };
  expect(await phone.send('session/question_response', answer)).toEqual({ accepted: true });
  expect(await asked).toMatchObject({ approved: true });
  await expect(phone.send('session/question_response', answer)).rejects.toMatchObject({
    reason: 'QUESTION_CLOSED',
  });
  void ask('again');
  // The phone is there, so the command is explained.
  await eventually(async () => JSON.stringify(await phone.readLog())).toContain('Lists the files');
  end();
  await chat.idle();
  expect((await phone.read()).slice(4)).toEqual(['?', 'Done.', 'end_turn']);
});

test('remote access that is switched on during a turn shows its open question', async () => {
  const chat = await createTestChat();
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Work');
  await begun();
  const asked = chat.asUser(() =>
    chat.interactions.ask(
      {
        interactionId: 'call',
        subChatId: 'sub-chat',
        kind: 'permission',
        toolName: 'Bash',
        toolInput: { command: 'ls' },
        surfaceDetails: { title: 'Run a command', subject: 'ls' },
      },
      new AbortController().signal,
    ),
  );
  const phone = await connectPhone(chat);
  expect(await phone.read()).toContain('?');
  const question = (await phone.readLog()).findLast(({ raw }) => 'id' in raw && 'method' in raw)!;
  const permissionRequestId = String(question.raw.id);
  const answer = { permissionRequestId, outcome: 'selected', optionId: 'allow' };
  await phone.send('session/question_response', answer);
  expect(await asked).toMatchObject({ approved: true });
  end();
  await chat.idle();
  const expected = ['> Work', 'Wait.', 'tool: Bash', 'Done.', 'end_turn'];
  await eventually(() => phone.read()).toEqual(expected);
});

test('messages wait on the phone, and one can be taken back', async () => {
  const chat = await createTestChat();
  const phone = await connectPhone(chat);
  const { begun, end } = arrangeLongTurn(chat, ['Done.', 'Yes.']);
  await chat.submit('Work');
  await begun();
  const [kept, dropped] = [randomUUID(), randomUUID()];
  for (const id of [kept, dropped]) {
    const receipt = await phone.send('session/prompt', prompt(`Then ${id}`), id);
    expect(receipt).toEqual({ turnId: id, queued: true });
  }
  const readQueue = async () => {
    const metas = (await phone.readLog()).map(({ raw }) => JSON.stringify(raw));
    const last = metas.findLast((text) => text.includes('"queue":'))!;
    const { params } = JSON.parse(last) as {
      params: { update: { _meta: { dovri: { queue: RemoteQueue } } } };
    };
    return params.update._meta.dovri.queue.items;
  };
  const items = await readQueue();
  expect(items.map(({ externalTurnId }) => externalTurnId)).toEqual([kept, dropped]);
  await phone.send('session/queue_remove', { inputId: items[1]!.inputId });
  expect(await readQueue()).toHaveLength(1);
  end();
  await eventually(async () => (await phone.read()).slice(-5)).toEqual(
    ['cancelled', 'Done.', 'end_turn', `> Then ${kept}`, 'Yes.', 'end_turn'].slice(-5),
  );
});

test('another computer mentions skills in a message, and nothing else', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'One' }, { text: 'Two' }]);
  const computer = await connectPhone(chat);
  for (const mention of ['@[skill:docx]', '@[skill:docx] @[file:/etc/hostname]']) {
    await computer.send('session/prompt', prompt(`${mention} Write a letter`));
    await chat.idle();
  }
  const asked = chat.messages().filter(({ role }) => role === 'user');
  expect(asked.map(({ parts: [part] }) => part && 'literal' in part)).toEqual([false, true]);
});

test('a phone changes nothing in a conversation whose user wants a plan first', async () => {
  const chat = await createTestChat();
  getDatabase().update(subChats).set({ mode: 'plan' }).run();
  const phone = await connectPhone(chat);
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await phone.send('session/prompt', prompt('Write a report'));
  await begun();
  expect(chat.sessions.getRunningTurn('sub-chat')).toMatchObject({ mode: 'plan' });
  end();
  await chat.idle();
});

test('a phone stops the turn that it shows, and no later one', async () => {
  const chat = await createTestChat();
  const phone = await connectPhone(chat);
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  const operationId = randomUUID();
  await phone.send('session/prompt', prompt('Work'), operationId);
  await begun();
  const stop = (turnId: string) => phone.send('session/cancel', { turnId });
  expect(await stop(randomUUID())).toEqual({ stopped: false });
  expect(await stop(operationId)).toEqual({ stopped: true });
  end();
  await chat.idle();
  expect((await phone.read()).at(-1)).toBe('cancelled');
});

test('a message that a stop has left waiting is sent when the phone says so', async () => {
  const chat = await createTestChat();
  const phone = await connectPhone(chat);
  const { begun } = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Work');
  await begun();
  await phone.send('session/prompt', prompt('Then this'));
  await phone.send('session/cancel', {});
  await chat.idle();
  expect((await phone.read()).at(-1)).toBe('cancelled');
  await phone.send('session/queue_resume', {});
  await eventually(async () => (await phone.read()).slice(-3)).toEqual([
    '> Then this',
    'Done.',
    'end_turn',
  ]);
});

test('a crash in the middle of a turn shows on the phone, and the task goes on', async () => {
  const before = await createTestChat();
  before.account.backend.models.arrange([
    { text: 'Hello.' },
    { text: ['Once upon ', 'a time'], end: 'hang' },
    { text: 'The end.' },
  ]);
  let phone = await connectPhone(before);
  await phone.send('session/prompt', prompt('Hi'));
  await before.idle();
  const operationId = randomUUID();
  await phone.send('session/prompt', prompt('Tell me a story'), operationId);
  // The last word may still grow into something that must not leave the computer.
  await eventually(() => phone.read()).toContain('Once upon a ');
  const known = (await phone.readLog()).map(({ eventId }) => eventId);

  const restart = before.crash();
  // What the killed application does from now on is lost.
  await phone.disconnect();
  const chat = await restart;
  chat.asUser(() => chat.sessions.settleInterruptedTurns());
  phone = await connectPhone(chat);
  const events = await phone.readLog();
  expect(events.slice(0, known.length).map(({ eventId }) => eventId)).toEqual(known);
  const [end] = events.slice(known.length);
  expect(end?.raw).toMatchObject({ id: operationId, error: { message: 'interrupted' } });
  await phone.send('session/prompt', prompt('Go on'));
  await chat.idle();
  expect((await phone.read()).slice(-3)).toEqual(['> Go on', 'The end.', 'end_turn']);
});

test('a turn does not seem to run for ever if a crash follows the return of remote access', async () => {
  const before = await createTestChat();
  before.account.backend.models.arrange([{ text: ['Once upon ', 'a time'], end: 'hang' }]);
  let phone = await connectPhone(before);
  await phone.send('session/prompt', prompt('Tell me a story'));
  await eventually(() => phone.read()).toContain('Once upon a ');
  await phone.disconnect();
  phone = await connectPhone(before);
  expect(await phone.read()).toContain('> Tell me a story');

  const restart = before.crash();
  await phone.disconnect();
  const chat = await restart;
  chat.asUser(() => chat.sessions.settleInterruptedTurns());
  phone = await connectPhone(chat);
  const messages = (await phone.readLog()).map(({ raw }) => raw);
  const asked = messages.filter(({ method }) => method === 'session/prompt');
  const ended = messages.filter(({ method }) => method === undefined);
  expect(ended.map(({ id }) => id)).toEqual(asked.map(({ id }) => id));
});

test('a log begins anew when it misses something', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'One.' }, { text: 'Two.' }, { text: 'Three.' }]);
  let phone = await connectPhone(chat);
  await phone.send('session/prompt', prompt('1'));
  await chat.idle();
  const first = (await phone.readLog())[0]!.meta.eventStreamId;
  await phone.disconnect();
  await chat.submit('2');
  await chat.idle();
  phone = await connectPhone(chat);
  const expected = ['> 1', 'One.', 'end_turn', '> 2', 'Two.', 'end_turn'];
  expect(await phone.read()).toEqual(expected);
  const second = (await phone.readLog())[0]!.meta.eventStreamId;
  expect(second).not.toBe(first);
  await phone.disconnect();
  phone = await connectPhone(chat);
  expect((await phone.readLog())[0]!.meta.eventStreamId).toBe(second);
});

test('a phone that comes back during a turn sees it, and in the end all of it', async () => {
  const chat = await createTestChat();
  let phone = await connectPhone(chat);
  const { begun, end } = arrangeLongTurn(chat, ['Done.', 'Bye.']);
  await chat.submit('Work');
  await begun();
  expect(await phone.read()).toEqual(['> Work', 'Wait.', 'tool: Bash']);
  await phone.disconnect();
  phone = await connectPhone(chat);
  expect(await phone.read()).not.toContain('end_turn');
  end();
  await chat.idle();
  const expected = ['> Work', 'Wait.', 'tool: Bash', 'Done.', 'end_turn'];
  await eventually(() => phone.read()).toEqual(expected);
  await chat.submit('Stop');
  await chat.idle();
  expect(await phone.read()).toEqual([...expected, '> Stop', 'Bye.', 'end_turn']);
});

test('a question that is asked again has one answer', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'One.' }, { text: 'Two.' }]);
  const phone = await connectPhone(chat);
  await phone.send('session/prompt', prompt('Count'));
  await chat.idle();
  const turn = { chatId: sessionId, subChatId: 'sub-chat', mode: 'agent' } as const;
  const userMessageId = chat.messages()[0]!.id;
  await chat.asUser(() => chat.replays.replayTurn({ ...turn, userMessageId }));
  await chat.idle();
  expect(await phone.read()).toEqual(['> Count', 'Two.', 'end_turn']);
});

test('a phone sees the newest conversation of a task, and no answers of an earlier one', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'Earlier.' }]);
  const phone = await connectPhone(chat);
  getDatabase()
    .insert(subChats)
    .values({ id: 'newest', chatId: sessionId, createdAt: new Date(Date.now() + 60_000) })
    .run();
  expect(await phone.read()).toEqual([]);
  await chat.submit('Go on here');
  await chat.idle();
  expect(await phone.read()).toEqual([]);
});

test('a phone gets a link to a file that the agent has made', async () => {
  const chat = await createTestChat();
  const input = { file_path: path.join(chat.directory, 'report.md'), content: 'Done' };
  chat.account.backend.models.arrange([
    { toolCalls: [{ name: 'Write', input }] },
    { text: 'It is ready.' },
  ]);
  const phone = await connectPhone(chat);
  await phone.read();
  await phone.send('session/prompt', prompt('Write a report'));
  await chat.idle();
  const links = (await phone.readLog()).flatMap(({ raw }) => {
    const { update } = isRecord(raw.params) ? raw.params : {};
    const content = isRecord(update) && isRecord(update.content) ? update.content : {};
    return content.type === 'resource_link' ? [content.name] : [];
  });
  expect(links).toEqual(['report.md']);
});
