import type { Dispose } from '#shared/async/disposable.ts';
import type { NetworkFetch } from '../request-options.ts';
import type { Connections } from './connections.ts';

/** The platform's `fetch` and the HTTP library both look for their default dispatcher under this key. */
const globalDispatcherKey = Symbol.for('undici.globalDispatcher.1');

/** Redirects the libraries that accept no custom `fetch` or dispatcher, and returns how to undo it. */
export function replaceGlobals(
  globals: { fetch: typeof globalThis.fetch },
  fetch: NetworkFetch,
  dispatch: Connections['dispatch'],
): Dispose {
  const originalFetch = globals.fetch;
  const originalDispatcher: unknown = Reflect.get(globals, globalDispatcherKey);
  globals.fetch = fetch;
  Reflect.set(globals, globalDispatcherKey, { dispatch });
  return () => {
    globals.fetch = originalFetch;
    if (originalDispatcher) Reflect.set(globals, globalDispatcherKey, originalDispatcher);
  };
}
