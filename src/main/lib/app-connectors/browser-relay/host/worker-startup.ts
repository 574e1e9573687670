import { Client } from '@modelcontextprotocol/client';
import * as z from 'zod';
import {
  type BrowserTab,
  browserTabSchema,
  getDefaultRelayStatus,
  type RelayStatus,
  relayStatusSchema,
} from '#shared/app-connectors/browser-relay.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  BROWSER_RELAY_CONTROL_METHODS as methods,
  BrowserRelayBrowserTabHandoffRequestedResultSchema,
  type BrowserTabHandoffResult,
  createBrowserRelayNotificationSchema,
} from '../runtime/control-protocol.ts';
import { closeWorkerInstance, type RelayWorker, type RuntimeLink } from './relay-worker.ts';

interface Options {
  link: RuntimeLink;
  start: { port: number; extensionIds: readonly string[]; appInfo: object };
  onStatus: (worker: RelayWorker, status: RelayStatus) => void;
  onToolsChanged: (reason: string) => void;
  onTabHandoff: (tab: BrowserTab) => Promise<BrowserTabHandoffResult>;
  /** The runtime has ended without being told to. */
  onLost: (worker: RelayWorker) => void;
  log: CategoryLogger;
}

const logParamsSchema = z.object({
  level: z.enum(['debug', 'info', 'warn', 'error']),
  message: z.string(),
  fields: z.unknown().optional(),
});

/** Connects to a relay runtime and starts its relay. */
export async function startWorker(options: Options): Promise<RelayWorker> {
  const { link, start, onStatus, onToolsChanged, onTabHandoff, onLost, log } = options;
  const client = new Client({ name: 'browser-relay-host', version: '1.0.0' });
  let reportClosed = (): void => {};
  const worker: RelayWorker = {
    client,
    link,
    status: getDefaultRelayStatus(),
    isPoolEntryRegistered: false,
    isShuttingDown: false,
    hasTransportStarted: false,
    transportClosed: new Promise<void>((resolve) => {
      reportClosed = resolve;
    }),
  };
  const followStatus = (method: string): void => {
    const { params } = createBrowserRelayNotificationSchema(method).shape;
    client.setNotificationHandler(method, { params }, (change) => {
      const { data } = relayStatusSchema.safeParse(change?.status);
      if (data) onStatus(worker, data);
      if (method === methods.TOOLS_CHANGED) onToolsChanged(change?.reason ?? 'tools_changed');
    });
  };
  followStatus(methods.RUNTIME_STARTED);
  followStatus(methods.STATUS_CHANGED);
  followStatus(methods.TOOLS_CHANGED);
  followStatus(methods.EXTENSION_CONNECTED);
  followStatus(methods.EXTENSION_DISCONNECTED);
  client.setNotificationHandler(methods.LOG, { params: logParamsSchema }, (entry) =>
    log[entry.level](entry.message, entry.fields),
  );
  client.setRequestHandler(
    methods.BROWSER_TAB_HANDOFF_REQUESTED,
    {
      params: z.object({ tab: browserTabSchema }),
      result: BrowserRelayBrowserTabHandoffRequestedResultSchema,
    },
    ({ tab }) => onTabHandoff(tab),
  );
  client.onclose = () => {
    reportClosed();
    if (!worker.isShuttingDown && !worker.closing) onLost(worker);
  };
  try {
    worker.hasTransportStarted = true;
    await client.connect(link.transport);
    const request = { method: methods.START, params: { ...start } };
    onStatus(worker, await client.request(request, relayStatusSchema));
    return worker;
  } catch (error) {
    worker.isShuttingDown = true;
    await closeWorkerInstance(worker).catch(() => {});
    throw error;
  }
}
