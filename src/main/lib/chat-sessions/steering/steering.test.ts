import { expect, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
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

test('a message that refers to a loaded skill joins the turn under the runtime name', async () => {
  const skills = [{ name: 'docx', description: 'Writes documents', file: '/skills/docx/SKILL.md' }];
  const loadPlugins = async () => ({ plugins: [{ name: 'skills', skills }], errorCount: 0 });
  const chat = await createTestChat({ agentOptions: () => ({ loadPlugins }) });
  const endCommand = await beginLongTurn(chat);
  const { queueItemId } = await chat.submit('Use it', {
    userMessageParts: [{ type: 'text', text: 'Use @[skill:host:docx]' }],
  });
  expect(await chat.asUser(() => chat.queue.steerQueuedMessage('sub-chat', queueItemId))).toBe(
    true,
  );
  endCommand();
  await chat.idle();
  expect(chat.lastModelRequest()).toContain('Use @[skill:docx]');
});
