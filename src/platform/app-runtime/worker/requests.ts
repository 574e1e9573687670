export type Call = (capability: string, operation: string, payload: unknown) => Promise<unknown>;

/** Returns a function for each operation of a capability, which sends its argument to the host. */
export function createRequests<Operation extends string>(
  call: Call,
  capability: string,
  operations: readonly Operation[],
): Readonly<Record<Operation, (request?: object) => Promise<unknown>>> {
  const functions = operations.map((operation) => [
    operation,
    (request: object = {}) => call(capability, operation, request),
  ]);
  return Object.freeze(Object.fromEntries(functions));
}

interface Observations {
  readonly done: boolean;
  readonly notifications: readonly { readonly observation: unknown }[];
}

/** Yields the values of the remote configuration, and each again when it has changed. */
export async function* observeConfiguration(
  call: Call,
  { namespace, keys }: { readonly namespace: string; readonly keys: readonly string[] },
): AsyncGenerator<unknown, void> {
  const items = keys.map((key) => ({ listenerId: key, namespace, key }));
  const stream = await call('configuration', 'open', { emitCurrent: true, items });
  try {
    for (;;) {
      const answer = (await call('configuration', 'next', stream)) as Observations;
      for (const { observation } of answer.notifications) yield observation;
      if (answer.done) return;
    }
  } finally {
    await call('configuration', 'return', stream).catch(() => {});
  }
}

/** Yields the tasks that were started from the application, and again when they have changed. */
export async function* watchActivities(
  call: Call,
  { previews = false }: { readonly previews?: boolean },
): AsyncGenerator<unknown, void> {
  let version: string | undefined;
  for (;;) {
    const answer = await call('activities', 'watch', { previews, version });
    const { activities, version: next } = answer as { activities: unknown; version: string };
    if (next !== version) yield activities;
    version = next;
  }
}
