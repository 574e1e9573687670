import { expect, it, onTestFinished, vi } from 'vitest';
import { followQrFlow } from './qr-flow.ts';

type Answer = 'waiting' | 'scanned' | 'confirmed' | 'expired';

/** Runs a flow whose platform gives these answers, and returns the states with their codes. */
async function run(answers: (Answer | Error)[], { renewals = 0, lifetimeMs = 60_000 } = {}) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let code = 0;
  const flow = {
    start: async () => ({ code: (code += 1), lifetimeMs }),
    async poll() {
      const answer = answers.shift();
      if (!answer || answer instanceof Error) throw answer ?? new Error('Nobody should ask');
      return { answer, pauseMs: 1000 };
    },
    finalAnswers: ['confirmed', 'expired'] as const,
    expired: 'expired' as const,
    renewals,
  };
  const steps: string[] = [];
  const follow = async (): Promise<void> => {
    for await (const step of followQrFlow<number, Answer>(flow, new AbortController().signal)) {
      steps.push(step.code ? `${step.state} ${step.code}` : step.state);
    }
  };
  const end = follow();
  await vi.runAllTimersAsync();
  await end;
  return steps;
}

it('follows the phone until it has confirmed', async () => {
  expect(await run(['scanned', 'confirmed'])).toEqual([
    'loading',
    'waiting 1',
    'scanned 1',
    'confirmed 1',
  ]);
});

it('replaces an expired code as often as it may', async () => {
  expect(await run(['expired', 'expired'], { renewals: 1 })).toEqual([
    'loading',
    'waiting 1',
    'expired 1',
    'refreshed',
    'waiting 2',
    'expired 2',
  ]);
});

it('gives up when the lifetime of the code is over', async () => {
  const steps = await run(['waiting', 'waiting', 'waiting', 'confirmed'], { lifetimeMs: 2500 });
  expect(steps.at(-1)).toBe('expired 1');
});

it('survives a moment without a network, and no more', async () => {
  const offline = new Error('offline');
  expect((await run([offline, offline, 'confirmed'])).at(-1)).toBe('confirmed 1');
  expect((await run([offline, offline, offline, 'confirmed'])).at(-1)).toBe('error');
});
