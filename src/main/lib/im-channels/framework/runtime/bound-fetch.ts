/** Returns a `fetch` whose requests also end when the signal fires. */
export function bindFetch(
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
): typeof globalThis.fetch {
  return (input, init) => {
    const own = init?.signal;
    return fetch(input, { ...init, signal: own ? AbortSignal.any([signal, own]) : signal });
  };
}
