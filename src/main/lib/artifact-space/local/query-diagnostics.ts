import { randomUUID } from 'node:crypto';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord } from '#shared/json.ts';
import { safeCode } from '../artifact-api-error.ts';

const log = createCategoryLogger('ArtifactSpace');
const maxCauseDepth = 8;

/** Logs the stages of one query under a common id. */
export class ArtifactQueryDiagnostics {
  readonly queryId: string = randomUUID();

  joined(existingQueryId: string): void {
    log.info('Artifact query joined', { queryId: this.queryId, existingQueryId });
  }

  async run<Result>(
    stage: string,
    step: () => Result | Promise<Result>,
    summarise?: (result: Result) => object,
  ): Promise<Result> {
    const fields = { queryId: this.queryId, stage };
    const startedAt = performance.now();
    const timed = () => ({ ...fields, durationMs: Math.round(performance.now() - startedAt) });
    log.info('Artifact query stage started', fields);
    try {
      const result = await step();
      log.info('Artifact query stage completed', { ...timed(), ...summarise?.(result) });
      return result;
    } catch (error) {
      log.warn('Artifact query stage failed', { ...timed(), ...artifactQueryErrorFields(error) });
      throw error;
    }
  }
}

/** Describes an error without its message, which may hold file names. */
export function artifactQueryErrorFields(error: unknown) {
  const details = isRecord(error) && isRecord(error.trpcDetails) ? error.trpcDetails : {};
  const codes = [details.artifactCode];
  for (let level = error; isRecord(level) && codes.length <= maxCauseDepth; level = level.cause)
    codes.push(level.code);
  const { httpStatus } = details;
  const serverRequestId = safeCode(details.requestId);
  return {
    errorCode: codes.map(safeCode).find(Boolean) ?? 'UNKNOWN_ERROR',
    errorName: safeCode(isRecord(error) && error.name) ?? 'UnknownError',
    ...(typeof httpStatus === 'string' &&
      /^[1-5]\d\d$/.test(httpStatus) && { httpStatus: Number(httpStatus) }),
    ...(serverRequestId && { serverRequestId }),
  };
}
