import { t } from '#renderer/platform/locale/t.ts';
import { isCancelled, readRpcErrorDetails } from '#renderer/platform/rpc/error-classifiers.ts';
import type { ArtifactItem } from '#shared/artifact-space/records.ts';
import { errorName } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';

interface Failure {
  item: Pick<ArtifactItem, 'name'>;
  error: unknown;
}

export interface BatchResult {
  succeeded: unknown[];
  failed: Failure[];
  skipped?: unknown[];
}

/** Returns the code, status and retry delay that the main process attached to an error. */
export function readArtifactError(error: unknown) {
  const { artifactCode, httpStatus, retryAfterMs } = readRpcErrorDetails(error) ?? {};
  return {
    code: artifactCode,
    status: Number(httpStatus) || 0,
    retryAfterMs: Number(retryAfterMs) || undefined,
  };
}

const messagesByStatus: Partial<Record<number, LabelKey>> = {
  401: 'artifactSpace.removal.forbidden',
  403: 'artifactSpace.removal.forbidden',
  404: 'artifactSpace.removal.unavailable',
  408: 'artifactSpace.removal.timeout',
  409: 'artifactSpace.removal.conflict',
  504: 'artifactSpace.removal.timeout',
};

export function mapArtifactHttpError(error: unknown): LabelKey {
  const { code, status } = readArtifactError(error);
  if (code === 'EBUSY' || code === 'FILE_IN_USE') return 'artifactSpace.removal.fileInUse';
  return messagesByStatus[status] ?? 'artifactSpace.operationFailed';
}

export function describeFailures(failed: Failure[]): string {
  return failed
    .map(({ item, error }) =>
      t('artifactSpace.removal.failureDetail', {
        name: item.name,
        reason: t(mapArtifactHttpError(error)),
      }),
    )
    .join('\n');
}

export function summarizeArtifactRemoval(result: {
  completedCount: number;
  pendingCount: number;
  failed: Failure[];
}) {
  const { completedCount: succeeded, pendingCount: pending } = result;
  const failed = result.failed.length;
  const summarize = (): string => {
    if (failed && pending)
      return t('artifactSpace.removal.pendingWithFailures', { succeeded, pending, failed });
    if (failed) return t('artifactSpace.removal.partiallySucceeded', { succeeded, failed });
    if (pending) return t('artifactSpace.removal.pending', { succeeded, pending });
    return t('artifactSpace.removal.succeeded', { count: succeeded });
  };
  return { summary: summarize(), reasons: describeFailures(result.failed) };
}

const reasonsByStatus: Partial<Record<number, string>> = {
  401: 'forbidden',
  403: 'forbidden',
  404: 'not_found',
  408: 'timeout',
  409: 'conflict',
  413: 'too_large',
  429: 'rate_limited',
  504: 'timeout',
};

/** Returns the reason of a failure as analytics names it. */
export function classifyArtifactFailure(error: unknown): string {
  const { code, status } = readArtifactError(error);
  if (status >= 400)
    return reasonsByStatus[status] ?? (status >= 500 ? 'server_error' : 'rejected');
  const dataCode = isRecord(error) && isRecord(error.data) ? error.data.code : undefined;
  if (
    [code, dataCode].includes('GATEWAY_TIMEOUT') ||
    dataCode === 'TIMEOUT' ||
    errorName(error) === 'TimeoutError'
  )
    return 'timeout';
  return error instanceof TypeError && /fetch|network/i.test(error.message) ? 'network' : 'unknown';
}

export function summarizeArtifactBatch({ succeeded, failed, skipped = [] }: BatchResult) {
  const counts = {
    success_count: succeeded.length,
    failed_count: failed.length,
    skipped_count: skipped.length,
  };
  const [first] = failed;
  if (!first) return { ...counts, result: succeeded.length > 0 ? 'success' : 'unavailable' };
  if (failed.every(({ error }) => isCancelled(error))) return { ...counts, result: 'cancelled' };
  return {
    ...counts,
    result: succeeded.length > 0 ? 'partial' : 'failed',
    failure_reason: classifyArtifactFailure(first.error),
  };
}

export function summarizeSkippedDownloads(
  skipped: Pick<ArtifactItem, 'resourceType' | 'localStatus'>[],
): string {
  const local = skipped.filter(({ resourceType }) => resourceType === 'local_file');
  const available = local.filter(({ localStatus }) => localStatus === 'available').length;
  const parts = [
    ['artifactSpace.downloadLocalSkippedCount', available],
    ['artifactSpace.downloadLocalUnavailableCount', local.length - available],
    ['artifactSpace.downloadSkippedCount', skipped.length - local.length],
  ] as const;
  return parts
    .filter(([, count]) => count > 0)
    .map(([key, count]) => t(key, { count }))
    .join(t('artifactSpace.downloadSkippedSeparator'));
}

/** Runs `act` for one item after the other, and collects the outcomes. */
export async function runBatch<Result>(
  items: ArtifactItem[],
  act: (item: ArtifactItem) => Promise<Result>,
) {
  const succeeded: Result[] = [];
  const failed: Failure[] = [];
  for (const item of items) {
    await act(item).then(
      (result) => succeeded.push(result),
      (error: unknown) => failed.push({ item, error }),
    );
  }
  return { succeeded, failed };
}
