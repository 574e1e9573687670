import type { Dispose } from './disposable.ts';

/**
 * The events from now on, to be read one after another until the signal fires. It listens from the call
 * on, so a reader can first look at the present state and miss nothing.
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
