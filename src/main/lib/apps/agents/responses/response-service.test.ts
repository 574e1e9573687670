import { expect, onTestFinished, test, vi } from 'vitest';
import { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { terminalStatusOf } from '#shared/apps/agents/response-events.ts';
import { testIdentityScope } from '#test/identity.ts';
import { textInput } from '../owner/run-input.ts';
import { TestOwner } from './test/test-owner.ts';
import { contextOf, openDatabase, readEvents, startResponses } from './test/test-responses.ts';

const notes = contextOf('notes');
const question = { clientRequestId: 'one', input: 'Draft a reminder' };

function typesOf(events: readonly { type: string }[]): string[] {
  return events.map(({ type }) => type.replace('response.', ''));
}

test('a repeated request gets the same response, also at the same moment', async () => {
  const { service, owner } = startResponses();
  const [first, second] = await Promise.all([
    service.create(notes, question),
    service.create(notes, question),
  ]);
  expect(second.id).toBe(first.id);
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));
  owner.latest.answer('Done');
  await readEvents(service, notes, first.id);
  // The session's agent has been updated in the meantime.
  const agent = { source: 'app', id: 'writer', version: '2', digest: 'a'.repeat(64) } as const;
  const updated = { ...notes, agent: { ...agent, scope: notes.binding } };
  await expect(service.create(updated, question)).resolves.toMatchObject({
    id: first.id,
    status: 'completed',
  });
  const changes = [{ input: 'Other' }, { context: {} }, { contentRefs: [] }];
  for (const change of changes) {
    const request = { ...question, ...change };
    await expect(service.create(notes, request)).rejects.toMatchObject({
      code: 'IDEMPOTENCY_CONFLICT',
    });
  }
  expect(owner.started).toHaveLength(1);
});

test('a session answers one request after another, and readers get each event once and in order', async () => {
  const { service, owner } = startResponses();
  const first = await service.create(notes, question);
  const second = await service.create(notes, { clientRequestId: 'two', input: 'And another' });
  const reading = readEvents(service, notes, first.id, { includePreview: true });
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));
  owner.latest.preview('Hel');
  await vi.waitFor(() => expect(service.retrieve(notes, first.id).status).toBe('in_progress'));
  await new Promise(setImmediate);
  owner.latest.report('run.tool_call.started', {
    item: { id: 'tool', type: 'tool_call', name: 'Read', status: 'in_progress' },
  });
  owner.latest.answer('Hello');
  const events = await reading;
  expect(typesOf(events)).toEqual([
    'created',
    'output_text.delta',
    'tool_call.started',
    'output_text.done',
    'completed',
  ]);
  await vi.waitFor(() => expect(owner.started).toHaveLength(2));
  expect(owner.started.map(({ ownerRunId }) => ownerRunId)).toEqual([first.id, second.id]);
  const rest = await readEvents(service, notes, first.id, { startingAfter: 2 });
  expect(typesOf(rest)).toEqual(['output_text.done', 'completed']);
  const page = service.listAppSession(notes, { limit: 0 });
  expect(page).toMatchObject({ hasMore: true, data: [{ id: second.id }] });
  const next = service.listAppSession(notes, { startingAfter: page.nextCursor });
  expect(next.data).toMatchObject([{ id: first.id, status: 'completed' }]);
  expect(() => service.listAppSession(notes, { startingAfter: 'x' })).toThrow('not a valid cursor');
});

test('an application leaves room for others, and its sessions take turns', async () => {
  const { service, owner } = startResponses();
  const started = () => owner.started.map(({ session }) => session.sessionId);
  for (const session of ['a', 'b', 'c', 'd', 'e', 'f']) {
    await service.create(contextOf(session), question);
    await service.create(contextOf(session), { ...question, clientRequestId: 'two' });
  }
  await vi.waitFor(() => expect(started()).toEqual(['a', 'b', 'c', 'd']));
  for (const next of ['e', 'f', 'a']) {
    const running = [...owner.runs.values()].find(({ command, isOver }) => command && !isOver);
    running!.answer('Done');
    await vi.waitFor(() => expect(started().at(-1)).toBe(next));
  }
  expect(started()).toHaveLength(7);

  // It can have only so much waiting, because all of that is held in memory.
  const flood = Array.from({ length: 200 }, (_, index) =>
    service.create(notes, { ...question, clientRequestId: `flood-${index}` }),
  );
  const refusals = (await Promise.allSettled(flood)).filter(({ status }) => status === 'rejected');
  expect(refusals.length).toBeGreaterThan(100);
  expect(refusals[0]).toMatchObject({ reason: { code: 'CAPABILITY_UNAVAILABLE' } });
});

