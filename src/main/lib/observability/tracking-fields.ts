import * as z from 'zod';
import { engineFailureKindSchema } from '#shared/messages/engine-failure.ts';
import { agentTraceAttributes } from './traces/attributes.ts';
import { TERMINAL_FAILURE_TRACE_NAMES } from './traces/outcomes.ts';

type Fields = Readonly<Record<string, unknown>>;

const usageFieldNames = {
  inputTokens: 'input_tokens',
  outputTokens: 'output_tokens',
  cacheCreationInputTokens: 'cache_creation_input_tokens',
  cacheReadInputTokens: 'cache_read_input_tokens',
};

/** Converts a model call's token usage to tracking fields, dropping negative and non-finite counts. */
export function toUsageTrackingFields(
  usage?: Partial<Record<keyof typeof usageFieldNames, unknown>>,
): Record<string, number> {
  const fields: Record<string, number> = {};
  for (const [key, name] of Object.entries(usageFieldNames)) {
    const count = usage?.[key as keyof typeof usageFieldNames];
    if (typeof count === 'number' && Number.isFinite(count) && count >= 0) fields[name] = count;
  }
  return fields;
}

const authDiagnosticSchemas = {
  operation: z.enum([
    'code',
    'device-authorization',
    'device-poll',
    'pat',
    'qr',
    'refresh',
    'revoke',
    'web-identity',
  ]),
  network_error_type: z.enum([
    'proxy_unreachable',
    'proxy_tunnel_failed',
    'connection_refused',
    'dns_failed',
    'timeout',
    'unknown',
  ]),
  server_failure_reason: z.enum([
    'access_denied',
    'expired_token',
    'invalid_grant',
    'invalid_request',
  ]),
  last_server_state: z.enum(['pending', 'authorized', 'denied', 'expired', 'failed']),
  server_error_code: z.string().regex(/^[a-z][\w.-]{0,63}$/i),
  request_id: z.guid(),
  http_status: z.int().min(100).max(599),
};

/** Returns the diagnostic fields of a failed sign-in that may reach analytics. Free text never does. */
export function pickAuthTallyoDiagnostics(fields: Fields): Record<string, string | number> {
  const picked: Record<string, string | number> = {};
  for (const [name, schema] of Object.entries(authDiagnosticSchemas)) {
    const { data } = schema.safeParse(fields[name]);
    if (data !== undefined) picked[name] = data;
  }
  return picked;
}

/** Returns the fields of a failed task that may reach analytics, filtered like trace attributes. */
export function pickTerminalFailureTallyoFields(fields: Fields): Record<string, string | number> {
  const picked: Record<string, string | number> = {};
  for (const [name, attribute] of Object.entries(TERMINAL_FAILURE_TRACE_NAMES)) {
    // Read the descriptor, because a getter could run foreign code.
    const value: unknown = Object.getOwnPropertyDescriptor(fields, name)?.value;
    if (typeof value === 'string' && value.length > 512) continue;
    if (name === 'failure_kind' && !engineFailureKindSchema.safeParse(value).success) continue;
    const isList = name === 'error_missing_fields';
    const input = isList && typeof value === 'string' ? value.split(',') : value;
    const kept = agentTraceAttributes({ [attribute]: input })[attribute];
    if (typeof kept === 'string' || typeof kept === 'number') picked[name] = kept;
    else if (isList && Array.isArray(kept)) picked[name] = kept.join(',');
  }
  return picked;
}
