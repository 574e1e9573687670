import { readdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import {
  assertClaimPhysicalDirectoryAsync,
  readClaimRegularFileStatAsync,
} from '#main/lib/system/claim-files/regular-file.ts';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

const SELECTIVE_FAILURE_FILENAME = 'latest-failure.json';
const SELECTIVE_DIAGNOSTIC_MAX_BYTES = 64 * 1024;
const maxFailures = 8;
const neverCancelled = (): void => {};

const selectiveMigrationJobIdSchema = z.string().regex(/^[1-9]\d{0,18}$/);

const failureSchema = z.object({
  code: z.string(),
  errorType: z.string(),
  causeCode: z.string().nullish(),
  component: z.string().nullish(),
  operation: z.string().nullish(),
  /** The positions in the code where the error was raised. */
  frames: z.array(z.string()),
  reasonText: z.string().optional(),
  processExit: z
    .object({
      exitCode: z.int().nullable(),
      signal: z.string().nullable(),
      reason: z.string().nullable(),
    })
    .optional(),
});

const selectiveFailureDiagnosticSchema = z.object({
  /** Absent for a failure before the job existed. */
  jobId: selectiveMigrationJobIdSchema.optional(),
  at: z.number(),
  failures: z.array(failureSchema).min(1),
  /** What the user may do about it. */
  recovery: z.string().optional(),
  /** Set if the record was shortened to fit. */
  truncated: z.boolean().optional(),
});

type MigrationFailure = z.infer<typeof failureSchema>;
export type SelectiveFailureDiagnostic = z.infer<typeof selectiveFailureDiagnosticSchema>;

/**
 * Keeps the failures of a migration job, the earlier ones of the same job included. Throws if they cannot be kept as
 * the latest failure.
 */
export async function persistSelectiveFailureDiagnostic(
  root: string,
  diagnostic: SelectiveFailureDiagnostic,
): Promise<void> {
  let record = selectiveFailureDiagnosticSchema.parse(diagnostic);
  const file = record.jobId && fileOf(record.jobId);
  if (file) record = merge(await readRecord(root, file).catch(() => undefined), record);
  writeDiagnostic(root, SELECTIVE_FAILURE_FILENAME, record);
  try {
    if (file) writeDiagnostic(root, file, record);
  } catch {
    // The latest failure names its job too.
  }
}

/** Returns the failures of the latest job that has a readable record, or null. */
export async function readLatestArchivedSelectiveFailure(
  root: string,
): Promise<SelectiveFailureDiagnostic | null> {
  const directory = directoryOf(root);
  await assertClaimPhysicalDirectoryAsync(directory, neverCancelled);
  const names = await readdir(directory).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  const jobIds = names
    .map((name) => /^selective-migration-([1-9]\d*)\.json$/.exec(name)?.[1] ?? '')
    .filter(Boolean)
    .toSorted((a, b) => b.length - a.length || (a < b ? 1 : -1));
  for (const jobId of jobIds) {
    const record = await readRecord(root, fileOf(jobId)).catch(() => undefined);
    if (record?.jobId === jobId) return record;
  }
  return null;
}

/** Returns the failures of a job, or null. */
export async function readSelectiveAttemptDiagnosticAsync(
  root: string,
  jobId: string,
): Promise<SelectiveFailureDiagnostic | null> {
  const file = fileOf(selectiveMigrationJobIdSchema.parse(jobId));
  const record =
    (await readRecord(root, file)) ?? (await readRecord(root, SELECTIVE_FAILURE_FILENAME));
  return record?.jobId === jobId ? record : null;
}

function directoryOf(root: string): string {
  return path.join(root, 'diagnostics');
}

function fileOf(jobId: string): string {
  return `selective-migration-${jobId}.json`;
}

/** Returns undefined for a missing file. */
async function readRecord(
  root: string,
  name: string,
): Promise<SelectiveFailureDiagnostic | undefined> {
  const file = path.join(directoryOf(root), name);
  const found = await readClaimRegularFileStatAsync(file, neverCancelled, true);
  if (!found) return undefined;
  if (found.size > SELECTIVE_DIAGNOSTIC_MAX_BYTES) throw tooLarge();
  const content = await readBoundedFile(file, SELECTIVE_DIAGNOSTIC_MAX_BYTES);
  await readClaimRegularFileStatAsync(file, neverCancelled);
  return selectiveFailureDiagnosticSchema.parse(JSON.parse(content.toString()));
}

function merge(
  stored: SelectiveFailureDiagnostic | undefined,
  added: SelectiveFailureDiagnostic,
): SelectiveFailureDiagnostic {
  if (stored?.jobId !== added.jobId || !stored) return added;
  const failures = new Map(
    [...stored.failures, ...added.failures].map((failure) => [JSON.stringify(failure), failure]),
  );
  const recovery = added.recovery ?? stored.recovery;
  return {
    ...stored,
    failures: [...failures.values()].slice(0, maxFailures),
    ...(recovery !== undefined && { recovery }),
  };
}

function writeDiagnostic(root: string, name: string, record: SelectiveFailureDiagnostic): void {
  writeClaimFileSync(path.join(directoryOf(root), name), serializeDiagnostic(record), {
    assertCurrent: neverCancelled,
  });
}

/** Shortens a record step by step until it fits into its file. */
function serializeDiagnostic(record: SelectiveFailureDiagnostic): string {
  for (const shortened of shorten(record)) {
    const text = JSON.stringify(shortened);
    if (Buffer.byteLength(text) <= SELECTIVE_DIAGNOSTIC_MAX_BYTES) return text;
  }
  throw tooLarge();
}

function* shorten(record: SelectiveFailureDiagnostic): Generator<SelectiveFailureDiagnostic> {
  yield record;
  const withFrames = (choose: (frames: string[]) => string[]) => ({
    ...record,
    truncated: true,
    failures: record.failures.map((failure) => ({ ...failure, frames: choose(failure.frames) })),
  });
  yield withFrames((frames) => [...new Set(frames)]);
  const short = withFrames((frames) => frames.slice(0, 1));
  for (let count = short.failures.length; count > 0; count -= 1)
    yield { ...short, failures: short.failures.slice(0, count) };
  yield { ...short, failures: short.failures.slice(0, 1).map(withoutDetails) };
}

function withoutDetails({
  code,
  errorType,
  causeCode,
  component,
  operation,
  frames,
  reasonText,
}: MigrationFailure): MigrationFailure {
  const reason = reasonText && { reasonText };
  return { code, errorType, causeCode, component, operation, frames, ...reason };
}

function tooLarge(): CodedError {
  return new CodedError('SELECTIVE_DIAGNOSTIC_TOO_LARGE');
}
