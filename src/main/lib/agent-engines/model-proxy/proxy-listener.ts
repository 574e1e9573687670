import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { RuntimeModelConnectionUnavailableError } from '../model-connections/model-connection.ts';
import { type ListenerProbe, probeListener } from './listener-probe.ts';

export interface ProxyListener {
  port: number;
  close(): Promise<void>;
}

const probeAttempts = 3;

/** Listens on 127.0.0.1 and proves that requests arrive. Leaves no listener behind if it fails or is aborted. */
export async function startProxyListener(
  handle: RequestListener,
  signal: AbortSignal,
  deps: { fetch: NetworkFetch; log: CategoryLogger },
): Promise<ProxyListener> {
  const probe: ListenerProbe = { path: `/probe/${randomUUID()}`, received: false };
  const server = createServer((request, reply) => {
    if (request.method !== 'HEAD' || request.url !== probe.path) return handle(request, reply);
    probe.received = true;
    reply.writeHead(204).end();
  });
  // An engine may reuse a connection after a long tool call, and must not find it half closed.
  server.keepAliveTimeout = 0;
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  const { port } = server.address() as AddressInfo;
  const close = async (): Promise<void> => {
    const closed = once(server.close(), 'close');
    server.closeAllConnections();
    await closed;
  };
  for (let attempt = 1; attempt <= probeAttempts && !signal.aborted; attempt++) {
    if (await probeListener(port, probe, attempt, signal, deps)) return { port, close };
  }
  await close();
  signal.throwIfAborted();
  throw new RuntimeModelConnectionUnavailableError(
    'The model proxy cannot be reached on 127.0.0.1',
  );
}
