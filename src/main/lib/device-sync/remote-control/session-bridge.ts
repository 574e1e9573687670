import { randomUUID } from 'node:crypto';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { EventUploader, RetryableError } from './event-uploader.ts';
import { JitteredBackoff } from './jittered-backoff.ts';
import {
  type InboundEnvelope,
  type RemoteControlConfig,
  WorkerTransport,
} from './worker-transport.ts';

const UPLOAD_MAX_BATCH = 50;
const UPLOAD_MAX_QUEUE = 5000;
const UPLOAD_BASE_DELAY_MS = 500;
const UPLOAD_MAX_DELAY_MS = 30_000;
const UPLOAD_JITTER_MS = 200;
const heartbeatMs = 20_000;
const closeTimeoutMs = 5000;
/** The service repeats only recent events. */
const rememberedEvents = 2000;
const maxHandlerAttempts = 3;

export type WorkerStatus = 'running' | 'requires_action' | 'idle';

const SESSION_STATUS_BY_WORKER = new Map<string, string>([
  ['running', 'running'],
  ['requires_action', 'waiting'],
  ['idle', 'idle'],
]);

/** Holds the last distinct ids that were added. */
export class DedupSet {
  readonly #capacity: number;
  readonly #ids = new Set<string>();

  constructor(capacity: number) {
    this.#capacity = capacity;
  }

  get size(): number {
    return this.#ids.size;
  }

  has(id: string): boolean {
    return this.#ids.has(id);
  }

  add(id: string): void {
    this.#ids.add(id);
    // A set keeps the order in which its values were first added.
    const [oldest = ''] = this.#ids;
    if (this.#ids.size > this.#capacity) this.#ids.delete(oldest);
  }

  clear(): void {
    this.#ids.clear();
  }
}

/** Holds items back while earlier ones are being sent in another way. */
export class FlushGate<Item> {
  #isActive = false;
  #pending: Item[] = [];

  get active(): boolean {
    return this.#isActive;
  }

  get pendingCount(): number {
    return this.#pending.length;
  }

  start(): void {
    this.#isActive = true;
  }

  /** Returns the held items, which can be sent now. */
  end(): Item[] {
    this.#isActive = false;
    return this.#pending.splice(0);
  }

  /** Returns false if the items are not held and can be sent at once. */
  enqueue(...items: Item[]): boolean {
    if (this.#isActive) this.#pending.push(...items);
    return this.#isActive;
  }

  /** Returns the number of items that are discarded. */
  drop(): number {
    return this.end().length;
  }

  /** Keeps the held items until `end` is called. */
  deactivate(): void {
    this.#isActive = false;
  }
}

export interface SessionBridgeOptions {
  /** The remote session. */
  sessionId: string;
  subChatId: string;
  config: RemoteControlConfig;
  fetch: typeof fetch;
  /** Handles an event of the remote session. If it throws, it is called again for the same event. */
  onInboundEnvelope: (envelope: InboundEnvelope) => Promise<void>;
  onInboundSeq: (sequenceNum: number) => void;
  onDisconnected: (reason: string) => void;
  onTurnComplete: () => void;
  /** Returns the files that the remote client can ask for, if any. */
  getArtifactSnapshot: () => Promise<object | undefined>;
  firstRetryMs?: number;
  log: CategoryLogger;
}

/** Connects a conversation to its remote session until it is closed. */
export class SessionBridge {
  readonly sessionId: string;
  readonly subChatId: string;
  readonly transport: WorkerTransport;
  /** Holds new events back while the history is being imported. */
  readonly flushGate = new FlushGate<object>();
  readonly #options: SessionBridgeOptions;
  readonly #uploader: EventUploader<object>;
  readonly #inboundDedup = new DedupSet(rememberedEvents);
  readonly #outstandingApprovals = new Set<string>();
  readonly #ended = new AbortController();
  #status: 'connecting' | 'connected' | 'failed' | 'disconnected' = 'disconnected';
  #lastReportedStatus: WorkerStatus | undefined;
  #heartbeat: NodeJS.Timeout | undefined;
  #inbound: Promise<void> | undefined;
  #closing: Promise<void> | undefined;

