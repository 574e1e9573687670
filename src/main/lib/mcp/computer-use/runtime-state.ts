import type { LocalIdentityScope } from '#shared/identity.ts';

/**
 * Returns an object whose properties belong to the scope of whoever reads or writes them. Only the latest
 * scope's state is kept, so another identity starts afresh.
 */
export function createConnectorRuntimeState<State extends object>(
  factory: () => State,
  scopeOf: () => LocalIdentityScope | undefined,
): State {
  let current: { key: string; state: State } | undefined;
  const resolve = (): State => {
    const scope = scopeOf();
    const key = scope
      ? JSON.stringify([scope.identityKey, scope.activationId, scope.identityVersion])
      : 'ordinary';
    if (current?.key !== key) current = { key, state: factory() };
    return current.state;
  };
  return new Proxy({} as State, {
    get: (_target, name) => Reflect.get(resolve(), name),
    set: (_target, name, value) => Reflect.set(resolve(), name, value),
  });
}
