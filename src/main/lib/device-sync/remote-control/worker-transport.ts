import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { readServerEvents } from '#main/lib/remote-config/transport.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import { delay } from '#shared/async/abort.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { JitteredBackoff } from './jittered-backoff.ts';
import {
  sessionUrl,
  workerArtifactCompleteUrl,
  workerArtifactUploadsUrl,
  workerBridgeUrl,
  workerEventsDeliveryUrl,
  workerEventsStreamUrl,
  workerEventsUrl,
  workerHeartbeatUrl,
  workerStateUrl,
} from './service-urls.ts';

const MAX_RETRY_ATTEMPTS = 5;
/** The credentials are renewed when this share of their lifetime has passed. */
const LEASE_REFRESH_RATIO = 0.8;
const requestTimeoutMs = 30_000;
const uploadTimeoutMs = 10 * 60_000;

const credentialsSchema = z.object({
  worker_jwt: z.string(),
  api_base_url: z.string(),
  expires_in: z.number(),
  worker_epoch: z.union([z.number(), z.string().trim().min(1).transform(Number).pipe(z.number())]),
});

export type WorkerCredentials = z.infer<typeof credentialsSchema>;

/** Returns undefined if the answer is malformed. */
export function parseCredentials(answer: unknown): WorkerCredentials | undefined {
  return credentialsSchema.safeParse(answer).data;
}

const envelopeSchema = z.object({
  event_id: z.string().optional(),
  sequence_num: z.int(),
  /** "worker" for events that this computer has published itself. */
  source: z.string().optional(),
  payload: z.unknown(),
});

/** An event of the remote session. */
export type InboundEnvelope = z.infer<typeof envelopeSchema>;

const uploadSchema = z.object({
  upload_url: z.string(),
  upload_headers: z.record(z.string(), z.string()).nullish(),
  artifact_id: z.string(),
});

/**
 * - `retry`: the credentials are stale.
 * - `fatal`: the service will never take these events.
 * - `unknown`: the events may or may not have arrived.
 */
export type PublishOutcome = 'ok' | 'retry' | 'fatal' | 'unknown';

export interface RemoteControlConfig {
  getCenterBaseUrl: () => string;
  /** Returns undefined while this computer is not registered. */
  getDeviceToken: () => Promise<string | null | undefined>;
}

export interface WorkerTransportOptions {
  sessionId: string;
  config: RemoteControlConfig;
  fetch: typeof fetch;
  /** Called when the service no longer accepts the credentials, or they could not be renewed in time. */
  onLeaseRefreshFailed: () => void;
  firstRetryMs?: number | undefined;
  log: CategoryLogger;
}

interface RequestOptions {
  method?: 'POST' | 'PUT' | 'PATCH';
  body: object;
}

/** Sends the requests of one remote session to the remote-control service. */
export class WorkerTransport {
  readonly #options: WorkerTransportOptions;
  readonly #ended = new AbortController();
  #credentials: WorkerCredentials | undefined;
  #fetching: Promise<boolean> | undefined;
  #lastSSESequenceNum = 0;
  #leaseTimer: NodeJS.Timeout | undefined;
  /** What the service does not offer is not called again. */
  readonly #unsupported = new Set<'worker state' | 'delivery'>();
  #lastSyncedTitle = '';
  #reporting: Promise<unknown> = Promise.resolve();

  constructor(options: WorkerTransportOptions) {
    this.#options = options;
  }

  setLastSequenceNum(sequenceNum: number): void {
    this.#lastSSESequenceNum = sequenceNum;
  }

  getLastSequenceNum(): number {
    return this.#lastSSESequenceNum;
  }

  getWorkerEpoch(): number | undefined {
    return this.#credentials?.worker_epoch;
  }

  /** Obtains new credentials. Returns false if that fails. Concurrent callers share one request. */
  fetchCredentials(): Promise<boolean> {
    this.#fetching ??= this.#fetchCredentials().finally(() => (this.#fetching = undefined));
    return this.#fetching;
  }

