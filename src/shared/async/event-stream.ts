import type { Dispose } from './disposable.ts';

/**
 * Returns the events as an async iterable that ends when the signal fires. It subscribes immediately, so a
 * reader can first read the current state without missing an event.
 */
export function eventStream<Event>(
  on: (listener: (event: Event) => void) => Dispose,
  signal?: AbortSignal,
): AsyncGenerator<Event, void> {
  const unread: Event[] = [];
  let wake = (): void => {};
  const off = on((event) => {
    unread.push(event);
    wake();
  });
  const stop = (): void => {
    off();
    wake();
  };
  if (signal?.aborted) stop();
  else signal?.addEventListener('abort', stop, { once: true });

  async function* read(): AsyncGenerator<Event, void> {
    try {
      while (!signal?.aborted) {
        if (unread.length > 0) yield unread.shift() as Event;
        else await new Promise<void>((resolve) => (wake = resolve));
      }
    } finally {
      off();
      signal?.removeEventListener('abort', stop);
    }
  }
  return read();
}
