import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { connect, isIP, type Socket } from 'node:net';
import { connect as connectTls } from 'node:tls';
import { CodedError } from '#shared/errors.ts';

export function portOf({ port, protocol }: URL): number {
  return Number(port) || (protocol === 'https:' ? 443 : 80);
}

/** A tunnel names its port in any case, and does not tell whether it will carry http or https. */
export function hostKey(url: URL): string {
  return `${url.hostname}:${portOf(url)}`;
}

export function basic(username: string, password: string): string {
  return `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;
}

export function credentialsOf({ username, password }: URL): string {
  return basic(decodeURIComponent(username), decodeURIComponent(password));
}

export async function connected(socket: Socket, event = 'connect'): Promise<void> {
  socket.setNoDelay(true);
  try {
    await once(socket, event, { signal: AbortSignal.timeout(30_000) });
  } catch (error) {
    socket.destroy();
    const isLate = error instanceof Error && error.name === 'AbortError';
    throw isLate
      ? Object.assign(new Error('The connection timed out'), { code: 'ETIMEDOUT' })
      : error;
  }
}

export async function openProxy(proxy: URL): Promise<Socket> {
  const host = proxy.hostname.replace(/^\[|\]$/g, '');
  const port = portOf(proxy);
  if (proxy.protocol === 'https:') {
    const socket = connectTls({ host, port, servername: isIP(host) ? '' : host });
    await connected(socket, 'secureConnect');
    return socket;
  }
  const socket = connect({ host, port, autoSelectFamily: true });
  await connected(socket);
  return socket;
}

export async function openProxyTunnel(proxy: URL, url: URL): Promise<Socket> {
  const connection = await openProxy(proxy);
  const target = hostKey(url);
  const asked = request({
    createConnection: () => connection,
    method: 'CONNECT',
    path: target,
    headers: {
      host: target,
      ...(proxy.username && { 'proxy-authorization': credentialsOf(proxy) }),
    },
  });
  asked.end();
  const [answer, socket, head] = (await once(asked, 'connect')) as [
    IncomingMessage,
    Socket,
    Buffer,
  ];
  if (answer.statusCode !== 200) {
    socket.destroy();
    throw new CodedError('PROXY_REFUSED');
  }
  if (head.length > 0) socket.unshift(head);
  return socket;
}
