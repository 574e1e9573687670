import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import { arrangeLongTurn } from '#main/lib/chat-sessions/test/long-turn.ts';
import { createTestChat, type TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { createOwnersGuards } from '#main/lib/permissions/test/owners-guards.ts';
import { createTestPermissions } from '#main/lib/permissions/test/test-permissions.ts';
import { isAgentResponseEvent } from '#shared/apps/agents/response-events.ts';
import { NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { AgentOwner } from './agent-owner.ts';
import type { OwnerCommand, ReliableRunEvent } from './agent-run.ts';
import { textInput } from './run-input.ts';

/** Creates a conversation whose questions the application can answer. */
async function createOwnedChat() {
  const guards = createTestPermissions('full_access');
  const chat = await createTestChat({
    agentOptions: (session) => createOwnersGuards(session, guards),
  });
  return { ...chat, guards, owner: createOwner(chat, guards) };
}

function createOwner(
  chat: TestChat,
  { interactions, approvals }: ReturnType<typeof createTestPermissions>,
): AgentOwner {
  const { turnEvents, directory } = chat;
  const owner = new AgentOwner({
    chats: chat,
    turnEvents,
    interactions,
    approvals,
    getUploadsDirectory: async () => directory,
    log: silentLogger,
  });
  onTestFinished(() => owner.dispose());
  return owner;
}

type OwnedChat = Awaited<ReturnType<typeof createOwnedChat>>;

function createCommand(text: string, overrides: Partial<OwnerCommand> = {}): OwnerCommand {
  return {
    ownerRunId: randomUUID(),
    session: { kind: 'agentDock', sessionId: 'session', agent: { source: 'host' } },
    target: { chatId: 'chat', subChatId: 'sub-chat', cwd: '' },
    input: [textInput(text)],
    resourceHandles: [],
    executionScope: { appId: 'follow-ups' },
    ...overrides,
  };
}

/** Returns whether an application can read the event as one of its response. */
function isReadable({ ownerRunId, type, payload, occurredAt: createdAt }: ReliableRunEvent) {
  const envelope = { delivery: 'replayable', responseId: ownerRunId, sequenceNumber: 1, createdAt };
  const event = { ...envelope, type: type.replace('run.', 'response.'), payload };
  return isAgentResponseEvent(event, NUVIKWORK_RUNTIME_VERSION);
}

/** Reads the events of a run until it has ended, and acknowledges them. */
async function readRun(
  { owner }: Pick<OwnedChat, 'owner'>,
  { ownerRunId }: OwnerCommand,
): Promise<ReliableRunEvent[]> {
  const events: ReliableRunEvent[] = [];
  for await (const event of owner.reliableEvents({ ownerRunId })) {
    events.push(event);
    owner.acknowledge(event.sourceEventId);
  }
  const passedOn = events.filter(({ type }) => /text|tool|interaction/.test(type));
  expect(passedOn.filter((event) => !isReadable(event))).toEqual([]);
  return events;
}

const typesOf = (events: readonly ReliableRunEvent[]): string[] => events.map(({ type }) => type);

test('a run answers in an ordinary conversation, and reports each step once', async () => {
  const chat = await createOwnedChat();
  const { owner, asUser } = chat;
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  const command = createCommand('Draft it');
  const { ownerRunId } = command;
  const previews = owner.previewEvents({ ownerRunId });
  await asUser(() => Promise.all([owner.start(command), owner.start(command)]));
  await begun();
  expect((await previews.next()).value).toMatchObject({ payload: { itemId: 'text-1' } });
  end();
  const events = await readRun(chat, command);
  expect(events).toMatchObject([
    { type: 'run.started', ownerRevision: 1 },
    { type: 'run.input_submitted', payload: { messageId: ownerRunId, input: command.input } },
    { type: 'run.output_text.done', payload: { itemId: 'text-1', text: 'Wait.' } },
    { type: 'run.output_item.done' },
    { type: 'run.tool_call.started', payload: { item: { name: 'Bash', status: 'in_progress' } } },
    { type: 'run.tool_call.completed' },
    { type: 'run.output_text.done', payload: { text: 'Done.' } },
    {
      type: 'run.output_item.done',
      payload: {
        output: [{ id: 'text-1' }, { type: 'tool_call', status: 'completed' }, { id: 'text-2' }],
      },
    },
    { type: 'run.completed', payload: { forkCheckpoint: { messageId: chat.messages()[1]?.id } } },
  ]);
  await chat.idle();
  expect(chat.messages().map(({ id, role }) => (role === 'user' ? id : role))).toEqual([
    ownerRunId,
    'assistant',
  ]);

  // The response may have missed the end, and asks again after a restart.
  await asUser(() => owner.start(command));
  expect(typesOf(await readRun(chat, command))).toEqual(['run.output_item.done', 'run.completed']);
  expect(chat.messages()).toHaveLength(2);
});

test("an application's session works in a task with a folder and a name of its own", async () => {
  const chat = await createOwnedChat();
  const { owner, asUser } = chat;
  const { creation } = createTestLifecycle(chat);
  const conversations = new AgentExecutionConversations({
    createChat: (request) => creation.createChat(request),
  });
  const session = { appId: 'follow-ups', appSessionId: 'session', agent: { source: 'host' } };
  const ensure = () => asUser(() => conversations.ensure({ ...session, title: 'Reminders' }));
  const target = await ensure();
  expect(readdirSync(target.cwd)).toEqual([]);
  const command = createCommand('Draft it', { target });
  chat.account.backend.models.arrange([{ text: 'Done.' }]);
  await asUser(() => owner.start(command));
  expect(typesOf(await readRun(chat, command)).at(-1)).toBe('run.completed');
  expect(await ensure()).toEqual(target);
  expect(asUser(() => getSubChatById(target.subChatId))?.name).toBe('Reminders');
});

test('the application answers the questions of its agent, one after the other', async () => {
  const chat = await createOwnedChat();
  const { owner, asUser } = chat;
  const choices = (...labels: string[]) => labels.map((label) => ({ label, description: '' }));
  const parts = choices('Greeting', 'Deadline', 'Summary');
  const questions = [
    { question: 'Which tone?', header: 'Tone', options: choices('Formal', 'Friendly') },
    { question: 'Which parts?', header: 'Parts', options: parts, multiSelect: true },
  ];
  chat.account.backend.models.arrange([
    { toolCalls: [{ name: 'AskUserQuestion', input: { questions } }] },
    { text: 'Thanks.' },
  ]);
  const command = createCommand('Draft it');
  const { ownerRunId } = command;
  await asUser(() => owner.start(command));

  const asked: { id: string; question: Record<string, unknown> }[] = [];
  const following = (async () => {
    for await (const { type, payload } of owner.reliableEvents({ ownerRunId })) {
      if (type === 'run.interaction.required') asked.push(payload.interaction as never);
    }
  })();
  const answer = (clientResponseId: string, interactionId: string, response: unknown) =>
    owner.respondToInteraction({
      ownerRunId,
      interactionId,
      clientResponseId,
      response: response as never,
    });
  await eventually(() => asked).toHaveLength(1);
  const [tone] = asked;
  expect(tone?.question).toMatchObject({
    type: 'single_select',
    prompt: 'Which tone?',
    options: [{ label: 'Formal' }, { id: `${tone?.id}:option:1`, label: 'Friendly' }],
  });
  const friendly = { type: 'single_select', optionId: `${tone!.id}:option:1` };
  expect(await answer('0', 'other', friendly)).toEqual({ disposition: 'not_respondable' });
  const text = { type: 'text', value: 'Nora' };
  expect(await answer('0', tone!.id, text)).toEqual({ disposition: 'type_mismatch' });
  const accepted = await answer('1', tone!.id, friendly);
  expect(accepted).toEqual({ disposition: 'accepted', barrierSourceEventId: expect.any(String) });
  expect(await answer('1', tone!.id, friendly)).toEqual({
    ...accepted,
    disposition: 'already_accepted',
  });
  expect(await answer('1', tone!.id, text)).toEqual({ disposition: 'conflict' });
  await eventually(() => asked).toHaveLength(2);
  const { id } = asked[1]!;
  const both = { type: 'multi_select', optionIds: [`${id}:option:1`, `${id}:option:0`] };
  expect(await answer('2', id, both)).toMatchObject({ disposition: 'accepted' });

  await following;
  expect(chat.lastModelRequest()).toMatch(/Friendly.*Deadline, Greeting/);
  expect(typesOf(await readRun(chat, command)).filter((type) => /interaction/.test(type))).toEqual([
    'run.interaction.required',
    'run.interaction.resolved',
    'run.interaction.required',
    'run.interaction.resolved',
  ]);
});

test('only the user decides what the agent of an application may do', async () => {
  const chat = await createOwnedChat();
  const { owner, asUser, guards } = chat;
  guards.setMode('request_approval');
  const calls = [{ name: 'Bash', input: { command: 'touch made' } }];
  chat.account.backend.models.arrange([{ toolCalls: calls }, { text: 'Made.' }]);
  const command = createCommand('Make it');
  const { ownerRunId } = command;
  await asUser(() => owner.start(command));
  await eventually(guards.pending).toHaveLength(1);
  const { interactionKey: interactionId } = guards.pending()[0]!;
  const response = { type: 'confirm', value: true } as const;
  const answer = { ownerRunId, interactionId, clientResponseId: '1', response };
  expect(await owner.respondToInteraction(answer)).toEqual({ disposition: 'not_respondable' });
  await guards.answer();
  const events = await readRun(chat, command);
  expect(events.filter(({ type }) => type.includes('interaction'))).toMatchObject([
    {
      payload: {
        interaction: {
          id: interactionId,
          type: 'permission',
          respondableBy: 'host',
          permission: { toolName: 'Bash', description: expect.any(String) },
        },
      },
    },
    { type: 'run.interaction.resolved', payload: { interactionId } },
  ]);
  expect(events.at(-1)?.type).toBe('run.completed');
});

test('a message joins the running turn, or leaves the conversation with it', async () => {
  const chat = await createOwnedChat();
  const { owner, asUser } = chat;
  const { begun, end } = arrangeLongTurn(chat, ['Gern.']);
  const command = createCommand('Draft it');
  const { ownerRunId } = command;
  const steer = (clientRequestId: string, text: string) =>
    asUser(() => owner.requestSteer({ ownerRunId, clientRequestId, text }));
  expect(await steer('0', 'Too early')).toEqual({ disposition: 'not_running' });
  await asUser(() => owner.start(command));
  await begun();
  const steered = [steer('1', 'In German'), steer('1', 'In German')];
  expect(await steer('1', 'In French')).toEqual({ disposition: 'conflict' });
  await eventually(() => asUser(() => chat.queue.getQueueState('sub-chat').items)).toMatchObject([
    { state: 'steering' },
  ]);
  end();
  expect(await Promise.all(steered)).toEqual([
    { disposition: 'accepted' },
    { disposition: 'accepted' },
  ]);
  const told = (await readRun(chat, command)).findLast(
    ({ type }) => type === 'run.input_submitted',
  );
  expect(told?.payload).toMatchObject({ input: [textInput('Draft it'), textInput('In German')] });

  const next = createCommand('Again');
  chat.account.backend.models.arrange([{ text: ['One', 'two'], end: 'hang' }]);
  await asUser(() => owner.start(next));
  await eventually(() => chat.sessions.getRunningTurn('sub-chat')?.steerReady).toBe(true);
  const late = asUser(() =>
    owner.requestSteer({ ownerRunId: next.ownerRunId, clientRequestId: '2', text: 'Too late' }),
  );
  await eventually(() => asUser(() => chat.queue.getQueueState('sub-chat').items)).toHaveLength(1);
  const cancel = () =>
    owner.requestCancel({ ownerRunId: next.ownerRunId, clientRequestId: 'cancel' });
  const cancelled = await asUser(cancel);
  expect(cancelled).toMatchObject({ disposition: 'accepted' });
  expect(await cancel()).toEqual({ ...cancelled, disposition: 'already_accepted' });
  expect(await late).toEqual({ disposition: 'not_running' });
  expect((await readRun(chat, next)).at(-1)).toMatchObject({
    type: 'run.cancelled',
    payload: { byUser: false },
  });
  await chat.idle();
  expect(asUser(() => chat.queue.getQueueState('sub-chat').items)).toEqual([]);
  expect(JSON.stringify(chat.messages())).not.toContain('Too late');

  const last = createCommand('Once more');
  chat.account.backend.models.arrange([{ text: ['One', 'two'], end: 'hang' }]);
  await asUser(() => owner.start(last));
  await eventually(() => chat.sessions.isTaskRunning('sub-chat')).toBe(true);
  await asUser(() => chat.sessions.stopByUser('sub-chat'));
  expect((await readRun(chat, last)).at(-1)).toMatchObject({
    type: 'run.cancelled',
    payload: { byUser: true },
  });
});

test("a run waits behind the user's message, which it can neither steer nor stop", async () => {
  const chat = await createOwnedChat();
  const { owner, asUser } = chat;
  const { begun, end } = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Mine');
  await begun();
  const command = createCommand('Draft it');
  const { ownerRunId } = command;
  await asUser(() => owner.start(command));
  const steer = { ownerRunId, clientRequestId: '1', text: 'Stop that' };
  expect(await asUser(() => owner.requestSteer(steer))).toEqual({ disposition: 'not_running' });
  await asUser(() => owner.requestCancel({ ownerRunId, clientRequestId: '2' }));
  expect(typesOf(await readRun(chat, command))).toEqual(['run.cancel_requested', 'run.cancelled']);
  expect(chat.sessions.isTaskRunning('sub-chat')).toBe(true);
  end();
  await chat.idle();
  expect(chat.messages()).toHaveLength(2);
  expect(chat.messages()[1]?.metadata.taskStatus).toBe('completed');
});

test('a run that cannot start fails once, and nothing of it stays behind', async () => {
  const chat = await createOwnedChat();
  const { owner, asUser } = chat;
  const unregister = chat.extensions.policies.register(() =>
    Promise.reject(new Error('No policy')),
  );
  const command = createCommand('Draft it');
  await asUser(() => owner.start(command));
  expect(typesOf(await readRun(chat, command))).toContain('run.failed');
  expect(asUser(() => chat.queue.getQueueState('sub-chat').items)).toEqual([]);
  unregister();

  const assertActive = (): void => {
    throw new Error('The application has stopped');
  };
  const revoked = createCommand('Draft it', { executionLease: { assertActive } });
  await expect(asUser(() => owner.start(revoked))).rejects.toThrow('has stopped');
  const report = () => owner.recordActivationFailure(revoked.ownerRunId, 'It has stopped');
  expect(report()).toEqual(report());
  expect(await readRun(chat, revoked)).toMatchObject([
    { type: 'run.failed', ownerRevision: 1, payload: { error: { message: 'It has stopped' } } },
  ]);
});

test('after a crash, each run reports how it ended, and none is repeated', async () => {
  const before = await createOwnedChat();
  const ended = createCommand('First');
  before.account.backend.models.arrange([{ text: 'One.' }]);
  await before.asUser(() => before.owner.start(ended));
  await before.idle();
  const cut = createCommand('Second');
  const { begun } = arrangeLongTurn(before, []);
  await before.asUser(() => before.owner.start(cut));
  await begun();

  const after = await before.crash();
  const owner = createOwner(after, before.guards);
  const chat = { ...before, ...after, owner };
  onTestFinished(chat.start(chat.account.manager));
  const inspect = ({ ownerRunId }: OwnerCommand) => chat.asUser(() => owner.inspectRun(ownerRunId));
  expect(inspect(createCommand('Never started'))).toBeUndefined();
  expect(inspect(ended)).toEqual({ isEnded: true });
  expect(await readRun(chat, ended)).toMatchObject([
    { payload: { output: [{ content: [{ text: 'One.' }] }] } },
    { type: 'run.completed' },
  ]);
  await chat.asUser(() => owner.start(cut));
  expect((await readRun(chat, cut)).at(-1)).toMatchObject({
    type: 'run.incomplete',
    payload: { reason: 'runtime_restart' },
  });
  expect(chat.messages().filter(({ role }) => role === 'user')).toHaveLength(2);
});
