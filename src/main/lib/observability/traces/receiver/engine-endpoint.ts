import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type EngineSpan, readEngineSpans } from './engine-spans-request.ts';

const maxConnections = 8;
const maxRequests = 8;
const requestTimeoutMs = 5000;
const tracePath = '/v1/traces';

interface EndpointOptions {
  /** Returns false if the span should have been stored but could not be. */
  accept: (span: EngineSpan) => Promise<boolean>;
  maxRequestBytes: number;
  now: () => number;
  onError: (counter: 'receive_failed' | 'receiver_error') => void;
}

interface GrantOptions {
  maxProcesses: number;
  /** How long after its end what a process has sent is still taken. */
  lateWindowMs: number;
  schemaVersion?: number;
}

export interface EngineProcessGrant {
  /** The variables that make the process send its spans. */
  environment: Record<string, string>;
  close: () => void;
}

/** The loopback endpoint to which engine processes send their spans, in the JSON form of OTLP. */
export class EngineSpanEndpoint {
  readonly #options: EndpointOptions;
  /** The tokens of the processes, with the times at which they expire. */
  readonly #leases = new Map<string, number>();
  #server: Server | undefined;
  #listening: Promise<string> | undefined;
  #isRefusing = false;
  /** The number of requests in progress. */
  requests = 0;

  constructor(options: EndpointOptions) {
    this.#options = options;
  }

  /** Listens on first use and returns the endpoint's URL. */
  listen(): Promise<string> {
    this.#listening ??= this.#listen().catch((error: unknown) => {
      this.#listening = undefined;
      throw error;
    });
    return this.#listening;
  }

  /** Admits a process. Returns undefined if too many are admitted already. */
  async grant(options: GrantOptions): Promise<EngineProcessGrant | undefined> {
    const now = this.#options.now();
    for (const [token, expiresAt] of this.#leases) {
      if (expiresAt <= now) this.#leases.delete(token);
    }
    if (this.#isRefusing || this.#leases.size >= options.maxProcesses) return undefined;
    const endpoint = await this.listen();
    const token = randomBytes(32).toString('hex');
    this.#leases.set(token, Infinity);
    return {
      environment: commonEnvironment(endpoint, token, options),
      close: () => {
        if (!this.#leases.has(token)) return;
        this.#leases.set(token, this.#options.now() + options.lateWindowMs);
      },
    };
  }

  /** Answers every request with 503 from now on. */
  refuse(): void {
    this.#isRefusing = true;
  }

  async close(): Promise<void> {
    this.refuse();
    this.#leases.clear();
    const server = this.#server;
    if (!server?.listening) return;
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
  }

  async #listen(): Promise<string> {
    const server = createServer((request, reply) => void this.#handle(request, reply));
    server.maxConnections = maxConnections;
    server.requestTimeout = requestTimeoutMs;
    server.headersTimeout = requestTimeoutMs;
    server.unref();
    this.#server = server;
    server.on('error', () => this.#options.onError('receiver_error'));
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = server.address() as AddressInfo | null;
    if (!address) throw new Error('Trace receiver unavailable');
    return `http://127.0.0.1:${address.port}${tracePath}`;
  }

  async #handle(request: IncomingMessage, reply: ServerResponse): Promise<void> {
    const answer = (status: number, body: object = {}): void => {
      reply.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
      request.resume();
    };
    if (this.#isRefusing || this.requests >= maxRequests) {
      answer(503);
      return;
    }
    this.requests += 1;
    try {
      const { status, body } = await this.#receive(request);
      answer(status, body);
    } catch {
      this.#options.onError('receive_failed');
      if (!reply.headersSent) answer(503);
    } finally {
      this.requests -= 1;
    }
  }

  async #receive(request: IncomingMessage): Promise<{ status: number; body?: object }> {
    const { headers, method, url } = request;
    const { accept, maxRequestBytes, now } = this.#options;
    const expiresAt = this.#leases.get(headers.authorization ?? '');
    if (expiresAt === undefined || expiresAt <= now()) return { status: 401 };
    if (method !== 'POST') return { status: 405 };
    // Engines that read only the general variables send their logs too, which nobody needs.
    if (url !== tracePath) return { status: url === '/v1/logs' ? 200 : 404 };
    if (!headers['content-type']?.startsWith('application/json')) return { status: 415 };
    const text = await readText(request, maxRequestBytes);
    if (text === undefined) return { status: 413 };
    let read: ReturnType<typeof readEngineSpans>;
    try {
      read = readEngineSpans(JSON.parse(text));
    } catch {
      return { status: 400 };
    }
    let rejectedSpans = read.malformed;
    for (const span of read.spans) if (!(await accept(span))) rejectedSpans += 1;
    return { status: 200, body: rejectedSpans > 0 ? { partialSuccess: { rejectedSpans } } : {} };
  }
}

/** Returns the variables that make an engine process send its spans to the endpoint. */
function commonEnvironment(
  endpoint: string,
  token: string,
  { schemaVersion = 1 }: Pick<GrantOptions, 'schemaVersion'>,
): Record<string, string> {
  const headers = `Authorization=${encodeURIComponent(token)}`;
  return {
    OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: endpoint,
    OTEL_EXPORTER_OTLP_TRACES_HEADERS: headers,
    OTEL_EXPORTER_OTLP_TRACES_PROTOCOL: 'http/json',
    // Some engines read only the general names.
    OTEL_EXPORTER_OTLP_ENDPOINT: new URL(endpoint).origin,
    OTEL_EXPORTER_OTLP_HEADERS: headers,
    OTEL_EXPORTER_OTLP_COMPRESSION: 'none',
    OTEL_EXPORTER_OTLP_TRACES_COMPRESSION: 'none',
    OTEL_LOGS_EXPORTER: 'none',
    OTEL_METRICS_EXPORTER: 'none',
    OTEL_TRACES_SAMPLER: 'parentbased_always_on',
    // Spans have to arrive while their turn is open.
    ...(schemaVersion === 2 && {
      OTEL_BSP_MAX_EXPORT_BATCH_SIZE: '1',
      OTEL_BSP_MAX_QUEUE_SIZE: '2048',
      OTEL_BSP_SCHEDULE_DELAY: '100',
    }),
    NUVIKWORK_TELEMETRY_SCHEMA_VERSION: String(schemaVersion),
    NUVIKWORK_TELEMETRY_CAPTURE_MODE: 'metadata',
  };
}

/** Returns undefined for a body that is too long. The rest of it is left to the caller. */
async function readText(request: IncomingMessage, maxBytes: number): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let length = 0;
  // The connection has to stay open for the answer.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    length += (chunk as Buffer).length;
    if (length > maxBytes) return undefined;
    chunks.push(chunk as Buffer);
  }
  return Buffer.concat(chunks).toString();
}
