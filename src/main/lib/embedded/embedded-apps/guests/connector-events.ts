import { isDeepStrictEqual } from 'node:util';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { BuiltinConnectorBridgeItem } from '#shared/mcp/connector-bridge/builtin-connectors.ts';
import {
  type BridgeStatusItem,
  toBridgeStatusItems,
  toBuiltinConnectorStatusItems,
} from '#shared/mcp/connector-bridge/status-items.ts';
import type { McpStatusSnapshot } from '#shared/mcp/status-snapshot.ts';
import type { MountLease } from '../types.ts';

export const CONNECTOR_STATUS_BROADCAST_DEBOUNCE_MS = 300;

export interface ConnectorSource {
  /** Calls the listener with the states now and after each change. */
  onSnapshot: (listener: (snapshot: McpStatusSnapshot) => void) => Dispose;
  /** Fires when a built-in connector may have changed. */
  onBuiltinChanged: (listener: () => void) => Dispose;
  listBuiltin: () => Promise<BuiltinConnectorBridgeItem[]>;
}

/** Tells an application's pages about the connectors of the lease's identity, until disposed or revoked. */
export function bindIdentityConnectorEvents(
  lease: MountLease,
  source: ConnectorSource,
  send: (event: string, payload: { servers: BridgeStatusItem[]; version: number }) => void,
): Dispose {
  let version = 0;
  let builtinGeneration = 0;
  let timer: NodeJS.Timeout | undefined;
  let sentBuiltin: unknown;
  const sendList = (servers: BridgeStatusItem[]): void => {
    if (!lease.isCurrent()) return;
    version += 1;
    send('connector.statusChanged', { servers, version });
  };
  const sendBuiltin = async (): Promise<void> => {
    builtinGeneration += 1;
    const generation = builtinGeneration;
    if (!lease.isCurrent()) return;
    const items = await lease.invoke(() => source.listBuiltin());
    // The event also fires for other connectors.
    if (generation !== builtinGeneration || isDeepStrictEqual(items, sentBuiltin)) return;
    sentBuiltin = items;
    if (items.length > 0) sendList(toBuiltinConnectorStatusItems(items));
  };
  const disposals = lease.run(() => [
    source.onSnapshot(({ servers }) => {
      if (!lease.isCurrent()) return;
      clearTimeout(timer);
      timer = setTimeout(
        () => sendList(toBridgeStatusItems(servers)),
        CONNECTOR_STATUS_BROADCAST_DEBOUNCE_MS,
      );
    }),
    source.onBuiltinChanged(() => {
      // The next change sends the list.
      sendBuiltin().catch(() => {});
    }),
    () => {
      builtinGeneration += 1;
      clearTimeout(timer);
    },
  ]);
  const stop = (): void => disposeAll(disposals);
  lease.onRevoke(stop);
  return stop;
}
