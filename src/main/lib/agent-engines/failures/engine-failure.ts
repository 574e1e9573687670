import { redactSecrets } from '#main/lib/network/log-redaction.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  ENGINE_FAILURE_SCHEMA_VERSION,
  type EngineFailure,
  type EngineFailureKind,
  type EngineFailureSource,
} from '#shared/messages/engine-failure.ts';

/** What somebody saw go wrong. */
export interface EngineFailureObservation {
  phase: EngineFailure['phase'];
  protocol: EngineFailure['diagnostics']['protocol'];
  cause: unknown;
}

interface EngineFailureInput {
  observation: EngineFailureObservation;
  /** Who judged it. */
  decoderId: string;
  kind: EngineFailureKind;
  reason?: string;
  retryDisposition?: EngineFailure['retryDisposition'];
  source?: EngineFailureSource;
}

const maxMessageLength = 2048;

export function createEngineFailure(input: EngineFailureInput): EngineFailure {
  const { observation, decoderId, kind, reason, source } = input;
  return {
    ...deriveFailureClassification(kind, source),
    schemaVersion: ENGINE_FAILURE_SCHEMA_VERSION,
    kind,
    ...(reason && { reason }),
    phase: observation.phase,
    safeMessage: sanitizeFailureMessage(observation.cause),
    retryDisposition: input.retryDisposition ?? 'unknown',
    ...(source && { source }),
    diagnostics: { decoderId, protocol: observation.protocol },
  };
}

/** Tells a failure that nobody reported a code for from one whose code nobody knows. */
export function deriveFailureClassification(
  kind: EngineFailureKind,
  source: EngineFailureSource | undefined,
): Pick<EngineFailure, 'classificationStatus' | 'unclassifiedReason'> {
  if (kind !== 'unknown') return { classificationStatus: 'classified' };
  const code = source?.code ?? '';
  const reasons: Record<string, string> = { '': 'missing-source-code', '0': 'fallback-code' };
  const unclassifiedReason = reasons[String(code)] ?? 'unmapped-code';
  return { classificationStatus: 'unclassified', unclassifiedReason };
}

function sanitizeFailureMessage(cause: unknown): string {
  const message = redactSecrets(errorMessage(cause)).trim();
  return message.slice(0, maxMessageLength) || 'Engine request failed';
}
