import { expect, test } from 'vitest';
import type { TurnOutcome } from '#main/lib/chat-sessions/turns/turn-outcomes.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { minute, TestScheduler } from '../test/test-scheduler.ts';
import { createTaskExecutor } from './task-executor.ts';

const message = 'HTTP 402: {"error":"insufficient_quota"}';

test.each<[string, object | undefined, string]>([
  ['of the model service', { errorKey: '402' }, 'You’re out of credits'],
  ['of another kind', undefined, message],
])('the run log gives the reason of a failure %s', async (_kind, descriptor, reason) => {
  const clock = new TestScheduler('2027-01-04T08:00:00Z');
  const outcome = { type: 'turn.failed', turnId: '1', error: { message, descriptor } };
  clock.execute = createTaskExecutor({
    models: { resolveRun: async () => ({ route: {} as ModelExecutionRouteV2, label: 'Model' }) },
    creation: { createChat: async () => ({}) as never },
    submitter: {
      submit: async () => ({
        inputId: '1',
        queued: false,
        outcome: Promise.resolve(outcome as TurnOutcome),
        cancel: async () => {},
      }),
    },
    applyAccess: () => () => {},
    prepareAccount: async () => {},
    log: silentLogger,
  });
  const id = await clock.create({ kind: 'at', at: '2027-01-04T08:01:00Z' });
  await clock.pass(2 * minute);
  await expect.poll(() => clock.history(id)).toEqual([`08:01 error ${reason}`]);
});
