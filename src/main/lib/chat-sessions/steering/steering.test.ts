import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';

/** A turn that runs until the returned function is called. */
async function beginLongTurn(chat: TestChat): Promise<() => void> {
  const [started, end] = ['started', 'end'].map((name) => path.join(chat.directory, name));
  const command = `touch ${started}; until test -e ${end}; do sleep 0.02; done`;
  chat.account.backend.models.arrange([
    { text: 'Wait.', toolCalls: [{ name: 'Bash', input: { command } }] },
    { text: 'Gern.' },
    { text: 'Two.' },
    { text: 'Three.' },
    { text: 'Four.' },
  ]);
  await chat.submit('First');
  await eventually(() => existsSync(started!)).toBe(true);
  return () => writeFileSync(end!, '');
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