  scheduleLeaseRefresh(): void {
    clearTimeout(this.#leaseTimer);
    const { expires_in: seconds = 0 } = this.#credentials ?? {};
    if (seconds <= 0 || this.#ended.signal.aborted) return;
    const delayMs = Math.min(seconds * 1000 * LEASE_REFRESH_RATIO, longestTimerMs);
    this.#leaseTimer = setTimeout(() => void this.#refreshLease(), delayMs).unref();
  }

  async publishEvents(events: readonly object[]): Promise<PublishOutcome> {
    const { sessionId, log } = this.#options;
    if (!this.#credentials) {
      log.warn('publishEvents skipped: no credentials', { sessionId });
      return 'unknown';
    }
    const response = await this.#tryWork(workerEventsUrl, { body: { events } }, 'publishEvents');
    if (response?.ok) return 'ok';
    const { status = 0 } = response ?? {};
    if (isStale(status)) return 'retry';
    return [400, 403, 404].includes(status) ? 'fatal' : 'unknown';
  }

  async sendHeartbeat(): Promise<void> {
    const response = await this.#tryWork(workerHeartbeatUrl, { body: {} }, 'heartbeat');
    if (response) this.#checkLease(response);
  }

  putWorkerState(state: object): Promise<boolean> {
    return this.#report('worker state', workerStateUrl, { method: 'PUT', body: state });
  }

  /** Reports the state after all earlier ones have been sent, so that the service ends up with the last. */
  reportState(workerStatus: string, sessionStatus: string): void {
    const state = { worker_status: workerStatus, session_status: sessionStatus };
    this.#reporting = this.#reporting.then(() => this.putWorkerState(state));
  }

  reportDelivery(eventId: string, status: 'received' | 'processed'): Promise<boolean> {
    const body = { updates: [{ event_id: eventId, status }] };
    return this.#report('delivery', workerEventsDeliveryUrl, { body });
  }

  async patchSessionTitle(title: string): Promise<void> {
    const { sessionId, config, log } = this.#options;
    const text = title.trim();
    if (text === '' || text === this.#lastSyncedTitle) return;
    try {
      const token = await config.getDeviceToken();
      if (!token) return;
      const response = await this.#send(sessionUrl(config.getCenterBaseUrl(), sessionId), token, {
        method: 'PATCH',
        body: { title: text, is_ai_title_generated: true },
      });
      if (response.ok) this.#lastSyncedTitle = text;
      else log.warn('patchSessionTitle non-ok', { sessionId, status: response.status });
    } catch (error) {
      log.debug('patchSessionTitle error', { sessionId, error: errorMessage(error) });
    }
  }

  /** Yields the session's events until the connection ends. Throws if the service refuses or drops it. */
  async *openEventStream(
    fromSequenceNum: number | undefined,
    signal: AbortSignal,
  ): AsyncGenerator<InboundEnvelope, void> {
    const { sessionId, fetch, log } = this.#options;
    const credentials = this.#credentials;
    if (!credentials) {
      log.warn('openEventStream: no credentials', { sessionId });
      return;
    }
    const { worker_jwt: token, api_base_url: apiBase } = credentials;
    const from = fromSequenceNum ?? this.#lastSSESequenceNum;
    const query = from > 0 ? `?from_sequence_num=${from}` : '';
    log.info('openEventStream', { sessionId, from });
    const response = await fetch(`${workerEventsStreamUrl(apiBase, sessionId)}${query}`, {
      headers: { Authorization: `Bearer ${token}`, Accept: 'text/event-stream' },
      signal: AbortSignal.any([signal, this.#ended.signal]),
    });
    if (!response.ok) {
      await response.body?.cancel();
      this.#checkLease({ status: response.status, credentials });
      throw new Error(`openEventStream: HTTP ${response.status}`);
    }
    for await (const data of readServerEvents(response)) {
      const envelope = envelopeSchema.safeParse(parseJson(data)).data;
      if (!envelope) {
        log.warn('Ignored a malformed event of the remote session', { sessionId });
        continue;
      }
      yield envelope;
      // The reader is done with the event when it asks for the next one.
      this.#lastSSESequenceNum = Math.max(this.#lastSSESequenceNum, envelope.sequence_num);
    }
  }

  async requestArtifactUpload(body: object): Promise<z.infer<typeof uploadSchema>> {
    const response = await this.#work(workerArtifactUploadsUrl, { body });
    if (!response) throw new Error('artifact upload: no credentials');
    if (!response.ok) throw new Error(`artifact upload request failed: ${response.status}`);
    return uploadSchema.parse(response.data);
  }

  async completeArtifactUpload(artifactId: string, extra: object): Promise<void> {
    const toUrl = (apiBase: string, sessionId: string): string =>
      workerArtifactCompleteUrl(apiBase, sessionId, artifactId);
    const response = await this.#work(toUrl, { body: { artifact_id: artifactId, ...extra } });
    if (!response) throw new Error('artifact complete: no credentials');
    if (!response.ok) throw new Error(`artifact complete failed: ${response.status}`);
  }

  /** Uploads to an address that needs no credentials. */
  async putPresigned(
    url: string,
    headers: Record<string, string>,
    bytes: Uint8Array<ArrayBuffer>,
  ): Promise<void> {
    const signal = AbortSignal.any([this.#ended.signal, AbortSignal.timeout(uploadTimeoutMs)]);
    const response = await this.#options.fetch(url, {
      method: 'PUT',
      headers,
      body: bytes,
      signal,
    });
    await response.body?.cancel();
    if (!response.ok) throw new Error(`artifact upload failed: ${response.status}`);
  }

  dispose(): void {
    this.#ended.abort();
    clearTimeout(this.#leaseTimer);
    this.#credentials = undefined;
  }

  async #refreshLease(): Promise<void> {
    const { sessionId, log } = this.#options;
    log.info('proactive lease refresh', { sessionId });
    if (!(await this.fetchCredentials())) this.#reportStaleLease();
  }

  async #fetchCredentials(): Promise<boolean> {
    const { sessionId, firstRetryMs = 1000, log } = this.#options;
    const { signal } = this.#ended;
    const backoff = new JitteredBackoff({ min: firstRetryMs, max: 30_000 });
    for (let attempt = 1; !signal.aborted; attempt += 1) {
      const result = await this.#tryFetchCredentials();
      if (signal.aborted) break;
      if (typeof result === 'object') {
        this.#credentials = result;
        const { worker_epoch: epoch, expires_in: expiresIn } = result;
        log.info('worker credentials acquired', { sessionId, epoch, expiresIn });
        this.scheduleLeaseRefresh();
        return true;
      }
      if (result === 'refused' || attempt === MAX_RETRY_ATTEMPTS) break;
      await delay(backoff.next(), signal).catch(() => {});
    }
    return false;
  }

  async #tryFetchCredentials(): Promise<WorkerCredentials | 'refused' | 'failed'> {
    const { sessionId, config, log } = this.#options;
    const fail = (message: string, isFinal: boolean) => {
      log.warn(`fetchCredentials: ${message}`, { sessionId });
      return isFinal ? 'refused' : 'failed';
    };
    try {
      const token = await config.getDeviceToken();
      if (!token) return fail('no device token', false);
      const url = workerBridgeUrl(config.getCenterBaseUrl(), sessionId);
      const { ok, status, data } = await this.#send(url, token, { body: {} });
      log.info('worker bridge fetchCredentials', { sessionId, status });
      if (!ok) return fail(`HTTP ${status}`, [400, 401, 403, 404].includes(status));
      return parseCredentials(data) ?? fail('malformed response', true);
    } catch (error) {
      return fail(errorMessage(error), false);
    }
  }

  async #report(
    endpoint: 'worker state' | 'delivery',
    toUrl: typeof workerStateUrl,
    request: RequestOptions,
  ): Promise<boolean> {
    if (this.#unsupported.has(endpoint)) return false;
    const response = await this.#tryWork(toUrl, request, endpoint);
    if (!response) return false;
    if (response.status === 404 || response.status === 405) this.#unsupported.add(endpoint);
    this.#checkLease(response);
    return response.ok;
  }

  /** Ignores the refusal of credentials that have been replaced in the meantime. */
  #checkLease({ status, credentials }: Pick<Answer, 'status' | 'credentials'>): void {
    if (isStale(status) && credentials === this.#credentials) this.#reportStaleLease();
  }

  #reportStaleLease(): void {
    if (!this.#ended.signal.aborted) this.#options.onLeaseRefreshFailed();
  }

  /** Returns undefined if no answer arrives. */
  async #tryWork(
    toUrl: typeof workerStateUrl,
    request: RequestOptions,
    operation: string,
  ): Promise<Answer | undefined> {
    const { sessionId, log } = this.#options;
    try {
      return await this.#work(toUrl, request);
    } catch (error) {
      log.debug(`${operation} error`, { sessionId, error: errorMessage(error) });
      return undefined;
    }
  }

