import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError, type AgentCapabilityErrorCode } from '#shared/apps/errors.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { isPlainRecord } from '#shared/json.ts';
import type {
  AppMirtClientPool,
  ConfigLease,
  ConfigObservation,
  WaitBudget,
} from './client-pool.ts';
import { waitWithBudget } from './client-pool.ts';

/** The application whose code calls. */
export interface ConfigCaller {
  readonly appId: string;
  readonly installationId: string;
  /** Throws once the application has changed. */
  readonly assertCurrent: () => void;
  /** Tests whether the application may read the namespace. */
  readonly mayRead: (namespace: string) => boolean;
}

interface ConfigNotification {
  readonly kind: 'notification';
  readonly listenerId: string;
  /** "status" if the value is the same as in the last notification. */
  readonly change: 'status' | 'value';
  readonly observation: ConfigObservation;
}

/** What a listener was told last. */
interface Fingerprint {
  readonly contextId: string;
  readonly status: ConfigObservation['status'];
  readonly valueDigest: string;
}

interface Listener {
  readonly id: string;
  readonly key: string;
  readonly lease: ConfigLease;
  current: Fingerprint | undefined;
  /** Only the latest notification waits. */
  pending?: ConfigNotification;
  pendingBytes: number;
}

interface Stream {
  readonly id: string;
  readonly caller: ConfigCaller;
  readonly listeners: Map<string, Listener>;
  /** The listeners with a notification, in the order in which they first changed. */
  readonly dirty: Set<string>;
  readonly releases: Dispose[];
  queuedBytes: number;
  timer?: NodeJS.Timeout;
  /** Wakes the call that waits for notifications. */
  wake?: () => void;
  closed: boolean;
  failure?: AgentCapabilityError;
}

interface ClosedStream {
  readonly caller: ConfigCaller;
  readonly failure: AgentCapabilityError | undefined;
}

interface Deps {
  readonly pool: Pick<AppMirtClientPool, 'acquire'>;
  /** Streams end if the application does not ask for so long. */
  readonly idleMs?: number;
}

const maxListeners = 64;
const maxStreamBytes = 1024 * 1024;
const maxTotalBytes = 16 * 1024 * 1024;
const rememberedStreams = 512;
/** A call without news is answered before its deadline, and the application asks again. */
const answerReserveMs = 1000;

const namespace = z.string().min(1).max(128);
const key = z.string().min(1).max(256);
const readSchema = z.strictObject({ namespace, key });
const openSchema = z.strictObject({
  emitCurrent: z.boolean(),
  items: z
    .array(z.strictObject({ listenerId: z.string().min(1).max(256), namespace, key }))
    .min(1)
    .max(maxListeners),
});
const streamSchema = z.strictObject({ streamId: z.string() });

