// The entry point of the worker thread in which the browser relay runs.

import { parentPort, workerData } from 'node:worker_threads';
import type { CategoryLogger } from '#shared/logger.ts';
import { readRelayKey } from '../deployment/deployment-records.ts';
import { BrowserRelayRuntime } from './browser-relay-runtime.ts';
import { BROWSER_RELAY_CONTROL_METHODS } from './control-protocol.ts';
import { MessagePortTransport } from './message-port-transport.ts';

export interface RelayWorkerData {
  nativePipePath: string;
  /** The installed extension. */
  extensionDirectory: string;
}

const { nativePipePath, extensionDirectory } = workerData as RelayWorkerData;
if (!parentPort) throw new Error('The browser relay runs in a worker thread only');

/** The main thread writes the log. */
const write =
  (level: keyof CategoryLogger) =>
  (message: string, fields?: unknown): void => {
    const params = { level, message, fields: JSON.parse(JSON.stringify(fields ?? {})) as object };
    controlServer
      .notification({ method: BROWSER_RELAY_CONTROL_METHODS.LOG, params })
      .catch(() => {});
  };
const log = {
  debug: write('debug'),
  info: write('info'),
  warn: write('warn'),
  error: write('error'),
} as CategoryLogger;
const runtime = new BrowserRelayRuntime({ log });
const controlServer = runtime.createBrowserRelayControlServer({
  nativePipePath,
  readKey: () => readRelayKey(extensionDirectory),
});
await controlServer.connect(new MessagePortTransport(parentPort));
