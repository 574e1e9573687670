import { setImmediate as nextTurn } from 'node:timers/promises';
import { delay } from '#shared/async/abort.ts';

/** A server that floods us gets at most a tenth of our time. */
const throttleFactor = 9;
const throttleThresholdMs = 2;

/** Returns for how long a server has to wait after its messages took `work` milliseconds. */
export function restAfter(work: number): number {
  return work < throttleThresholdMs ? 0 : work * throttleFactor;
}

/** Reads an event stream only as fast as its messages leave time for others. Other responses stay as they are. */
export function throttleEvents(response: Response): Response {
  const type = response.headers.get('content-type') ?? '';
  if (!response.ok || !response.body || !/^text\/event-stream/i.test(type)) return response;
  const throttle = new TransformStream<Uint8Array, Uint8Array>({
    async transform(chunk, controller) {
      const startedAt = performance.now();
      controller.enqueue(chunk);
      // By then, the client has handled the messages.
      await nextTurn();
      const rest = restAfter(performance.now() - startedAt);
      if (rest > 0) await delay(rest);
    },
  });
  return new Response(response.body.pipeThrough(throttle), response);
}
