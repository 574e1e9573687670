import { CodedError } from '#shared/errors.ts';

export type ProxySource = 'manual' | 'system' | 'direct';

export interface ProxySummary {
  hasProxy: boolean;
  scheme?: string;
  host?: string;
  port?: number;
}

/** Marks a 502 as the SOCKS bridge's own, as opposed to one that a server sent. */
export const bridgeFailureHeader = 'x-nuvikwork-bridge-failure';

const defaultPorts: Record<string, string> = {
  'http:': '80',
  'https:': '443',
  'socks5:': '1080',
  'socks5h:': '1080',
};

/** Parses a proxy URL. Throws "PROXY_URL_INVALID" if it is malformed or unsupported. */
export function parseProxyUrl(text: string): URL {
  if (!URL.canParse(text)) throw new CodedError('PROXY_URL_INVALID');
  const url = new URL(text);
  const hasPath = url.pathname !== '' && url.pathname !== '/';
  if (!(url.protocol in defaultPorts) || !url.hostname || hasPath || url.search || url.hash) {
    throw new CodedError('PROXY_URL_INVALID');
  }
  return url;
}

export function proxyEndpoint(url: URL): { host: string; port: number } {
  return {
    host: url.hostname.replace(/^\[|\]$/g, ''),
    port: Number(url.port || defaultPorts[url.protocol]),
  };
}

export function isSocksProxy(url: URL): boolean {
  return url.protocol.startsWith('socks5');
}

/** Returns the proxy's address without credentials, for logs. */
export function describeProxy(url: URL): string {
  return `${url.protocol}//${url.host}`;
}

/** Describes a proxy without its credentials. The URL may be missing or invalid. */
export function summarizeProxy(proxyUrl: string | undefined): ProxySummary {
  if (!proxyUrl || !URL.canParse(proxyUrl)) return { hasProxy: Boolean(proxyUrl) };
  const url = new URL(proxyUrl);
  return { hasProxy: true, scheme: url.protocol.slice(0, -1), ...proxyEndpoint(url) };
}

export function proxyCredentials(url: URL): { username: string; password: string } | undefined {
  if (!url.username && !url.password) return undefined;
  return { username: decode(url.username), password: decode(url.password) };
}

/** Percent-decodes a credential, keeping a literal "%" as it is. */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
