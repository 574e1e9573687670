import { type Client, InMemoryTransport, type Transport } from '@modelcontextprotocol/client';
import type { Server } from '@modelcontextprotocol/server';
import type { RelayStatus } from '#shared/app-connectors/browser-relay.ts';
import { waitForBrowserRelayShutdown } from './shutdown-wait.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { BrowserRelayRuntime, type BrowserToolProvider } from '../runtime/browser-relay-runtime.ts';

const BROWSER_RELAY_CLOSE_TIMEOUT_MS = 5000;

/** How the host reaches a relay runtime. */
export interface RuntimeLink {
  transport: Transport;
  /** Only a runtime within the main process has these. */
  inProcess?: { server: Server; runtime: BrowserRelayRuntime; serverTransport: Transport };
}

/** A running relay runtime and the host's connection to it. */
export interface RelayWorker {
  client: Client;
  link: RuntimeLink;
  status: RelayStatus;
  isPoolEntryRegistered: boolean;
  isShuttingDown: boolean;
  hasTransportStarted: boolean;
  transportClosed: Promise<unknown>;
  closing?: Promise<void>;
}

/** Creates a runtime within the main process, which can call the application's own code. */
export async function createInProcessTransport(
  toolProvider: BrowserToolProvider | undefined,
  log: CategoryLogger,
  nativePipePath?: string,
): Promise<RuntimeLink> {
  const runtime = new BrowserRelayRuntime({ log });
  const server = runtime.createBrowserRelayControlServer({ toolProvider, nativePipePath });
  const [transport, serverTransport] = InMemoryTransport.createLinkedPair();
  await server.connect(serverTransport);
  return { transport, inProcess: { server, runtime, serverTransport } };
}

/** Closes the worker. Later calls share the first one. */
export function closeWorkerInstance(worker: RelayWorker): Promise<void> {
  worker.closing ??= waitForBrowserRelayShutdown(
    close(worker),
    BROWSER_RELAY_CLOSE_TIMEOUT_MS,
    'BROWSER_RELAY_CLOSE_TIMEOUT',
  );
  return worker.closing;
}

async function close({ client, link, ...worker }: RelayWorker): Promise<void> {
  const { transport, inProcess } = link;
  const steps = [client.close(), transport.close()];
  if (inProcess) steps.push(inProcess.runtime.dispose(), inProcess.server.close());
  const results = await Promise.allSettled(steps);
  if (worker.hasTransportStarted || inProcess) await worker.transportClosed;
  throwCollected(
    results.flatMap((result) => (result.status === 'rejected' ? [result.reason as unknown] : [])),
    'BROWSER_RELAY_CLOSE_FAILED',
  );
}

/** Throws a single failure as it is, and several together. */
export function throwCollected(
  failures: readonly unknown[],
  code: 'BROWSER_RELAY_CLOSE_FAILED' | 'BROWSER_RELAY_STOP_FAILED',
): void {
  if (failures.length === 1) throw failures[0];
  if (failures.length > 1) throw new CodedError(code, { cause: new AggregateError(failures) });
}
