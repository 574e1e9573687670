import { AsyncLocalStorage } from 'node:async_hooks';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { isRecord, parseJson } from '#shared/json.ts';

interface DirectoryPreparation {
  /** Resolves when the preparation has ended, in whatever way. */
  settled: Promise<unknown>;
}

const maxInFlight = 64;
const current = new AsyncLocalStorage<DirectoryPreparation>();

/** Runs work whose tool listings prepare the next turn. They go on when their first reader gives up. */
export function runDirectoryPreparation<Result>(work: () => Promise<Result>): Promise<Result> {
  let settle = (): void => {};
  const settled = new Promise<void>((resolve) => (settle = resolve));
  return current.run({ settled }, work).finally(settle);
}

export function isPreparingDirectory(): boolean {
  return current.getStore() !== undefined;
}

/**
 * Returns a fetch that bounds the listings of preparations, and that does not tell the server when one of them is
 * cancelled, so that the next reader finds a finished directory.
 */
export function wrapDirectoryPreparationTransport(transportFetch: NetworkFetch): NetworkFetch {
  const inFlight = new Set<unknown>();
  return async (input, init) => {
    const message = typeof init?.body === 'string' ? parseJson(init.body) : undefined;
    if (!isRecord(message)) return transportFetch(input, init);
    const { id, method, params } = message;
    if (method === 'notifications/cancelled' && isRecord(params)) {
      if (inFlight.delete(params.requestId)) return new Response(null, { status: 202 });
    }
    const preparation = current.getStore();
    if (preparation && method === 'tools/list' && id !== undefined) {
      if (inFlight.size >= maxInFlight && !inFlight.has(id)) {
        const error = { code: -32_000, message: 'Discovery preparation capacity unavailable' };
        return Response.json({ jsonrpc: '2.0', id, error });
      }
      inFlight.add(id);
      void preparation.settled.then(() => inFlight.delete(id));
    }
    return transportFetch(input, init);
  };
}
