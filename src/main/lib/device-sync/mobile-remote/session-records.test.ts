import { setImmediate } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { silentLogger } from '#shared/logger.ts';
import type { SdkSession } from '../session-sdk/api.ts';
import { publishSessionRecords } from './session-records.ts';

test('phones learn a change although the gateway has refused it at first', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const sessions = [{ sessionId: 'task', title: 'Before' }] as SdkSession[];
  const published: unknown[] = [];
  let isRefused = false;
  const stop = publishSessionRecords({
    host: { listSessions: async () => ({ sessions }), readSessions: () => sessions },
    gateway: {
      onGatewayEvent: () => () => {},
      isGatewayConnected: () => true,
      publishSessionRecords: async ({ records }) => {
        if (isRefused) throw new Error('busy');
        published.push(records?.map(({ title }) => title));
      },
    },
    runtimeId: 'desk',
    runInScope: (work) => work(),
    log: silentLogger,
  });
  onTestFinished(stop);
  const pass = async (ms: number): Promise<void> => {
    await vi.advanceTimersByTimeAsync(ms);
    await setImmediate();
    await setImmediate();
  };
  await pass(0);
  isRefused = true;
  sessions[0] = { ...sessions[0]!, title: 'After' };
  notifyManagedConversationChanged('task', 'updated');
  await pass(1000);
  expect(published).toEqual([['Before']]);
  isRefused = false;
  await pass(60_000);
  expect(published).toEqual([['Before'], ['After']]);
});
