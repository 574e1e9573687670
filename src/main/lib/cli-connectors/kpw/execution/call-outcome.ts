import { isRecord } from '#shared/json.ts';
import type { CliRun } from '../../road/run-cli.ts';
import { parseKpwJsonOutput, readFailureType } from './kpw-output.ts';
import { KpwManagedAuthError } from './managed-auth-error.ts';
import { KpwProfilePrecheckError, type KpwProfileDiagnostics } from './profile-error.ts';
import { KpwSpawnError } from './run-kpw.ts';

/** What a run was doing when it failed. */
export type FailureStage = 'precheck' | 'credential' | 'execute';

type HostErrorKind =
  | 'profile_precheck_failed'
  | 'identity_changed'
  | 'timeout'
  | 'interrupted'
  | 'credential_failed'
  | 'spawn_failed'
  | 'unknown';

/** How a call of the tool has ended, in the words of the usage analysis. */
export interface KpwCallOutcome {
  result: 'success' | 'failure' | 'unknown';
  exit_code?: number;
  /** "pending" means that the service goes on with the work. */
  kpw_outcome?: 'pending' | 'failure';
  error_type?: string;
  error_source?: 'host' | 'kpw';
  host_error_code?: HostErrorKind;
  host_error_detail?: string;
  failure_stage?: FailureStage;
}

function hostKpwOutcome(kind: HostErrorKind, detail?: string): KpwCallOutcome {
  return {
    result: 'failure',
    error_source: 'host',
    host_error_code: kind,
    ...(detail && { host_error_detail: detail }),
  };
}

/** Returns the outcome of a call that has failed on this side. */
export function kpwExceptionOutcome(
  error: unknown,
  signal: AbortSignal,
  stage?: FailureStage,
): KpwCallOutcome {
  if (error instanceof KpwProfilePrecheckError) {
    const outcome = hostKpwOutcome('profile_precheck_failed', error.code);
    return { ...outcome, failure_stage: 'precheck' };
  }
  const fallback = signal.aborted ? 'interrupted' : 'unknown';
  if (error instanceof KpwManagedAuthError) {
    const { code } = error;
    const isCredential = code.startsWith('KPW_TOKEN_');
    const kinds: Partial<Record<typeof code, HostErrorKind>> = {
      KPW_IDENTITY_CHANGED: 'identity_changed',
      KPW_TOKEN_FETCH_TIMEOUT: 'timeout',
      KPW_TOKEN_FETCH_ABORTED: 'interrupted',
    };
    const kind = kinds[code] ?? (isCredential ? 'credential_failed' : fallback);
    const failureStage = isCredential ? 'credential' : stage;
    return { ...hostKpwOutcome(kind, code), ...(failureStage && { failure_stage: failureStage }) };
  }
  const kind = error instanceof KpwSpawnError ? 'spawn_failed' : fallback;
  return { ...hostKpwOutcome(kind), ...(stage && { failure_stage: stage }) };
}

/** Returns the outcome of a call as the tool reports it. */
export function readCallOutcome(run: CliRun): KpwCallOutcome {
  const { exitCode, error, stdout } = run;
  if (error === 'CLI_TIMEOUT' || error === 'CLI_CANCELLED') {
    const kind = error === 'CLI_TIMEOUT' ? 'timeout' : 'interrupted';
    return { ...hostKpwOutcome(kind), failure_stage: 'execute' };
  }
  if (exitCode !== 0) {
    const type = readFailureType(run);
    return {
      result: 'failure',
      exit_code: exitCode,
      error_source: 'kpw',
      ...(type && { kpw_outcome: 'failure', error_type: type }),
    };
  }
  return { result: 'success', exit_code: 0, ...(isPending(stdout) && { kpw_outcome: 'pending' }) };
}

function isPending(stdout: Buffer): boolean {
  // The answer to a long request is short. A long one is a document.
  if (stdout.length > 64 * 1024) return false;
  try {
    const answer = parseKpwJsonOutput(stdout.toString());
    return isRecord(answer) && answer.outcome === 'pending';
  } catch {
    return false;
  }
}

type ProgressStatus = 'pending' | 'unknown' | 'returned' | 'failure';

/** Says which commands of a line have run when one of them was not started. Commands count from 1. */
export function profileFailureProgress(
  results: readonly { commandIndex: number; outcome?: KpwCallOutcome }[],
  commandIndex: number,
  total: number,
  { businessStarted }: Pick<KpwProfileDiagnostics, 'businessStarted'>,
) {
  const earlier: { commandIndex: number; status: ProgressStatus }[] = results.map((result) => ({
    commandIndex: result.commandIndex,
    status: toStatus(result.outcome),
  }));
  const known = new Set([commandIndex, ...results.map((result) => result.commandIndex)]);
  const all = Array.from({ length: total }, (_, index) => index + 1);
  return {
    commandIndex,
    batchProgress: {
      results: businessStarted ? [...earlier, { commandIndex, status: 'failure' }] : earlier,
      not_started: businessStarted ? [] : [commandIndex],
      skipped: all.filter((index) => !known.has(index)),
    },
  };
}

function toStatus(outcome: KpwCallOutcome | undefined): ProgressStatus {
  if (outcome?.kpw_outcome === 'pending') return 'pending';
  const isUncertain =
    outcome?.error_source === 'host' &&
    ['timeout', 'interrupted', 'unknown'].includes(outcome.host_error_code ?? '');
  if (!outcome || outcome.result === 'unknown' || isUncertain) return 'unknown';
  return outcome.result === 'success' ? 'returned' : 'failure';
}
