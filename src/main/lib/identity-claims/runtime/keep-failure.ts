import path from 'node:path';
import { persistSelectiveFailureDiagnostic } from '#main/lib/diagnostics/archive/migration-failures.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { toDiagnosticCode } from '#main/lib/selective-migration/initialization-diagnostic.ts';
import { stageRecorder } from '#main/lib/selective-migration/stage-observations.ts';

const maxFailures = 8;
const maxFrames = 12;

/** Keeps what support needs to know of a failed attempt, without paths, names or contents of the user. */
export async function keepFailure(userData: string, jobId: string, error: unknown): Promise<void> {
  const { component, stage } = stageRecorder.readLatest() ?? {};
  const failures = listErrors(error).map((failure) => ({
    code: toDiagnosticCode(failure),
    errorType: failure.name,
    causeCode: errorCode(failure) ?? null,
    component: component ?? null,
    operation: stage ?? null,
    frames: readFrames(failure),
  }));
  await persistSelectiveFailureDiagnostic(userData, { jobId, at: Date.now(), failures });
}

/** Returns the error with its members and causes, nearest first. */
function listErrors(error: unknown): Error[] {
  const found = new Set([error]);
  for (const current of found) {
    if (found.size >= maxFailures) break;
    if (current instanceof AggregateError) for (const member of current.errors) found.add(member);
    if (isRecord(current) && current.cause !== undefined) found.add(current.cause);
  }
  const errors = [...found].filter((each) => each instanceof Error);
  return errors.length > 0 ? errors : [new Error('UNEXPECTED_ERROR')];
}

function readFrames({ stack = '' }: Error): string[] {
  return [...stack.matchAll(/(?<![^\s()])([^\s()]+):(\d+):\d+\)?$/gm)]
    .slice(0, maxFrames)
    .map(([, file = '', line]) => `${path.basename(file)}:${line}`);
}
