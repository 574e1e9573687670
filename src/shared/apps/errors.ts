import { CodedError, errorCode, errorMessage, errorName } from '../errors.ts';
import { localIdentityErrorCodes } from '../identity.ts';
import { isPlainRecord, readDataEntry, type JsonValue } from '../json.ts';
import { isNuvikWorkError } from '../nuvikwork-error.ts';

/** The codes of failed host capabilities, which application code and pages can handle. */
export const agentCapabilityErrorCodes = [
  'INVALID_REQUEST',
  'INVALID_INPUT',
  'NO_ACTIVE_APP_CONTEXT',
  'CAPABILITY_UNAVAILABLE',
  'CAPABILITY_VERSION_UNSUPPORTED',
  'CAPABILITY_REVOKED',
  'PERMISSION_DENIED',
  'OPERATION_NOT_SUPPORTED',
  'VIEW_NOT_FOUND',
  'SESSION_NOT_FOUND',
  'SESSION_BUSY',
  'SESSION_ARCHIVED',
  'REVISION_CONFLICT',
  'IDEMPOTENCY_CONFLICT',
  'INPUT_NOT_FOUND',
  'INPUT_NOT_PENDING',
  'RESPONSE_NOT_FOUND',
  'TASK_NOT_FOUND',
  'TASK_RUNNING',
  'RUN_NOT_FOUND',
  'RESPONSE_UNAVAILABLE',
  'RESPONSE_TERMINAL',
  'EVENT_CURSOR_EXPIRED',
  'INTERACTION_CONFLICT',
  'INTERACTION_NOT_RESPONDABLE',
  'INTERACTION_TYPE_MISMATCH',
  'INTERACTION_EXPIRED',
  'INVALID_AGENT_SPEC',
  'AGENT_REGISTRATION_CONFLICT',
  'AGENT_HANDLE_REVOKED',
  'AGENT_CONVERSATION_NOT_FOUND',
  'RUNTIME_UNAVAILABLE',
  'RUNTIME_SUSPENDED',
  'STORAGE_CORRUPTED',
  'STORAGE_UNAVAILABLE',
  'STORAGE_BUSY',
  'INVOCATION_CANCELLED',
  'DEADLINE_EXCEEDED',
  'INTERNAL_ERROR',
] as const;

export type AgentCapabilityErrorCode = (typeof agentCapabilityErrorCodes)[number];

/** Reports that a host capability failed. The message is for developers; users see a text for the code. */
export class AgentCapabilityError extends CodedError {
  declare readonly code: AgentCapabilityErrorCode;
  /** The request parameter that caused the failure. */
  readonly param?: string;

  constructor(
    code: AgentCapabilityErrorCode,
    message: string,
    { param, details }: { param?: string; details?: Readonly<Record<string, unknown>> } = {},
  ) {
    super(code, {
      message,
      details: { kind: 'agent_capability', reason: code, ...(param && { param }), ...details },
    });
    if (param !== undefined) this.param = param;
  }
}

/** The codes of failures between the host and the workers and views of an application. */
export const HOST_ERROR_CODES = [
  'INVALID_MESSAGE',
  'INVALID_DEFINITION',
  'ROUTE_FORBIDDEN',
  'TARGET_NOT_FOUND',
  'TRANSPORT_CLOSED',
  'WORKER_EXITED',
  'WORKER_NOT_READY',
  'HOST_SHUTTING_DOWN',
  'INVOCATION_CANCELLED',
  'INVOCATION_TIMEOUT',
  'HANDLER_FAILED',
] as const;

export type HostErrorCode = (typeof HOST_ERROR_CODES)[number];

type JsonObject = Record<string, JsonValue>;

interface AppRuntimeErrorOptions {
  retryable?: boolean;
  details?: JsonObject;
  cause?: unknown;
}

/** Reports that a call between the host and application code failed. */
export class AppRuntimeError extends CodedError {
  declare readonly code: HostErrorCode;
  readonly retryable: boolean;
  readonly details?: JsonObject;

  constructor(
    code: HostErrorCode,
    message: string,
    { retryable = false, details, ...options }: AppRuntimeErrorOptions = {},
  ) {
    super(code, { message, ...options });
    this.retryable = retryable;
    if (details) this.details = details;
  }
}

/** The codes of `NuvikWorkError`s that application code receives; any other code stays in the host. */
const appErrorCodes: readonly string[] = [
  ...agentCapabilityErrorCodes,
  'SKILL_ALREADY_EXISTS',
  'SKILL_NOT_FOUND',
];

