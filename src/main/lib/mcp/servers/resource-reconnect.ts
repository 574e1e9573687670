import type { CategoryLogger } from '#shared/logger.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { PoolClient } from './pool-client.ts';
import { isRecoverableNetworkError } from '../upstream/recoverable-errors.ts';

interface Deps {
  /** Returns the client that now has the name. */
  get: () => PoolClient | undefined;
  /** Resolves when the connector has finished connecting, whatever the outcome. */
  whenConnected: () => Promise<void>;
  reconnectOnce: (reason: string) => Promise<void>;
  log: CategoryLogger;
}

/**
 * Returns the client on which to repeat a resource read that has lost its connection. Reads have no effect, so they can
 * be repeated. Rethrows the read's error if there is nothing to reconnect.
 */
export async function waitForReadResourceReconnectEntry(
  used: PoolClient,
  error: unknown,
  { get, whenConnected, reconnectOnce, log }: Deps,
): Promise<PoolClient> {
  const { name } = used;
  const held = get();
  const isReconnectable = !used.isExternal && !used.runtimeOwner && isConnectionClosed(error);
  if (!held || !isReconnectable) throw error;
  if (held !== used && held.status === 'connected') {
    log.info('Retrying MCP App resource read on refreshed upstream client', { name });
    return held;
  }
  if (held.status === 'pending') {
    const message = 'Waiting for upstream reconnect before retrying MCP App resource read';
    log.info(message, { name });
    await whenConnected();
  } else if (held.status !== 'connected') {
    const message = 'Reconnecting upstream after MCP App resource connection closed';
    log.info(message, { name, status: held.status });
    await reconnectOnce('readResource-connection-closed');
  }
  const ready = get();
  if (ready?.status !== 'connected') throw new ConnectorError('IDENTITY_CONNECTOR_NOT_CONNECTED');
  log.info('Retrying MCP App resource read on reconnected upstream client', { name });
  return ready;
}

function isConnectionClosed(error: unknown): boolean {
  return (
    isRecoverableNetworkError(error) ||
    (error instanceof Error && /connection closed|not connected/i.test(error.message))
  );
}
