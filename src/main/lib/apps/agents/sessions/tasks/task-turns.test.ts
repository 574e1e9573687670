import { expect, onTestFinished, test } from 'vitest';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import type { AgentResponseEvent } from '#shared/apps/agents/response-events.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { openContentDatabase } from '../../content/content-database.ts';
import { AgentContentService } from '../../content/content-service.ts';
import { findRequestedContent, registerTurnContent } from '../../content/turn-content.ts';
import { textInput } from '../../owner/run-input.ts';
import { agentResponseSchema } from '../../response-model.ts';
import { appId, connect, openTask, readResponse, send } from './test/open-task.ts';

const typesOf = (events: readonly AgentResponseEvent[]) =>
  events.map(({ type }) => type.replace('response.', ''));
const withCode = (code: string) => expect.objectContaining({ code });

test('a conversation that an application has opened answers its messages in order, each once', async () => {
  const task = await openTask();
  const { chat, turns, caller, session, target } = task;
  const { begun, end } = arrangeLongTurn(chat, ['First.', 'Second.']);
  const first = await send(task, 'One');
  await begun();
  const [second, repeated] = await Promise.all([send(task, 'Two'), send(task, 'Two')]);
  expect(repeated.input.inputId).toBe(second.input.inputId);
  expect(second).toMatchObject({ input: { status: 'pending' }, response: { status: 'queued' } });
  await expect(send(task, 'Two', { input: [textInput('Three')] })).rejects.toThrow(
    withCode('IDEMPOTENCY_CONFLICT'),
  );
  end();
  const id = first.response!.id;
  const events = await readResponse(task, id);
  expect(typesOf(events)).toEqual([
    'created',
    'input_submitted',
    'tool_call.started',
    'tool_call.completed',
    'output_text.done',
    'output_item.done',
    'completed',
  ]);
  expect(events[4]).toMatchObject({ payload: { text: 'Wait.\nFirst.' } });
  expect(await readResponse(task, id, 6)).toEqual(events.slice(6));
  await readResponse(task, second.response!.id);

  const { data } = chat.asUser(() => turns.list(caller, session.id));
  expect(data.map((response) => agentResponseSchema.parse(response))).toMatchObject([
    { id, status: 'completed', input: [textInput('One')] },
    { id: second.response!.id, status: 'completed', input: [textInput('Two')] },
  ]);
  const messages = chat.asUser(() => getAllMessagesBySubChat(target.subChatId));
  expect(messages.map(({ role, parts }) => `${role}: ${getUserMessageText(parts)}`)).toHaveLength(
    4,
  );
});

test('the application sees what the user asks there, and joins only its own turns', async () => {
  const task = await openTask();
  const { chat, turns, caller, session, target } = task;
  const list = () => chat.asUser(() => turns.list(caller, session.id)).data;
  const statuses: string[] = [];
  const note = () => statuses.push(list()[0]!.status);
  onTestFinished(task.sessions.onChanged(note));
  const [hurry, steer] = ['Hurry', { mode: 'steer' }];
  const held = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Mine', target);
  await held.begun();
  expect(list()).toMatchObject([{ status: 'in_progress', input: [textInput('Mine')] }]);
  const isStopped = chat.asUser(() => turns.cancel(caller, list()[0]!.id));
  await expect(isStopped).rejects.toThrow(withCode('PERMISSION_DENIED'));
  expect(await send(task, hurry, steer)).not.toHaveProperty('response');
  held.end();
  await eventually(list).toMatchObject([
    { status: 'completed' },
    { status: 'completed', input: [textInput(hurry)] },
  ]);
  expect(statuses.slice(0, 2)).toEqual(['in_progress', 'completed']);

  const own = arrangeLongTurn(chat, ['Done.']);
  const { id } = (await send(task, 'One')).response!;
  await own.begun();
  await send(task, 'Two', steer);
  own.end();
  const events = await readResponse(task, id);
  expect(typesOf(events).filter((type) => type === 'input_submitted')).toHaveLength(2);
  const joined = { id, status: 'completed', input: [textInput('One'), textInput('Two')] };
  expect((await send(task, 'Two', steer)).response).toMatchObject(joined);
  expect(list()).toHaveLength(3);
});