const hostCodesOfCapabilityErrors: Partial<Record<AgentCapabilityErrorCode, HostErrorCode>> = {
  CAPABILITY_UNAVAILABLE: 'TARGET_NOT_FOUND',
  PERMISSION_DENIED: 'ROUTE_FORBIDDEN',
  INVOCATION_CANCELLED: 'INVOCATION_CANCELLED',
  DEADLINE_EXCEEDED: 'INVOCATION_TIMEOUT',
};

/** Returns the error that a capability error becomes on its way to application code. The code is the message. */
export function toHostRuntimeError(error: AgentCapabilityError): AppRuntimeError {
  const { code } = error;
  const hostCode = hostCodesOfCapabilityErrors[code];
  if (hostCode) return new AppRuntimeError(hostCode, code, { cause: error });
  return new AppRuntimeError('HANDLER_FAILED', code, {
    details: { capabilityError: describeCapabilityError(error) },
    cause: error,
  });
}

function describeCapabilityError({ code, trpcDetails }: AgentCapabilityError): JsonObject {
  const { kind: _kind, reason: _reason, ...details } = { ...trpcDetails };
  const isEmpty = Object.keys(details).length === 0;
  return { code, ...(!isEmpty && { details: details as JsonObject }) };
}

export interface SerializedAppRuntimeError {
  code: HostErrorCode;
  message: string;
  retryable: boolean;
  details?: JsonObject;
}

/** Returns the plain form in which any thrown value crosses a process boundary, without stack and cause. */
export function serializeAppRuntimeError(error: unknown): SerializedAppRuntimeError {
  if (error instanceof AppRuntimeError) {
    const { code, message, retryable, details } = error;
    return { code, message, retryable, ...(details && { details }) };
  }
  const failure = {
    code: 'HANDLER_FAILED',
    message: errorMessage(error),
    retryable: false,
  } as const;
  if (!isNuvikWorkError(error) || !appErrorCodes.includes(error.code)) return failure;
  return { ...failure, details: { appError: { code: error.code } } };
}

/** Returns an error of the host as application code may see it. Those of the system would name the user's folders. */
export function hidePaths(error: unknown): unknown {
  const isSystemError = error instanceof Error && 'syscall' in error;
  return isSystemError ? new Error(errorCode(error)) : error;
}

export interface AppFailureEnvelope {
  readonly ok: false;
  readonly error: {
    readonly code: string;
    readonly message: string;
    readonly retryable?: boolean;
    readonly details?: JsonObject;
  };
}

/** Returns the result that a call across a process or page boundary gives in place of throwing. */
export function toFailureEnvelope(error: unknown, includeReason = false): AppFailureEnvelope {
  return Object.freeze({ ok: false, error: Object.freeze(describeFailure(error, includeReason)) });
}

function describeFailure(error: unknown, includeReason: boolean): AppFailureEnvelope['error'] {
  if (error instanceof AgentCapabilityError) return { code: error.code, message: error.message };
  if (error instanceof CodedError && localIdentityErrorCodes.some((code) => code === error.code)) {
    const reason = includeReason ? error.trpcDetails?.reason : undefined;
    const details = typeof reason === 'string' ? { details: { reason } } : {};
    return { code: error.code, message: error.message, ...details };
  }
  const failure = serializeAppRuntimeError(hidePaths(error));
  return { ...failure, code: abortCodes[errorName(error)] ?? failure.code };
}

/** What an aborted signal throws, if nobody has turned it into an error of ours. */
const abortCodes: Partial<Record<string, HostErrorCode>> = {
  AbortError: 'INVOCATION_CANCELLED',
  TimeoutError: 'INVOCATION_TIMEOUT',
};

/**
 * A conversation as application code names it: a task of the user, a session of the application's own agent, or
 * a desk session that belongs to a task.
 */
export interface SessionReference {
  readonly kind: 'native' | 'agentDock' | 'desk';
  readonly sessionId: string;
}

export function isSameSession(a: SessionReference, b: SessionReference): boolean {
  return a.kind === b.kind && a.sessionId === b.sessionId;
}

/**
 * Returns a copy, without a prototype, of a record that has exactly the given keys. Returns undefined for anything
 * else, so that accessors, wrappers and inherited fields of application code never get past this check.
 */
export function readExactRecord<Key extends string>(
  value: unknown,
  keys: readonly Key[],
): Record<Key, unknown> | undefined {
  if (!isPlainRecord(value) || Reflect.ownKeys(value).length !== keys.length) return undefined;
  const copy = Object.create(null) as Record<Key, unknown>;
  for (const key of keys) {
    const entry = readDataEntry(value, key);
    if (!entry) return undefined;
    copy[key] = entry.value;
  }
  return copy;
}
