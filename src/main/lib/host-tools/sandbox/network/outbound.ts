import { once } from 'node:events';
import { type IncomingMessage, request as httpRequest } from 'node:http';
import { Agent, request as httpsRequest } from 'node:https';
import type { Socket } from 'node:net';
import { getTrustedContext } from '#main/lib/network/tls-trust.ts';
import { proxyCredentials, proxyEndpoint } from '#main/lib/network/transport/proxy-address.ts';
import {
  createCheckedOpener,
  type Destination,
  type OpenConnection,
  toAuthority,
} from '#platform/sandbox-network/open-connection.ts';

interface Deps {
  /** Returns the user's own proxy for the destination, if one applies. */
  findUpstreamProxy: (url: URL) => Promise<URL | undefined>;
  resolve?: (host: string) => Promise<string[]>;
}

/** Opens connections through the user's own proxy where one applies. */
export function createConnectionOpener({ findUpstreamProxy, resolve }: Deps): OpenConnection {
  return createCheckedOpener({
    resolve,
    findTunnel: async (destination) => {
      const proxy = await findUpstreamProxy(new URL(`https://${toAuthority(destination)}`));
      return proxy && ((target, signal) => openTunnel(proxy, target, signal));
    },
  });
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
