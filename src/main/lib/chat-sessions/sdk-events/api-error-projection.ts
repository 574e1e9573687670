import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import type { ApiError, ApiErrorSource } from '#shared/messages/api-error.ts';
import type { EngineFailure, EngineFailureSource } from '#shared/messages/engine-failure.ts';
import type { SessionEventOf } from '#shared/messages/session-events.ts';
import {
  policyForErrorCode,
  refineQuotaPolicy,
  resolveAgentErrorCodeByKind,
  type ApiErrorPolicy,
} from './api-error-policy.ts';

const log = createCategoryLogger('AgentError');

export interface ApiErrorOptions {
  /** Finer texts than the code alone gives: who pays, for example. */
  resolveApiErrorKey?: (code: number) => string | undefined;
  /** Nothing that the user could do now would help. */
  recoveryBlocked?: boolean;
}

type ApiErrorEvent = SessionEventOf<'api-error'>;

/** The failure of an engine, whose own code says more than its kind when it has one. */
export function projectEngineFailureToApiError(
  failure: EngineFailure,
  options: ApiErrorOptions = {},
): ApiErrorEvent {
  const code = failure.stableCode?.value ?? resolveAgentErrorCodeByKind(failure.kind);
  const key = errorKeyOf(code, options);
  const policy = refineQuotaPolicy(failure.reason, key, policyForErrorCode(code, key));
  const { source } = failure;
  const event: ApiErrorEvent = {
    ...describe(code, failure.safeMessage, policy),
    failureKind: failure.kind,
    ...(source?.networkPhase && { failureSource: readApiErrorFailureSource(source) }),
    ...(failure.reason !== undefined && { failureReason: failure.reason }),
    ...(source?.requestId !== undefined && { requestId: source.requestId }),
    failureFingerprint: buildFailureFingerprint(failure),
  };
  log.info('Engine failure projected to API error', {
    ...facts(event),
    decoderId: failure.diagnostics.decoderId,
    protocol: failure.diagnostics.protocol,
    httpStatus: source?.httpStatus,
    networkPhase: source?.networkPhase,
    retryDisposition: failure.retryDisposition,
  });
  return event;
}

/** A numbered failure: of the agent SDK, of the model gateway, or of this application itself. */
export function projectErrorCodeToApiError(
  code: number,
  message: string,
  options: ApiErrorOptions = {},
): ApiErrorEvent {
  const policy = policyForErrorCode(code, errorKeyOf(code, options));
  const event = describe(
    code,
    message,
    options.recoveryBlocked ? { ...policy, action: 'none' } : policy,
  );
  log.info('Error code projected to API error', facts(event));
  return event;
}

function errorKeyOf(code: number, options: ApiErrorOptions): string {
  return options.resolveApiErrorKey?.(code) ?? String(code);
}

function describe(code: number, message: string, policy: ApiErrorPolicy): ApiErrorEvent {
  return {
    type: 'api-error',
    errorCode: code,
    errorKey: policy.errorKey,
    errorMessage: message,
    retryable: policy.action === 'retry' || null,
    primaryAction: { type: policy.action },
    // Once the network is back, the same message may go through.
    ...(policy.action === 'open-network-diagnostics' && { secondaryAction: { type: 'retry' } }),
    conversationDisposition: policy.action === 'new-chat' ? 'new-chat' : 'keep',
    failureFingerprint: `nuvikwork-client:${code}`,
  };
}

/** Codes and flags. Messages and request ids stay out of the log. */
function facts(error: ApiError): Record<string, unknown> {
  return {
    code: error.errorCode,
    key: error.errorKey,
    kind: error.failureKind,
    reason: error.failureReason,
    hasRequestId: error.requestId !== undefined,
    retryable: error.retryable,
    primaryAction: error.primaryAction.type,
    disposition: error.conversationDisposition,
  };
}

const sourceToken = /^[\w.:-]{1,256}$/;

/** What may be told about a source: tokens and numbers, never a text in which something could hide. */
function readApiErrorFailureSource(source: EngineFailureSource): ApiErrorSource | undefined {
  const { namespace, code, httpStatus, networkPhase } = source;
  if (!sourceToken.test(namespace)) return undefined;
  const isCodeSafe = typeof code === 'number' || (code !== undefined && sourceToken.test(code));
  return {
    namespace,
    ...(isCodeSafe && { code }),
    ...(httpStatus !== undefined && { httpStatus }),
    ...(networkPhase && { networkPhase }),
  };
}

/** Equal for failures that are the same to whoever counts them. */
function buildFailureFingerprint({ kind, reason, source }: EngineFailure): string {
  const parts: (string | number | undefined)[] = [
    kind,
    reason,
    source?.namespace,
    source && knownSourceCode(source),
    source?.httpStatus,
  ];
  if (source?.networkPhase) parts.push(source.code, source.networkPhase);
  return parts.map((part) => part ?? 'none').join(':');
}

/** Only these reporters have codes from a fixed list. */
function knownSourceCode(source: EngineFailureSource): string | number | undefined {
  if (source.namespace === 'zezezizi-result') return source.code ?? source.type;
  return source.namespace === 'nuvik-maas' ? source.code : undefined;
}
