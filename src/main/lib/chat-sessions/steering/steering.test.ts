import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestChat, type TestChat } from '../test/test-chat.ts';
import { TurnSteering } from './turn-steering.ts';

function createSteering({ sessions, runtimes }: TestChat, onJoined = vi.fn<() => void>()) {
  return new TurnSteering({
    isEnabled: () => true,
    inputs: new TurnInputRepository(),
    sessions,
    interactions: { snapshot: () => [] },
    runtimes,
    onJoined,
    log: silentLogger,
  });
}

/** A turn that runs until the returned function is called. */
async function beginLongTurn(chat: TestChat): Promise<() => void> {
  const [started, end] = ['started', 'end'].map((name) => path.join(chat.directory, name));
  const command = `touch ${started}; until test -e ${end}; do sleep 0.02; done`;
  chat.account.backend.models.arrange([
    { toolCalls: [{ name: 'Bash', input: { command } }] },
    { text: 'Steered.' },
    { text: 'Second.' },
    { text: 'Third.' },
    { text: 'Fourth.' },
  ]);
  await chat.submit('First');
  await vi.waitFor(() => expect(existsSync(started!)).toBe(true), 5000);
  return () => writeFileSync(end!, '');
}

test('messages wait in order, and one that steers joins the running turn, once', async () => {
  const chat = await createTestChat();
  const onJoined = vi.fn<() => void>();
  const steering = createSteering(chat, onJoined);
  const endCommand = await beginLongTurn(chat);
  await chat.submit('Second');
  await chat.submit('Third');
  await chat.submit('Fourth');
  const { queueItemId } = await chat.submit('In German, please');
  const steer = () => chat.asUser(() => steering.steer('sub-chat', queueItemId));
  expect(await Promise.all([steer(), steer()])).toEqual([true, false]);
  endCommand();
  await chat.idle();
  expect(onJoined).toHaveBeenCalledTimes(1);
  const words = chat
    .messages()
    .filter(({ role }) => role === 'user')
    .map(({ parts }) => parts.map((part) => part.type === 'text' && part.text).join(''));
  expect(words).toEqual(['First', 'In German, please', 'Second', 'Third', 'Fourth']);
  const steered = chat.messages().find(({ id }) => id === queueItemId);
  expect(steered?.metadata.delivery).toMatchObject({ kind: 'steer', status: 'handled' });
  const requests = chat.account.backend.rehearsal.received.filter(({ path: url }) =>
    url.endsWith('/v1/messages'),
  );
  expect(JSON.stringify(requests[1]?.body)).toContain('In German, please');
});

test('a message that the turn cannot take any more gets its own turn', async () => {
  const chat = await createTestChat();
  const steering = createSteering(chat);
  const endCommand = await beginLongTurn(chat);
  const { queueItemId } = await chat.submit('Too late');
  await chat.asUser(() => steering.steer('sub-chat', queueItemId));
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
