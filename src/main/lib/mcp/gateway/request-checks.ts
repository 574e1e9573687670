import type { IncomingMessage, ServerResponse } from 'node:http';
import { isSameSecret } from '#platform/system/same-secret.ts';

type RequestHead = Pick<IncomingMessage, 'method' | 'headers' | 'rawHeaders'> & {
  socket: Pick<IncomingMessage['socket'], 'localPort' | 'remoteAddress'>;
};

interface CheckOptions {
  expectedToken: string | undefined;
  /** By default the token may also come as a bearer token, in the legacy header or in the query. */
  authPolicy?: 'x-api-key-only';
  /** By default pages of a loopback origin are let in. */
  browserPolicy?: 'reject-browser-metadata';
}

/** An HTTP error with a JSON-RPC error as its body. */
interface Refusal {
  status: number;
  code: number;
  message: string;
  headers?: Record<string, string>;
}

export const forbidden: Refusal = { status: 403, code: -32001, message: 'Forbidden' };

const legacyTokenHeader = 'x-mcp-token';
const loopbackHost = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::(\d{1,5}))?$/i;

/** Returns whether the request may proceed. If not, the error response has been written. */
export function validateLocalJsonRpcRequest(
  request: RequestHead,
  url: URL,
  response: ServerResponse,
  options: CheckOptions,
): boolean {
  const refusal = findRefusal(request, url, options);
  if (refusal) writeRefusal(response, refusal);
  return refusal === undefined;
}

export function writeRefusal(response: ServerResponse, refusal: Refusal): void {
  const { status, code, message, headers } = refusal;
  response.writeHead(status, { 'content-type': 'application/json', ...headers });
  response.end(JSON.stringify({ jsonrpc: '2.0', id: null, error: { code, message } }));
}

function findRefusal(request: RequestHead, url: URL, options: CheckOptions): Refusal | undefined {
  const { method, headers } = request;
  // The host check defeats DNS rebinding, where a page's own name resolves to this computer.
  const isLocal = isAllowedBrowserRequest(request, options.browserPolicy) && hasLocalHost(request);
  if (method === 'OPTIONS' || !isLocal) return forbidden;
  if (method !== 'POST') {
    return { status: 405, code: -32000, message: 'Method not allowed', headers: { Allow: 'POST' } };
  }
  if (!/^application\/json\s*(;|$)/i.test(headers['content-type'] ?? '')) {
    return { status: 415, code: -32002, message: 'Unsupported media type' };
  }
  if (!hasValidHttpAuthToken(request, url, options)) {
    return { status: 401, code: -32003, message: 'Unauthorized' };
  }
  return undefined;
}

export function isAllowedBrowserRequest(
  { headers }: Pick<RequestHead, 'headers'>,
  browserPolicy?: CheckOptions['browserPolicy'],
): boolean {
  const { origin } = headers;
  if (browserPolicy === 'reject-browser-metadata') {
    // Node's own `fetch` sends "sec-fetch-mode: cors". Only browsers send the other metadata.
    const hasMetadata = Object.entries(headers).some(
      ([name, value]) =>
        name.startsWith('sec-fetch-') && !(name === 'sec-fetch-mode' && value === 'cors'),
    );
    return origin === undefined && !hasMetadata;
  }
  if (origin === undefined) return String(headers['sec-fetch-site']).toLowerCase() !== 'cross-site';
  return loopbackHost.test(/^https?:\/\/(.*)$/.exec(origin)?.[1] ?? '');
}

export function hasValidHttpAuthToken(
  { headers }: Pick<RequestHead, 'headers'>,
  url: URL,
  { expectedToken, authPolicy }: CheckOptions,
): boolean {
  if (!expectedToken) return false;
  const fallbacks = [
    /^bearer\s+(\S+)$/i.exec(headers.authorization ?? '')?.[1],
    headers[legacyTokenHeader],
    url.searchParams.get('token'),
  ];
  const candidates = [headers['x-api-key'], ...(authPolicy === 'x-api-key-only' ? [] : fallbacks)];
  return candidates.some(
    (candidate) => typeof candidate === 'string' && isSameSecret(expectedToken, candidate),
  );
}

/** Admits a request to the payment channel-proof path: it must come from a local program, not from a page. */
export function isAllowedVezevireLocalRequest(request: RequestHead): boolean {
  const peer = request.socket.remoteAddress?.replace(/^::ffff:/, '') ?? '';
  const hostHeaders = request.rawHeaders.filter(
    (text, index) => index % 2 === 0 && text.toLowerCase() === 'host',
  );
  return (
    (peer === '::1' || peer.startsWith('127.')) &&
    hasLocalHost(request) &&
    hostHeaders.length === 1 &&
    isAllowedBrowserRequest(request, 'reject-browser-metadata')
  );
}

function hasLocalHost({ headers, socket }: RequestHead): boolean {
  const match = loopbackHost.exec(headers.host ?? '');
  return match !== null && (match[1] === undefined || Number(match[1]) === socket.localPort);
}
