import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import { OWN_MODEL_FAILURE_NAMESPACE } from '#shared/messages/agent-error-codes.ts';
import {
  engineFailureSourceSchema,
  type NetworkFailurePhase,
} from '#shared/messages/engine-failure.ts';
import { readEnvelopeTimeoutFacts } from './timeout-facts.ts';

const resolverCodes = new Set(['ENOTFOUND', 'EAI_AGAIN', 'EAI_FAIL', 'EAI_NODATA', 'ENODATA']);
const connectCodes = new Set([
  'ECONNREFUSED',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENETDOWN',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
]);
const phasesByCode = lookupTable<NetworkFailurePhase>({
  UND_ERR_PROXY: 'proxy_connect_tunnel',
  UND_ERR_HEADERS_TIMEOUT: 'response_headers',
  UND_ERR_BODY_TIMEOUT: 'response_body_read',
  EPIPE: 'request_write',
  EPROTO: 'tls_handshake',
  ERR_TLS_HANDSHAKE_TIMEOUT: 'tls_handshake',
});

/** Returns the network phase in which a request fails with this code. */
export function phaseForCode(code: string, viaProxy: boolean): NetworkFailurePhase {
  if (resolverCodes.has(code)) return 'system_dns';
  if (connectCodes.has(code)) return viaProxy ? 'proxy_tcp_connect' : 'tcp_connect';
  if (/CERT|SELF_SIGNED|VERIFY_LEAF/.test(code)) return 'tls_handshake';
  return phasesByCode[code] ?? 'unknown';
}

const filledText = z.string().min(1).max(256);
const millisecondsOnly = z.number().min(0).max(604_800_000).optional();
const { namespace: _namespace, ...sourceFields } = engineFailureSourceSchema.shape;
const declaredSourceSchema = z.object({
  ...sourceFields,
  code: z.union([z.int(), filledText]).optional(),
  timeout: z.looseObject({ timeoutMs: millisecondsOnly, elapsedMs: millisecondsOnly }).optional(),
});

/** Returns true if any field of a source that an engine declared is invalid. */
export function hasMalformedFailureSource(source: Record<string, unknown>): boolean {
  const { success, data } = declaredSourceSchema.safeParse(source);
  if (!success) return true;
  const { timeout, ...rest } = data;
  return timeout !== undefined && !readEnvelopeTimeoutFacts(timeout, rest);
}

const knownNamespaces = new Set([
  'engine-process-launch',
  'engine-process-cleanup',
  'engine-process-exit',
  'engine-transport',
  'acp-session',
  'acp-stop-reason',
  'desktop-host',
  'acp-json-rpc',
  'codex-acp',
  'engine-runtime-event-channel',
  'zezezizi-runtime',
  'zezezizi-result',
  'nuvik-maas',
  OWN_MODEL_FAILURE_NAMESPACE,
]);
const knownTokens = new Set([
  'cleanup-failed',
  'ENOENT',
  'ENOTDIR',
  'EACCES',
  'EPERM',
  'EPIPE',
  'ECONNRESET',
  'EPROTO',
  ...resolverCodes,
  ...connectCodes,
  ...Object.keys(phasesByCode),
  'UND_ERR_SOCKET',
  'WORKING_DIRECTORY_MISSING',
  'AGENT_SESSION_EXPIRED',
  'invalid_request_error',
  'authentication_error',
  'billing_error',
  'permission_error',
  'not_found_error',
  'request_too_large',
  'rate_limit_error',
  'timeout_error',
  'overloaded_error',
  'api_error',
]);

interface SourceProjection {
  sourceNamespace?: string;
  sourceCode?: number | string;
  sourceType?: string;
}

/** Reduces a source to what is safe to log: known identifiers and numbers. */
export function projectEngineFailureSource(source: unknown): SourceProjection {
  const { namespace, code, type } = readOwnFields(source);
  const isCodeKnown =
    Number.isSafeInteger(code) || (typeof code === 'string' && knownTokens.has(code));
  return {
    ...(typeof namespace === 'string' &&
      knownNamespaces.has(namespace) && { sourceNamespace: namespace }),
    ...(isCodeKnown && { sourceCode: code as number | string }),
    ...(typeof type === 'string' && knownTokens.has(type) && { sourceType: type }),
  };
}

/** Returns a digest by which equal sources can be found in the log without logging their text. */
export function sourceFingerprint(
  source: unknown,
  { sourceNamespace, sourceCode, sourceType }: SourceProjection,
): string | undefined {
  const { namespace, code, type } = readOwnFields(source);
  const texts = [namespace, code, type].map((value) => filledText.safeParse(value).data);
  const told = [sourceNamespace, sourceCode, sourceType];
  if (texts.every((text, index) => text === undefined || told[index] !== undefined)) {
    return undefined;
  }
  const [namespaceText = null, codeText, typeText = null] = texts;
  const codeFact = codeText ?? (Number.isSafeInteger(code) ? code : null);
  return sha256Hex(JSON.stringify(['engine-source-v1', namespaceText, codeFact, typeText]));
}

/** Describes which part of an engine's service failed while it read a session's directories. */
const serviceFailureSchema = z.object({
  schemaVersion: z.literal(1),
  stage: z.literal('directory-snapshot'),
  component: z.enum(['workspace', 'filesystem', 'version-control', 'session-store']),
  code: z
    .enum(['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ETIMEDOUT', 'service-unavailable'])
    .optional()
    .catch(undefined),
});

export type EngineServiceFailureDiagnostic = z.infer<typeof serviceFailureSchema>;

export function readServiceFailureDiagnostic(
  value: unknown,
): EngineServiceFailureDiagnostic | undefined {
  return serviceFailureSchema.safeParse(readOwnFields(value)).data;
}

/** Reads a record's own data fields. Getters are not invoked, because an error can carry untrusted objects. */
export function readOwnFields(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) return {};
  try {
    const fields = Object.entries(Object.getOwnPropertyDescriptors(value));
    return Object.fromEntries(fields.map(([name, field]) => [name, field.value as unknown]));
  } catch {
    return {};
  }
}
