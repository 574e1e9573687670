import { JsonLogsSerializer } from '@opentelemetry/otlp-transformer';
import { redactDiagnosticJson } from '#main/lib/diagnostics/redaction.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { waitAtMost, withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type LogRecord = Parameters<typeof JsonLogsSerializer.serializeRequest>[0][number];

export interface Report {
  /** The stream that the report belongs to. It is the instrumentation scope of the protocol. */
  stream: 'usage' | 'audit' | 'monitoring';
  name: string;
  timeMs: number;
  isError?: boolean;
  attributes: Readonly<Record<string, unknown>>;
}

/** "terminal" means that the collector refuses the reports and would refuse them again. */
export type DeliveryOutcome = 'ok' | 'retry' | 'terminal';

/** The collector that somebody has named. */
export interface ReportDestination {
  /** The address without the protocol's paths. */
  url: string;
  headers?: Readonly<Record<string, string>>;
}

type Send = (
  url: string,
  init: {
    method: string;
    headers: Record<string, string>;
    body: string;
    redirect: 'manual';
    signal: AbortSignal;
  },
) => Promise<Pick<Response, 'status' | 'text'>>;

interface Deps {
  destination: ReportDestination;
  fetch: Send;
  /** Describes the program and the computer. */
  resource: Readonly<Record<string, string>>;
  log: CategoryLogger;
  flushDelayMs?: number;
  firstRetryMs?: number;
}

const maxQueued = 2000;
const maxBatch = 200;
const timeoutMs = 10_000;
const closingTimeoutMs = 1500;
const maxRetryMs = 10 * 60_000;
const maxTextLength = 4096;
/** The statuses after which the protocol lets a client try again. */
const retryableStatuses: readonly number[] = [408, 429, 502, 503, 504];
const scopes: Readonly<Record<Report['stream'], LogRecord['instrumentationScope']>> = {
  usage: { name: 'nuvikwork.desktop.usage' },
  audit: { name: 'nuvikwork.desktop.audit' },
  monitoring: { name: 'nuvikwork.desktop.monitoring' },
};

/** Returns the address of one of the protocol's endpoints below the collector's own address. */
export function collectorUrl({ url }: ReportDestination, endpoint: 'logs' | 'metrics'): string {
  return `${url.replace(/(?<!\/)\/+$/, '')}/v1/${endpoint}`;
}

