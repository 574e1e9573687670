import { z } from 'zod';

/** Every record carries it; a reader that finds another number does not trust the rest. */
export const ENGINE_FAILURE_SCHEMA_VERSION = 1;

export const engineFailureKindSchema = z.enum([
  'authentication-required',
  'permission-denied',
  'credit-exhausted',
  'rate-limited',
  'invalid-request',
  'model-not-found',
  'model-unavailable',
  'server-overloaded',
  'context-window-exceeded',
  'content-policy',
  'unsupported-media',
  'dependency-unavailable',
  'server-error',
  'timeout',
  'network',
  'runtime-limit',
  'process-exited',
  'protocol-error',
  'unknown',
]);

export const networkFailurePhaseSchema = z.enum([
  'system_dns',
  'tcp_connect',
  'proxy_tcp_connect',
  'proxy_connect_tunnel',
  'tls_handshake',
  'request_write',
  'response_headers',
  'response_body_read',
  'unknown',
]);

/** Who owned the deadline that expired. */
const engineTimeoutFactsSchema = z.object({
  origin: z.enum(['client', 'gateway', 'provider', 'unattributed']),
  operation: z.string(),
  deadlineOwner: z.enum([
    'acp-session',
    'model-proxy',
    'network-runtime',
    'harness',
    'gateway',
    'provider',
    'unknown',
  ]),
  timeoutMs: z.number().optional(),
  elapsedMs: z.number().optional(),
});

const boundedText = z.string().min(1).max(256);

/** Who reported the failure, and with which code of its own. */
const engineFailureSourceSchema = z.object({
  namespace: z.string().min(1).max(128),
  code: z.union([z.int(), boundedText]).optional(),
  type: boundedText.optional(),
  httpStatus: z.int().min(100).max(599).optional(),
  requestId: boundedText.optional(),
  networkPhase: networkFailurePhaseSchema.optional(),
  timeout: engineTimeoutFactsSchema.optional(),
});

/** Why a turn, an engine process or the host's part of a turn failed, whatever ran it. */
const engineFailureSchema = z.object({
  classificationStatus: z.enum(['classified', 'unclassified']),
  unclassifiedReason: z.string().optional(),
  schemaVersion: z.literal(ENGINE_FAILURE_SCHEMA_VERSION),
  kind: engineFailureKindSchema,
  reason: z.string().min(1).max(128).optional(),
  phase: z.enum(['initialize', 'session-create', 'turn', 'transport', 'process', 'shutdown']),
  /** May be shown to the user. */
  safeMessage: z.string().min(1).max(2049),
  retryDisposition: z.enum(['non-retryable', 'user-retryable', 'unknown']),
  retryState: z.unknown().optional(),
  source: engineFailureSourceSchema.optional(),
  conflictingEvidence: z.unknown().optional(),
  /** An error code of ours that says more than the kind. */
  stableCode: z.object({ namespace: z.literal('nuvikwork-client'), value: z.int() }).optional(),
  diagnostics: z.object({
    authoritative: z.literal(true).optional(),
    decoderId: z.string().min(1).max(128),
    protocol: z.enum(['process', 'host', 'zezezizi-sdk', 'acp']),
    serviceFailure: z.unknown().optional(),
  }),
});

export type EngineFailure = z.infer<typeof engineFailureSchema>;
export type EngineFailureKind = z.infer<typeof engineFailureKindSchema>;
export type EngineFailureSource = z.infer<typeof engineFailureSourceSchema>;
export type NetworkFailurePhase = z.infer<typeof networkFailurePhaseSchema>;

/** For records that come from an engine or from a file. */
export function isEngineFailure(value: unknown): value is EngineFailure {
  return engineFailureSchema.safeParse(value).success;
}
