import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { isIP, type Socket } from 'node:net';
import { finished } from 'node:stream/promises';
import { connect as connectTls } from 'node:tls';
import { SocksClient } from 'socks';
import { withDeadline } from '#shared/async/deadline.ts';
import { getTrustedContext } from '../tls-trust.ts';
import { parseProxyUrl, proxyCredentials, proxyEndpoint } from './proxy-address.ts';

const SOCKS_CONNECT_TIMEOUT_MS = 15_000;

/** Opens a connection through a SOCKS proxy, which also resolves the host. */
export async function openSocksConnection(proxy: URL, host: string, port: number): Promise<Socket> {
  const credentials = proxyCredentials(proxy);
  const { socket } = await SocksClient.createConnection({
    proxy: {
      ...proxyEndpoint(proxy),
      type: 5,
      userId: credentials?.username,
      password: credentials?.password,
    },
    command: 'connect',
    destination: { host, port },
    timeout: SOCKS_CONNECT_TIMEOUT_MS,
  });
  return socket;
}

/** Tests a SOCKS proxy with one GET request. Any complete response counts as success. */
export async function fetchThroughSocksProxy(
  proxyUrl: string,
  address: string,
  timeoutMs: number,
): Promise<void> {
  const target = new URL(address);
  const ask = async (signal: AbortSignal): Promise<void> => {
    const socket = await openSocksConnectionTo(parseProxyUrl(proxyUrl), target);
    try {
      const asked = request({
        createConnection: () => socket,
        path: `${target.pathname}${target.search}`,
        headers: { host: target.host, connection: 'close' },
        signal,
      }).end();
      const [answer] = (await once(asked, 'response')) as [IncomingMessage];
      await finished(answer.resume());
    } finally {
      socket.destroy();
    }
  };
  await withDeadline(timeoutMs, ask, { what: `GET ${target.host} through the SOCKS proxy` });
}

/** Opens a connection to the URL's host through a SOCKS proxy, with TLS for https. */
export async function openSocksConnectionTo(proxy: URL, target: URL): Promise<Socket> {
  const host = target.hostname.replace(/^\[|\]$/g, '');
  const isSecure = target.protocol === 'https:';
  const socket = await openSocksConnection(
    proxy,
    host,
    Number(target.port || (isSecure ? 443 : 80)),
  );
  if (!isSecure) return socket;
  const secure = connectTls({
    socket,
    host,
    servername: isIP(host) ? undefined : host,
    secureContext: getTrustedContext(),
    rejectUnauthorized: true,
  });
  await once(secure, 'secureConnect');
  return secure;
}
