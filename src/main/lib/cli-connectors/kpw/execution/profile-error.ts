import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

export type KpwProfileErrorCode =
  | 'KPW_PROFILE_ARGUMENT_UNRESOLVED'
  | 'KPW_PROFILE_TARGET_UNRESOLVED'
  | 'KPW_PROFILE_IDENTITY_UNVERIFIED'
  | 'KPW_PROFILE_IDENTITY_MISMATCH'
  | 'KPW_PROFILE_IDENTITY_QUERY_FAILED';

export interface KpwProfileIdentity {
  corpId: string;
  userId: string;
}

interface Details {
  requestedProfile?: string;
  expectedIdentity?: Partial<KpwProfileIdentity>;
  actualManagedIdentity?: KpwProfileIdentity;
  /** True if the same command may succeed later. */
  retryable?: boolean;
}

/** What an agent is told about a command that was not started. */
export interface KpwProfileDiagnostics extends Details {
  code: string;
  reason: string;
  retryable: boolean;
  /** True if the command had run before, and only its repetition was not started. */
  businessStarted?: true;
  blockedAttempt?: 'pat_retry';
}

/** The command selects a profile that the organisation's credential does not stand for. */
export class KpwProfilePrecheckError extends CodedError {
  declare readonly code: KpwProfileErrorCode;
  readonly reason: string;
  readonly diagnostics: KpwProfileDiagnostics;

  constructor(code: KpwProfileErrorCode, reason: string, details: Details = {}) {
    super(code);
    const { requestedProfile, expectedIdentity, actualManagedIdentity, retryable } = details;
    this.reason = reason;
    this.diagnostics = {
      code,
      reason,
      requestedProfile,
      expectedIdentity,
      actualManagedIdentity,
      retryable: retryable === true,
    };
  }
}

const fallbackReason = 'profile_precheck_failed';

/** Rebuilds what may be said about the failure from its known fields, redacted. */
export function safeKpwProfileFailure(
  error: unknown,
  redact: (text: string) => string,
  retryBlocked = false,
): KpwProfileDiagnostics {
  const repetition = { businessStarted: true, blockedAttempt: 'pat_retry' } as const;
  return { ...readDiagnostics(error, redact), ...(retryBlocked && repetition) };
}

function readDiagnostics(error: unknown, redact: (text: string) => string): KpwProfileDiagnostics {
  const fallback = {
    code: 'KPW_PROFILE_TARGET_UNRESOLVED',
    reason: fallbackReason,
    retryable: false,
  };
  if (!(error instanceof KpwProfilePrecheckError)) return fallback;
  const reason = /^[a-z_]{1,100}$/.test(error.reason) ? error.reason : fallbackReason;
  const { diagnostics } = new KpwProfilePrecheckError(error.code, reason, error.diagnostics);
  const redacted = parseJson(redact(JSON.stringify(diagnostics)));
  return isRecord(redacted) ? (redacted as unknown as KpwProfileDiagnostics) : fallback;
}

export function formatKpwProfileFailure(diagnostics: KpwProfileDiagnostics): string {
  const repetition =
    ' The original command returned an authorization requirement; its retry did not start.';
  const end = diagnostics.blockedAttempt === 'pat_retry' ? repetition : '';
  return `[error] KPW profile precheck failed.${end}\n${JSON.stringify(diagnostics)}`;
}
