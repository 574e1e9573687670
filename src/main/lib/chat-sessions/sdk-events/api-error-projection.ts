import * as z from 'zod';
import {
  projectEngineFailureSource,
  readOwnFields,
  readServiceFailureDiagnostic,
  sourceFingerprint,
} from '#main/lib/agent-engines/failures/failure-source.ts';
import { sanitizeInitializationNetworkFailureSummary } from '#main/lib/agent-engines/main-session/initialization-failure.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  DEFAULT_AGENT_ERROR_CODE,
  INITIALIZATION_NETWORK_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import type { ApiError, ApiErrorFailureSource } from '#shared/messages/api-error.ts';
import type { EngineFailure, EngineFailureSource } from '#shared/messages/engine-failure.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import {
  type ApiErrorPolicy,
  policyForEngineProgram,
  policyForStableCode,
  policyForZezeziziLegacyCode,
  refineQuotaPolicy,
  resolveAgentErrorCodeByKind,
} from './api-error-policy.ts';
import { isOwnModelFailure, policyForOwnModel } from './own-model-policy.ts';

const log = createCategoryLogger('AgentError');

export interface ApiErrorOptions {
  /** Returns a more specific text key than the code alone gives, for example depending on who pays. */
  resolveApiErrorKey?: (code: number) => string | undefined;
}

interface StableClientErrorOptions extends ApiErrorOptions {
  /** True if no action of the user could help. */
  recoveryBlocked?: boolean;
  /** Logged when an agent failed to initialise. */
  initializationNetworkDiagnostics?: unknown;
}

type ApiErrorEvent = SessionEventOf<'api-error'>;

/** Converts an engine failure to an error event. A stable code takes precedence over the failure's kind. */
export function projectEngineFailureToApiError(
  failure: EngineFailure,
  options: ApiErrorOptions = {},
): ApiErrorEvent {
  const code = failure.stableCode?.value ?? resolveAgentErrorCodeByKind(failure.kind);
  const key = errorKeyOf(code, options);
  const policy = isOwnModelFailure(failure)
    ? policyForOwnModel(failure)
    : (policyForEngineProgram(failure) ??
      refineQuotaPolicy(failure.reason, key, policyForStableCode(code, key)));
  const error: ApiError = {
    ...describe(code, failure.safeMessage, key, policy),
    ...failureFieldsOf(failure),
    failureFingerprint: buildFailureFingerprint(failure),
  };
  const { source, diagnostics, retryDisposition } = failure;
  const projection = projectEngineFailureSource(source);
  log.info('Engine failure projected to API error', {
    decoderId: diagnostics.decoderId,
    protocol: diagnostics.protocol,
    serviceFailure: readServiceFailureDiagnostic(diagnostics.serviceFailure),
    ...projection,
    sourceFingerprint: sourceFingerprint(source, projection),
    networkPhase: source?.networkPhase,
    httpStatus: source?.httpStatus,
    retryDisposition,
    ...toLogFields(error),
  });
  return { type: 'api-error', ...error };
}

/** Converts a numeric error code of the gateway to an error event. */
export function projectZezeziziLegacyErrorCodeToApiError(
  code: number,
  message: string,
  { failure, ...options }: ApiErrorOptions & { failure?: EngineFailure } = {},
): ApiErrorEvent {
  const key = errorKeyOf(code, options);
  const error = resolveZezeziziLegacyErrorDescriptor(code, message, key, failure);
  log.info('ZezezIZI legacy error projected to API error', toLogFields(error));
  return { type: 'api-error', ...error };
}

export function resolveZezeziziLegacyErrorDescriptor(
  code: number,
  message: string,
  key: string,
  failure?: EngineFailure,
): ApiError {
  const policy = policyForZezeziziLegacyCode(code, key);
  return { ...describe(code, message, key, policy), ...(failure && failureFieldsOf(failure)) };
}

/** Converts a failure that this application detected itself to an error event. */
export function projectStableClientErrorCodeToApiError(
  code: number,
  message: string,
  options: StableClientErrorOptions = {},
): ApiErrorEvent {
  const { recoveryBlocked = false, initializationNetworkDiagnostics } = options;
  const key = errorKeyOf(code, options);
  const error = resolveStableClientErrorDescriptor(code, message, key, recoveryBlocked);
  log.info('Stable client error projected to API error', {
    ...toLogFields(error),
    ...safeInitializationNetworkDiagnostics(code, initializationNetworkDiagnostics),
  });
  return { type: 'api-error', ...error };
}

export function resolveStableClientErrorDescriptor(
  code: number,
  message: string,
  key: string,
  recoveryBlocked: boolean,
): ApiError {
  const policy: ApiErrorPolicy = recoveryBlocked
    ? { actions: ['none'], disposition: 'keep' }
    : policyForStableCode(code, key);
  return {
    ...describe(code, message, key, policy),
    ...(code === DEFAULT_AGENT_ERROR_CODE && { failureKind: 'unknown' }),
  };
}

