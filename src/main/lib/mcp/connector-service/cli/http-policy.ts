import { isRecord } from '#shared/json.ts';
import { isSafePublishedHttpUrl } from '../../gateway-providers/definitions/environment-binding.ts';

export type HttpMethod = 'GET' | 'POST';

/** What a command-line tool may request through the HTTP proxy. */
export interface CliHttpPolicy {
  allowedMethods: HttpMethod[];
  timeoutMs: number;
  maxRequestBytes: number;
  maxResponseBytes: number;
  upstreamUrl: string;
}

/** The part of a tool's configuration that limits where its calls may go. */
export interface CliTargets {
  executionMode: string;
  allowedTargetOrigins: readonly string[];
  allowedTargetPathPrefixes: readonly string[];
  httpPolicy?: CliHttpPolicy;
}

/** The system's limits, which are also the defaults. */
export const cliHttpLimits = {
  timeout_ms: 120_000,
  max_request_bytes: 10 * 1024 * 1024,
  max_response_bytes: 50 * 1024 * 1024,
} as const;

const defaultPolicy = {
  allowed_methods: ['GET', 'POST'],
  credential_mode: 'provider_token_bearer',
  ...cliHttpLimits,
};

/** Returns the parsed URL, or null unless it is a plain HTTPS URL that every parser reads in the same way. */
export function safeHttpUrl(text: string): URL | null {
  if (!isSafePublishedHttpUrl(text)) return null;
  const url = new URL(text);
  return url.username || url.password || !isDecodable(url.pathname) ? null : url;
}

/** Returns the policy with defaults for a missing one, or null if the policy or the upstream URL is not allowed. */
export function parseHttpPolicy(
  policy: unknown,
  upstreamUrl: string | undefined,
): CliHttpPolicy | null {
  const upstream = upstreamUrl === undefined ? null : safeHttpUrl(upstreamUrl);
  const given = policy ?? defaultPolicy;
  if (!upstream || upstreamUrl?.includes('?') || !isRecord(given)) return null;
  const { allowed_methods: methods, credential_mode: credentialMode } = given;
  if (credentialMode !== 'provider_token_bearer' || !isMethodList(methods)) return null;
  const [timeoutMs, maxRequestBytes, maxResponseBytes] = [
    readLimit(given, 'timeout_ms'),
    readLimit(given, 'max_request_bytes'),
    readLimit(given, 'max_response_bytes'),
  ];
  if (!timeoutMs || !maxRequestBytes || !maxResponseBytes) return null;
  return {
    allowedMethods: [...new Set(methods)],
    timeoutMs,
    maxRequestBytes,
    maxResponseBytes,
    upstreamUrl: upstream.href,
  };
}

/** Returns whether the proxy may forward a call of the tool to `address`. */
export function isTargetUrlAllowed(tool: CliTargets, address: string): boolean {
  const { executionMode, allowedTargetOrigins: origins, allowedTargetPathPrefixes } = tool;
  if (executionMode === 'managed_http_proxy') {
    const url = safeHttpUrl(address);
    if (!url || !tool.httpPolicy || !origins.includes(url.origin)) return false;
    return allowedTargetPathPrefixes.some((prefix) => isInsidePath(url.pathname, prefix));
  }
  if (!URL.canParse(address)) return false;
  const { protocol, origin, pathname } = new URL(address);
  if (protocol !== 'https:' || !origins.includes(origin)) return false;
  // Published tools rely on a prefix such as "/api/v" matching every version, so this is a plain text test.
  return (
    allowedTargetPathPrefixes.length === 0 ||
    allowedTargetPathPrefixes.some((prefix) => pathname.startsWith(prefix))
  );
}

function isDecodable(path: string): boolean {
  try {
    decodeURIComponent(path);
    return true;
  } catch {
    return false;
  }
}

function isMethodList(value: unknown): value is HttpMethod[] {
  return (
    Array.isArray(value) &&
    (value.length === 1 || value.length === 2) &&
    value.every((method) => method === 'GET' || method === 'POST')
  );
}

function readLimit(
  policy: Record<string, unknown>,
  key: keyof typeof cliHttpLimits,
): number | undefined {
  const value = policy[key];
  const isValid =
    typeof value === 'number' &&
    Number.isInteger(value) &&
    value >= 1 &&
    value <= cliHttpLimits[key];
  return isValid ? value : undefined;
}

/** Compares whole segments, so that "/api" does not admit "/apis". */
function isInsidePath(pathname: string, prefix: string): boolean {
  const folder = prefix.endsWith('/') ? prefix : `${prefix}/`;
  return pathname === prefix || pathname.startsWith(folder);
}