test('waiting messages can be changed and removed, and running ones stopped', async () => {
  const task = await openTask();
  const { chat, turns, caller, session, target } = task;
  const { begun } = arrangeLongTurn(chat, []);
  const running = await send(task, 'One');
  await begun();
  const [changed, removed, cancelled] = [
    await send(task, 'Two'),
    await send(task, 'Three'),
    await send(task, 'Four'),
  ];
  const revisionOf = ({ input }: typeof changed) => ({
    sessionId: session.id,
    inputId: input.inputId,
    expectedRevision: input.revision,
  });
  const update = { ...revisionOf(changed), input: [textInput('2')] };
  const updated = await chat.asUser(() => turns.inputs.updateInput(caller, update));
  expect(updated).toMatchObject({ status: 'pending', input: [textInput('2')] });
  await expect(chat.asUser(() => turns.inputs.updateInput(caller, update))).rejects.toThrow(
    withCode('REVISION_CONFLICT'),
  );
  await chat.asUser(() => turns.inputs.removeInput(caller, revisionOf(removed)));
  await chat.asUser(() => turns.cancel(caller, cancelled.response!.id));
  const statusOf = ({ response }: typeof changed) =>
    chat.asUser(() => turns.retrieve(caller, response!.id)).status;
  await eventually(() => [removed, cancelled].map(statusOf)).toEqual(['cancelled', 'cancelled']);

  const isDeleted = () =>
    chat.asUser(() => task.sessions.delete(caller, { sessionId: session.id, expectedRevision: 1 }));
  await expect(isDeleted()).rejects.toThrow(withCode('SESSION_BUSY'));
  const stopped = await chat.asUser(() => turns.cancel(caller, running.response!.id));
  expect(stopped.status).toBe('cancelling');
  expect(typesOf(await readResponse(task, running.response!.id)).slice(-5)).toEqual([
    'cancel_requested',
    'tool_call.failed',
    'output_text.done',
    'output_item.done',
    'cancelled',
  ]);
  await readResponse(task, changed.response!.id);
  const messages = chat.asUser(() => getAllMessagesBySubChat(target.subChatId));
  expect(messages.map(({ parts }) => getUserMessageText(parts))).toContain('2');
});

test('the application sees what the user has made of its message, and does not undo it', async () => {
  const task = await openTask();
  const { chat, turns, caller, session, target } = task;
  const { begun, end } = arrangeLongTurn(chat, ['First.', 'Second.']);
  await send(task, 'One');
  await begun();
  const { input, response } = await send(task, 'Two');
  const { inputId } = input;
  const revision = (expectedRevision: number) => ({
    sessionId: session.id,
    inputId,
    expectedRevision,
  });
  const change = { subChatId: target.subChatId, id: inputId, prompt: 'Mine' };
  const [, removal] = await Promise.allSettled([
    chat.asUser(() => chat.queue.updateQueuedMessage(change)),
    chat.asUser(() => turns.inputs.removeInput(caller, revision(input.revision))),
  ]);
  expect(removal).toMatchObject({ reason: { code: 'REVISION_CONFLICT' } });
  const edited = await send(task, 'Two');
  const sent = [textInput('Mine')];
  expect(edited).toMatchObject({ input: { input: sent }, response: { input: sent } });

  // Its own changes are checked for secrets like any message.
  const update = { ...revision(edited.input.revision), input: [textInput('Use sk-secret')] };
  const updated = await chat.asUser(() => turns.inputs.updateInput(caller, update));
  expect(updated.input).toEqual([textInput('Use TOKEN')]);
  end();
  await readResponse(task, response!.id);
  expect(chat.lastModelRequest()).toContain('Use TOKEN');
});

test('the application answers a question of the agent, but nobody else’s', async () => {
  const task = await openTask();
  const { chat, turns, caller } = task;
  const options = ['Formal', 'Friendly'].map((label) => ({ label, description: '' }));
  const questions = [{ question: 'Which tone?', header: 'Tone', options }];
  chat.account.backend.models.arrange([
    { toolCalls: [{ name: 'AskUserQuestion', input: { questions } }] },
    { text: 'Dear all' },
  ]);
  const { id } = (await send(task, 'Draft it')).response!;
  const read = () => chat.asUser(() => turns.retrieve(caller, id));
  await eventually(() => read().status).toBe('waiting_interaction');
  const { pendingInteraction } = agentResponseSchema.parse(read());
  const answer = {
    interactionId: pendingInteraction!.id,
    clientResponseId: 'answer',
    response: { type: 'single_select', optionId: `${pendingInteraction!.id}:option:1` },
  } as const;
  const stranger = { ...caller, appId: 'com.example.other' };
  const respond = (by = caller, more = {}) =>
    chat.asUser(() => turns.respond(by, id, { ...answer, ...more }));
  expect(() => respond(stranger)).toThrow(withCode('RESPONSE_NOT_FOUND'));
  expect(() => respond(caller, { response: { type: 'text', value: '' } })).toThrow(
    withCode('INTERACTION_TYPE_MISMATCH'),
  );
  respond();
  expect((await readResponse(task, id)).at(-1)).toMatchObject({ type: 'response.completed' });
  expect(chat.lastModelRequest()).toContain('Friendly');
});