/** Returns the log fields of a network failure during initialisation, and nothing for other errors. */
export function safeInitializationNetworkDiagnostics(
  code: number,
  diagnostics: unknown,
): Record<string, unknown> {
  if (code !== INITIALIZATION_NETWORK_ERROR_CODE) return {};
  const { summary: given, initializationAttempts: attempts } = readOwnFields(diagnostics);
  const summary = sanitizeInitializationNetworkFailureSummary(given);
  if (!summary) return {};
  const { phase, routeKind, transportCode, attemptCount, requestCommitted } = summary;
  const isCount = Number.isSafeInteger(attempts) && Number(attempts) >= 1 && Number(attempts) <= 64;
  return {
    failureOrigin: 'zezezizi-initialization',
    networkPhase: phase,
    routeKind,
    ...(transportCode && { transportCode }),
    ...(isCount && { initializationAttempts: attempts }),
    ...(attemptCount !== undefined && { networkAttemptCount: attemptCount }),
    ...(requestCommitted !== undefined && { requestCommitted }),
  };
}

function errorKeyOf(code: number, { resolveApiErrorKey }: ApiErrorOptions): string {
  return resolveApiErrorKey?.(code) ?? String(code);
}

function describe(code: number, message: string, key: string, policy: ApiErrorPolicy): ApiError {
  const [primary, secondary] = policy.actions;
  return {
    errorCode: code,
    errorKey: policy.errorKey ?? (code === DEFAULT_AGENT_ERROR_CODE ? 'unknown' : key),
    errorMessage: message,
    retryable: primary === 'retry' || null,
    primaryAction: { type: primary },
    ...(secondary && { secondaryAction: { type: secondary } }),
    conversationDisposition: policy.disposition,
    failureFingerprint: `nuvikwork-client:${code}`,
  };
}

function failureFieldsOf({
  kind,
  reason,
  source,
}: EngineFailure): Pick<ApiError, 'failureKind' | 'failureReason' | 'failureSource' | 'requestId'> {
  return {
    failureKind: kind,
    ...(source?.networkPhase && { failureSource: readApiErrorFailureSource(source) }),
    ...(reason && { failureReason: reason }),
    ...(source?.requestId && { requestId: source.requestId }),
  };
}

/** Returns only codes and flags, because messages and request ids must stay out of the log. */
function toLogFields(error: ApiError): Record<string, unknown> {
  return {
    code: error.errorCode,
    key: error.errorKey,
    kind: error.failureKind,
    reason: error.failureReason,
    hasRequestId: error.requestId !== undefined,
    retryable: error.retryable,
    primaryAction: error.primaryAction.type,
    secondaryAction: error.secondaryAction?.type,
    disposition: error.conversationDisposition,
  };
}

/** Returns a value that is equal for failures that should be counted as the same. */
export function buildFailureFingerprint({
  kind,
  reason,
  source,
}: Pick<EngineFailure, 'kind' | 'reason' | 'source'>): string {
  const parts = [kind, reason, source?.namespace, knownCodeOf(source), source?.httpStatus];
  if (source?.networkPhase) parts.push(source.code, source.networkPhase);
  return parts.map((part) => part ?? 'none').join(':');
}

/** Returns the source's code only if its reporter uses a fixed list of codes. */
function knownCodeOf(source: EngineFailureSource | undefined): string | number | undefined {
  if (source?.namespace === 'zezezizi-result') return source.code ?? source.type;
  return source?.namespace === 'nuvik-maas' ? source.code : undefined;
}

const token = /^[\w.:-]+$/;
const sanitisedSourceSchema = z.object({
  namespace: z.string().max(128).regex(token),
  code: z
    .union([z.int(), z.string().max(256).regex(token)])
    .optional()
    .catch(undefined),
  httpStatus: z.int().min(100).max(599).optional().catch(undefined),
  networkPhase: z
    .string()
    .regex(/^[a-z_]{1,64}$/)
    .optional()
    .catch(undefined),
});

/** Reduces a source to identifiers and numbers. Free text is dropped, because it could hold private data. */
export function readApiErrorFailureSource(value: unknown): ApiErrorFailureSource | undefined {
  return sanitisedSourceSchema.safeParse(value).data as ApiErrorFailureSource | undefined;
}

/**
 * Describes an error for remote observers. Recovery actions are left out, because they work only on the desktop.
 */
export function toRemoteApiErrorDescriptor(apiError: ApiError) {
  const { errorCode, errorKey, failureKind, failureReason, retryable } = apiError;
  const { conversationDisposition, failureFingerprint, requestId } = apiError;
  const failureSource = readApiErrorFailureSource(apiError.failureSource);
  return {
    errorCode,
    errorKey,
    failureKind,
    failureReason,
    retryable,
    conversationDisposition,
    failureFingerprint,
    ...(failureSource && { failureSource }),
    requestIdAvailable: requestId !== undefined,
  };
}