  constructor(options: SessionBridgeOptions) {
    const { sessionId, subChatId, config, fetch, firstRetryMs, log } = options;
    this.#options = options;
    this.sessionId = sessionId;
    this.subChatId = subChatId;
    this.transport = new WorkerTransport({
      sessionId,
      config,
      fetch,
      onLeaseRefreshFailed: () => void this.transport.fetchCredentials(),
      firstRetryMs,
      log,
    });
    this.#uploader = new EventUploader({
      maxBatchSize: UPLOAD_MAX_BATCH,
      maxQueueSize: UPLOAD_MAX_QUEUE,
      baseDelayMs: firstRetryMs ?? UPLOAD_BASE_DELAY_MS,
      maxDelayMs: UPLOAD_MAX_DELAY_MS,
      jitterMs: firstRetryMs ?? UPLOAD_JITTER_MS,
      send: (batch) => this.sendBatch(batch),
      log,
    });
  }

  get status(): string {
    return this.#status;
  }

  get #isClosed(): boolean {
    return this.#ended.signal.aborted;
  }

  /** Connects, and follows the remote session from the event after the given one. */
  async connect(fromSequenceNum = 0): Promise<boolean> {
    if (this.#isClosed) return false;
    const { sessionId, transport } = this;
    this.#status = 'connecting';
    const isAuthorized = await transport.fetchCredentials();
    if (this.#isClosed) return false;
    if (!isAuthorized) {
      this.#status = 'failed';
      this.#options.onDisconnected('fetch-credentials-failed');
      return false;
    }
    transport.setLastSequenceNum(fromSequenceNum);
    this.#heartbeat = setInterval(() => void transport.sendHeartbeat(), heartbeatMs).unref();
    this.#inbound = this.#followInbound();
    this.#status = 'connected';
    this.#options.log.info('session-bridge connected', { sessionId });
    return true;
  }

  /** Sends what waits and disconnects. Never throws. */
  close(reason: string): Promise<void> {
    this.#closing ??= this.#close(reason);
    return this.#closing;
  }

  doReportStatus(workerStatus: WorkerStatus): void {
    if (this.#isClosed) return;
    const previous = this.#lastReportedStatus;
    if (workerStatus !== previous) {
      const sessionStatus = SESSION_STATUS_BY_WORKER.get(workerStatus) ?? 'running';
      this.#lastReportedStatus = workerStatus;
      const status = { worker_status: workerStatus, session_status: sessionStatus };
      const worker_epoch = this.transport.getWorkerEpoch();
      this.emit([{ type: 'worker_status_changed', ...status, worker_epoch }]);
      this.transport.reportState(workerStatus, sessionStatus);
      if (previous === 'requires_action') this.emitMetadata({ pending_action: null });
      if (workerStatus === 'idle') void this.#publishArtifacts();
    }
    if (workerStatus !== 'idle') return;
    try {
      this.#options.onTurnComplete();
    } catch (error) {
      this.#options.log.debug('onTurnComplete failed', { error: errorMessage(error) });
    }
  }

  /** Sends a question, which stays open until `takeApproval`. */
  requestApproval(requestId: string, request: object): void {
    if (this.#isClosed) return;
    this.#outstandingApprovals.add(requestId);
    this.enqueueOutbound([request]);
  }

  get awaitsApproval(): boolean {
    return this.#outstandingApprovals.size > 0;
  }

  /** Closes a question. Returns false if it is not open. */
  takeApproval(requestId: string): boolean {
    return this.#outstandingApprovals.delete(requestId);
  }

  enqueueOutbound(items: readonly object[]): void {
    if (this.#isClosed) return;
    // The service recognises an event that arrives twice by its id.
    const events = items.map((item) => ({ uuid: randomUUID(), ...item }));
    if (!this.flushGate.enqueue(...events)) this.#uploader.enqueue(events);
  }

  /** Sends the events that the gate has held back. */
  releaseOutbound(): void {
    this.#uploader.enqueue(this.flushGate.end());
  }

  emit(events: readonly object[]): void {
    this.enqueueOutbound(events);
  }

  emitMetadata(fields: object): void {
    this.emit([{ type: 'session_metadata', metadata: fields }]);
  }

  /** Throws if the events are to be sent again. An event that the service refuses is dropped without the others. */
  async sendBatch(events: readonly object[]): Promise<void> {
    const outcome = await this.transport.publishEvents(events);
    if (outcome === 'ok') return;
    if (outcome === 'retry') {
      await this.transport.fetchCredentials();
      throw new RetryableError('publishEvents retry (credentials refreshed)');
    }
    if (outcome === 'unknown') throw new Error('publishEvents unknown');
    if (events.length > 1) {
      const middle = Math.ceil(events.length / 2);
      await this.sendBatch(events.slice(0, middle));
      await this.sendBatch(events.slice(middle));
      return;
    }
    const { sessionId } = this;
    this.#options.log.error('publishEvents fatal, dropping batch', { sessionId, count: 1 });
  }

  /** Reads one connection to its end. `onActivity` is called for each event. */
  async consumeOneStream(signal: AbortSignal, onActivity: () => void): Promise<void> {
    const { transport } = this;
    const from = transport.getLastSequenceNum();
    for await (const envelope of transport.openEventStream(from, signal)) {
      if (this.#isClosed || signal.aborted) return;
      onActivity();
      this.#status = 'connected';
      const { event_id: id, source } = envelope;
      if (source === 'worker' || (id !== undefined && this.#inboundDedup.has(id))) continue;
      if (id !== undefined) void transport.reportDelivery(id, 'received');
      if (!(await this.#handle(envelope, signal))) continue;
      // An event that has failed can be delivered again.
      if (id !== undefined) {
        this.#inboundDedup.add(id);
        void transport.reportDelivery(id, 'processed');
      }
      this.#options.onInboundSeq(envelope.sequence_num);
    }
  }

  /** Returns whether the event was handled, after a few attempts if necessary. */
  async #handle(envelope: InboundEnvelope, signal: AbortSignal): Promise<boolean> {
    const { onInboundEnvelope, firstRetryMs = 1000, log } = this.#options;
    const backoff = new JitteredBackoff({ min: firstRetryMs, max: 10_000 });
    for (let attempt = 1; ; attempt += 1) {
      try {
        await onInboundEnvelope(envelope);
        return true;
      } catch (error) {
        const fields = { sessionId: this.sessionId, attempt, error: errorMessage(error) };
        log.warn('onInboundEnvelope handler failed', fields);
      }
      if (attempt === maxHandlerAttempts) return false;
      // The event is delivered again after the next connect.
      await delay(backoff.next(), signal);
    }
  }

  async #followInbound(): Promise<void> {
    const { signal } = this.#ended;
    const { firstRetryMs = 1000, log } = this.#options;
    const backoff = new JitteredBackoff({ min: firstRetryMs, max: 30_000 });
    while (!signal.aborted) {
      try {
        await this.consumeOneStream(signal, () => backoff.reset());
      } catch (error) {
        if (!signal.aborted) log.debug('inbound stream ended', { error: errorMessage(error) });
      }
      await delay(backoff.next(), signal).catch(() => {});
    }
  }

  async #publishArtifacts(): Promise<void> {
    try {
      const snapshot = await this.#options.getArtifactSnapshot();
      if (snapshot) this.emitMetadata(snapshot);
    } catch (error) {
      this.#options.log.debug('getArtifactSnapshot failed', { error: errorMessage(error) });
    }
  }

  async #close(reason: string): Promise<void> {
    this.#ended.abort();
    this.#status = 'disconnected';
    this.#outstandingApprovals.clear();
    clearInterval(this.#heartbeat);
    this.releaseOutbound();
    await this.#uploader.flush(closeTimeoutMs);
    this.#uploader.close();
    this.transport.dispose();
    await this.#inbound;
    this.#options.log.info('session-bridge closed', { sessionId: this.sessionId, reason });
  }
}