test('an application cannot ask without end at the expense of the user', async () => {
  const { service, owner } = startResponses();
  const ask = async (clientRequestId: string): Promise<void> => {
    const { id } = await service.create(notes, { ...question, clientRequestId });
    await vi.waitFor(() => expect(owner.runs.get(id)).toBeDefined());
    owner.runs.get(id)!.answer('Done');
  };
  for (let count = 0; count < 100; count += 1) await ask(`${count}`);
  await expect(ask('one more')).rejects.toMatchObject({ code: 'CAPABILITY_UNAVAILABLE' });
  const now = performance.now();
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now + 3_600_000);
  onTestFinished(() => clock.mockRestore());
  await ask('one more');
});

test('after a restart, cut responses are incomplete without a gap, and waiting ones run', async () => {
  const before = startResponses();
  const cut = await before.service.create(notes, question);
  const waiting = await before.service.create(notes, { ...question, clientRequestId: 'two' });
  const damaged = await before.service.create(contextOf('other'), question);
  const fine = await before.service.create(contextOf('third'), question);
  await vi.waitFor(() => expect(before.owner.started).toHaveLength(3));
  before.owner.runs.get(cut.id)!.report('run.output_text.done', { text: 'Half' });
  await readEvents(before.service, notes, cut.id, { count: 2 });
  const { database } = before;
  const content = database.serialize();

  const after = startResponses(openDatabase(content));
  after.database
    .prepare(
      'UPDATE agent_response_events SET sequence_number = 7 WHERE response_id = ? AND sequence_number = 1',
    )
    .run(damaged.id);
  const events = await readEvents(after.service, notes, cut.id);
  expect(typesOf(events)).toEqual(['created', 'output_text.done', 'incomplete']);
  expect(events.at(-1)!.payload).toEqual({ incompleteDetails: { reason: 'runtime_restart' } });
  expect(events.map((event) => 'sequenceNumber' in event && event.sequenceNumber)).toEqual([
    1, 2, 3,
  ]);
  await vi.waitFor(() => expect(after.owner.started).toHaveLength(1));
  expect(after.owner.started[0]!.ownerRunId).toBe(waiting.id);
  expect(after.service.retrieve(contextOf('third'), fine.id).status).toBe('incomplete');
  expect(() => after.service.retrieve(contextOf('other'), damaged.id)).toThrow('not found');
});

test('a kill between any two writes neither loses nor repeats a response', async () => {
  const database = openDatabase();
  const snapshots: Buffer[] = [];
  const transaction = database.transaction.bind(database);
  // Takes a copy before and after each transaction, which is all that a kill can leave behind.
  Object.assign(database, {
    transaction: (work: () => unknown) => {
      const run = transaction(work);
      return {
        immediate: () => {
          if (database.inTransaction) return run.immediate();
          snapshots.push(database.serialize());
          const result = run.immediate();
          snapshots.push(database.serialize());
          return result;
        },
      };
    },
  });
  const { service, owner } = startResponses(database);
  const request = { clientRequestId: 'two', mode: 'followup', input: 'And another' };
  const first = await service.create(notes, question);
  const { inputId } = service.input(notes, request);
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));
  owner.latest.answer('One');
  await vi.waitFor(() => expect(owner.started).toHaveLength(2));
  owner.latest.answer('Two');
  await readEvents(service, notes, owner.started[1]!.ownerRunId);
  expect(
    service.inputs.get({ appId: notes.binding.appId, appSessionId: 'notes' }, inputId),
  ).toMatchObject({ status: 'submitted' });
  expect(snapshots.length).toBeGreaterThan(10);

  for (const snapshot of snapshots) {
    const again = startResponses(openDatabase(snapshot));
    // The application repeats its requests, because it does not know which of them arrived.
    const repeated = await again.service.create(notes, question);
    again.service.input(notes, request);
    const finish = (): void => {
      for (const run of again.owner.runs.values())
        if (run.command && !run.isOver) run.answer('Late');
    };
    await vi.waitFor(() => {
      finish();
      const { data } = again.service.listAppSession(notes);
      expect(data).toHaveLength(2);
      expect(data.every(({ completedAt }) => completedAt)).toBe(true);
    });
    const { data } = again.service.listAppSession(notes, { order: 'asc' });
    expect(data.some(({ id }) => id === repeated.id)).toBe(true);
    for (const { id } of data) {
      const events = await readEvents(again.service, notes, id);
      expect(events.filter(({ type }) => terminalStatusOf(type as never))).toHaveLength(1);
    }
  }
  expect(first.status).toBe('queued');
});

