import { randomUUID } from 'node:crypto';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { delay } from '#shared/async/abort.ts';
import { isRecord } from '#shared/json.ts';
import { CloudTaskError, type CloudTaskErrorCode } from '../connection/cloud-task-error.ts';

const maxTries = 3;
const firstDelayMs = 1000;
const maxDelayMs = 30_000;

/** Asks for a preview, and again after transient failures. All tries have the same request id. */
export async function officeRequestWithRetry<Artifact, Options, Preview>(
  call: (artifact: Artifact, options: Options, requestId: string) => Promise<Preview>,
  artifact: Artifact,
  options: Options,
  signal: AbortSignal,
  isCurrent: () => boolean,
): Promise<Preview> {
  const requestId = randomUUID();
  for (let attempt = 0; ; attempt += 1) {
    if (signal.aborted || !isCurrent()) throw new CloudTaskError('STALE_CONTEXT');
    try {
      return await call(artifact, options, requestId);
    } catch (error) {
      const waitMs = attempt === maxTries - 1 ? undefined : retryDelayMs(error, attempt);
      if (waitMs === undefined) throw error;
      await delay(waitMs, signal).catch(() => {
        throw new CloudTaskError('STALE_CONTEXT');
      });
    }
  }
}

/** Returns undefined for a failure that is final. */
function retryDelayMs(error: unknown, attempt: number): number | undefined {
  if (error instanceof CloudTaskError) return undefined;
  const answer = error instanceof ApiHttpError ? error : undefined;
  const detail = detailOf(error);
  const isTransient =
    !answer || answer.status >= 500 || answer.status === 408 || answer.status === 429;
  if (detail.retryable === false || !isTransient) return undefined;
  const asked = detail.retryAfterMs;
  const waitMs = Math.max(
    firstDelayMs * 2 ** attempt,
    typeof asked === 'number' && Number.isFinite(asked) ? asked : 0,
    answer?.retryAfterMs ?? 0,
  );
  return waitMs > maxDelayMs ? undefined : waitMs;
}

const codesByStatus = new Map<number, CloudTaskErrorCode>([
  [401, 'AUTH_REQUIRED'],
  [403, 'FORBIDDEN'],
  [404, 'NOT_FOUND'],
]);

const codesByReason = new Map<unknown, CloudTaskErrorCode>([
  ['ARTIFACT_OBJECT_EXPIRED', 'ARTIFACT_EXPIRED'],
  ['PREVIEW_TOO_LARGE', 'ARTIFACT_PREVIEW_TOO_LARGE'],
  ['PREVIEW_UNSUPPORTED', 'ARTIFACT_PREVIEW_UNSUPPORTED'],
]);

export function mapOfficeError(error: unknown): CloudTaskError {
  if (error instanceof CloudTaskError) return error;
  const status = error instanceof ApiHttpError ? error.status : 0;
  const code =
    codesByStatus.get(status) ??
    codesByReason.get(detailOf(error).reason) ??
    'ARTIFACT_PREVIEW_FAILED';
  return Object.assign(new CloudTaskError(code), { cause: error });
}

function detailOf(error: unknown): Record<string, unknown> {
  const body = error instanceof ApiHttpError ? error.payload : undefined;
  return isRecord(body) && isRecord(body.detail) ? body.detail : {};
}
