import type { QueryCache, QueryCacheNotifyEvent } from '@tanstack/react-query';
import type { Dispose } from '#shared/async/disposable.ts';
import { isRecord } from '#shared/json.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { isCancelled } from '../../rpc/error-classifiers.ts';

export interface ListLoadReport {
  outcome: 'success' | 'failure';
  durationMs: number;
}

type Finish = (report: ListLoadReport) => void;

/** Returns the cache key of an account's list of spaces. */
export function spaceListKey(scope: SpaceScope): readonly unknown[] {
  return ['collaboration-space', 'server', scope, 'list'];
}

/** Reports how long each load of the account's list of spaces takes, until disposed. */
export function observeSpaceListLoadTimings(
  cache: QueryCache,
  scope: SpaceScope,
  startTimer: () => Finish,
  now: () => number = () => performance.now(),
): Dispose {
  const running = new Map<string, { startedAt: number; finish: Finish }>();

  const end = (hash: string, outcome: ListLoadReport['outcome']): void => {
    const timing = running.get(hash);
    if (!timing) return;
    running.delete(hash);
    timing.finish({ outcome, durationMs: Math.max(0, now() - timing.startedAt) });
  };

  const hear = (event: QueryCacheNotifyEvent): void => {
    const { queryHash: hash, queryKey, state } = event.query;
    if (event.type === 'removed') running.delete(hash);
    if (event.type !== 'updated' || !isListKey(queryKey, scope)) return;
    const { action } = event;
    if (action.type === 'fetch') running.set(hash, { startedAt: now(), finish: startTimer() });
    else if (action.type === 'success' && !action.manual) end(hash, 'success');
    else if (action.type === 'error' && !isCancelled(action.error)) end(hash, 'failure');
    else if (state.fetchStatus === 'idle') running.delete(hash);
  };

  const unsubscribe = cache.subscribe((event) => {
    try {
      hear(event);
    } catch {
      // A timing must never disturb the list itself.
    }
  });
  return () => {
    unsubscribe();
    running.clear();
  };
}

function isListKey(key: readonly unknown[], { userId, orgId }: SpaceScope): boolean {
  const [area, kind, scope, name] = key;
  const isList = area === 'collaboration-space' && kind === 'server' && name === 'list';
  return (
    key.length === 4 &&
    isList &&
    isRecord(scope) &&
    scope.userId === userId &&
    scope.orgId === orgId
  );
}
