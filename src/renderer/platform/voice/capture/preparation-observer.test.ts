import { expect, it } from 'vitest';
import { PreparationObserver } from './preparation-observer.ts';
import type { PreparationEvent } from './types.ts';

function observe(context?: Partial<AudioContext>) {
  const events: PreparationEvent[] = [];
  const observer = new PreparationObserver(
    () => (event) => {
      events.push(event);
      throw new Error('The observer of the observer fails');
    },
    () => context as AudioContext | undefined,
  );
  return { observer, events };
}

it('reports each step in fixed names, up to the first failure', async () => {
  const { observer, events } = observe({ state: 'running', sampleRate: 48_000 });
  expect(observer.sync('context_create', () => 7)).toBe(7);
  const refusal = new DOMException('Anna’s headset', 'NotAllowedError');
  await expect(observer.promise('media_request', () => Promise.reject(refusal))).rejects.toBe(
    refusal,
  );
  observer.fail('format_wait', new Error('It follows from the first failure'));
  observer.cancel();
  expect(events).toMatchObject([
    { seq: 0, stage: 'context_create', status: 'started', contextSampleRateHz: 48_000 },
    { seq: 1, stage: 'context_create', status: 'ok', contextState: 'running' },
    { seq: 2, stage: 'media_request', status: 'started' },
    { seq: 3, stage: 'media_request', status: 'failed', errorName: 'NotAllowedError' },
  ]);
  expect(events).toHaveLength(4);
  expect(events[0]).not.toHaveProperty('durationMs');
  expect(events[3]).toMatchObject({ code: 'SDK_RECORDER_ERROR', durationMs: expect.any(Number) });
  expect(JSON.stringify(events)).not.toContain('Anna');
});

it('falls silent after 64 events, and survives a context that cannot be read', () => {
  const { observer, events } = observe({
    get state(): AudioContextState {
      throw new Error('The context is gone');
    },
  });
  for (let count = 0; count < 70; count += 1) observer.progress('worker_modules', 'started');
  expect(events).toHaveLength(64);
  expect(events.at(-1)).not.toHaveProperty('contextState');
});
