import { expect, test } from 'vitest';
import type { AgentResponseEvent } from '#shared/apps/agents/response-events.ts';
import { EventStreams } from './event-streams.ts';

const never = new AbortController().signal;

async function* createEvents(count: number, end?: Promise<never>) {
  for (let sequenceNumber = 1; sequenceNumber <= count; sequenceNumber += 1) {
    yield { sequenceNumber, payload: { text: 'x'.repeat(1000) } } as unknown as AgentResponseEvent;
  }
  await end;
}

/** Reads to the end, and returns the numbers of the events in each batch. */
async function readBatches(streams: EventStreams, streamId: string): Promise<number[][]> {
  const batches: number[][] = [];
  for (;;) {
    const { events, done } = await streams.next(streamId, never);
    batches.push(events.map((event) => (event as { sequenceNumber: number }).sequenceNumber));
    if (done) return batches;
  }
}

test('a long response is replayed completely, in few batches that fit into a frame', async () => {
  const streams = new EventStreams();
  const { streamId } = streams.open('session', () => createEvents(10_000));
  const batches = await readBatches(streams, streamId);
  expect(batches.flat()).toEqual(Array.from({ length: 10_000 }, (_, index) => index + 1));
  expect(batches.length).toBeLessThan(20);
  for (const batch of batches) expect(batch.length).toBeLessThan(3000);
  await expect(streams.next(streamId, never)).rejects.toThrow('no longer active');
});

test('a failure follows the events before it, and a wait ends with the caller or the stream', async () => {
  const streams = new EventStreams();
  const failing = streams.open('session', () => createEvents(2, Promise.reject(new Error('Lost'))));
  expect((await streams.next(failing.streamId, never)).events).toHaveLength(2);
  await expect(streams.next(failing.streamId, never)).rejects.toThrow('Lost');

  async function* wait(signal: AbortSignal): AsyncGenerator<AgentResponseEvent> {
    await new Promise((resolve) => signal.addEventListener('abort', resolve));
    yield* [];
  }
  const { streamId } = streams.open('session', wait);
  const waiting = new AbortController();
  const first = streams.next(streamId, waiting.signal);
  waiting.abort();
  expect(await first).toEqual({ events: [], done: false });
  const second = streams.next(streamId, never);
  streams.dispose();
  expect(await second).toEqual({ events: [], done: true });
});

test('a worker can follow only some responses at a time', () => {
  const streams = new EventStreams();
  const open = () => streams.open('session', () => createEvents(1));
  const refuse = () =>
    streams.open('session', () => {
      throw new Error('Unknown response');
    });
  for (let count = 0; count < 32; count += 1) expect(refuse).toThrow('Unknown response');
  for (let count = 0; count < 32; count += 1) open();
  expect(open).toThrow('No more than 32');
});
