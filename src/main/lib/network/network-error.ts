import { lookupTable } from '#shared/lookup-table.ts';

export interface ErrorInfo {
  codes: string[];
  addresses: { address: string; port?: number }[];
  messages: string[];
  names: string[];
}

export type NetworkErrorType =
  | 'proxy_unreachable'
  | 'proxy_tunnel_failed'
  | 'connection_refused'
  | 'dns_failed'
  | 'timeout'
  | 'unknown';

export interface ClassifiedNetworkError {
  type: NetworkErrorType;
  code?: string;
  /** The address that could not be reached. */
  address?: string;
  port?: number;
  /** The phase of the request, where the type does not imply it. */
  phase?: string;
  /** The underlying error's message. It is not meant for users. */
  rawMessage: string;
}

const typesByCode = lookupTable<NetworkErrorType>({
  ENOTFOUND: 'dns_failed',
  EAI_AGAIN: 'dns_failed',
  ENODATA: 'dns_failed',
  ECONNREFUSED: 'connection_refused',
  EHOSTUNREACH: 'connection_refused',
  ENETUNREACH: 'connection_refused',
  ENETDOWN: 'connection_refused',
  ETIMEDOUT: 'timeout',
  UND_ERR_CONNECT_TIMEOUT: 'timeout',
  UND_ERR_HEADERS_TIMEOUT: 'timeout',
  UND_ERR_BODY_TIMEOUT: 'timeout',
  DEADLINE_EXCEEDED: 'timeout',
});

const failedTunnel = /HTTP Tunneling/;
const proxyFailures = new WeakSet<object>();

/** Classifies a network failure, so that the user can be told what to do about it. */
export function classifyNetworkError(error: unknown): ClassifiedNetworkError {
  const { codes, addresses, messages, names } = collectErrorInfo(error);
  const code = codes.find((name) => name in typesByCode);
  return {
    type: typeOf(error, code, messages, names),
    code: code ?? codes[0],
    ...addresses[0],
    phase: code === 'UND_ERR_BODY_TIMEOUT' ? 'read_body' : undefined,
    rawMessage: messages.at(-1) ?? String(error),
  };
}

function typeOf(
  error: unknown,
  code: string | undefined,
  messages: readonly string[],
  names: readonly string[],
): NetworkErrorType {
  if (messages.some((message) => failedTunnel.test(message))) return 'proxy_tunnel_failed';
  if (isProxyUnavailableFailure(error)) return 'proxy_unreachable';
  if (code) return typesByCode[code] ?? 'unknown';
  return names.includes('TimeoutError') ? 'timeout' : 'unknown';
}

/** Returns the phase in which a request failed, as attempt records name it. */
export function mapToAttemptPhase(error: ClassifiedNetworkError): string {
  switch (error.type) {
    case 'proxy_unreachable':
    case 'connection_refused':
      return 'tcp_connect';
    case 'proxy_tunnel_failed':
      return 'proxy_connect_tunnel';
    case 'dns_failed':
      return 'system_dns';
    case 'timeout':
      if (error.phase) return error.phase;
      return error.code === 'UND_ERR_HEADERS_TIMEOUT' ? 'response_headers' : 'tcp_connect';
    case 'unknown':
      return 'unknown';
  }
}

/** Returns whether the request failed because the configured proxy was unreachable. */
export function isProxyUnavailableFailure(error: unknown): boolean {
  return errorsWithin(error).some((inner) => proxyFailures.has(inner));
}

export function markProxyUnavailable(error: object): void {
  proxyFailures.add(error);
}

/**
 * Returns whether the request failed before a connection was established. Nothing was sent then, so any method
 * is safe to retry.
 */
export function isConnectFailure(error: unknown): boolean {
  return errorsWithin(error).some(({ code, syscall }) => {
    if (syscall === 'connect' || syscall === 'getaddrinfo') return true;
    return code === 'UND_ERR_CONNECT_TIMEOUT' || isCertificateError(code);
  });
}

function isCertificateError(code: unknown): boolean {
  return typeof code === 'string' && /^ERR_TLS_CERT|CERT|UNABLE_TO_/.test(code);
}

/** Collects the codes, messages and addresses of an error and its causes, outermost first. */
export function collectErrorInfo(error: unknown): ErrorInfo {
  const info: ErrorInfo = { codes: [], addresses: [], messages: [], names: [] };
  for (const { code, message, name, address, port } of errorsWithin(error)) {
    if (typeof message === 'string') info.messages.push(message);
    if (typeof name === 'string') info.names.push(name);
    if (typeof code === 'string') info.codes.push(code);
    if (typeof address === 'string') {
      info.addresses.push(typeof port === 'number' ? { address, port } : { address });
    }
  }
  return info;
}

/** Returns the error, its causes and its aggregated errors, each once even if they form a cycle. */
function errorsWithin(error: unknown, seen = new Set<Record<string, unknown>>()) {
  if (typeof error !== 'object' || error === null) return Array.from(seen);
  const fields = error as Record<string, unknown>;
  if (seen.has(fields)) return Array.from(seen);
  seen.add(fields);
  errorsWithin(fields.cause, seen);
  if (Array.isArray(fields.errors)) for (const inner of fields.errors) errorsWithin(inner, seen);
  return Array.from(seen);
}
