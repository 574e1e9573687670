import { expect, it } from 'vitest';
import { CaptureQueue } from './capture-queue.ts';
import type { CaptureBlock } from './types.ts';

const rate = 16_000;
const block = (sequence: number, frames = 320): CaptureBlock => ({
  sequence,
  frames,
  channels: [new Float32Array(new ArrayBuffer(1280), 0, frames)],
});
const fill = (queue: CaptureQueue, ...sequences: number[]): CaptureQueue => {
  for (const sequence of sequences) queue.offer(block(sequence));
  return queue;
};
const barrier = (lastSequence: number, sourceFrames: number) => ({
  lastSequence,
  sourceRateHz: rate,
  sourceFrames,
});

it('hands out blocks in order, one batch at a time, up to the barrier', () => {
  const queue = fill(new CaptureQueue(rate, 1), 1, 0, 3);
  expect(queue.takeBatch()?.map(({ sequence }) => sequence)).toEqual([0, 1]);
  expect(queue.takeBatch()).toBeUndefined();
  expect(() => queue.complete(1)).toThrow('SDK_RECORDER_ERROR');
  queue.complete(0);
  queue.complete(1);
  expect(queue.take()).toBeUndefined();
  queue.offer(block(2));
  queue.barrier(barrier(3, 4 * 320));
  expect(() => queue.offer(block(4))).toThrow('SDK_RECORDER_ERROR');
  for (const { sequence } of queue.takeBatch()!) queue.complete(sequence);
  expect(queue.finished).toBe(true);
});

it('refuses blocks out of order, and barriers that do not fit', () => {
  for (const sequence of [0, 150, -1, 0.5]) {
    expect(() => fill(new CaptureQueue(rate, 1), 0, sequence)).toThrow('SDK_RECORDER_ERROR');
  }
  for (const wrong of [
    barrier(-1, 10),
    barrier(0, 0),
    barrier(150, 10),
    { ...barrier(1, 640), sourceRateHz: 8000 },
  ]) {
    expect(() => fill(new CaptureQueue(rate, 1)).barrier(wrong)).toThrow('SDK_RECORDER_ERROR');
  }
  expect(() => fill(new CaptureQueue(rate, 1), 0, 1).barrier(barrier(0, 320))).toThrow(
    'SDK_RECORDER_ERROR',
  );
  const short = fill(new CaptureQueue(rate, 1), 0);
  short.barrier(barrier(0, 321));
  short.take();
  short.complete(0);
  expect(() => short.finished).toThrow('SDK_RECORDER_ERROR');
});

it('counts the copies that encoding makes', () => {
  const budget = { maxAudioMs: 1000, maxBytes: 1_000_000, maxUnits: 50 };
  const single = new CaptureQueue(rate, 1, budget);
  // A short block still occupies its whole buffer, but only its frames are copied.
  single.offer(block(0, 160));
  expect(single.retained).toEqual({ audioMs: 10, copiedAudioMs: 0, bytes: 1280, units: 1 });
  single.take();
  expect(single.retained).toEqual({ audioMs: 20, copiedAudioMs: 10, bytes: 1920, units: 2 });
  const several = fill(new CaptureQueue(rate, 1, budget), 0, 1, 2);
  several.takeBatch();
  expect(several.retained).toEqual({ audioMs: 180, copiedAudioMs: 120, bytes: 11_520, units: 5 });
  expect([several.peakBytes, several.peakBlocks]).toEqual([11_520, 3]);

  const tight = fill(new CaptureQueue(rate, 1, { ...budget, maxAudioMs: 60 }), 0, 1, 2);
  expect(() => tight.takeBatch()).toThrow('SDK_BACKPRESSURE');
  expect(() => fill(new CaptureQueue(rate, 1, { ...budget, maxUnits: 2 }), 0, 1, 2)).toThrow(
    'SDK_BACKPRESSURE',
  );
});
