import { redactSecrets } from '#main/lib/logging/log-redaction.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  ENGINE_FAILURE_SCHEMA_VERSION,
  type EngineFailure,
  type EngineFailureSource,
} from '#shared/messages/engine-failure.ts';
import { resolveFailureTimeout } from './timeout-facts.ts';

/** The raw evidence of a failure, before it is classified. */
export interface EngineFailureObservation {
  phase: EngineFailure['phase'];
  protocol: EngineFailure['diagnostics']['protocol'];
  cause?: unknown;
  /** Set if the failure was observed as a process exit. */
  processExit?: { code: number | null; signal: string | null };
}

export interface EngineFailureDecoder {
  decode: (observation: EngineFailureObservation) => EngineFailure;
}

interface EngineFailureInput extends Partial<
  Pick<
    EngineFailure,
    | 'reason'
    | 'unclassifiedReason'
    | 'retryDisposition'
    | 'retryState'
    | 'source'
    | 'conflictingEvidence'
    | 'stableCode'
    | 'safeMessage'
  >
> {
  observation: EngineFailureObservation;
  decoderId: string;
  kind: EngineFailure['kind'];
  authoritative?: boolean;
}

const maxMessageLength = 2048;

export function createEngineFailure(input: EngineFailureInput): EngineFailure {
  const { observation, decoderId, kind, reason, source, authoritative } = input;
  const { retryState, conflictingEvidence, stableCode } = input;
  return {
    ...deriveFailureClassification({ kind, source }, input.unclassifiedReason),
    schemaVersion: ENGINE_FAILURE_SCHEMA_VERSION,
    kind,
    ...(reason && { reason }),
    phase: observation.phase,
    safeMessage: sanitizeFailureMessage(input.safeMessage ?? observation.cause),
    retryDisposition: input.retryDisposition ?? 'unknown',
    ...(retryState !== undefined && { retryState }),
    ...(source && {
      source: kind === 'timeout' ? { ...source, timeout: resolveFailureTimeout(source) } : source,
    }),
    ...(conflictingEvidence !== undefined && { conflictingEvidence }),
    ...(stableCode && { stableCode }),
    diagnostics: {
      ...(authoritative && { authoritative }),
      decoderId,
      protocol: observation.protocol,
    },
  };
}

/** Classifies a failure, distinguishing a missing code from an unrecognised one. */
export function deriveFailureClassification(
  failure: { kind: EngineFailure['kind']; source?: EngineFailureSource } | undefined,
  unclassifiedReason?: string,
): Pick<EngineFailure, 'classificationStatus' | 'unclassifiedReason'> {
  if (failure && failure.kind !== 'unknown') return { classificationStatus: 'classified' };
  const reason = failure ? (unclassifiedReason ?? reasonOfCode(failure.source)) : 'missing-failure';
  return { classificationStatus: 'unclassified', unclassifiedReason: reason };
}

function reasonOfCode({ code = '' }: Partial<EngineFailureSource> = {}): string {
  if (code === '') return 'missing-source-code';
  return String(code) === '0' ? 'fallback-code' : 'unmapped-code';
}

function sanitizeFailureMessage(cause: unknown): string {
  const message = cause === undefined ? '' : redactSecrets(errorMessage(cause)).trim();
  return message.slice(0, maxMessageLength) || 'Engine request failed';
}
