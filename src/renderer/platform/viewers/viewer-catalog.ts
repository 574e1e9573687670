import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { delay, linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { resolveFileViewers, type FileViewerCatalog } from '#shared/files/file-viewers.ts';
import { usePageSession } from '../identity/page-context.ts';
import type { PageSession } from '../identity/page-session.ts';
import { createPageLogger } from '../logging/page-logger.ts';

const log = createPageLogger('ViewerCatalog');

/** Returns a reader of the applications' viewers that is bound to the session's identity. */
export function createLocalArtifactCatalogSource(session: PageSession) {
  const client = session.rpc;
  const isCurrent = (): boolean => session.isCurrent();
  const assertCurrent = (): void => {
    if (!isCurrent()) throw new Error('Local artifact source changed');
  };
  async function current<Result>(read: () => Promise<Result>): Promise<Result> {
    assertCurrent();
    const result = await read();
    assertCurrent();
    return result;
  }
  const readCatalogSnapshot = (signal: AbortSignal) =>
    current(() => client.mcp.getFileViewerCatalog.query(undefined, { signal }));
  const readCatalog = async (signal: AbortSignal) => (await readCatalogSnapshot(signal)).candidates;
  return { client, isCurrent, current, readCatalogSnapshot, readCatalog };
}

/** Returns the first snapshot that is not pending. */
export async function waitForViewerCatalog(
  read: (signal: AbortSignal) => Promise<FileViewerCatalog>,
  outer: AbortSignal,
  { pollMs = 250, timeoutMs = 15_000 } = {},
): Promise<FileViewerCatalog> {
  outer.throwIfAborted();
  const { signal, abort } = linkedAbort(outer);
  const timer = setTimeout(
    () => abort(new Error('Artifact viewer catalog readiness timed out')),
    timeoutMs,
  );
  try {
    for (;;) {
      const snapshot = await untilAborted(read(signal), signal);
      if (snapshot.status !== 'pending') return snapshot;
      await delay(pollMs, signal);
    }
  } finally {
    clearTimeout(timer);
    abort();
  }
}

/** Finds out whether an installed application can show the file. */
export function useViewerCatalogMatch(
  enabled: boolean,
  itemKey: string,
  file: { name: string },
  waitForReadiness: boolean,
) {
  const session = usePageSession();
  const [source] = useState(() => createLocalArtifactCatalogSource(session));
  const [retries, setRetries] = useState(0);
  const { data } = useQuery({
    queryKey: [
      session.scope.activationId,
      'viewer-match',
      itemKey,
      file,
      waitForReadiness,
      retries,
    ],
    enabled,
    gcTime: 0,
    queryFn: async ({ signal }) => {
      try {
        const { status, candidates } = await (waitForReadiness
          ? waitForViewerCatalog(source.readCatalogSnapshot, signal)
          : source.readCatalogSnapshot(signal));
        const isUsable = !waitForReadiness || status === 'ready';
        return {
          status,
          matched: isUsable && resolveFileViewers(file, candidates).type !== 'unavailable',
        };
      } catch (error) {
        if (signal.aborted || !source.isCurrent()) throw error;
        log.warn('Artifact viewer catalog unavailable', { error: errorMessage(error) });
        return { status: 'error' as const, matched: false };
      }
    },
  });
  return {
    pending: enabled && !data,
    matched: enabled && data?.matched === true,
    failed: waitForReadiness && (data?.status === 'error' || data?.status === 'unavailable'),
    retry: () => setRetries((count) => count + 1),
  };
}
