import type { CategoryLogger } from '#shared/logger.ts';
import type { NotebookSource } from '#shared/knowledge-bases/records.ts';
import type { NotebookPageClient } from '../notebook-page-client.ts';

interface FallbackRequest {
  client: Pick<NotebookPageClient, 'getSource'>;
  notebookId: string;
  sourceIds: readonly string[];
  /** Connects the log lines of one load. */
  requestId: string;
  /** Why the sources are read one by one. */
  fallbackSource: 'selected' | 'retrieved';
  log: CategoryLogger;
}

/** Reads sources one by one. Those that cannot be read are left out. */
export async function resolveSourceFallback({
  client,
  notebookId,
  sourceIds,
  requestId,
  fallbackSource,
  log,
}: FallbackRequest): Promise<NotebookSource[]> {
  if (!notebookId || sourceIds.length === 0) return [];
  const answers = await Promise.allSettled(sourceIds.map((id) => client.getSource(notebookId, id)));
  const sources = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
  log.debug('Knowledge base source fallback resolved', {
    notebookId,
    requestId,
    fallbackSource,
    sourceIdCount: sourceIds.length,
    resolvedSourceCount: sources.length,
    failedSourceCount: sourceIds.length - sources.length,
  });
  return sources;
}
