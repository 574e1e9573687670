import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import { type IncomingMessage, request as httpRequest } from 'node:http';
import { Agent, request as httpsRequest } from 'node:https';
import { connect, isIPv6, type Socket } from 'node:net';
import { getTrustedContext } from '#main/lib/network/tls-trust.ts';
import { proxyCredentials, proxyEndpoint } from '#main/lib/network/transport/proxy-address.ts';
import { CodedError } from '#shared/errors.ts';
import { isLocalHost } from './local-addresses.ts';

export interface Destination {
  host: string;
  port: number;
}

/** Opens a TCP connection. Throws `SANDBOX_LOCAL_ADDRESS` if the host leads to this computer. */
export type OpenConnection = (destination: Destination, signal: AbortSignal) => Promise<Socket>;

interface Deps {
  /** Returns the user's own proxy for the destination, if one applies. */
  findUpstreamProxy: (url: URL) => Promise<URL | undefined>;
  resolve?: (host: string) => Promise<string[]>;
}

export async function resolveAddresses(host: string): Promise<string[]> {
  return (await lookup(host, { all: true })).map(({ address }) => address);
}

export function createConnectionOpener({
  findUpstreamProxy,
  resolve = resolveAddresses,
}: Deps): OpenConnection {
  return async (destination, signal) => {
    const proxy = await findUpstreamProxy(new URL(`https://${toAuthority(destination)}`));
    // Behind a proxy, this computer may be unable to resolve public names at all.
    const addresses = await resolve(destination.host).catch((error: unknown) => {
      if (!proxy) throw error;
      return [];
    });
    if (addresses.some(isLocalHost)) throw new CodedError('SANDBOX_LOCAL_ADDRESS');
    if (proxy) return openTunnel(proxy, destination, signal);
    // The addresses that were checked are used, because a second look-up could give others.
    const checked = addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 }));
    const socket = connect({
      ...destination,
      signal,
      autoSelectFamily: true,
      lookup: (_host, _options, done) => done(null, checked),
    });
    await once(socket, 'connect');
    return socket;
  };
}

async function openTunnel(
  proxy: URL,
  destination: Destination,
  signal: AbortSignal,
): Promise<Socket> {
  const authority = toAuthority(destination);
  const credentials = proxyCredentials(proxy);
  const basic = credentials && Buffer.from(`${credentials.username}:${credentials.password}`);
  const options = {
    ...proxyEndpoint(proxy),
    method: 'CONNECT',
    path: authority,
    headers: {
      host: authority,
      ...(basic && { 'proxy-authorization': `Basic ${basic.toString('base64')}` }),
    },
    agent: false,
    signal,
  };
  const request =
    proxy.protocol === 'https:'
      ? httpsRequest({ ...options, agent: new Agent({ secureContext: getTrustedContext() }) })
      : httpRequest(options);
  request.end();
  const [response, socket, head] = (await once(request, 'connect')) as [
    IncomingMessage,
    Socket,
    Buffer,
  ];
  if (response.statusCode === 200) {
    socket.unshift(head);
    return socket;
  }
  socket.destroy();
  throw new Error(`The user's proxy answered with status ${response.statusCode}`);
}

function toAuthority({ host, port }: Destination): string {
  return `${isIPv6(host) ? `[${host}]` : host}:${port}`;
}