test('the agent is told what the application has noted, but not in the user’s own tasks', async () => {
  const task = await openTask();
  const { chat, reminders, session, turns, target } = task;
  const owner = { appId, installationId: '', packageOperationId: '' };
  const note = { key: 'due', revision: 1, content: 'Friday is a holiday' };
  for (const { kind, sessionId } of [
    { kind: 'desk', sessionId: session.id },
    { kind: 'native', sessionId: 'sub-chat' },
  ] as const) {
    reminders.set(owner, { session: { kind, sessionId }, ...note });
  }
  chat.account.backend.models.arrange([{ text: 'First.' }, { text: 'Second.' }]);
  const readLatest = () => chat.asUser(() => turns.readLatest(target.subChatId, 5));
  await chat.submit('Plan it', target);
  await eventually(readLatest).toMatchObject([{ status: 'completed' }]);
  expect(chat.lastModelRequest()).toContain(note.content);
  await chat.submit('Plan mine');
  await chat.idle();
  expect(chat.lastModelRequest()).toContain('Plan mine');
  expect(chat.lastModelRequest()).not.toContain(note.content);
  expect(chat.asUser(() => turns.readLatest('sub-chat', 5))).toEqual([]);
});

test('the agent gets the content that the application names with its message', async () => {
  const task = await openTask();
  const { chat, databases } = task;
  const connection = openContentDatabase(temporaryDirectory());
  onTestFinished(() => void connection.close());
  const content = new AgentContentService({
    getConnection: () => connection,
    assertCurrentAccess() {},
    resolveSession() {},
  });
  registerTurnContent(chat.extensions, {
    hasContent: () => true,
    getContent: () => content,
    findRequested: (id, messageId) => findRequestedContent(databases.forApp(id), messageId),
    log: silentLogger,
  });
  const by = { appId, deadlineAt: Number.MAX_SAFE_INTEGER };
  const { version } = content.save({ id: 'order', title: 'Order', content: 'Three chairs' }, by);
  chat.account.backend.models.arrange([{ text: 'Chairs.' }]);
  const contentRefs = [{ contentId: 'order', version }];
  await readResponse(task, (await send(task, 'What was it?', { contentRefs })).response!.id);
  expect(chat.lastModelRequest()).toContain('Three chairs');
});

test('after a crash, a response that was cut off is incomplete, and waiting ones go on', async () => {
  const task = await openTask();
  const { chat, turns, caller, databases, permissions } = task;
  const { begun } = arrangeLongTurn(chat, []);
  const running = await send(task, 'One');
  await begun();
  const waiting = await send(task, 'Two');
  const removed = await send(task, 'Three');
  turns.dispose();
  const restarted = await chat.crash();
  const next = { ...task, ...connect(restarted, databases, permissions), chat: restarted };
  const read = ({ response }: typeof running) =>
    restarted.asUser(() => next.turns.retrieve(caller, response!.id));
  expect(read(waiting).status).toBe('queued');
  expect(read(running)).toMatchObject({
    status: 'incomplete',
    incompleteDetails: { reason: 'runtime_restart' },
  });
  const events = await readResponse(next, running.response!.id);
  expect(events).toMatchObject(events.map((_, index) => ({ sequenceNumber: index + 1 })));
  const reading = readResponse(next, removed.response!.id);
  const { subChatId } = task.target;
  await restarted.asUser(() =>
    restarted.queue.removeQueuedMessage(subChatId, removed.input.inputId),
  );
  expect(typesOf(await reading).at(-1)).toBe('cancelled');
  restarted.account.backend.models.arrange([{ text: 'Second.' }]);
  restarted.asUser(() => restarted.queue.resumeUnattendedInputs());
  expect(typesOf(await readResponse(next, waiting.response!.id)).at(-1)).toBe('completed');
});

test('the agent answers only while the application offers what it has opened', async () => {
  const task = await openTask();
  const { chat, offered, turns, caller, session, target } = task;
  offered.clear();
  const { response } = await send(task, 'One');
  expect((await readResponse(task, response!.id)).at(-1)).toMatchObject({
    type: 'response.failed',
  });
  const stored = chat.asUser(() => getAllMessagesBySubChat(target.subChatId));
  expect(JSON.stringify(stored)).toContain('belongs to an application that cannot answer now');
  // The user sends the message again.
  offered.add('customers');
  await chat.submit('One', target);
  const list = () => chat.asUser(() => turns.list(caller, session.id)).data;
  await eventually(list).toMatchObject([{ status: 'failed' }, { status: 'completed' }]);
});

