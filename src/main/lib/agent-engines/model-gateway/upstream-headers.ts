import { isMcpDiscoveryPresentationHeader } from '#main/lib/mcp/gateway/adaptor-headers.ts';
import type { TurnTransportSnapshot } from './turn-transport-context.ts';

/** Names the registered auxiliary execution that a request belongs to. */
export const AUXILIARY_EXECUTION_HEADER = 'x-nk-auxiliary-execution';

/** These headers describe one connection, so a proxy must not pass them on. */
export const hopByHopHeaders: ReadonlySet<string> = new Set([
  'connection',
  'keep-alive',
  'proxy-authenticate',
  'proxy-authorization',
  'proxy-connection',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]);

/** `fetch` sets the first four itself. The others are meant for this machine. */
const localHeaders = new Set([
  'host',
  'content-length',
  'accept-encoding',
  'expect',
  'x-nk-invocation-ref',
  AUXILIARY_EXECUTION_HEADER,
]);

type HeaderValues = Readonly<Record<string, string>>;

/** Returns the engine's headers for the model's server, with the real credential in place of the local key. */
export function buildUpstreamHeaders(
  { rawHeaders }: { rawHeaders: readonly string[] },
  upstream: { headers: HeaderValues },
  credential: { token: string },
  localKey: string,
  sessionId?: string,
): Map<string, string | string[]> {
  const headers = new Map<string, string | string[]>();
  for (let index = 0; index < rawHeaders.length; index += 2) {
    const name = rawHeaders[index]?.toLowerCase();
    const sent = rawHeaders[index + 1];
    if (!name || !sent || !isForwarded(name)) continue;
    const value = sent.split(localKey).join(credential.token);
    const earlier = headers.get(name);
    headers.set(name, earlier === undefined ? value : [earlier, value].flat());
  }
  for (const [name, value] of Object.entries(upstream.headers)) {
    if (!isMcpDiscoveryPresentationHeader(name)) headers.set(name.toLowerCase(), value);
  }
  if (sessionId && headers.has('x-session-id')) headers.set('x-session-id', sessionId);
  return headers;
}

function isForwarded(name: string): boolean {
  return !(
    hopByHopHeaders.has(name) ||
    localHeaders.has(name) ||
    name.startsWith('x-mm-') ||
    isMcpDiscoveryPresentationHeader(name)
  );
}

/** Returns the headers of a request that the application itself sends to the gateway. */
export function buildAuthenticatedUpstreamHeaders(request: {
  headers: HeaderValues;
  originHeaders?: HeaderValues;
  turn?: Pick<TurnTransportSnapshot, 'state' | 'headers'>;
  sessionId?: string;
  userAgent: string;
  credential: { token: string };
}): Headers {
  const { originHeaders = {}, turn, sessionId, userAgent, credential } = request;
  const layers = [request.headers, originHeaders, turn?.state === 'active' ? turn.headers : {}];
  const headers = new Headers();
  for (const [name, value] of layers.flatMap((layer) => Object.entries(layer))) {
    if (!isMcpDiscoveryPresentationHeader(name)) headers.set(name, value);
  }
  if (sessionId) headers.set('x-session-id', sessionId);
  headers.set('User-Agent', userAgent);
  headers.set('Authorization', `Bearer ${credential.token}`);
  return headers;
}
