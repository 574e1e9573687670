import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ConnectorPreferences } from '#shared/mcp/connector.ts';
import type { ConnectorDocument } from './connector-document.ts';
import type { IdentityConnectorConfigStore } from './connector-store.ts';

export type McpConfigOperation = ReturnType<typeof bindMcpConfigOperation>;

/** Binds the store to the identity of the running operation, so that a later write cannot reach another one. */
export function bindMcpConfigOperation(store: IdentityConnectorConfigStore) {
  const scope = requireChatIdentityScope();
  const assertCurrent = (): void => assertLocalIdentityScope(scope);
  return {
    assertCurrent,
    snapshot: () => store.snapshot(scope),
    builtinParameters: (builtinId: string): Record<string, string> =>
      store
        .list(scope)
        .find(
          ({ source, name, config }) =>
            source === 'builtin_connector' && (config._builtinId ?? name) === builtinId,
        )?.config._parameters ?? {},
    mutate: <Result>(change: (document: ConnectorDocument) => Promise<Result>) =>
      store.mutate(scope, change),
    mutateSync: <Result>(change: (document: ConnectorDocument) => Result) =>
      store.mutateSync(scope, change),
    batch: <Result>(work: () => Result) => store.batchSync(scope, work),
    preference: <Key extends keyof ConnectorPreferences>(key: Key) => store.preference(scope, key),
    setPreference: <Key extends keyof ConnectorPreferences>(
      key: Key,
      value: ConnectorPreferences[Key],
    ) => store.setPreference(scope, key, value),
  };
}
