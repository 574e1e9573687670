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
  /** Who did not answer. */
  address?: string;
  port?: number;
  /** In which step of the request, where the type alone does not say it. */
  phase?: string;
  /** What the failure says of itself; not for people. */
  rawMessage: string;
}

const typesByCode: Record<string, NetworkErrorType> = {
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
};

const failedTunnel = /HTTP Tunneling/;
const proxyFailures = new WeakSet<object>();

/** What a network failure was, so that people can be told what to do about it. */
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

/** The step of a request that failed, as the records of attempts name it. */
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

/** Whether the request failed because the configured proxy could not be reached. */
export function isProxyUnavailableFailure(error: unknown): boolean {
  return errorsWithin(error).some((inner) => proxyFailures.has(inner));
}

export function markProxyUnavailable(error: object): void {
  proxyFailures.add(error);
}

/**
 * Whether the request failed before its connection stood. Nothing of it has left this machine then, and
 * it may be sent another way, whatever it does.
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

/** What an error and all that lie behind it say, the outermost first. */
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

/** The error, its causes and the errors it sums up, each once even where they go round in a circle. */
function errorsWithin(error: unknown, seen = new Set<Record<string, unknown>>()) {
  if (typeof error !== 'object' || error === null) return Array.from(seen);
  const fields = error as Record<string, unknown>;
  if (seen.has(fields)) return Array.from(seen);
  seen.add(fields);
  errorsWithin(fields.cause, seen);
  if (Array.isArray(fields.errors)) for (const inner of fields.errors) errorsWithin(inner, seen);
  return Array.from(seen);
}
