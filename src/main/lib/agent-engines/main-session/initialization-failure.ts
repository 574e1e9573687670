import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { classifyNetworkError, type NetworkErrorType } from '#main/lib/network/network-error.ts';
import { isRecord } from '#shared/json.ts';
import type { TextKey } from '#shared/locale/translate.ts';
import {
  INITIALIZATION_CONNECT_TIMEOUT_ERROR_KEY,
  INITIALIZATION_DNS_FAILURE_ERROR_KEY,
  INITIALIZATION_PROXY_FAILURE_ERROR_KEY,
} from '#shared/messages/agent-error-codes.ts';

const maxCauses = 16;
const maxMessageLength = 512;
const legacyFailureMessage =
  /network attempt failed at\s+(dns|connect|tls|ssl|timeout|headers|body|unknown)/i;

/** Describes where a network request failed during an agent's start. It holds no private data. */
const summarySchema = z.object({
  phase: z.enum(['dns', 'connect', 'tls', 'timeout', 'headers', 'body', 'unknown']),
  routeKind: z.enum(['direct', 'proxy', 'loopback-proxy', 'unknown']).catch('unknown'),
  transportCode: z
    .enum([
      'ECONNREFUSED',
      'ECONNRESET',
      'ENOTFOUND',
      'EAI_AGAIN',
      'ETIMEDOUT',
      'UND_ERR_CONNECT_TIMEOUT',
    ])
    .optional()
    .catch(undefined),
  operation: z.literal('auth.getUserInfo').optional().catch(undefined),
  attemptCount: z.int().min(0).max(64).optional().catch(undefined),
  requestCommitted: z.boolean().optional().catch(undefined),
  terminalReason: z.enum(['exhausted', 'not-replayable']).optional().catch(undefined),
  contractExhausted: z.boolean().optional().catch(undefined),
});

export type InitializationNetworkFailureSummary = z.infer<typeof summarySchema>;

export function sanitizeInitializationNetworkFailureSummary(
  value: unknown,
): InitializationNetworkFailureSummary | undefined {
  return summarySchema.safeParse(value).data;
}

/** Returns the summary of the network failure that an error or one of its causes describes, if any. */
export function getInitializationNetworkFailureSummary(
  error: unknown,
): InitializationNetworkFailureSummary | undefined {
  let legacySummary: InitializationNetworkFailureSummary | undefined;
  const seen = new Set<unknown>();
  for (let next = error; isRecord(next) && !seen.has(next) && seen.size < maxCauses;) {
    seen.add(next);
    const summary = readStructured(next) ?? readStructured(next.result);
    if (summary) return summary;
    legacySummary ??= readMessage(next.message);
    next = next.cause;
  }
  return legacySummary ?? summarise(error);
}

function readStructured(value: unknown): InitializationNetworkFailureSummary | undefined {
  const details = isRecord(value) ? value.details : undefined;
  const failure = isRecord(details) ? details.networkFailure : undefined;
  if (!isRecord(failure) || failure.schemaVersion !== 1) return undefined;
  return sanitizeInitializationNetworkFailureSummary(failure);
}

function readMessage(message: unknown): InitializationNetworkFailureSummary | undefined {
  if (typeof message !== 'string' || message.length > maxMessageLength) return undefined;
  const step = legacyFailureMessage.exec(message)?.[1]?.toLowerCase();
  return sanitizeInitializationNetworkFailureSummary({ phase: step === 'ssl' ? 'tls' : step });
}

type FailureLocation = Pick<InitializationNetworkFailureSummary, 'phase' | 'routeKind'>;

const locationsByType: Partial<Record<NetworkErrorType, FailureLocation>> = {
  proxy_unreachable: { phase: 'connect', routeKind: 'proxy' },
  proxy_tunnel_failed: { phase: 'connect', routeKind: 'proxy' },
  connection_refused: { phase: 'connect', routeKind: 'unknown' },
  dns_failed: { phase: 'dns', routeKind: 'unknown' },
  timeout: { phase: 'timeout', routeKind: 'unknown' },
};

function summarise(error: unknown): InitializationNetworkFailureSummary | undefined {
  const { type, code } = classifyNetworkError(error);
  const location = locationsByType[type];
  return (
    location && sanitizeInitializationNetworkFailureSummary({ ...location, transportCode: code })
  );
}

/** Returns the key of a specific error text, or undefined if the general text applies. */
export function resolveInitializationNetworkErrorKey(
  summary: InitializationNetworkFailureSummary | undefined,
): string | undefined {
  if (!summary) return undefined;
  const { phase, routeKind, transportCode = '' } = summary;
  const isProxy = routeKind === 'proxy' || routeKind === 'loopback-proxy';
  if (isProxy && phase === 'connect' && transportCode === 'ECONNREFUSED') {
    return INITIALIZATION_PROXY_FAILURE_ERROR_KEY;
  }
  if (phase === 'dns' || ['ENOTFOUND', 'EAI_AGAIN'].includes(transportCode)) {
    return INITIALIZATION_DNS_FAILURE_ERROR_KEY;
  }
  const isTimeout = ['ETIMEDOUT', 'UND_ERR_CONNECT_TIMEOUT'].includes(transportCode);
  return phase === 'timeout' || (phase === 'connect' && isTimeout)
    ? INITIALIZATION_CONNECT_TIMEOUT_ERROR_KEY
    : undefined;
}

const reasonsByPhase: Partial<Record<InitializationNetworkFailureSummary['phase'], TextKey>> = {
  dns: 'executionError.networkReason.dns',
  connect: 'executionError.networkReason.connect',
  tls: 'executionError.networkReason.tls',
};

/** Returns the reason for the failure in the user's language. */
export function getInitializationNetworkFailureReason(error: unknown): string {
  const summary = getInitializationNetworkFailureSummary(error);
  if (!summary) return t('executionError.networkReason.connection');
  return t(reasonsByPhase[summary.phase] ?? 'executionError.networkReason.network');
}
