import {
  type ExtensionCapabilities,
  findAgentEventObstacle,
  getHostAgentEvents,
  isSameFormat,
  selectAgentEventProtocol,
} from '#shared/embedded-apps/agent-event-capabilities.ts';
import {
  AGENT_EVENT_FORMAT,
  type AgentEventEnd,
  type AgentEventEnvelope,
  type AgentEventErrorCode,
  MAX_AGENT_EVENT_MESSAGE_BYTES,
  validateAgentEventDemand,
  validateAgentEventErrorParams,
  validateAgentEventsParams,
  validateAgentEventsV2Params,
  validateAgentEventV2ErrorParams,
} from '#shared/embedded-apps/agent-event-records.ts';
import { appError } from '#shared/embedded-apps/errors.ts';
import { measureJson } from '#shared/embedded-apps/json-data.ts';
import {
  AGENT_EVENT_METHODS,
  type AgentEventProtocol,
  createNonce,
} from '#shared/embedded-apps/protocol.ts';
import { AgentEventRelay } from './agent-event-relay.ts';
import { AgentSubscription } from './agent-subscription.ts';
import { StopDemands } from './stop-demands.ts';
import type { AgentEventEndListener, AgentEventHooks, AgentEventListener } from './types.ts';

/**
 * The application's side of the agent event extension. In version 1 the host sends events as soon as the
 * connection is ready. In version 2 it sends them while a subscription lasts. Any breach of order, source or format
 * ends the subscription with a coded reason, and the connection stays up.
 */
export class AgentEventObservation {
  readonly #capabilities: ExtensionCapabilities;
  readonly #hooks: AgentEventHooks;
  readonly #stops: StopDemands;
  readonly #endListeners = new Set<AgentEventEndListener>();
  #listeners: readonly AgentEventListener[] = [];
  #host: ExtensionCapabilities | undefined;
  #protocol: AgentEventProtocol | undefined;
  #current: AgentSubscription | undefined;
  #revision = 0;
  #isNegotiated = false;
  #isReady = false;
  #isClosed = false;
  #hasRelay = false;
  #isPreparingRelay = false;
  /** Kept in version 1, whose only subscription ends for good, for relay subscribers that come later. */
  #endReason: AgentEventEnd | undefined;