/** Sends reports to a collector as OTLP logs: those of the queue in batches, and others at once. */
export class ReportPipe {
  readonly #deps: Deps;
  readonly #resource: LogRecord['resource'];
  readonly #closing = new AbortController();
  #queue: Report[] = [];
  #timer: NodeJS.Timeout | undefined;
  #sending: Promise<void> | undefined;
  #failures = 0;
  #dropped = 0;
  /** When the last reports arrived, and why the last delivery failed if it did. */
  status: { arrivedAt?: number; failure?: string } = {};

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#resource = toResource(deps.resource);
  }

  /** Queues a report. Returns false if the pipe is closed. A full queue loses its oldest report. */
  add(report: Report): boolean {
    if (this.#closing.signal.aborted) return false;
    this.#queue.push(report);
    if (this.#queue.length > maxQueued) {
      this.#queue.shift();
      this.#dropped += 1;
    }
    const isFull = this.#queue.length >= maxBatch && this.#failures === 0;
    if (isFull) void this.flush();
    else this.#schedule(this.#deps.flushDelayMs ?? 10_000);
    return true;
  }

  /** Sends the queue. After a failure the rest waits for the next attempt. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#queue.length > 0) this.#sending ??= this.#sendQueue();
    await this.#sending;
  }

  /** Makes one attempt to deliver the reports. Never rejects. */
  async send(reports: readonly Report[], signal?: AbortSignal): Promise<DeliveryOutcome> {
    const { destination, fetch } = this.#deps;
    const signals = [this.#closing.signal, ...(signal ? [signal] : [])];
    try {
      const body = Buffer.from(
        JsonLogsSerializer.serializeRequest(reports.map((report) => this.#toRecord(report)))!,
      ).toString();
      const { status, text } = await withDeadline(
        timeoutMs,
        async (limit) => {
          const response = await fetch(collectorUrl(destination, 'logs'), {
            method: 'POST',
            headers: { ...destination.headers, 'content-type': 'application/json' },
            body,
            // The reports and the headers are meant for this address only.
            redirect: 'manual',
            signal: limit,
          });
          return { status: response.status, text: await response.text() };
        },
        { signal: AbortSignal.any(signals) },
      );
      if (status >= 200 && status < 300) {
        this.status = { arrivedAt: Date.now(), failure: readRefusal(text) };
        return 'ok';
      }
      this.status = { ...this.status, failure: `HTTP ${status}` };
      return retryableStatuses.includes(status) ? 'retry' : 'terminal';
    } catch (error) {
      this.status = { ...this.status, failure: errorMessage(error) };
      return 'retry';
    }
  }

  /** Makes a last attempt to send the queue, and then refuses reports. */
  async close(): Promise<void> {
    // A collector that does not answer must not keep the application from quitting.
    await waitAtMost(closingTimeoutMs, this.flush());
    this.discard();
  }

  /** Drops the queue and stops requests in progress. From now on nothing is sent. */
  discard(): void {
    this.#closing.abort();
    clearTimeout(this.#timer);
    this.#queue = [];
  }

  async #sendQueue(): Promise<void> {
    while (this.#queue.length > 0) {
      const batch = this.#queue.splice(0, maxBatch);
      const outcome = await this.send(batch);
      if (outcome === 'retry') {
        this.#queue = [...batch, ...this.#queue].slice(-maxQueued);
        const limits = { firstMs: this.#deps.firstRetryMs ?? 30_000, maxMs: maxRetryMs };
        this.#schedule(backoffDelay(this.#failures, limits));
        this.#failures += 1;
        break;
      }
      this.#failures = 0;
      if (outcome === 'terminal') this.#dropped += batch.length;
    }
    this.#sending = undefined;
    if (this.#dropped === 0) return;
    this.#deps.log.warn('Reports were dropped', {
      count: this.#dropped,
      reason: this.status.failure,
    });
    this.#dropped = 0;
  }

  #schedule(delayMs: number): void {
    if (this.#closing.signal.aborted) return;
    this.#timer ??= setTimeout(() => void this.flush(), delayMs).unref();
  }

  #toRecord({ stream, name, timeMs, isError = false, attributes }: Report): LogRecord {
    // A page's clock has fractions, which the protocol's encoder refuses.
    const at = Number.isFinite(timeMs) ? Math.trunc(timeMs) : Date.now();
    const time: LogRecord['hrTime'] = [Math.floor(at / 1000), (at % 1000) * 1e6];
    return {
      hrTime: time,
      hrTimeObserved: time,
      eventName: name,
      body: name,
      severityText: isError ? 'ERROR' : 'INFO',
      severityNumber: isError ? 17 : 9,
      resource: this.#resource,
      instrumentationScope: scopes[stream],
      attributes: toAttributes(attributes),
      droppedAttributesCount: 0,
    };
  }
}

/** Removes secrets and gives every value a form that the protocol has. */
function toAttributes(fields: Report['attributes']): LogRecord['attributes'] {
  const redacted = Object.entries(redactDiagnosticJson(fields) as object);
  const values = redacted.map(([key, value]) => [key, toAttribute(value)] as const);
  return Object.fromEntries(values.filter(([, value]) => value !== undefined));
}

function toAttribute(value: unknown): string | number | boolean | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return text.slice(0, maxTextLength);
}

function toResource(attributes: Readonly<Record<string, string>>): LogRecord['resource'] {
  const resource: LogRecord['resource'] = {
    attributes,
    merge: () => resource,
    getRawAttributes: () => Object.entries(attributes),
  };
  return resource;
}

/** Returns why a collector has refused some of the reports. They must not be sent again. */
function readRefusal(text: string): string | undefined {
  if (!text.trim()) return undefined;
  try {
    const reply = JsonLogsSerializer.deserializeResponse(Buffer.from(text));
    const { rejectedLogRecords = 0, errorMessage: reason } = reply.partialSuccess ?? {};
    return Number(rejectedLogRecords) > 0 ? reason || `${rejectedLogRecords} refused` : undefined;
  } catch {
    return undefined;
  }
}
