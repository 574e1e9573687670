import * as z from 'zod';

/** Every record carries this version. Readers reject any other. */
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

/** Refines the kind of a failure. */
const reasonSchema = z.enum([
  'engine-cleanup-failed',
  'compaction-failed',
  'session-create-directory',
  'invalid-request',
  'service-unavailable',
  'request-timeout',
  'account-quota-exhausted',
  'billing-cycle-quota-exhausted',
  'context-length-exceeded',
  'sandbox-approval-expired',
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

/** A duration of up to seven days. Other values are dropped. */
const milliseconds = z.number().min(0).max(604_800_000).optional().catch(undefined);
const timeoutFields = {
  /** The operation that timed out. */
  operation: z.enum(['connect', 'response', 'request', 'unknown']),
  timeoutMs: milliseconds,
  elapsedMs: milliseconds,
};

/** Says whose deadline expired. */
export const engineTimeoutFactsSchema = z.discriminatedUnion('origin', [
  z.object({
    origin: z.literal('client'),
    deadlineOwner: z.enum(['acp-session', 'model-proxy', 'network-runtime', 'harness']),
    ...timeoutFields,
  }),
  z.object({
    origin: z.literal('gateway'),
    deadlineOwner: z.literal('gateway'),
    ...timeoutFields,
  }),
  z.object({
    origin: z.literal('provider'),
    deadlineOwner: z.literal('provider'),
    ...timeoutFields,
  }),
  z.object({
    origin: z.literal('unattributed'),
    deadlineOwner: z.literal('unknown'),
    ...timeoutFields,
  }),
]);

const boundedText = z.string().min(1).max(256);

/** Identifies who reported the failure, with its own error code. */
export const engineFailureSourceSchema = z.object({
  namespace: z.string().min(1).max(128),
  code: z.union([z.number(), z.string().max(256)]).optional(),
  type: boundedText.optional(),
  httpStatus: z.int().min(100).max(599).optional(),
  requestId: boundedText.optional(),
  /** The network phase in which the request failed. */
  networkPhase: networkFailurePhaseSchema.optional(),
  timeout: engineTimeoutFactsSchema.optional(),
});

const engineFailureSchema = z.object({
  classificationStatus: z.enum(['classified', 'unclassified']),
  unclassifiedReason: z.string().optional(),
  schemaVersion: z.literal(ENGINE_FAILURE_SCHEMA_VERSION),
  kind: engineFailureKindSchema,
  reason: reasonSchema.optional(),
  phase: z.enum(['initialize', 'session-create', 'turn', 'transport', 'process', 'shutdown']),
  /** A message that is safe to show to the user. */
  safeMessage: z.string().min(1).max(2049),
  retryDisposition: z.enum(['non-retryable', 'user-retryable', 'unknown']),
  retryState: z.unknown().optional(),
  source: engineFailureSourceSchema.optional(),
  conflictingEvidence: z.unknown().optional(),
  /** One of our own error codes, which takes precedence over the kind. */
  stableCode: z.object({ namespace: z.literal('nuvikwork-client'), value: z.int() }).optional(),
  diagnostics: z.object({
    authoritative: z.literal(true).optional(),
    /** Identifies the decoder that classified the failure. */
    decoderId: z.string().min(1).max(128),
    protocol: z.enum(['process', 'host', 'zezezizi-sdk', 'acp']),
    serviceFailure: z.unknown().optional(),
  }),
});

/** Describes why a turn or an engine failed, in a form that all engines share. */
export type EngineFailure = z.infer<typeof engineFailureSchema>;
export type EngineFailureKind = z.infer<typeof engineFailureKindSchema>;
export type EngineFailureReason = z.infer<typeof reasonSchema>;
export type EngineFailureSource = z.infer<typeof engineFailureSourceSchema>;
export type EngineTimeoutFacts = z.infer<typeof engineTimeoutFactsSchema>;
export type NetworkFailurePhase = z.infer<typeof networkFailurePhaseSchema>;

/** Validates a record that came from an engine or a file. */
export function isEngineFailure(value: unknown): value is EngineFailure {
  return engineFailureSchema.safeParse(value).success;
}
