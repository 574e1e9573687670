import { createStore } from 'jotai';
import { expect, it, onTestFinished, vi } from 'vitest';
import { testIdentityScope } from '#test/identity.ts';
import type { StartupScreenHandle } from '#shared/promotion/records.ts';
import { recoverOnboarding, resumedStartupScreenAtom } from './recovery.ts';

function createWindow(answer: () => Promise<{ state: string; screen?: StartupScreenHandle }>) {
  const store = createStore();
  const scope = testIdentityScope('ann');
  const window = { isCurrent: true, requests: 0 };
  const identity = { capture: () => ({ scope }), isCurrent: () => window.isCurrent };
  const visit = (identityKey: string, enabled = true) =>
    recoverOnboarding(
      { identityKey, userId: 'ann', enabled },
      {
        identity: identity as never,
        beginStartupScreen: () => {
          window.requests += 1;
          return answer();
        },
      },
      store,
    );
  return { store, scope, window, visit };
}

const screen = { id: 'welcome', token: 'one' };
const offer = async () => ({ state: 'continue', screen });

it('resumes the onboarding once, when the window has switched to another identity', async () => {
  const { store, scope, window, visit } = createWindow(offer);
  visit('ann');
  visit('bob', false);
  expect(window.requests).toBe(0);
  visit('cara');
  visit('cara');
  expect(window.requests).toBe(1);
  await vi.waitFor(() =>
    expect(store.get(resumedStartupScreenAtom)).toEqual({
      screen,
      bundledRollout: true,
      owner: { activationId: scope.activationId },
    }),
  );
});

it.each(['cancelled', 'late', 'for another identity', 'skip', 'failed'])(
  'drops an answer that is %s',
  async (fault) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { store, window, visit } = createWindow(async () => {
      if (fault === 'failed') throw new Error('offline');
      return fault === 'skip' ? { state: 'skip', screen } : offer();
    });
    visit('ann');
    const cancel = visit('bob');
    if (fault === 'cancelled') cancel();
    if (fault === 'late') vi.setSystemTime(Date.now() + 3001);
    if (fault === 'for another identity') window.isCurrent = false;
    await vi.advanceTimersByTimeAsync(0);
    expect(store.get(resumedStartupScreenAtom)).toBeUndefined();
  },
);
