import { linkedAbort, untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { SessionItem } from '#shared/cloud-sessions/protocol.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { CloudTaskError } from './cloud-task-error.ts';
import type {
  RemoteReadMark,
  SessionListQuery,
  SessionPage,
  SessionSource,
  SessionTransports,
  SessionViewOptions,
} from './session-source.ts';
import {
  type DesktopTarget,
  parseDesktopExecutionTarget,
  type SessionRef,
} from './session-target.ts';
import type { TransportEvent } from './session-transport.ts';

export interface SourceOptions {
  sources: readonly SessionSource[];
  defaultSourceId: string;
  log: CategoryLogger;
}

/** A source that is in use. */
export interface SourceContext {
  id: string;
  transports: SessionTransports;
  /** Rises when something that was read from the source is no longer valid. */
  revision: number;
  dispose: Dispose;
}

interface Selector extends Partial<DesktopTarget> {
  sourceId?: string;
}

interface CollectionOptions {
  signal?: AbortSignal;
  view?: SessionViewOptions;
}

interface ListedSession extends SessionItem {
  ref: SessionRef;
}

interface SessionList extends Omit<SessionPage, 'items'> {
  items: ListedSession[];
  revision: number;
  /** Whether the source has changed while the list was read. */
  stale: boolean;
}

/** More pages than any account has. */
export const maxPages = 500;

/** Opens sources when they are first used, and lists their sessions. */
export abstract class SessionLists<Options extends SourceOptions = SourceOptions> {
  protected readonly options: Options;
  protected readonly contexts = new Map<string, SourceContext>();
  protected isDisposed = false;
  #collections = new AbortController();

  constructor(options: Options) {
    this.options = options;
  }

  protected abstract onTransportEvent(context: SourceContext, event: TransportEvent): void;

  /** Returns a part of a source's sessions. */
  async listSessions(
    query: SessionListQuery = {},
    selector: Selector = {},
    options: CollectionOptions = {},
  ): Promise<SessionList> {
    const context = this.getContext(selector.sourceId);
    const { revision } = context;
    const { deviceId, eventStreamId } = selector;
    const page = await this.#collect(options.signal, (signal) =>
      context.transports.session.listSessions(query, { ...options, signal }),
    );
    const items = page.items.map((item) => {
      const target = parseDesktopExecutionTarget(item.extra_data);
      const own = { ...(deviceId && { deviceId }), ...(eventStreamId && { eventStreamId }) };
      const ref = { sourceId: context.id, sessionId: item.id, ...own, ...target };
      return { ...item, ref: Object.freeze(ref) };
    });
    return { ...page, items, revision, stale: context.revision !== revision };
  }

  /** Returns all sessions of a source. One that moves to another page while they are read appears once. */
  async listAllSessions(
    query: SessionListQuery = {},
    selector: Selector = {},
    options: CollectionOptions = {},
  ): Promise<SessionList> {
    const items = new Map<string, ListedSession>();
    const unavailable = new Map<string, { device_id: string }>();
    const context = this.getContext(selector.sourceId);
    const { revision } = context;
    const seen = new Set<string | undefined>([query.cursor]);
    let { cursor } = query;
    for (let count = 0; count < maxPages; count++) {
      const page = await this.listSessions({ ...query, cursor }, selector, options);
      for (const item of page.items) {
        const { sourceId, deviceId = null, eventStreamId = null, sessionId } = item.ref;
        items.set(JSON.stringify([sourceId, deviceId, eventStreamId, sessionId]), item);
      }
      for (const device of page.unavailable_devices ?? [])
        unavailable.set(device.device_id, device);
      cursor = page.nextCursor;
      if (cursor === undefined) {
        const devices = [...unavailable.values()];
        return {
          items: [...items.values()],
          total: page.total,
          revision,
          stale: context.revision !== revision,
          ...(devices.length > 0 && { unavailable_devices: devices }),
        };
      }
      if (seen.has(cursor)) throw new Error('Session list pagination returned a repeated cursor');
      seen.add(cursor);
    }
    throw new Error(`Session list pagination exceeded MAX_PAGES (${maxPages})`);
  }

  /** Marks a session on another computer as read. */
  async markRemoteRead(
    mark: RemoteReadMark,
    selector: Selector = {},
    { signal }: Pick<CollectionOptions, 'signal'> = {},
  ): Promise<unknown> {
    if (selector.deviceId !== undefined || selector.eventStreamId !== undefined)
      throw new Error(
        'Remote unread APIs take device_id/event_stream_id in their explicit request, not the source selector',
      );
    const context = this.getContext(selector.sourceId);
    const { remoteUnread } = context.transports;
    if (!remoteUnread)
      throw new CloudTaskError('CAPABILITY_UNAVAILABLE', {
        reason: `${context.id} has no remote unread APIs`,
      });
    const result = await this.#collect(signal, (combined) =>
      remoteUnread.markRead(mark, { signal: combined }),
    );
    context.revision += 1;
    return result;
  }

  protected getContext(id = this.options.defaultSourceId): SourceContext {
    if (this.isDisposed) throw new Error('CloudSessionManager is disposed');
    const known = this.contexts.get(id);
    if (known) return known;
    const { sources, log } = this.options;
    const source = sources.find((candidate) => candidate.id === id);
    if (!source) throw new Error(`Unknown SessionSource: ${id}`);
    const transports = source.createTransports(log);
    const stop = transports.chat.subscribe((event) => this.onTransportEvent(context, event));
    const context: SourceContext = {
      id,
      transports,
      revision: 0,
      dispose() {
        stop();
        transports.chat.dispose();
      },
    };
    this.contexts.set(id, context);
    return context;
  }

  protected abortLists(reason: Error): void {
    this.#collections.abort(reason);
    this.#collections = new AbortController();
  }

  /** Runs a request beside the joined session, until `disconnect`. */
  #collect<Result>(
    signal: AbortSignal | undefined,
    request: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const combined = linkedAbort(this.#collections.signal, signal).signal;
    return untilAborted(request(combined), combined);
  }
}
