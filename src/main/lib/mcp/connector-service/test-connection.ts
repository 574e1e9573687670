import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { resolveConnectionConfig } from '../markets/definitions/connection-config.ts';
import { parseConnectableConfig } from '../connectors/connector-auth.ts';

/** Connects to a remote server once, without adding it to the pool. Throws if the server refuses. */
export async function testRemoteConnection(
  scope: LocalIdentityScope,
  record: ConnectorRecord,
  signal: AbortSignal,
  { fetch, log }: { fetch: NetworkFetch; log: CategoryLogger },
): Promise<void> {
  const config = parseConnectableConfig({
    ...record,
    config: resolveConnectionConfig(record, log),
  });
  const workingDirectory = (): string => {
    throw new Error('Only remote servers can be tested');
  };
  const { connectServer } = await import('../servers/server-connection.ts');
  const connection = await connectServer(config, {
    scope,
    record,
    environment: { fetch, watchdog: orphanWatchdog, workingDirectory },
    signal,
    onToolsChanged: () => {},
    onLost: () => {},
    log,
  });
  await connection.close();
}
