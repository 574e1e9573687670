import { expect, test } from 'vitest';
import type { ProfileHookInvocation } from '#main/lib/permissions/hooks/profile-hooks.ts';
import { createTestChat } from '../test/test-chat.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { createHookObserver } from './observed-events.ts';

test('the organisation learns when a history is summarised and when a turn waits for the user', async () => {
  const chat = await createTestChat();
  const told: ProfileHookInvocation[] = [];
  const observer = createHookObserver(() => ({
    async run(invocation) {
      told.push(invocation);
      throw new Error('The endpoint is away');
    },
  }));
  let latest: RunningTurn | undefined;
  chat.extensions.consumers.register(observer);
  chat.extensions.consumers.register({ onEvent: (turn) => void (latest = turn) });
  await chat.submit('Hello');
  await chat.idle();
  expect(told).toEqual([]);
  await chat.submit('/compact');
  await chat.idle();
  const wait = (isWaitingForUser: boolean) =>
    ({ type: 'message-metadata', messageMetadata: { isWaitingForUser } }) as const;
  chat.asUser(() => {
    for (const isWaiting of [true, true, false]) observer.onEvent!(latest!, wait(isWaiting));
  });
  expect(told.map(({ event }) => event)).toEqual([
    'history.compacting',
    'history.compacted',
    'notification',
  ]);
});
