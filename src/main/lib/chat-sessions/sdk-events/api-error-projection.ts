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
  policyForStableCode,
  policyForZezeziziLegacyCode,
  refineQuotaPolicy,
  resolveAgentErrorCodeByKind,
} from './api-error-policy.ts';

const log = createCategoryLogger('AgentError');

export interface ApiErrorOptions {
  /** Finer texts than the code alone gives: who pays, for example. */
  resolveApiErrorKey?: (code: number) => string | undefined;
}

interface StableClientErrorOptions extends ApiErrorOptions {
  /** Nothing that the user could do now would help. */
  recoveryBlocked?: boolean;
  /** For the log, when an agent could not be made ready. */
  initializationNetworkDiagnostics?: unknown;
}

type ApiErrorEvent = SessionEventOf<'api-error'>;

/** The failure of an engine; a code of ours counts in place of its kind. */
export function projectEngineFailureToApiError(
  failure: EngineFailure,
  options: ApiErrorOptions = {},
): ApiErrorEvent {
  const code = failure.stableCode?.value ?? resolveAgentErrorCodeByKind(failure.kind);
  const key = errorKeyOf(code, options);
  const policy = refineQuotaPolicy(failure.reason, key, policyForStableCode(code, key));
  const error: ApiError = {
    ...describe(code, failure.safeMessage, key, policy),
    ...factsOf(failure),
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
    ...logFacts(error),
  });
  return { type: 'api-error', ...error };
}

/** A number with which the gateway refuses. */
export function projectZezeziziLegacyErrorCodeToApiError(
  code: number,
  message: string,
  { failure, ...options }: ApiErrorOptions & { failure?: EngineFailure } = {},
): ApiErrorEvent {
  const key = errorKeyOf(code, options);
  const error = resolveZezeziziLegacyErrorDescriptor(code, message, key, failure);
  log.info('ZezezIZI legacy error projected to API error', logFacts(error));
  return { type: 'api-error', ...error };
}

export function resolveZezeziziLegacyErrorDescriptor(
  code: number,
  message: string,
  key: string,
  failure?: EngineFailure,
): ApiError {
  const policy = policyForZezeziziLegacyCode(code, key);
  return { ...describe(code, message, key, policy), ...(failure && factsOf(failure)) };
}

/** A failure that this application has found out itself. */
export function projectStableClientErrorCodeToApiError(
  code: number,
  message: string,
  options: StableClientErrorOptions = {},
): ApiErrorEvent {
  const { recoveryBlocked = false, initializationNetworkDiagnostics } = options;
  const key = errorKeyOf(code, options);
  const error = resolveStableClientErrorDescriptor(code, message, key, recoveryBlocked);
  log.info('Stable client error projected to API error', {
    ...logFacts(error),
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

/** Where the network gave up; nothing for any other error. */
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
    errorKey: code === DEFAULT_AGENT_ERROR_CODE ? 'unknown' : (policy.errorKey ?? key),
    errorMessage: message,
    retryable: primary === 'retry' || null,
    primaryAction: { type: primary },
    ...(secondary && { secondaryAction: { type: secondary } }),
    conversationDisposition: policy.disposition,
    failureFingerprint: `nuvikwork-client:${code}`,
  };
}

function factsOf({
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

/** Codes and flags. Messages and request ids stay out of the log. */
function logFacts(error: ApiError): Record<string, unknown> {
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

/** Equal for failures that are the same to whoever counts them. */
export function buildFailureFingerprint({
  kind,
  reason,
  source,
}: Pick<EngineFailure, 'kind' | 'reason' | 'source'>): string {
  const parts = [kind, reason, source?.namespace, knownCodeOf(source), source?.httpStatus];
  if (source?.networkPhase) parts.push(source.code, source.networkPhase);
  return parts.map((part) => part ?? 'none').join(':');
}

/** Only these reporters have codes from a fixed list. */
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

/** What may be told about a source: words and numbers, never a text in which something could hide. */
export function readApiErrorFailureSource(value: unknown): ApiErrorFailureSource | undefined {
  return sanitisedSourceSchema.safeParse(value).data as ApiErrorFailureSource | undefined;
}

/** For those who follow the conversation from elsewhere. What to do about it is done at the desk. */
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