test('a turn can be followed after it has begun', async () => {
  const task = await openTask();
  const { chat, caller, session, target, databases, permissions } = task;
  task.turns.dispose();
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Mine', target);
  await begun();
  const { turns } = connect(chat, databases, permissions);
  turns.follow(chat.sessions.getRunningTurn(target.subChatId)!);
  const [response] = chat.asUser(() => turns.list(caller, session.id)).data;
  expect(response).toMatchObject({ status: 'in_progress', input: [textInput('Mine')] });
  end();
  expect((await readResponse({ ...task, turns }, response!.id)).at(-2)).toMatchObject({
    payload: { output: [{ type: 'message' }, { type: 'tool_call' }] },
  });
});

test('nothing that a removed application has asked goes on, but what the user has asked does', async () => {
  const task = await openTask();
  const { chat, turns, caller, session, target } = task;
  const { begun } = arrangeLongTurn(chat, ['Done.']);
  await send(task, 'One');
  await begun();
  await send(task, 'Two');
  await chat.submit('Mine', target);
  await chat.asUser(() => turns.revokeQueuedInputs(appId));
  const list = () => chat.asUser(() => turns.list(caller, session.id)).data;
  await eventually(list).toMatchObject([
    { status: 'cancelled', input: [textInput('One')] },
    { status: 'cancelled', input: [textInput('Two')] },
    { status: 'completed', input: [textInput('Mine')] },
  ]);
  const messages = chat.asUser(() => getAllMessagesBySubChat(target.subChatId));
  expect(messages.map(({ parts }) => getUserMessageText(parts))).not.toContain('Two');
});

test.each([
  ['while it runs', true],
  ['after its end', false],
])(
  'an application that was updated during a turn, and asks %s, learns its end',
  async (_, asks) => {
    const task = await openTask();
    const { chat, turns, caller, session, target } = task;
    const { begun, end } = arrangeLongTurn(chat, ['Done.']);
    await chat.submit('Mine', target);
    await begun();
    turns.releaseApplication(appId);
    const list = () => chat.asUser(() => turns.list(caller, session.id)).data;
    const reading = asks ? readResponse(task, list()[0]!.id) : undefined;
    end();
    await eventually(() => chat.sessions.isTaskRunning(target.subChatId)).toBe(false);
    const events = await (reading ?? readResponse(task, list()[0]!.id));
    expect(typesOf(events).at(-1)).toBe('completed');
    expect(list()).toMatchObject([{ status: 'completed' }]);
  },
);

test('an uninstalled application leaves the user the task, but no agent in it', async () => {
  const task = await openTask();
  const { chat, databases, turns, caller, target } = task;
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Mine', target);
  await begun();
  turns.releaseApplication(appId);
  databases.remove(appId);
  end();
  const read = () => JSON.stringify(chat.asUser(() => getAllMessagesBySubChat(target.subChatId)));
  await eventually(read).toContain('Done.');
  await eventually(() => chat.sessions.isTaskRunning(target.subChatId)).toBe(false);
  await chat.submit('More', target);
  await eventually(read).toContain('belongs to an application that cannot answer now');
  expect(databases.find(appId)).toBeUndefined();
  expect(() => chat.asUser(() => turns.retrieve(caller, 'response'))).toThrow(
    withCode('RESPONSE_NOT_FOUND'),
  );
});

test('a request that a crash has cut off is not sent again', async () => {
  const task = await openTask();
  const { chat, databases, caller, session } = task;
  const { input } = await send(task, 'One');
  const database = databases.forApp(appId);
  database.exec(
    "UPDATE desk_input_admissions SET input_id = 'lost', submission_status = 'prepared'",
  );
  database.exec(
    "UPDATE desk_input_admissions SET admission_json = json_set(admission_json, '$.inputId', 'lost')",
  );
  await expect(send(task, 'One')).rejects.toThrow('must not be submitted again');
  const sent = { sessionId: session.id, clientRequestId: 'One' };
  expect(chat.asUser(() => task.turns.inputs.getSubmission(caller, sent))).toEqual({
    state: 'outcome_unknown',
    inputId: 'lost',
  });
  expect(input.inputId).not.toBe('lost');
});

test('a reader gets the parts of a text while it is written, if it asks for them', async () => {
  const task = await openTask();
  const { chat, turns, caller } = task;
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  const { id } = (await send(task, 'One')).response!;
  const controller = new AbortController();
  const options = { includePreview: true, signal: controller.signal };
  const stream = chat.asUser(() => turns.stream(caller, id, options));
  const seen: AgentResponseEvent[] = [];
  for await (const event of stream) {
    seen.push(event);
    if (event.delivery !== 'preview') continue;
    controller.abort();
  }
  await begun();
  expect(seen.at(-1)).toMatchObject({ type: 'response.output_text.delta', offset: 0 });
  expect(() => chat.asUser(() => turns.stream(caller, id, { startingAfter: 99 }))).toThrow(
    'outside this Response',
  );
  end();
  await readResponse(task, id);
});
