import path from 'node:path';
import { Worker } from 'node:worker_threads';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { PerformanceExportConfig } from './export-config.ts';
import type { PerformanceMessage } from './run-indicators.ts';
import type { MessageToHost, MessageToWorker } from './worker-messages.ts';

const requestTimeoutMs = 5000;

interface Deps {
  fetch: (
    url: string,
    init: {
      method: string;
      headers: Record<string, string>;
      body: Uint8Array<ArrayBuffer>;
      redirect: 'error';
      signal: AbortSignal;
    },
  ) => Promise<Pick<Response, 'ok' | 'arrayBuffer' | 'body'>>;
  /** Signs the requests in. */
  getHeaders: () => Readonly<Record<string, string>>;
  log: CategoryLogger;
  startWorker?: () => Worker;
}

/** Runs the worker thread that condenses how fast the windows react, and does its requests. */
export class DesktopPerformanceWorker {
  readonly #deps: Deps;
  readonly #worker: Worker;
  #isClosed = false;
  #hasFailed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#worker = (deps.startWorker ?? startBundledWorker)();
    this.#worker.unref();
    this.#worker.on('message', (message: MessageToHost) => void this.#receive(message));
    this.#worker.on('error', (error) => {
      this.#isClosed = true;
      deps.log.warn('The performance worker has failed', { error: errorMessage(error) });
    });
  }

  readonly post = (message: PerformanceMessage): void => this.#tell(message);

  configure(config: PerformanceExportConfig | undefined): void {
    this.#tell({ kind: 'configure', config });
  }

  async close(): Promise<void> {
    this.#tell({ kind: 'close' });
    this.#isClosed = true;
    await this.#worker.terminate();
  }

  async #receive(message: MessageToHost): Promise<void> {
    const { fetch, getHeaders, log } = this.#deps;
    if (message.kind === 'export_failed') {
      // The collector may be away for hours.
      if (!this.#hasFailed) log.warn('Failed to export performance metrics');
      this.#hasFailed = true;
      return;
    }
    const { id, endpoint, body } = message;
    try {
      const response = await fetch(endpoint, {
        method: 'POST',
        headers: { ...getHeaders(), 'Content-Type': 'application/x-protobuf' },
        body: new Uint8Array(body),
        redirect: 'error',
        signal: AbortSignal.timeout(requestTimeoutMs),
      });
      const { ok } = response;
      if (ok) this.#hasFailed = false;
      else await response.body?.cancel();
      const reply = ok ? new Uint8Array(await response.arrayBuffer()) : new Uint8Array();
      this.#tell({ kind: 'reply', id, ok, body: reply });
    } catch {
      this.#tell({ kind: 'reply', id, ok: false, body: new Uint8Array() });
    }
  }

  #tell(message: MessageToWorker): void {
    if (!this.#isClosed) this.#worker.postMessage(message);
  }
}

function startBundledWorker(): Worker {
  return new Worker(path.join(applicationDirectory(), 'dist/main/performance-worker.js'));
}
