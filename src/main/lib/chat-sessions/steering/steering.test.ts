import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { eventually } from '#test/eventually.ts';
import { holdCommand } from '#test/held-command.ts';
import { arrangeLongTurn } from '../test/long-turn.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';

async function beginLongTurn(chat: TestChat): Promise<() => void> {
  const turn = arrangeLongTurn(chat, ['Gern.', 'Two.', 'Three.', 'Four.']);
  await chat.submit('First');
  await turn.begun();
  return turn.end;
}

test('messages wait in order, and one that steers joins the running turn', async () => {
  const chat = await createTestChat();
  const endCommand = await beginLongTurn(chat);
  await chat.submit('Second');
  await chat.submit('Third');
  await chat.submit('Fourth');
  chat.asUser(() => chat.queue.setFollowUpMode('sub-chat', 'steer'));
  const { queueItemId } = await chat.submit('In German, please');
  endCommand();
  await chat.idle();

  const said = chat
    .messages()
    .map(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join(''));
  expect(said.join(' ')).toBe(
    'First Wait. In German, please Gern. Second Two. Third Three. Fourth Four.',
  );
  expect(chat.messages().filter(({ id }) => id === queueItemId)).toHaveLength(1);
  expect(chat.asUser(() => chat.queue.getQueueState('sub-chat')).items).toEqual([]);

  const segments = chat.events.filter(({ channel }) => channel === 'chat:stream-segment-start');
  const answers = chat.messages().filter(({ role }) => role === 'assistant');
  expect(segments.map(({ payload }) => payload)).toMatchObject(
    answers.map(({ id: assistantMessageId }) => ({ assistantMessageId })),
  );
});

test('a message that waits can be sent into the running turn, unless it is being edited', async () => {
  const chat = await createTestChat({
    approvePrompt: async ({ prompt }) => prompt.replace('Third', '3rd'),
  });
  const { asUser, queue } = chat;
  const endCommand = await beginLongTurn(chat);
  const { queueItemId: second } = await chat.submit('Second');
  const { queueItemId: third } = await chat.submit('Third @[skill:typed]');
  const { queueItemId: skilled } = await chat.submit('Use @new-one', {
    userMessageParts: [{ type: 'text', text: '@[skill:new-one]' }],
  });
  await asUser(async () => {
    expect(await queue.steerQueuedMessage('sub-chat', skilled)).toBe(false);
    const waiting = queue.getQueueState('sub-chat').items.find(({ id }) => id === skilled);
    expect(waiting).toMatchObject({ errorCode: 'runtime_capability_unavailable' });
    await queue.removeQueuedMessage('sub-chat', skilled);
    await queue.beginQueuedMessageEdit('sub-chat', second, 'page');
    expect(await queue.steerQueuedMessage('sub-chat', second)).toBe(false);
    await queue.cancelQueuedMessageEdit('sub-chat', second);
    expect(await queue.steerQueuedMessage('sub-chat', third)).toBe(true);
    expect(await queue.steerQueuedMessage('sub-chat', third)).toBe(false);
  });
  endCommand();
  await chat.idle();
  const questions = chat.messages().filter(({ role }) => role === 'user');
  expect(questions.map(({ id }) => id).slice(1)).toEqual([third, second]);
  expect(questions[1]?.parts).toMatchObject([{ text: '3rd @[skill:typed]' }]);
  expect(await asUser(() => queue.steerQueuedMessage('sub-chat', second))).toBe(false);
});

test('a message that comes before the engine is ready joins the turn once it is', async () => {
  const chat = await createTestChat();
  chat.asUser(() => chat.queue.setFollowUpMode('sub-chat', 'steer'));
  const turn = arrangeLongTurn(chat, ['Gern.']);
  await chat.submit('First');
  expect(await chat.submit('In German, please')).toMatchObject({ queued: true });
  const readQueue = () => chat.asUser(() => chat.queue.getQueueState('sub-chat').items);
  await eventually(readQueue).toMatchObject([{ state: 'steering' }]);
  turn.end();
  await chat.idle();
  const [, , joined, answer] = chat.messages();
  expect(joined?.metadata).toMatchObject({ delivery: { kind: 'steer', status: 'handled' } });
  expect(answer?.parts).toMatchObject([{ text: 'Gern.' }]);
  const shown = chat.events.findLast(({ channel }) => channel === 'chat:steer-presentation');
  expect(shown?.payload).toMatchObject({ deliveries: [{ delivery: { status: 'handled' } }] });
});

