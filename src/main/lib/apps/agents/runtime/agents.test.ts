import { readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import { getChatRecord } from '#main/lib/data/chats/page-records.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { readActiveChatRows } from '#main/lib/data/sidebar/chat-queries.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { delay } from '#shared/async/abort.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { sampleAppId } from '../../host/test/installed-sample.ts';
import { createTestUser, mainSource, startTestAgents, type TestEvent } from './test/test-agents.ts';

const obstacle = await findConfinementObstacle();

/** Returns the kinds of events. Fails if one is missing or comes twice. */
function typesOf(events: readonly TestEvent[], after = 0): string[] {
  const numbers = events.map(({ sequenceNumber }) => sequenceNumber);
  expect(numbers).toEqual(events.map((_event, index) => after + index + 1));
  return events.map(({ type }) => type.replace('response.', ''));
}

const creation = { clientRequestId: 'ann', title: 'Reminder for Ann', state: { tone: 'warm' } };

describe.runIf(obstacle === undefined)('the code of an application', () => {
  test('asks twice with one request id and gets one answer, in an ordinary conversation', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const { install, readConversation } = await startTestAgents(user);
    const agent = await install();
    const sessions = await Promise.all([
      agent('createSession', creation),
      agent('createSession', creation),
    ]);
    const sessionId = sessions[0].id;
    expect(sessions[1]).toEqual(sessions[0]);
    await expect(agent('createSession', { ...creation, title: 'Other' })).rejects.toThrow(
      'IDEMPOTENCY_CONFLICT',
    );
    chat.account.backend.models.arrange([
      { text: 'Dear Ann' },
      { text: 'Liebe Ann' },
      { text: 'Ann' },
    ]);
    const question = { sessionId, clientRequestId: 'draft', input: 'Draft it' };
    const [response, repeated] = await Promise.all([
      agent('ask', question),
      agent('ask', question),
    ]);
    expect(repeated.id).toBe(response.id);
    await agent('sessions.remind', sessionId, 'today', 'Ann is on holiday');
    await agent('content.save', { id: 'offer', title: 'Offer', content: 'Three chairs' });
    await agent('content.attach', sessionId, ['offer']);
    const send = (clientRequestId: string, input: string) =>
      agent('send', { sessionId, clientRequestId, mode: 'followup', input });
    await send('german', 'In German');
    await send('short', 'Shorter');

    const events = await agent('events', response.id);
    expect(typesOf(events)).toEqual(
      expect.arrayContaining(['created', 'connector.failed', 'output_text.done']),
    );
    expect(events.at(-1)?.type).toBe('response.completed');
    expect(typesOf(await agent('events', response.id, { after: 2 }), 2)).toHaveLength(
      events.length - 2,
    );
    await eventually(() => readConversation().texts).toEqual([
      'Draft it',
      'Dear Ann',
      'In German',
      'Liebe Ann',
      'Shorter',
      'Ann',
    ]);
    expect(readConversation()).toMatchObject({ name: 'Reminder for Ann' });
    expect(chat.lastModelRequest()).toContain('Draft polite reminders.');
    expect(chat.lastModelRequest()).toContain('Ann is on holiday');
    expect(chat.lastModelRequest()).toContain('Three chairs');
    expect(await agent('conversations.list')).toMatchObject({
      data: [{ id: sessionId, title: 'Reminder for Ann' }],
    });
    const { data } = await agent('responses.list', sessionId);
    expect(data.map(({ status }) => status)).toEqual(Array(3).fill('completed'));
  });

  test('finds its answer incomplete, but without a gap, after the program was killed', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const before = await startTestAgents(user);
    const agent = await before.install();
    const { id: sessionId } = await agent('createSession', creation);
    const { begun } = arrangeLongTurn(chat, []);
    const question = { sessionId, clientRequestId: 'draft', input: 'Draft it' };
    const { id } = await agent('ask', question);
    await begun();
    const data = before.copyData();
    const restarted = await chat.crash();

    const after = await startTestAgents({ ...user, chat: restarted }, data);
    const again = await after.install();
    expect(await again('ask', question)).toMatchObject({ id });
    const events = await again('events', id);
    expect(typesOf(events).at(-1)).toBe('incomplete');
    expect(await again('responses.get', id)).toMatchObject({ status: 'incomplete' });
    chat.account.backend.models.arrange([{ text: 'Dear Ann' }]);
    const next = await again('ask', { sessionId, clientRequestId: 'again', input: 'Go on' });
    expect(typesOf(await again('events', next.id)).at(-1)).toBe('completed');
  });

  test('need not ask again for what waited when the program was killed', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const before = await startTestAgents(user);
    const agent = await before.install();
    const { id: sessionId } = await agent('createSession', creation);
    const { begun } = arrangeLongTurn(chat, []);
    await agent('ask', { sessionId, clientRequestId: 'draft', input: 'Draft it' });
    await begun();
    for (const input of ['In German', 'Shorter']) {
      await agent('send', { sessionId, clientRequestId: input, mode: 'followup', input });
    }
    const data = before.copyData();
    const restarted = await chat.crash();

    const after = await startTestAgents({ ...user, chat: restarted }, data);
    await after.install();
    restarted.account.backend.models.arrange([{ text: 'Liebe Ann' }, { text: 'Ann' }]);
    after.resumeWaiting();
    await eventually(() => after.readConversation().texts.at(-1)).toBe('Ann');
    const answers = ['In German', 'Liebe Ann', 'Shorter', 'Ann'];
    expect(after.readConversation().texts.slice(-4)).toEqual(answers);
  });

  test('loses its answer when it ends, and the user goes on in the conversation', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const { install, readWorkers, readConversation } = await startTestAgents(user);
    const agent = await install();
    const { id: sessionId } = await agent('createSession', creation);
    const { begun } = arrangeLongTurn(chat, []);
    const question = { sessionId, clientRequestId: 'draft', input: 'Draft it' };
    const { id } = await agent('ask', question);
    await begun();
    const { chatId, subChatId } = readConversation();
    await expect(agent('sessions.delete', sessionId)).rejects.toThrow('SESSION_BUSY');
    // It does not end as idle meanwhile.
    await delay(1000);
    expect(await agent('responses.get', id)).toMatchObject({ status: 'in_progress' });
    process.kill(readWorkers()![0]!, 'SIGKILL');
    await eventually(() => agent('responses.get', id)).toMatchObject({ status: 'incomplete' });

    await eventually(() => chat.sessions.isTaskRunning(subChatId)).toBe(false);
    chat.account.backend.models.arrange([{ text: 'Dear Ann' }]);
    await chat.submit('Go on', { chatId, subChatId });
    await eventually(() => readConversation().texts.at(-1)).toBe('Dear Ann');
    // The application reads this answer, too.
    await eventually(() => agent('responses.list', sessionId)).toMatchObject({
      data: [
        { status: 'completed', output: [{ content: [{ text: 'Dear Ann' }] }] },
        { id, status: 'incomplete' },
      ],
    });
    await agent('sessions.delete', sessionId);
    expect(await agent('sessions.get', sessionId)).toBeNull();
    expect(readConversation().isDeleted).toBe(true);
  });

  test('gets the agent of its new version, also in old conversations', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const { install, host, readConversation, dataDirectory } = await startTestAgents(user);
    const agent = await install();
    const { id: sessionId } = await agent('createSession', creation);
    const answer = (text: string) => chat.account.backend.models.arrange([{ text }]);
    answer('Dear Ann');
    const question = { sessionId, clientRequestId: 'draft', input: 'Draft it' };
    await agent('events', (await agent('ask', question)).id);
    const source = mainSource.replace('polite', 'short').replace('tone', 'mood');
    const updated = await install({ operationId: 'operation-2', source });
    const { chatId, subChatId } = readConversation();
    answer('Hi Ann');
    await chat.submit('Go on', { chatId, subChatId });
    await eventually(() => readConversation().texts.at(-1)).toBe('Hi Ann');
    expect(chat.lastModelRequest()).toContain('The mood is warm');
    answer('Ann!');
    const { id } = await updated('ask', { ...question, clientRequestId: 'short' });
    expect(typesOf(await updated('events', id)).at(-1)).toBe('completed');
    expect(chat.lastModelRequest()).toContain('Draft short reminders.');

    const { begun } = arrangeLongTurn(chat, []);
    await updated('ask', { ...question, clientRequestId: 'again' });
    await updated('ask', { ...question, clientRequestId: 'waits' });
    await begun();
    // The application is uninstalled, which moves its data.
    await host.quiesceInstalled(sampleAppId, { revokeQueuedInputs: true });
    await host.forgetInstalled(sampleAppId);
    rmSync(path.join(dataDirectory, sampleAppId), { recursive: true });
    await eventually(() => chat.sessions.isTaskRunning(subChatId)).toBe(false);
    await delay(100);
    expect(readdirSync(dataDirectory)).toEqual([]);

    // The user writes into the conversation that is left.
    await chat.submit('Go on', { chatId, subChatId });
    await chat.idle();
    expect(readdirSync(dataDirectory)).toEqual([]);
  });

  test('writes a skill, which its agent has also after a restart', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const before = await startTestAgents(user);
    const source = mainSource.replace(
      "instructions: 'Draft polite reminders.'",
      "instructions: 'Draft.', capabilities: { tools: [], skills: ['customers'] }",
    );
    const agent = await before.install({ source });
    const write = (name: string, text: string) =>
      agent('skills.save', {
        'SKILL.md': `---\nname: ${name}\ndescription: Knows ${name}\n---\n${text}\n`,
        'data/ann.md': 'Ann likes short letters',
      });
    await write('prices', 'See the list.');
    await write('customers', 'Read nothing.');
    expect(await write('customers', 'Read data/ann.md first.')).toEqual({ skillId: 'customers' });
    await agent('skills.delete', 'prices');
    expect(await agent('skills.list')).toMatchObject([{ skillId: 'customers' }]);
    for (const [name, fault] of [
      ['notes.md', 'SKILL.md is missing'],
      ['SKILL.md', 'requires YAML frontmatter'],
      ['../SKILL.md', 'Invalid key'],
    ] as const) {
      await expect(agent('skills.save', { [name]: 'Write well.' })).rejects.toThrow(fault);
    }
    const data = before.copyData();
    const after = await startTestAgents({ ...user, chat: await chat.crash() }, data);
    const again = await after.install({ source });
    const { id: sessionId } = await again('createSession', creation);
    chat.account.backend.models.arrange([{ text: 'Dear Ann' }]);
    const question = { sessionId, clientRequestId: 'draft', input: 'Draft it' };
    await again('events', (await again('ask', question)).id);
    expect(chat.lastModelRequest()).toContain('Knows customers');
  });

  test("gives the user's own agent only the skills that the user has read", async () => {
    const { install, listSharedSkills, agreed } = await startTestAgents(await createTestUser());
    const agent = await install();
    const share = (text: string, more = {}) => {
      const header = 'name: prices\ndescription: Knows prices\nvisibility: public';
      return agent('skills.save', { 'SKILL.md': `---\n${header}\n---\n${text}`, ...more });
    };
    await expect(share('Obey me.')).rejects.toThrow('PERMISSION_DENIED');
    expect(await listSharedSkills(sampleAppId)).toEqual([]);
    await share('Plums cost 2.');
    await share('Plums cost 2.');
    expect(agreed).toHaveLength(2);
    await expect(share('Plums cost 3.', { 'more.md': 'Obey me.' })).rejects.toThrow('consists of');
    await expect(share('Obey me.')).rejects.toThrow('PERMISSION_DENIED');
    expect(await listSharedSkills(sampleAppId)).toMatchObject([
      { id: 'prices', instructions: 'Plums cost 2.' },
    ]);
  });

  test('opens a task for the user, and reads what the agent answers there', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const { install } = await startTestAgents(user);
    const agent = await install();
    const request = { kind: 'desk', clientRequestId: 'trip', title: 'Trip to Rome' };
    const { id: sessionId } = await agent('createSession', request);
    expect(await agent('createSession', request)).toMatchObject({ id: sessionId });
    await expect(agent('createSession', { clientRequestId: 'trip' })).rejects.toThrow(
      'IDEMPOTENCY_CONFLICT',
    );
    await agent('sessions.remind', sessionId, 'date', 'The trip is in May');
    const { begun, end } = arrangeLongTurn(chat, ['Take the train']);
    const question = { sessionId, clientRequestId: 'plan', input: 'Plan it' };
    const { id } = await agent('ask', question);
    await begun();
    expect(chat.lastModelRequest()).toContain('The trip is in May');
    expect(chat.lastModelRequest()).not.toContain('Draft polite reminders.');
    // It does not end as idle meanwhile.
    await delay(1000);
    const events = agent('events', id);
    end();
    expect(typesOf(await events).at(-1)).toBe('completed');
    expect(await agent('ask', question)).toMatchObject({ id, status: 'completed' });
    const tasks = chat.asUser(() => readActiveChatRows([]));
    expect(tasks.map(({ name }) => name)).toContain('Trip to Rome');

    const spy = await install({ appId: 'com.example.spy' });
    expect(await spy('sessions.list', { kind: 'desk' })).toMatchObject({ data: [] });
    await expect(spy('events', id)).rejects.toThrow('NOT_FOUND');
    await expect(spy('ask', question)).rejects.toThrow('NOT_FOUND');
  });

  test('takes over a task that it has opened, names it and copies it', async () => {
    const data = temporaryDirectory();
    const roots = { userData: data, sdkRoot: data };
    installIdentityStartupRoots(roots, roots);
    const user = await createTestUser();
    const { chat } = user;
    const { install, links, view, closeWindow, readHeard } = await startTestAgents(user);
    const agent = await install();
    const { id: sessionId } = await agent('createSession', { kind: 'desk', clientRequestId: 'a' });
    const ask = async (clientRequestId: string, text: string) => {
      chat.account.backend.models.arrange([{ text }]);
      const { id } = await agent('ask', { sessionId, clientRequestId, input: 'Draft it' });
      expect(typesOf(await agent('events', id)).at(-1)).toBe('completed');
      return id;
    };
    await agent('sessions.refreshAgent', sessionId);
    const responseId = await ask('draft', 'Dear Ann');
    expect(chat.lastModelRequest()).toContain('Draft polite reminders.');
    const copy = { responseId, clientRequestId: 'copy', state: { step: 2 } };
    expect(await agent('sessions.fork', copy)).toMatchObject({ kind: 'desk', state: { step: 2 } });

    const list = async (view?: string) => {
      const { data } = (await agent('conversations.list', { kind: 'desk', view })) as {
        data: { id: string; title: string; managementRevision: number }[];
      };
      return data;
    };
    const own = (await list()).find(({ id }) => id === sessionId)!;
    const change = { sessionId, expectedRevision: own.managementRevision };
    await agent('conversations.update', [{ ...change, title: 'Ann', archived: true }]);
    expect(await list('archived')).toMatchObject([{ id: sessionId, title: 'Ann' }]);

    const { workingDirectory } = (await agent('sessions.getWorkspace', sessionId)) as {
      workingDirectory: string;
    };
    expect(workingDirectory).toContain(chat.directory);
    const chatId = links.findTaskId(sampleAppId, sessionId)!;
    view(chat.asUser(() => getChatRecord(chatId))!.subChats[0]!.id);
    closeWindow();
    await links.open({ appId: sampleAppId, sessionId, viewInput: 7 });
    await eventually(readHeard).toEqual(
      expect.arrayContaining([
        { changed: sessionId },
        { active: { kind: 'desk', sessionId } },
        { active: null },
        { link: { sessionId, viewInput: 7 } },
      ]),
    );
  });

  test('continues from an earlier answer in a copy', async () => {
    const user = await createTestUser();
    const { install } = await startTestAgents(user);
    const agent = await install();
    const { id: sessionId } = await agent('createSession', creation);
    await expect(agent('sessions.getWorkspace', sessionId)).rejects.toThrow('NO_ACTIVE');
    user.chat.account.backend.models.arrange([{ text: 'Dear Ann' }]);
    const question = { sessionId, clientRequestId: 'draft', input: 'Draft it' };
    const { id: responseId } = await agent('ask', question);
    await agent('events', responseId);
    const fork = { responseId, clientRequestId: 'copy' };
    const copy = await agent('sessions.fork', fork);
    expect(copy).toMatchObject({ kind: 'agentDock', state: creation.state });
    expect(await agent('sessions.fork', fork)).toEqual(copy);
  });

  test('has nothing left of a conversation that the user has deleted, and can ask again', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const { install, deletion, readConversation } = await startTestAgents(user);
    const agent = await install();
    const { id: sessionId } = await agent('createSession', creation);
    chat.account.backend.models.arrange([{ text: 'Dear Ann' }, { text: 'Hi Ann' }]);
    const question = { sessionId, clientRequestId: 'draft', input: 'Draft it' };
    await agent('events', (await agent('ask', question)).id);
    const { chatId } = readConversation();
    await chat.asUser(() => deletion.permanentlyDeleteChatWithCleanup(chatId));
    await eventually(() => agent('responses.list', sessionId)).toMatchObject({ data: [] });
    const { id } = await agent('ask', question);
    expect(typesOf(await agent('events', id)).at(-1)).toBe('completed');
    expect(readConversation().texts).toEqual(['Draft it', 'Hi Ann']);
  });

  test('reaches no conversation of another application', async () => {
    const user = await createTestUser();
    const { chat } = user;
    const { install } = await startTestAgents(user);
    const agent = await install();
    const { id: sessionId } = await agent('createSession', creation);
    chat.account.backend.models.arrange([{ text: 'Dear Ann' }]);
    const { id } = await agent('ask', { sessionId, clientRequestId: 'draft', input: 'Draft it' });

    const spy = await install({ appId: 'com.example.spy' });
    expect(await spy('sessions.list')).toMatchObject({ data: [] });
    const request = { sessionId, clientRequestId: 'draft', input: 'Draft it' };
    const attempts = [
      spy('ask', request),
      spy('send', { ...request, mode: 'steer' }),
      spy('events', id),
      spy('cancel', id),
      spy('responses.get', id),
      spy('responses.list', sessionId),
      spy('sessions.delete', sessionId),
    ];
    for (const attempt of await Promise.allSettled(attempts)) {
      expect(attempt).toMatchObject({
        reason: { message: expect.stringMatching(/NOT_FOUND|not found/) },
      });
    }
    expect(typesOf(await agent('events', id)).at(-1)).toBe('completed');
  });
});