test('an answer is accepted once, and only where the application may give it', async () => {
  const { service, owner } = startResponses();
  const { id } = await service.create(notes, question);
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));
  const ask = (interaction: object): void => {
    const common = { id: 'ask', createdAt: new Date().toISOString() };
    owner.latest.report('run.interaction.required', { interaction: { ...common, ...interaction } });
  };
  const permission = { id: 'tool', toolName: 'Bash' };
  ask({ type: 'permission', respondableBy: 'host', permission });
  const waitForStatus = (status: string) =>
    vi.waitFor(() => expect(service.retrieve(notes, id).status).toBe(status));
  await waitForStatus('waiting_interaction');
  const answer = {
    interactionId: 'ask',
    clientResponseId: 'a',
    response: { type: 'confirm', value: true },
  };
  await expect(service.respond(notes, id, answer)).rejects.toMatchObject({
    code: 'INTERACTION_NOT_RESPONDABLE',
  });
  owner.latest.report('run.interaction.resolved', { interactionId: 'ask' });
  await waitForStatus('in_progress');
  const options = [{ id: 'red', label: 'Red' }];
  const choice = { type: 'single_select', prompt: 'Which?', options };
  ask({ type: 'user_question', respondableBy: 'uvt', question: choice });
  await waitForStatus('waiting_interaction');
  await expect(service.respond(notes, id, answer)).rejects.toMatchObject({
    code: 'INTERACTION_TYPE_MISMATCH',
  });
  const red = { ...answer, response: { type: 'single_select', optionId: 'red' } };
  await expect(service.respond(notes, id, red)).resolves.toMatchObject({ status: 'in_progress' });
  await expect(service.respond(notes, id, red)).resolves.toMatchObject({ id });
  await expect(service.respond(notes, id, answer)).rejects.toMatchObject({
    code: 'INTERACTION_CONFLICT',
  });
});

test('a waiting and a running response can be cancelled, an ended one cannot', async () => {
  const { service, owner } = startResponses();
  const running = await service.create(notes, question);
  const waiting = await service.create(notes, { ...question, clientRequestId: 'two' });
  const request = { clientRequestId: 'stop' };
  await expect(service.cancel(notes, waiting.id, request)).resolves.toMatchObject({
    status: 'cancelled',
  });
  const cancelled = await service.cancel(notes, running.id, request);
  expect(cancelled.status).toMatch(/^cancell/);
  expect(typesOf(await readEvents(service, notes, running.id))).toEqual([
    'created',
    'cancel_requested',
    'cancelled',
  ]);
  await expect(service.cancel(notes, running.id, request)).rejects.toMatchObject({
    code: 'RESPONSE_TERMINAL',
  });
  expect(owner.started).toHaveLength(1);
});

test('a session cannot reach the responses of another one', async () => {
  const { service } = startResponses();
  const { id } = await service.create(notes, question);
  const other = contextOf('other');
  const stranger = {
    ...notes,
    binding: { ...notes.binding, principal: { type: 'user', id: 'eve' } },
  };
  for (const context of [other, stranger]) {
    expect(() => service.stream(context, id)).toThrow('Agent Response was not found');
    await expect(service.cancel(context, id, { clientRequestId: 'x' })).rejects.toThrow(
      'not found',
    );
  }
  expect(service.listAppSession(other).data).toEqual([]);
});