  /** Calls the worker API. Returns undefined without credentials. */
  async #work(
    toUrl: (apiBase: string, sessionId: string) => string,
    { body, ...request }: RequestOptions,
  ): Promise<Answer | undefined> {
    const credentials = this.#credentials;
    if (!credentials) return undefined;
    const { api_base_url: apiBase, worker_jwt: token, worker_epoch } = credentials;
    const url = toUrl(apiBase, this.#options.sessionId);
    const answer = await this.#send(url, token, { ...request, body: { worker_epoch, ...body } });
    return { ...answer, credentials };
  }

  async #send(
    url: string,
    token: string,
    { method = 'POST', body }: RequestOptions,
  ): Promise<Answer> {
    const response = await this.#options.fetch(url, {
      method,
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      signal: AbortSignal.any([this.#ended.signal, AbortSignal.timeout(requestTimeoutMs)]),
    });
    const { ok, status } = response;
    return { ok, status, data: parseJson(await response.text()) };
  }
}

interface Answer {
  ok: boolean;
  status: number;
  data: unknown;
  /** What the worker API was called with. */
  credentials?: WorkerCredentials;
}

/** Returns whether the status says that the credentials or the worker epoch are out of date. */
function isStale(status: number): boolean {
  return status === 401 || status === 409;
}

/** Uploads a file and returns the artifact's id. */
export async function uploadArtifactFile(
  transport: Pick<
    WorkerTransport,
    'requestArtifactUpload' | 'putPresigned' | 'completeArtifactUpload'
  >,
  file: string,
): Promise<string> {
  const facts = await stat(file);
  if (!facts.isFile()) throw new Error('artifact_not_a_file');
  const upload = await transport.requestArtifactUpload({
    source_path: file,
    filename: path.basename(file),
    content_type: lookupMimeType(file) ?? 'application/octet-stream',
    content_length: facts.size,
  });
  const bytes = await readFile(file);
  await transport.putPresigned(upload.upload_url, upload.upload_headers ?? {}, bytes);
  const { artifact_id: id } = upload;
  await transport.completeArtifactUpload(id, { source_path: file, size_bytes: bytes.length });
  return id;
}
