import type { SelectiveFailureDiagnostic } from '#main/lib/diagnostics/archive/migration-failures.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { selectiveCandidateDiagnosticFailure } from './candidate-failure.ts';

const diagnosticCode = /^(?:SELECTIVE|IDENTITY|CLAIM)_[A-Z_]{1,80}$/;
const ioCodes = ['EACCES', 'EPERM', 'ENOSPC', 'ENOENT', 'EIO', 'EMFILE', 'ENFILE'];

type InitializationStep = 'source' | 'environment';

/** Says at which step the migration entry could not be set up. */
export class SelectiveMigrationInitializationError extends CodedError {
  readonly step: InitializationStep;
  readonly cleanupFailureCount: number;

  constructor(step: InitializationStep, cause: unknown, cleanupFailureCount = 0) {
    super('SELECTIVE_INITIALIZATION_FAILED', { cause });
    this.step = step;
    this.cleanupFailureCount = cleanupFailureCount;
  }
}

/** Returns the error's code if it belongs to a migration. Others may hold paths or names. */
export function toDiagnosticCode(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  const code = error instanceof CodedError ? error.code : message;
  return diagnosticCode.test(code) ? code : 'UNEXPECTED_ERROR';
}

export function selectiveMigrationInitializationDiagnostic(error: unknown) {
  const known = error instanceof SelectiveMigrationInitializationError ? error : undefined;
  const failure = known ? known.cause : error;
  const ioCode = errorCode(failure) ?? '';
  return {
    step: known?.step ?? 'prerequisites',
    code: toDiagnosticCode(failure),
    ioCode: ioCodes.includes(ioCode) ? ioCode : null,
    cleanupFailureCount: known?.cleanupFailureCount ?? 0,
  };
}

type Failure = SelectiveFailureDiagnostic['failures'][number];

/** Reduces the failures of an attempt to the fields that telemetry may send. */
export function projectDiagnostic(
  record: Pick<SelectiveFailureDiagnostic, 'at' | 'failures'> | null,
): Record<string, string | number | null> {
  const failures = record?.failures ?? [];
  const single = failures.filter(({ errorType }) => errorType !== 'AggregateError');
  const chosen =
    single.find((failure) => reasonOf(failure) !== 'UNEXPECTED_ERROR') ??
    single.find(({ component, processExit }) => component || processExit) ??
    single[0] ??
    failures[0];
  if (!chosen || !record) return { diagnostic_status: 'unavailable' };
  return {
    diagnostic_status: 'available',
    diagnostic_time: record.at,
    diagnostic_reason: reasonOf(chosen),
    diagnostic_component: chosen.component ?? null,
    diagnostic_operation: chosen.operation ?? null,
    process_exit_code: chosen.processExit?.exitCode ?? null,
    process_exit_signal: chosen.processExit?.signal ?? null,
    process_exit_reason: chosen.processExit?.reason ?? null,
  };
}

function reasonOf({ code, causeCode }: Failure): string {
  return selectiveCandidateDiagnosticFailure(Object.assign(new Error(code), { code: causeCode }));
}