test('a message that the turn cannot take any more gets its own turn', async () => {
  const chat = await createTestChat();
  const endCommand = await beginLongTurn(chat);
  chat.asUser(() => chat.queue.setFollowUpMode('sub-chat', 'steer'));
  const { queueItemId } = await chat.submit('Too late');
  const stopped = chat.asUser(() => chat.sessions.stopByUser('sub-chat'));
  endCommand();
  await stopped;
  const { items, paused } = chat.asUser(() => chat.queue.getQueueState('sub-chat'));
  expect(paused).toBe(true);
  expect(items).toMatchObject([{ id: queueItemId, state: 'queued' }]);
  await chat.asUser(() => chat.queue.resumeQueue('sub-chat'));
  await chat.idle();
  expect(chat.messages().filter(({ id }) => id === queueItemId)).toHaveLength(1);
});

test('a message that refers to a loaded skill joins the turn under the runtime name, with its hints', async () => {
  const skills = [{ name: 'docx', description: 'Writes documents', file: '/skills/docx/SKILL.md' }];
  const loadPlugins = async () => ({ plugins: [{ name: 'skills', skills }], errorCount: 0 });
  const chat = await createTestChat({ agentOptions: () => ({ loadPlugins }) });
  chat.extensions.mentionHooks.register(async ({ parts }) => ({
    reminderText: `Hint for: ${getUserMessageText(parts)}`,
  }));
  const endCommand = await beginLongTurn(chat);
  const { queueItemId } = await chat.submit('Use it', {
    userMessageParts: [{ type: 'text', text: 'Use @[skill:host:docx]' }],
  });
  expect(await chat.asUser(() => chat.queue.steerQueuedMessage('sub-chat', queueItemId))).toBe(
    true,
  );
  endCommand();
  await chat.idle();
  expect(chat.lastModelRequest()).toContain('Hint for: Use @[skill:docx]');
  expect(chat.lastModelRequest()).toContain('Hint for: First');
});

function readTranscript({ directory }: TestChat): string {
  const config = path.join(directory, 'config');
  const files = readdirSync(config, { recursive: true, encoding: 'utf8' });
  return files
    .filter((file) => file.endsWith('.jsonl'))
    .map((file) => readFileSync(path.join(config, file), 'utf8'))
    .join('');
}

/** Returns what stands in the history. */
const listMessages = (chat: TestChat): string[] =>
  chat.messages().map(({ role, parts }) => `${role}: ${getUserMessageText(parts)}`);

test('a message that the agent has taken when the user stops it stays in the history', async () => {
  const chat = await createTestChat();
  const { asUser, queue, sessions } = chat;
  asUser(() => queue.setFollowUpMode('sub-chat', 'steer'));
  const turn = arrangeLongTurn(chat, ['A joke.', 'Sent.']);
  await chat.submit('Look at the orders');
  await turn.begun();
  await chat.submit('Send Ms Meyer the invoice');
  let stopping: Promise<boolean> | undefined;
  chat.turnEvents.subscribe((_subChatId, event) => {
    if (event.type === 'tool.completed') stopping ??= asUser(() => sessions.stopByUser('sub-chat'));
  });
  turn.end();
  await eventually(() => stopping !== undefined).toBe(true);
  await stopping;
  expect(asUser(() => queue.getQueueState('sub-chat').items)).toEqual([]);
  expect(listMessages(chat).slice(2)).toEqual(['user: Send Ms Meyer the invoice', 'assistant: ']);
  await chat.submit('Tell me a joke');
  await chat.idle();
  expect(chat.lastModelRequest().match(/Ms Meyer/g)).toHaveLength(1);
});

