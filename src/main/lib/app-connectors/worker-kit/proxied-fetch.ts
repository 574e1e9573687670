import type { ClientRequest, IncomingMessage } from 'node:http';
import { request as requestInsecure } from 'node:http';
import { request as requestSecure } from 'node:https';
import { once } from 'node:events';
import { Readable } from 'node:stream';
import type { SocksProxyAgent } from 'socks-proxy-agent';
import type { ProxyAgent } from 'undici';
import { isProxyBypassed } from '#main/lib/network/bypass-list.ts';
import { isSocksProxy, parseProxyUrl } from '#main/lib/network/transport/proxy-address.ts';

export type ProxyRoute = (
  | { mode: 'direct' }
  | { mode: 'http'; agent: ProxyAgent }
  | { mode: 'socks'; agent: SocksProxyAgent; unsupportedBodyError: string }
) & { noProxy?: string };

const withoutBody = new Set([101, 204, 205, 304]);

/** Creates the route through a proxy. The libraries load with the first proxy of their kind. */
export async function createProxyRoute(
  proxyUrl: string,
  { noProxy, unsupportedBodyError }: { noProxy?: string; unsupportedBodyError: string },
): Promise<ProxyRoute> {
  const url = parseProxyUrl(proxyUrl);
  if (isSocksProxy(url)) {
    const { SocksProxyAgent: Agent } = await import('socks-proxy-agent');
    return { mode: 'socks', agent: new Agent(url), noProxy, unsupportedBodyError };
  }
  const { ProxyAgent: Agent } = await import('undici');
  // Many proxies allow tunnels only to port 443.
  return { mode: 'http', agent: new Agent({ uri: url.href, proxyTunnel: false }), noProxy };
}

/** Sends a request by the route, or directly if the bypass list names its host. */
export async function fetchByRoute(
  route: ProxyRoute,
  address: string,
  init: RequestInit = {},
): Promise<Response> {
  const url = new URL(address);
  if (route.mode === 'direct' || isProxyBypassed(url, route.noProxy)) return fetch(url, init);
  if (route.mode === 'http') {
    // The standard options type has no `dispatcher` field.
    return fetch(url, { ...init, dispatcher: route.agent } as RequestInit);
  }
  return fetchThroughSocks(route, url, init);
}

export function closeRoute(route: ProxyRoute): void {
  // Running requests finish first.
  if (route.mode === 'http') void route.agent.close();
  if (route.mode === 'socks') route.agent.destroy();
}

async function fetchThroughSocks(
  { agent, unsupportedBodyError }: ProxyRoute & { mode: 'socks' },
  url: URL,
  { method = 'GET', headers, body, signal }: RequestInit,
): Promise<Response> {
  const bytes = await toRequestBytes(body, unsupportedBodyError);
  const send = url.protocol === 'https:' ? requestSecure : requestInsecure;
  const fields = Object.fromEntries(new Headers(headers));
  const request: ClientRequest = send(url, {
    method,
    agent,
    headers: { ...fields, ...(bytes && { 'content-length': bytes.byteLength }) },
    signal: signal ?? undefined,
  });
  // Errors after the headers are reported by the response's body.
  request.on('error', () => {});
  request.end(bytes);
  const [answer] = (await once(request, 'response')) as [IncomingMessage];
  const status = answer.statusCode ?? 502;
  if (withoutBody.has(status)) answer.resume();
  const content = withoutBody.has(status) ? null : Readable.toWeb(answer);
  return new Response(content as ReadableStream | null, {
    status,
    statusText: answer.statusMessage,
    headers: new Headers(Object.entries(answer.headersDistinct).flatMap(toPairs)),
  });
}

function toPairs([name, values = []]: [string, string[] | undefined]): [string, string][] {
  return values.map((value) => [name, value]);
}

/** Returns the bytes of a body. Throws for streams and forms, which are not buffered here. */
export async function toRequestBytes(
  body: RequestInit['body'],
  unsupportedBodyError: string,
): Promise<Uint8Array | undefined> {
  if (body === undefined || body === null) return undefined;
  if (typeof body === 'string') return Buffer.from(body);
  if (body instanceof URLSearchParams) return Buffer.from(body.toString());
  if (body instanceof ArrayBuffer) return new Uint8Array(body);
  if (ArrayBuffer.isView(body)) {
    return new Uint8Array(body.buffer, body.byteOffset, body.byteLength);
  }
  if (body instanceof Blob) return new Uint8Array(await body.arrayBuffer());
  throw new Error(unsupportedBodyError);
}
