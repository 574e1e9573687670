import { once } from 'node:events';
import { connect } from 'node:net';
import { untilAborted } from '#shared/async/abort.ts';
import { parseProxyUrl, proxyEndpoint } from './proxy-address.ts';

/** Opens a TCP connection and closes it again. Rejects if that fails, times out or is aborted. */
export async function connectTcp(
  host: string,
  port: number,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  const socket = connect({ host, port, timeout: timeoutMs });
  socket.on('timeout', () => {
    socket.destroy(new Error(`tcp connect timed out after ${timeoutMs}ms`));
  });
  try {
    await untilAborted(once(socket, 'connect'), signal);
  } finally {
    socket.destroy();
  }
}

/** Checks that the proxy accepts connections. */
export async function connectToProxy(
  proxyUrl: string,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<void> {
  const { host, port } = proxyEndpoint(parseProxyUrl(proxyUrl));
  await connectTcp(host, port, timeoutMs, signal);
}
