import * as z from 'zod/mini';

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
const milliseconds = z.catch(
  z.optional(z.number().check(z.minimum(0), z.maximum(604_800_000))),
  undefined,
);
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

const boundedText = z.string().check(z.minLength(1), z.maxLength(256));

/** Identifies who reported the failure, with its own error code. */
export const engineFailureSourceSchema = z.object({
  namespace: z.string().check(z.minLength(1), z.maxLength(128)),
  code: z.optional(z.union([z.number(), z.string().check(z.maxLength(256))])),
  type: z.optional(boundedText),
  httpStatus: z.optional(z.int().check(z.minimum(100), z.maximum(599))),
  requestId: z.optional(boundedText),
  /** The network phase in which the request failed. */
  networkPhase: z.optional(networkFailurePhaseSchema),
  timeout: z.optional(engineTimeoutFactsSchema),
});

const engineFailureSchema = z.object({
  classificationStatus: z.enum(['classified', 'unclassified']),
  unclassifiedReason: z.optional(z.string()),
  schemaVersion: z.literal(ENGINE_FAILURE_SCHEMA_VERSION),
  kind: engineFailureKindSchema,
  reason: z.optional(reasonSchema),
  phase: z.enum(['initialize', 'session-create', 'turn', 'transport', 'process', 'shutdown']),
  /** A message that is safe to show to the user. */
  safeMessage: z.string().check(z.minLength(1), z.maxLength(2049)),
  retryDisposition: z.enum(['non-retryable', 'user-retryable', 'unknown']),
  retryState: z.optional(z.unknown()),
  source: z.optional(engineFailureSourceSchema),
  conflictingEvidence: z.optional(z.unknown()),
  /** One of our own error codes, which takes precedence over the kind. */
  stableCode: z.optional(z.object({ namespace: z.literal('nuvikwork-client'), value: z.int() })),
  diagnostics: z.object({
    authoritative: z.optional(z.literal(true)),
    /** Identifies the decoder that classified the failure. */
    decoderId: z.string().check(z.minLength(1), z.maxLength(128)),
    protocol: z.enum(['process', 'host', 'zezezizi-sdk', 'acp']),
    serviceFailure: z.optional(z.unknown()),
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
