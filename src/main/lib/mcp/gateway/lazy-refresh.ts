import type { PoolClient } from '../servers/pool-client.ts';
import { isApplication } from './session-catalog.ts';

interface LazyRefresh {
  /** Resolves when the connectors whose tools are always listed have been read. */
  direct: Promise<void>;
  /** Resolves when all have been read. */
  complete: Promise<void>;
  deferredCount: number;
}

interface Options {
  /** Reads the tool lists of these clients again. */
  refresh: (clients: readonly PoolClient[]) => Promise<void>;
  /** Called once all lists have been read. */
  finish: () => void;
  /** Refreshes even if no client can wait. */
  force?: boolean;
}

/** Reads all tool lists, and tells when those that cannot wait are ready. Returns undefined if none can wait. */
export function refreshForLazyToolList(
  clients: readonly PoolClient[],
  { refresh, finish, force = false }: Options,
): LazyRefresh | undefined {
  const candidates = clients.filter(isCandidate);
  const eagerPrefixes = candidates.filter((client) => client.lazyLoadable === false).map(prefixOf);
  const deferred = candidates.filter((client) => canWait(client, eagerPrefixes));
  if (deferred.length === 0 && !force) return undefined;
  const direct = refresh(candidates.filter((client) => !deferred.includes(client)));
  const complete = Promise.all([direct, refresh(deferred)]).then(finish);
  // Callers may wait for the first part only.
  complete.catch(() => {});
  return { direct, complete, deferredCount: deferred.length };
}

function isCandidate(client: PoolClient): boolean {
  const { status, vadavorId, runtimePolicy, runtimeOwner, appRuntimeToolExposure } = client;
  return (
    status === 'connected' &&
    vadavorId === undefined &&
    runtimePolicy?.toolExposure !== 'scoped' &&
    (runtimeOwner === undefined || appRuntimeToolExposure !== 'own-sessions')
  );
}

/** Names that begin alike could stand for each other's tools, so those connectors are read together. */
function canWait(client: PoolClient, eagerPrefixes: readonly string[]): boolean {
  const prefix = prefixOf(client);
  return (
    client.lazyLoadable !== false &&
    !client.isExternal &&
    !isApplication(client) &&
    client.runtimePolicy?.configurationOwner === undefined &&
    !eagerPrefixes.some((eager) => prefix.startsWith(eager) || eager.startsWith(prefix))
  );
}

function prefixOf({ name, displayName = name }: PoolClient): string {
  return `${displayName}_`;
}
