import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { VoiceBatch } from '#shared/voice/observations.ts';
import { VoiceObserver } from './voice-observer.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('reports about once a second, with the sums of the meter, until the attempt ends', async () => {
  const batches: VoiceBatch[] = [];
  const observer = new VoiceObserver(
    {
      start: { mutate: async () => 'lease' },
      report: {
        async mutate({ batch }) {
          batches.push(batch);
          throw new Error('The main process is busy');
        },
      },
    },
    'attempt',
    'chat_input',
  );
  observer.observe('media_ready', { status: 'ok' });
  for (const maxVolume of [0.2, 0.5, 0]) {
    observer.observe('meter', { maxVolume, silenceSamples: maxVolume === 0 ? 1 : 0 });
  }
  await vi.advanceTimersByTimeAsync(1000);
  const meter = { meterSamples: 3, silenceSamples: 1, maxVolume: 0.5 };
  expect(batches.splice(0)).toEqual([
    {
      dropped: 0,
      nodes: [
        { seq: 1, kind: 'media_ready', fields: { status: 'ok' } },
        { seq: 2, kind: 'meter', fields: meter },
      ],
    },
  ]);

  for (let index = 0; index < 70; index++) observer.observe('stage_finished');
  observer.finish({ status: 'completed' });
  observer.finish({ status: 'failed' });
  observer.observe('media_failed');
  await vi.advanceTimersByTimeAsync(5000);
  expect(batches).toMatchObject([{ dropped: 7 }]);
  expect(batches[0]!.nodes).toHaveLength(64);
  expect(batches[0]!.nodes.at(-1)).toMatchObject({ seq: 73, kind: 'attempt_finished' });
});

test('an attempt that is not recorded costs nothing', async () => {
  const report = vi.fn<() => Promise<boolean>>();
  const start = { mutate: () => Promise.reject(new Error('offline')) };
  const observer = new VoiceObserver({ start, report: { mutate: report } }, 'a', 'unknown');
  observer.finish({ status: 'cancelled' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(report).not.toHaveBeenCalled();
});