/** Lets application code read the remote configuration and follow its changes. */
export class AppConfigObservationCapability {
  readonly #deps: Deps;
  readonly #streams = new Map<string, Stream>();
  readonly #closed = new Map<string, ClosedStream>();
  #totalBytes = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async invoke(
    caller: ConfigCaller,
    operation: string,
    payload: unknown,
    budget: WaitBudget = {},
  ): Promise<unknown> {
    if (!isPlainRecord(payload)) throw fail('INVALID_INPUT', 'invalid_input');
    switch (operation) {
      case 'read':
        return this.#read(caller, parse(readSchema, payload), budget);
      case 'open':
        return this.#open(caller, parseConfigObserveRequest(payload));
      case 'next':
        return this.#next(caller, parse(streamSchema, payload).streamId, budget);
      case 'return':
        this.#return(caller, parse(streamSchema, payload).streamId);
        return { done: true };
      default:
        throw fail('OPERATION_NOT_SUPPORTED', 'unknown_operation');
    }
  }

  /** Ends all streams. */
  dispose(): void {
    for (const stream of this.#streams.values()) this.#close(stream);
  }

  async #read(
    caller: ConfigCaller,
    request: z.infer<typeof readSchema>,
    budget: WaitBudget,
  ): Promise<ConfigObservation> {
    const lease = this.#acquire(caller, request.namespace);
    try {
      await lease.waitForConfirmation(budget);
      caller.assertCurrent();
      lease.assertCurrent();
      const observation = lease.read(request.key);
      if (observation.status === 'ready' || observation.status === 'stale') return observation;
      throw fail('CAPABILITY_UNAVAILABLE', 'remote_unavailable');
    } catch (error) {
      throw normalize(error);
    } finally {
      lease.release();
    }
  }

  #acquire(caller: ConfigCaller, wanted: string): ConfigLease {
    if (caller.mayRead(wanted)) return this.#deps.pool.acquire(wanted);
    throw fail('PERMISSION_DENIED', 'namespace_forbidden');
  }

  #open(
    caller: ConfigCaller,
    { emitCurrent, items }: z.infer<typeof openSchema>,
  ): { streamId: string } {
    const stream: Stream = {
      id: randomUUID(),
      caller,
      listeners: new Map(),
      dirty: new Set(),
      releases: [],
      queuedBytes: 0,
      closed: false,
    };
    this.#streams.set(stream.id, stream);
    try {
      for (const item of items) {
        // The current values may be too much for one stream.
        if (stream.closed) break;
        const lease = this.#acquire(caller, item.namespace);
        stream.releases.push(lease.release);
        const listener: Listener = {
          id: item.listenerId,
          key: item.key,
          lease,
          current: emitCurrent ? undefined : fingerprint(lease.read(item.key)),
          pendingBytes: 0,
        };
        stream.listeners.set(listener.id, listener);
        stream.releases.push(
          lease.onChanged((keys) => {
            if (!keys || keys.has(listener.key)) this.#publish(stream, listener);
          }),
        );
        if (emitCurrent) this.#publish(stream, listener);
      }
    } catch (error) {
      this.#close(stream, normalize(error));
    }
    if (stream.failure) throw stream.failure;
    this.#restartTimer(stream);
    return { streamId: stream.id };
  }

  async #next(
    caller: ConfigCaller,
    streamId: string,
    { signal, deadlineAt }: WaitBudget,
  ): Promise<{ done: boolean; notifications: readonly ConfigNotification[] }> {
    const stream = this.#find(caller, streamId);
    if (!stream) return { done: true, notifications: [] };
    if (stream.wake) throw fail('INVALID_REQUEST', 'stream_busy');
    clearTimeout(stream.timer);
    if (stream.dirty.size === 0) {
      const news = new Promise<void>((resolve) => (stream.wake = resolve));
      const answerAt = deadlineAt === undefined ? undefined : deadlineAt - answerReserveMs;
      try {
        await waitWithBudget(news, {
          ...(signal && { signal }),
          ...(answerAt !== undefined && { deadlineAt: answerAt }),
        });
      } catch (error) {
        const isOver = error instanceof AgentCapabilityError && error.code === 'DEADLINE_EXCEEDED';
        if (!isOver) throw error;
      } finally {
        stream.wake = undefined;
        this.#restartTimer(stream);
      }
    }
    if (stream.failure) throw stream.failure;
    if (stream.closed) return { done: true, notifications: [] };
    this.#restartTimer(stream);
    return { done: false, notifications: this.#take(stream) };
  }

  #take(stream: Stream): ConfigNotification[] {
    const notifications = [...stream.dirty].flatMap((id) => {
      const listener = stream.listeners.get(id);
      const { pending } = listener ?? {};
      if (listener) Object.assign(listener, { pending: undefined, pendingBytes: 0 });
      return pending ?? [];
    });
    stream.dirty.clear();
    this.#totalBytes -= stream.queuedBytes;
    stream.queuedBytes = 0;
    return notifications;
  }

  #return(caller: ConfigCaller, streamId: string): void {
    const stream = this.#find(caller, streamId);
    if (stream) this.#close(stream);
  }

  /** Returns undefined for a stream that has ended as it should. Throws the failure of any other one. */
  #find(caller: ConfigCaller, streamId: string): Stream | undefined {
    caller.assertCurrent();
    const stream = this.#streams.get(streamId);
    const known = stream ?? this.#closed.get(streamId);
    const isOwn =
      known?.caller.appId === caller.appId && known.caller.installationId === caller.installationId;
    if (!isOwn) throw fail('INVALID_INPUT', 'unknown_stream');
    if (known.failure) throw known.failure;
    return stream;
  }

  #publish(stream: Stream, listener: Listener): void {
    if (stream.closed) return;
    try {
      stream.caller.assertCurrent();
      listener.lease.assertCurrent();
      const observation = listener.lease.read(listener.key);
      const next = fingerprint(observation);
      const { current } = listener;
      const isSameValue = current?.valueDigest === next.valueDigest;
      if (isSameValue && current.contextId === next.contextId && current.status === next.status) {
        return;
      }
      const change = isSameValue ? 'status' : 'value';
      listener.current = next;
      listener.pending = { kind: 'notification', listenerId: listener.id, change, observation };
      stream.dirty.add(listener.id);
      this.#count(stream, listener);
      stream.wake?.();
    } catch (error) {
      this.#close(stream, normalize(error));
    }
  }

  #count(stream: Stream, listener: Listener): void {
    const bytes = Buffer.byteLength(JSON.stringify(listener.pending));
    const added = bytes - listener.pendingBytes;
    listener.pendingBytes = bytes;
    stream.queuedBytes += added;
    this.#totalBytes += added;
    if (stream.queuedBytes <= maxStreamBytes && this.#totalBytes <= maxTotalBytes) return;
    throw fail('CAPABILITY_UNAVAILABLE', 'queue_full');
  }

  #close(stream: Stream, failure?: AgentCapabilityError): void {
    if (stream.closed) return;
    stream.closed = true;
    if (failure) stream.failure = failure;
    this.#streams.delete(stream.id);
    clearTimeout(stream.timer);
    this.#take(stream);
    disposeAll(stream.releases.splice(0));
    this.#closed.set(stream.id, { caller: stream.caller, failure });
    const [oldest] = this.#closed.keys();
    if (this.#closed.size > rememberedStreams && oldest) this.#closed.delete(oldest);
    stream.wake?.();
  }

  #restartTimer(stream: Stream): void {
    clearTimeout(stream.timer);
    if (stream.closed) return;
    const { idleMs = 5 * 60_000 } = this.#deps;
    stream.timer = setTimeout(() => this.#close(stream), idleMs).unref();
  }
}

/** Checks a request for notifications. */
export function parseConfigObserveRequest(payload: unknown): z.infer<typeof openSchema> {
  const request = parse(openSchema, payload);
  const ids = new Set(request.items.map(({ listenerId }) => listenerId));
  if (ids.size === request.items.length) return request;
  throw fail('INVALID_INPUT', 'duplicate_listener');
}

function parse<Request>(schema: z.ZodType<Request>, payload: unknown): Request {
  const request = schema.safeParse(payload);
  if (request.success) return request.data;
  throw fail('INVALID_INPUT', 'invalid_input');
}

function fingerprint({ contextId, status, found, value }: ConfigObservation): Fingerprint {
  return { contextId, status, valueDigest: found ? canonicalJsonDigest(value) : '' };
}

function fail(code: AgentCapabilityErrorCode, reason: string): AgentCapabilityError {
  return new AgentCapabilityError(code, reason);
}

function normalize(error: unknown): AgentCapabilityError {
  if (error instanceof AgentCapabilityError) return error;
  return fail('INTERNAL_ERROR', 'configuration_failed');
}
