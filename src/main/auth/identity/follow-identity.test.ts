import { beforeEach, expect, it, vi } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { followIdentity, onIdentityChanged } from './follow-identity.ts';
import { getChatIdentityScope } from './scope.ts';

interface Status {
  scope?: LocalIdentityScope;
  pausedScope?: LocalIdentityScope;
}

const ann = testIdentityScope('ann');
const bob = testIdentityScope('bob');

beforeEach(() => void vi.useFakeTimers());

function createAccounts(status: Status) {
  const changed = new Emitter();
  return {
    getLocalIdentityStatus: () => status,
    onLocalIdentityStatusChanged: changed.on,
    become(next: Status): void {
      status = next;
      changed.emit();
    },
  };
}

it('tells a pause from a change of the identity', () => {
  const accounts = createAccounts({ scope: ann });
  const events: unknown[] = [];
  const record = (event: unknown): void => void events.push(event);
  const stop = onIdentityChanged(accounts, record, record);
  for (const status of [
    { pausedScope: ann },
    { pausedScope: ann },
    { scope: ann },
    { scope: ann },
    { pausedScope: ann },
    { scope: bob },
    {},
    {},
  ]) {
    accounts.become(status);
  }
  expect(events).toEqual([true, false, true, bob, undefined]);
  stop();
  accounts.become({ scope: ann });
  expect(events).toHaveLength(5);
});

it('ends the work of one identity before it starts that of the next', async () => {
  const accounts = createAccounts({});
  const events: string[] = [];
  const stop = followIdentity({
    accounts,
    async activate({ activationId }, ending) {
      expect(getChatIdentityScope()?.activationId).toBe(activationId);
      events.push(`start ${activationId}`);
      ending.add(async () => {
        events.push('end');
        await new Promise((resolve) => setTimeout(resolve, 500));
        events.push('ended');
        throw new Error('One connection did not close');
      });
      // A start that hangs must not hold the next identity up.
      await new Promise(() => {});
    },
    log,
  });
  accounts.become({ scope: ann });
  accounts.become({ pausedScope: ann });
  accounts.become({ scope: ann });
  expect(events.splice(0)).toEqual(['start activation-ann']);
  accounts.become({ scope: testIdentityScope('eve') });
  accounts.become({ scope: bob });
  expect(events).toEqual(['end']);
  await vi.runAllTimersAsync();
  expect(events.splice(0)).toEqual(['end', 'ended', 'start activation-bob']);
  const stopped = stop();
  await vi.runAllTimersAsync();
  await stopped;
  accounts.become({ scope: ann });
  expect(events).toEqual(['end', 'ended']);
});

it('starts failed work again, but not while the identity is paused or gone', async () => {
  const accounts = createAccounts({ scope: ann });
  let attempts = 0;
  let ends = 0;
  let isBroken = true;
  const stop = followIdentity({
    accounts,
    activate(_scope, ending) {
      attempts += 1;
      ending.add(() => void (ends += 1));
      if (isBroken) throw new Error('offline');
    },
    log,
  });
  await vi.advanceTimersByTimeAsync(3500);
  expect([attempts, ends]).toEqual([3, 3]);
  accounts.become({ pausedScope: ann });
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(attempts).toBe(3);
  isBroken = false;
  accounts.become({ scope: ann });
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect([attempts, ends]).toEqual([4, 3]);

  isBroken = true;
  accounts.become({ scope: bob });
  await vi.advanceTimersByTimeAsync(0);
  accounts.become({});
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect([attempts, ends]).toEqual([5, 5]);
  await stop();
});
