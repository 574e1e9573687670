import type { EngineFailureKind } from '#shared/messages/engine-failure.ts';
import type { ApiError } from '#shared/messages/api-error.ts';

type ErrorCategory =
  | 'auth'
  | 'content_safety'
  | 'input_limit'
  | 'internal'
  | 'invalid_input'
  | 'model_capability'
  | 'network'
  | 'permission'
  | 'quota'
  | 'rate_limit'
  | 'runtime'
  | 'timeout'
  | 'unknown'
  | 'upstream';

export interface TaskFailure {
  errorType: string;
  error?: unknown;
  /** Where the turn was when it failed, such as "initialization". */
  failurePath?: string;
  terminalFailure?: Pick<ApiError, 'errorKey' | 'failureKind' | 'failureReason' | 'failureSource'>;
}

export interface TaskFailureDiagnostics {
  error_code?: string;
  transport_error_code?: string;
  error_category: ErrorCategory;
  error_reason: string;
  error_stage: string;
}

const maxSteps = 16;
const maxSiblings = 8;
const codePattern = /^[a-z][\w.-]{0,63}$/i;

const categories: Readonly<Record<EngineFailureKind, ErrorCategory>> = {
  'authentication-required': 'auth',
  'permission-denied': 'permission',
  'credit-exhausted': 'quota',
  'rate-limited': 'rate_limit',
  'invalid-request': 'invalid_input',
  'model-not-found': 'model_capability',
  'model-unavailable': 'upstream',
  'server-overloaded': 'upstream',
  'context-window-exceeded': 'input_limit',
  'content-policy': 'content_safety',
  'unsupported-media': 'model_capability',
  'dependency-unavailable': 'runtime',
  'server-error': 'upstream',
  timeout: 'timeout',
  network: 'network',
  'runtime-limit': 'runtime',
  'process-exited': 'runtime',
  'protocol-error': 'internal',
  unknown: 'unknown',
};

/** The codes of the operating system that say why a connection has failed. */
const transportCodes: ReadonlySet<string> = new Set([
  'ECONNABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'EAI_AGAIN',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'EPIPE',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_SOCKET',
]);

/** The codes that stand for any failure of their kind, and those whose cause is known. */
const knownCodes: Readonly<Record<string, ErrorCategory>> = {
  API_UNREACHABLE: 'network',
  DISK_FULL: 'runtime',
  EACCES: 'permission',
  EMFILE: 'runtime',
  ENFILE: 'runtime',
  ENOSPC: 'runtime',
  EPERM: 'permission',
  EROFS: 'runtime',
  EIO: 'runtime',
  IDENTITY_REQUIRED: 'auth',
  SERVER_ERROR: 'upstream',
  UNAUTHORIZED: 'auth',
  UNKNOWN: 'unknown',
};

/** Returns a code in the form of the statistics, or undefined for a text that is none. */
export function normalizeTrackingErrorCode(code: unknown): string | undefined {
  const text = typeof code === 'number' ? `HTTP_${code}` : code;
  return typeof text === 'string' && codePattern.test(text.trim()) ? text.trim() : undefined;
}

/** Finds the codes of an error and of its causes. The most telling one counts, and messages never do. */
export function extractTrackingErrorCodes(error: unknown): {
  code?: string;
  transportCode?: string;
} {
  const queue: unknown[] = [error];
  const seen = new Set<unknown>();
  const found: string[] = [];
  for (let step = 0; step < maxSteps && queue.length > 0; step++) {
    const current = queue.shift();
    if (typeof current !== 'object' || current === null || seen.has(current)) continue;
    seen.add(current);
    const { code, error_code, cause, errors } = current as Record<string, unknown>;
    found.push(...[code, error_code].flatMap((value) => normalizeTrackingErrorCode(value) ?? []));
    queue.push(cause, ...(Array.isArray(errors) ? errors.slice(0, maxSiblings) : []));
  }
  const known = found.find((code) => Object.hasOwn(knownCodes, code));
  return { code: known ?? found[0], transportCode: found.find((code) => transportCodes.has(code)) };
}

/** Describes a failed turn for the statistics, without anything that the user or a server has written. */
export function buildTaskFailureDiagnostics({
  errorType,
  error,
  failurePath,
  terminalFailure,
}: TaskFailure): TaskFailureDiagnostics {
  const { code, transportCode } = extractTrackingErrorCodes(error);
  const { failureKind = 'unknown', failureReason, failureSource } = terminalFailure ?? {};
  const sourceCode = normalizeTrackingErrorCode(failureSource?.code);
  const errorCode = sourceCode ?? code;
  const category =
    failureKind === 'unknown'
      ? (knownCodes[code ?? ''] ?? (transportCode ? 'network' : 'unknown'))
      : categories[failureKind];
  return {
    ...(errorCode && { error_code: errorCode }),
    ...(transportCode && { transport_error_code: transportCode }),
    error_category: category,
    error_reason: failureReason ?? (failureKind === 'unknown' ? errorType : failureKind),
    error_stage: failurePath ?? 'unknown',
  };
}

/** Returns the facts of a failure that the model server or the engine has named. */
export function terminalFailureDiagnosticFields(
  failure: TaskFailure['terminalFailure'],
): Record<string, unknown> {
  if (!failure) return {};
  const { failureKind, failureReason, failureSource } = failure;
  return {
    ...(failureKind && { failure_kind: failureKind }),
    ...(failureReason && { failure_reason: failureReason }),
    ...(failureSource?.networkPhase && { failure_phase: failureSource.networkPhase }),
    ...(failureSource?.httpStatus && { http_status: failureSource.httpStatus }),
  };
}

const diskCodes: ReadonlySet<string> = new Set([
  'EPERM',
  'EACCES',
  'ENOSPC',
  'EROFS',
  'EIO',
  'EMFILE',
  'ENFILE',
]);

type FailureClass = 'chain' | 'content' | 'business' | 'unknown';

const failureClasses: Partial<Record<ErrorCategory, FailureClass>> = {
  network: 'chain',
  timeout: 'chain',
  internal: 'chain',
  runtime: 'chain',
  upstream: 'chain',
  rate_limit: 'chain',
  invalid_input: 'content',
  input_limit: 'content',
  model_capability: 'content',
  auth: 'business',
  quota: 'business',
  content_safety: 'business',
  permission: 'business',
};

/** Says whether the application, the request or the account has kept a skill from being created. */
export function classifySkillCreationTaskFailure(input: TaskFailure): {
  failure_class: FailureClass;
  stage: string;
  error_code: string;
} {
  const diagnostics = buildTaskFailureDiagnostics(input);
  const { error_category, error_reason, error_stage } = diagnostics;
  const code = diagnostics.transport_error_code ?? diagnostics.error_code;
  const isChain = error_reason === 'workspace_directory_inaccessible' || diskCodes.has(code ?? '');
  return {
    failure_class: isChain ? 'chain' : (failureClasses[error_category] ?? 'unknown'),
    stage: error_stage === 'unknown' ? 'task_execution' : error_stage,
    error_code: code ?? 'SKILL_CREATE_TASK_FAILED',
  };
}