  constructor(capabilities: ExtensionCapabilities, hooks: AgentEventHooks) {
    this.#capabilities = capabilities;
    this.#hooks = hooks;
    this.#stops = new StopDemands({
      demand: (stop) => hooks.demand(stop),
      onFailed: (error) => hooks.stopFailed(error),
    });
  }

  get protocol(): AgentEventProtocol | undefined {
    return this.#protocol;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  get endReason(): AgentEventEnd | undefined {
    return this.#endReason;
  }

  /** Chooses the version from both ends' capabilities. Called when the initialisation result arrives. */
  negotiate(host: ExtensionCapabilities): void {
    this.#host = host;
    this.#protocol = selectAgentEventProtocol(this.#capabilities, host);
    this.#isNegotiated = true;
    if (this.#protocol === 'v1') this.#current = new AgentSubscription('v1', 0);
  }

  ready(host: ExtensionCapabilities): void {
    if (!this.#isNegotiated) this.negotiate(host);
    this.#isReady = true;
    if (this.#protocol === 'v1') {
      if (this.#current) this.#current.isAcknowledged = true;
      this.#flush();
    } else this.#subscribe();
  }

  add(listener: AgentEventListener): void {
    if (typeof listener !== 'function') {
      throw appError('ConfigurationError', 'Expected an Agent event listener');
    }
    const isFirst = this.#listeners.length === 0;
    this.#listeners = [...this.#listeners, listener];
    if (!isFirst || !this.#isReady) return;
    if (this.#protocol === 'v1') this.#flush();
    else this.#subscribe();
  }

  remove(listener: AgentEventListener): void {
    const index = this.#listeners.indexOf(listener);
    if (index < 0) return;
    this.#listeners = this.#listeners.toSpliced(index, 1);
    if (this.#listeners.length === 0 && this.#protocol !== 'v1') this.#end();
  }

  /** Returns whether a notification belongs to the current subscription. */
  accepts(params: unknown, version: AgentEventProtocol = 'v2'): boolean {
    if (this.#isClosed || !this.#isNegotiated) return false;
    if (version !== this.#protocol) {
      this.#fail('PROTOCOL_ERROR');
      return false;
    }
    if (!this.#current || version === 'v1') return this.#current !== undefined;
    if (this.#listeners.length === 0 || typeof params !== 'object' || params === null) return false;
    const id = Object.getOwnPropertyDescriptor(params, 'subscriptionId')?.value as unknown;
    return id === this.#current.id;
  }

  /** Handles an events notification, or the terminal error that ends a subscription. */
  receive(params: unknown, isTerminal = false, version: AgentEventProtocol = 'v2'): void {
    if (!this.accepts(params, version)) return;
    if (!this.#hooks.canReceive()) {
      this.#fail('PROTOCOL_ERROR');
    } else if (isTerminal) {
      const validate =
        version === 'v1' ? validateAgentEventErrorParams : validateAgentEventV2ErrorParams;
      const result = validate(params);
      this.#fail(result.valid ? result.value.reason.code : 'PROTOCOL_ERROR');
    } else this.#receiveEvents(params, version);
  }

  #receiveEvents(params: unknown, version: AgentEventProtocol): void {
    const subscription = this.#current!;
    const validate = version === 'v1' ? validateAgentEventsParams : validateAgentEventsV2Params;
    const result = validate(params);
    if (!result.valid) {
      this.#fail('PROTOCOL_ERROR');
      return;
    }
    const message = { jsonrpc: '2.0', method: AGENT_EVENT_METHODS[version].events, params };
    const bytes = measureJson(message, MAX_AGENT_EVENT_MESSAGE_BYTES) ?? Infinity;
    if (bytes > MAX_AGENT_EVENT_MESSAGE_BYTES) {
      this.#fail('EVENT_TOO_LARGE');
      return;
    }
    const { events } = result.value;
    if (subscription.isAcknowledged && !this.#waitsForRelay) {
      this.#deliver(subscription, events);
      return;
    }
    try {
      if (!subscription.hasRoomFor(events.length, bytes)) throw new RangeError('The queue is full');
      const { value, release } = this.#reserve(events);
      subscription.enqueue({ events: value, bytes, release });
    } catch {
      this.#fail('DELIVERY_OVERFLOW');
    }
  }

  #reserve<Value>(value: Value): { value: Value; release: () => void } {
    const lease = this.#hooks.reserve(value);
    return { value: lease.value, release: () => lease.release() };
  }

  /** While a relay is being prepared, its first subscriber must get the events from the beginning. */
  get #waitsForRelay(): boolean {
    return this.#protocol === 'v1' && this.#isPreparingRelay && this.#listeners.length === 0;
  }

  /** Starts a version 2 subscription if somebody listens. */
  #subscribe(): void {
    if (this.#isClosed || this.#current || this.#listeners.length === 0) return;
    this.#revision += 1;
    const subscription = new AgentSubscription(createNonce(), this.#revision);
    this.#current = subscription;
    const obstacle = findAgentEventObstacle(this.#host, 'v2', AGENT_EVENT_FORMAT);
    if (obstacle) this.#fail(obstacle, { tellHost: false });
    else void this.#demand(subscription);
  }

  async #demand(subscription: AgentSubscription): Promise<void> {
    const { id: subscriptionId, revision } = subscription;
    const isCurrent = (): boolean => !this.#isClosed && this.#current === subscription;
    let answer: unknown;
    try {
      answer = await this.#hooks.demand({ revision, subscriptionId, active: true });
    } catch {
      if (isCurrent()) this.#fail('SOURCE_UNAVAILABLE');
      return;
    }
    if (!isCurrent()) return;
    const result = validateAgentEventDemand(answer);
    const isAnswer =
      result.valid &&
      result.value.revision === revision &&
      result.value.subscriptionId === subscriptionId;
    if (!isAnswer) this.#fail('PROTOCOL_ERROR');
    else if (!result.value.active) this.#fail('SOURCE_UNAVAILABLE');
    else {
      subscription.isAcknowledged = true;
      this.#flush();
    }
  }

  #flush(): void {
    const subscription = this.#current;
    if (!subscription || !this.#isReady || this.#waitsForRelay) return;
    for (const { events, release } of subscription.takeQueue()) {
      try {
        if (this.#current === subscription) this.#deliver(subscription, events);
      } finally {
        release();
      }
    }
  }

  #deliver(subscription: AgentSubscription, events: readonly AgentEventEnvelope[]): void {
    const version = this.#protocol ?? 'v2';
    const source = getHostAgentEvents(this.#host, version)?.source;
    for (const envelope of events) {
      const hasAudience = version === 'v1' || this.#listeners.length > 0;
      if (this.#current !== subscription || !hasAudience) return;
      const isExpected =
        envelope.sequenceNumber === subscription.nextSequence &&
        envelope.source === source &&
        isSameFormat(envelope.format, AGENT_EVENT_FORMAT);
      if (!isExpected) {
        this.#fail('PROTOCOL_ERROR');
        return;
      }
      subscription.nextSequence += 1;
      this.#callListeners(envelope);
    }
  }

  #callListeners(envelope: AgentEventEnvelope): void {
    const report = this.#hooks.captureReporter();
    const reportFailure = (cause: unknown): void =>
      report(appError('ListenerError', 'SDK listener failed', { cause }));
    for (const listener of this.#listeners) {
      try {
        Promise.resolve(listener(envelope)).catch(reportFailure);
      } catch (error) {
        reportFailure(error);
      }
    }
  }

  /** Ends the current subscription because of a breach or because the host ended it. */
  #fail(code: AgentEventErrorCode, { tellHost = true } = {}): void {
    if (!this.#current) return;
    if (this.#protocol === 'v1') this.#endReason = { code };
    this.#announceEnd(code);
    this.#end({ tellHost });
    const error = appError('AgentEventError', `Agent event observation ended: ${code}`);
    this.#hooks.report(Object.assign(error, { code }));
  }

  #announceEnd(code: AgentEventErrorCode): void {
    const listeners = [...this.#endListeners];
    for (const listener of listeners) {
      try {
        listener({ code });
      } catch {
        // Every listener learns of the end, whatever the others do.
      }
    }
  }

  #end({ tellHost = true } = {}): void {
    const subscription = this.#current;
    if (!subscription) return;
    this.#current = undefined;
    for (const { release } of subscription.takeQueue()) release();
    if (this.#protocol === 'v1' || !tellHost || this.#isClosed || !this.#isReady) return;
    this.#revision += 1;
    const { id: subscriptionId } = subscription;
    this.#stops.add({ revision: this.#revision, subscriptionId, active: false });
  }

  /** Lets a second consumer inside the application take part from the first event on. */
  prepareRelay(): AgentEventRelay {
    if (this.#isClosed || this.#isNegotiated || this.#hasRelay) {
      throw appError('ConfigurationError', 'Prepare one Agent relay before connecting');
    }
    this.#hasRelay = true;
    this.#isPreparingRelay = true;
    return new AgentEventRelay(this, this.#endListeners, () => {
      this.#isPreparingRelay = false;
      this.#flush();
    });
  }

  /** Ends everything when the connection closes. */
  stop(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#stops.close();
    this.#announceEnd('SOURCE_UNAVAILABLE');
    this.#end({ tellHost: false });
    this.#listeners = [];
    this.#endListeners.clear();
    this.#endReason = undefined;
  }
}