test('a message that joins a turn while the sign-in has expired is carried out once', async () => {
  const chat = await createTestChat();
  const { manager, signInAs } = chat.account;
  const stop = chat.start(manager);
  chat.asUser(() => chat.queue.setFollowUpMode('sub-chat', 'steer'));
  const turn = arrangeLongTurn(chat, ['Sent.', 'You are welcome.', 'Sent again.']);
  await chat.submit('Look at the orders');
  await turn.begun();
  await chat.submit('Send Ms Meyer the invoice');
  await manager.logout('unauthorized');
  turn.end();
  await eventually(() => readTranscript(chat)).toContain('tool_result');
  await signInAs('local');
  await chat.idle();

  chat.asUser(() => chat.queue.getQueueState('sub-chat'));
  await chat.submit('Thanks');
  await chat.idle();
  expect(listMessages(chat)).toEqual([
    'user: Look at the orders',
    'assistant: Wait.',
    'user: Send Ms Meyer the invoice',
    'assistant: Sent.',
    'user: Thanks',
    'assistant: You are welcome.',
  ]);
  await stop();
});

test('a message that is written while an approval is open joins the turn, before later ones', async () => {
  const chat = await createTestChat();
  const { asUser, queue, interactions } = chat;
  const stop = chat.start(chat.account.manager);
  asUser(() => queue.setFollowUpMode('sub-chat', 'steer'));
  const turn = arrangeLongTurn(chat, ['Understood.', 'Too late.']);
  await chat.submit('Send the offers');
  await turn.begun();
  const surfaceDetails = { title: 'Run a command', subject: 'ls' };
  const approval = { subChatId: 'sub-chat', toolName: 'Bash', toolInput: {}, surfaceDetails };
  const interactionId = asUser(() =>
    interactions.register({ ...approval, kind: 'permission' }, () => {}),
  );
  expect(await chat.submit('Not to Ms Meyer')).toMatchObject({ queued: true });
  asUser(() => interactions.respond({ interactionId, approved: true }));
  await chat.submit('And use the new letterhead');
  turn.end();
  await chat.idle();
  expect(listMessages(chat).filter((line) => line.startsWith('user'))).toEqual([
    'user: Send the offers',
    'user: Not to Ms Meyer',
    'user: And use the new letterhead',
  ]);
  expect(listMessages(chat)).toContain('assistant: Understood.');
  expect(listMessages(chat)).not.toContain('assistant: Too late.');
  await stop();
});

test('what the user adds to a question reaches the agent after it, while the agent still reacts to a command', async () => {
  const chat = await createTestChat();
  const { asUser, queue, sessions } = chat;
  const build = holdCommand();
  const reaction = holdCommand();
  let leave = (): void => {};
  const left = new Promise<void>((resolve) => (leave = resolve));
  // Ending a turn takes a moment, for example because a connector is released.
  const unregister = chat.extensions.scopes.register(() => () => left);
  const bash = (command: string, more = {}) => ({ name: 'Bash', input: { command, ...more } });
  chat.account.backend.models.arrange([
    { toolCalls: [bash(build.command, { run_in_background: true })] },
    { text: 'It builds.' },
    { text: 'Built. I test it.', toolCalls: [bash(reaction.command)] },
    { text: 'Fine.' },
    { text: 'Written.' },
  ]);
  await chat.submit('Build it');
  await build.begun();
  await eventually(() => JSON.stringify(chat.events)).toContain('chat:stream-complete');
  const { queueItemId } = await chat.submit('Write the letter');
  build.end();
  await reaction.begun();
  unregister();
  leave();
  await eventually(() => {
    const turn = sessions.getRunningTurn('sub-chat');
    return turn?.inputIds.has(queueItemId) && turn.steerReady;
  }).toBe(true);
  asUser(() => queue.setFollowUpMode('sub-chat', 'steer'));
  await chat.submit('In German, please');
  reaction.end();
  await chat.idle();
  expect(chat.lastModelRequest()).toMatch(/Write the letter.*In German/);
});
