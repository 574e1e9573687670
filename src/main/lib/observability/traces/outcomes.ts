import type { EngineFailure, EngineFailureKind } from '#shared/messages/engine-failure.ts';
import { type Attributes, isModelSpan } from './attributes.ts';

/** Maps the analytics names of a turn's failure fields to their trace attributes. */
export const TERMINAL_FAILURE_TRACE_NAMES = {
  failure_kind: 'nk.error.kind',
  failure_reason: 'nk.error.reason',
  failure_phase: 'nk.error.phase',
  http_status: 'nk.error.http_status',
  error_code: 'nk.error.code',
  error_missing_fields: 'nk.error.missing_fields',
} as const;

const stages: Partial<Record<EngineFailureKind, string>> = {
  'authentication-required': 'model',
  'credit-exhausted': 'model',
  'rate-limited': 'model',
  'invalid-request': 'model',
  'model-not-found': 'model',
  'model-unavailable': 'model',
  'server-overloaded': 'model',
  'server-error': 'model',
  'context-window-exceeded': 'model',
  'content-policy': 'model',
  'unsupported-media': 'model',
  'dependency-unavailable': 'prepare',
  network: 'transport',
  'runtime-limit': 'engine',
  'process-exited': 'engine',
  'protocol-error': 'engine',
};
const stagesByPhase: Partial<Record<EngineFailure['phase'], string>> = {
  initialize: 'prepare',
  'session-create': 'prepare',
  transport: 'transport',
  process: 'engine',
  shutdown: 'engine',
};

type TurnFailureFacts = Pick<EngineFailure, 'kind' | 'reason' | 'phase' | 'source'>;

/** Returns the attributes that say why a turn ended and at which stage it failed. */
export function turnOutcomeAttributes(
  turn:
    | { outcome: 'failed'; failure: TurnFailureFacts }
    | { outcome: 'completed' | 'cancelled' | 'denied' },
): Attributes {
  if (turn.outcome !== 'failed') return { 'nk.termination.reason': turn.outcome };
  const { kind, reason, phase, source } = turn.failure;
  const names = TERMINAL_FAILURE_TRACE_NAMES;
  return {
    [names.failure_kind]: kind,
    ...(reason && { [names.failure_reason]: reason }),
    [names.failure_phase]: phase,
    ...(source?.httpStatus && { [names.http_status]: source.httpStatus }),
    ...(source?.code !== undefined && { [names.error_code]: String(source.code) }),
    'nk.termination.reason': kind,
    'nk.error.stage': failureStage(turn.failure),
  };
}

function failureStage({ kind, phase, reason }: TurnFailureFacts): string {
  if (kind === 'timeout' && phase === 'turn' && reason === 'request-timeout') return 'model';
  return stages[kind] ?? stagesByPhase[phase] ?? 'unknown';
}

/** Marks a failed model call as timed out when the proxy saw a time-out that the engine did not report. */
export function modelRequestOutcomeAttributes(
  span: { name: string; attributes: Readonly<Record<string, unknown>> },
  topology: { modelRequestTimedOut(span: object): boolean },
): Attributes {
  const { 'nk.execution.result_source': source, 'nk.execution.result': result } = span.attributes;
  if (!isModelSpan(span.name) || source === 'native' || source === 'model_proxy') return {};
  const isOpen = result === 'failed' || result === 'unknown';
  const isCancelled = span.attributes['nk.outcome'] === 'cancelled';
  if (!isOpen || isCancelled || !topology.modelRequestTimedOut(span)) {
    return { 'nk.execution.result_source': 'native' };
  }
  return {
    'nk.native.execution.result': result,
    'nk.execution.result': 'timed_out',
    'nk.execution.result_source': 'model_proxy',
    'nk.error.kind': 'timeout',
    'nk.error.stage': 'model',
    'nk.error.code': 'UPSTREAM_TIMEOUT',
  };
}

/** Returns the ids under which the model service logged a request. */
export function upstreamCorrelationAttributes(
  headers: Readonly<Record<string, unknown>>,
): Attributes {
  const traceId = firstId(headers, ['x-mm-trace-id', 'x-trace-id', 'trace-id']);
  const requestId = firstId(headers, ['x-request-id', 'request-id']);
  return {
    ...(traceId && { 'nk.upstream.trace.id': traceId }),
    ...(requestId && { 'nk.upstream.request.id': requestId }),
  };
}

function firstId(headers: Readonly<Record<string, unknown>>, names: string[]): string | undefined {
  for (const name of names) {
    const matches = Object.keys(headers).filter((key) => key.toLowerCase() === name);
    // A repeated header is ambiguous, so it is ignored.
    const value = matches.length === 1 ? headers[matches[0]!] : undefined;
    if (typeof value === 'string' && /^[\w.:-]{1,128}$/.test(value)) return value;
  }
  return undefined;
}