test('a run that cannot start or reports nonsense fails its response, and the next one runs', async () => {
  const failures = [new Error('No model')];
  const { service, owner } = startResponses(undefined, new TestOwner(() => failures.shift()));
  const failed = await service.create(notes, question);
  const second = await service.create(notes, { ...question, clientRequestId: 'two' });
  const third = await service.create(notes, { ...question, clientRequestId: 'three' });
  const [last] = (await readEvents(service, notes, failed.id)).slice(-1);
  expect(last!.payload).toEqual({ error: { code: 'INTERNAL_ERROR', message: 'No model' } });
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));
  owner.latest.report('run.interaction.required', { interaction: { id: '' } });
  expect(typesOf(await readEvents(service, notes, second.id)).at(-1)).toBe('failed');
  await vi.waitFor(() => expect(owner.started.at(-1)!.ownerRunId).toBe(third.id));
});

test('the responses of a worker end with it, and those that wait still run', async () => {
  const { service, owner } = startResponses();
  const lost = await service.create(notes, question);
  const waiting = await service.create(notes, { ...question, clientRequestId: 'two' });
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));
  await service.invalidateBinding(contextOf('notes', 2).binding);
  expect(service.retrieve(notes, lost.id).completedAt).toBeUndefined();
  await service.invalidateBinding(notes.binding);
  expect(service.retrieve(notes, lost.id)).toMatchObject({
    status: 'incomplete',
    incompleteDetails: { reason: 'runtime_restart' },
  });
  await vi.waitFor(() => expect(owner.started.at(-1)!.ownerRunId).toBe(waiting.id));
});

test('everything that waits for a response ends with the service', async () => {
  const { service } = startResponses();
  const { id } = await service.create(notes, question);
  await vi.waitFor(() => expect(service.retrieve(notes, id).status).toBe('in_progress'));
  const reading = readEvents(service, notes, id);
  const answering = service.respond(notes, id, {
    interactionId: 'x',
    clientResponseId: 'x',
    response: { type: 'confirm', value: true },
  });
  const outcomes = Promise.allSettled([reading, answering]);
  await service.dispose();
  await service.dispose();
  for (const outcome of await outcomes) {
    expect(outcome).toMatchObject({ reason: { code: 'RUNTIME_UNAVAILABLE' } });
  }
  await expect(service.create(notes, question)).rejects.toMatchObject({
    code: 'RUNTIME_UNAVAILABLE',
  });
  expect(() => service.retrieve(notes, id)).toThrow('unavailable');
});

test('an application reads the answer to what the user has asked, but only the user can stop it', async () => {
  const { service, owner } = startResponses();
  const turn = new RunningTurn({
    chatId: 'chat',
    subChatId: 'sub-notes',
    identityScope: testIdentityScope(),
  });
  const say = (text: string) =>
    service.followUser(notes, { turn, cwd: '/', messageId: text, input: [textInput(text)] });
  const changed: string[] = [];
  service.onChanged(({ appSessionId }) => changed.push(appSessionId));
  say('Shorten it');
  say('And in German');
  const { hostTurnId: id } = turn;
  await vi.waitFor(() =>
    expect(service.retrieve(notes, id).input).toEqual([
      textInput('Shorten it'),
      textInput('And in German'),
    ]),
  );
  const stop = { clientRequestId: 'stop' };
  await expect(service.cancel(notes, id, stop)).rejects.toMatchObject({
    code: 'PERMISSION_DENIED',
  });
  const answer = { type: 'text', value: 'Yes' };
  const reply = { clientResponseId: 'reply', interactionId: 'question', response: answer };
  await expect(service.respond(notes, id, reply)).rejects.toMatchObject({
    code: 'INTERACTION_NOT_RESPONDABLE',
  });
  // The end of the worker ends only what that has asked for.
  await service.invalidateBinding(notes.binding);
  owner.runs.get(id)!.answer('Kurz');
  const events = await readEvents(service, notes, id);
  expect(typesOf(events)).toEqual([
    'created',
    'input_submitted',
    'input_submitted',
    'output_text.done',
    'completed',
  ]);
  expect(changed).toEqual(['notes', 'notes']);
});
