import type { Dispose } from '#shared/async/disposable.ts';
import { selectAgentEventProtocol } from '#shared/embedded-apps/agent-event-capabilities.ts';
import {
  AGENT_EVENT_FORMAT,
  type AgentEvent,
  type AgentEventDemand,
  type AgentEventEnvelope,
  type AgentEventErrorCode,
  MAX_AGENT_EVENT_MESSAGE_BYTES,
  MAX_EVENTS_PER_MESSAGE,
} from '#shared/embedded-apps/agent-event-records.ts';
import { appError, isAppError } from '#shared/embedded-apps/errors.ts';
import { measureJson } from '#shared/embedded-apps/json-data.ts';
import {
  AGENT_EVENT_DEMAND_METHOD,
  AGENT_EVENTS_V1_EXTENSION,
  AGENT_EVENTS_V2_EXTENSION,
  type AgentEventProtocol,
  createNonce,
} from '#shared/embedded-apps/protocol.ts';
import type { AppHostConnection } from '../app-connection/app-host-connection.ts';

export interface AgentEventObserver {
  receive: (events: readonly AgentEvent[]) => void;
  /** Nothing more will come. */
  end: (code: AgentEventErrorCode) => void;
}

export interface AgentEventSourceOptions {
  /** Follows the agent until the returned function is called. Rejects if it cannot be followed. */
  observe: (subscriptionId: string, observer: AgentEventObserver) => Promise<Dispose>;
  report: (error: unknown) => void;
}

const bound = new WeakSet<AppHostConnection>();
/** Leaves room for the message around the events. */
const maxEventBytes = MAX_AGENT_EVENT_MESSAGE_BYTES - 4096;

/** Returns what a host declares that forwards agent events. */
export function agentEventHostCapabilities(): Record<string, object> {
  const entry = {
    send: true,
    formats: [{ ...AGENT_EVENT_FORMAT }],
    source: 'desktop',
    sourceVersion: 1,
  };
  return {
    [AGENT_EVENTS_V1_EXTENSION]: entry,
    [AGENT_EVENTS_V2_EXTENSION]: { ...entry, demand: true },
  };
}

/** Forwards the agent's events to the document of a host's connection. Call it before the connection opens. */
export function bindAgentEventSource(
  bridge: AppHostConnection,
  options: AgentEventSourceOptions,
): void {
  if (bound.has(bridge) || bridge.getPeerCapabilities()) {
    const message = 'Agent events must be bound once before initialization';
    throw appError('ConfigurationError', message);
  }
  bound.add(bridge);
  let current: AgentEventFeed | undefined;
  const stop = (): void => {
    current?.stop();
    current = undefined;
  };
  const start = async (id: string, protocol: AgentEventProtocol): Promise<boolean> => {
    stop();
    const feed = new AgentEventFeed(bridge, { id, protocol, report: options.report });
    current = feed;
    return feed.start(options.observe);
  };
  bridge.setHandler(AGENT_EVENT_DEMAND_METHOD, async (params) => {
    const { revision, subscriptionId, active } = params as AgentEventDemand;
    if (active) return { revision, subscriptionId, active: await start(subscriptionId, 'v2') };
    if (current?.id === subscriptionId) stop();
    return { revision, subscriptionId, active: false };
  });
  bridge.addInitialized(() => {
    const app = bridge.getPeerCapabilities() ?? {};
    const protocol = selectAgentEventProtocol(app, bridge.getLocalCapabilities());
    // The newer protocol waits until the document asks.
    if (protocol === 'v1') return start(createNonce(), protocol);
    return undefined;
  });
  bridge.addClosing(stop);
}

interface FeedOptions {
  readonly id: string;
  readonly protocol: AgentEventProtocol;
  readonly report: (error: unknown) => void;
}

/** One subscription of a document. */
class AgentEventFeed {
  readonly id: string;
  readonly #bridge: AppHostConnection;
  readonly #options: FeedOptions;
  #lastNumber = 0;
  #sending: Promise<void> = Promise.resolve();
  #stopObserving: Dispose | undefined;
  #isOver = false;

  constructor(bridge: AppHostConnection, options: FeedOptions) {
    this.id = options.id;
    this.#bridge = bridge;
    this.#options = options;
  }

  async start(observe: AgentEventSourceOptions['observe']): Promise<boolean> {
    const observer = {
      receive: (events: readonly AgentEvent[]) => this.#receive(events),
      end: (code: AgentEventErrorCode) => this.#end(code),
    };
    try {
      const stop = await observe(this.id, observer);
      if (this.#isOver) stop();
      else this.#stopObserving = stop;
    } catch (error) {
      this.#options.report(error);
      // The answer tells the document in the newer protocol.
      if (this.#options.protocol === 'v1') this.#end('SOURCE_UNAVAILABLE');
      this.stop();
    }
    return !this.#isOver;
  }

  stop(): void {
    this.#isOver = true;
    this.#stopObserving?.();
    this.#stopObserving = undefined;
  }

  #receive(events: readonly AgentEvent[]): void {
    let batch: AgentEventEnvelope[] = [];
    let bytes = 0;
    const flush = (): void => {
      if (batch.length > 0) this.#send(batch);
      batch = [];
      bytes = 0;
    };
    for (const event of events) {
      if (this.#isOver) return;
      const size = measureJson(event, maxEventBytes) ?? Infinity;
      if (size > maxEventBytes) {
        flush();
        this.#end('EVENT_TOO_LARGE');
        return;
      }
      if (batch.length === MAX_EVENTS_PER_MESSAGE || bytes + size > maxEventBytes) flush();
      this.#lastNumber += 1;
      bytes += size;
      batch.push({
        format: { ...AGENT_EVENT_FORMAT },
        source: 'desktop',
        sourceVersion: 1,
        sequenceNumber: this.#lastNumber,
        event,
      });
    }
    flush();
  }

  /** Keeps the events within the connection's budget until they are sent. */
  #send(events: AgentEventEnvelope[]): void {
    try {
      const lease = this.#bridge.reserveAgentData(events);
      void this.#queue(false, { events: lease.value }).finally(() => lease.release());
    } catch (error) {
      this.#options.report(error);
      this.#end(isAppError(error, 'ResourceLimitError') ? 'DELIVERY_OVERFLOW' : 'PROTOCOL_ERROR');
    }
  }

  #end(code: AgentEventErrorCode): void {
    if (this.#isOver) return;
    void this.#queue(true, { reason: { code } });
    this.stop();
  }

  #queue(isTerminal: boolean, content: object): Promise<void> {
    const { protocol, report } = this.#options;
    const params = { ...(protocol === 'v2' && { subscriptionId: this.id }), ...content };
    this.#sending = this.#sending
      .then(async () => {
        // What was queued before the end still belongs to the document.
        if (this.#bridge.getState() !== 'ready') return;
        await this.#bridge.sendAgentNotification(isTerminal, params, protocol);
      })
      .catch(report);
    return this.#sending;
  }
}
