import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { AgentEventEnd } from '#shared/embedded-apps/agent-event-records.ts';
import { appError } from '#shared/embedded-apps/errors.ts';
import type { AgentEventProtocol } from '#shared/embedded-apps/protocol.ts';
import type { AgentEventObservation } from './agent-event-observation.ts';
import type { AgentEventEndListener, AgentEventListener } from './types.ts';

/** Gives a second consumer inside the application access to the agent events. */
export class AgentEventRelay {
  readonly #observation: AgentEventObservation;
  readonly #endListeners: Set<AgentEventEndListener>;
  readonly #onPrepared: () => void;
  readonly #subscriptions = new Set<Dispose>();
  #isPreparing = true;
  #isDisposed = false;

  constructor(
    observation: AgentEventObservation,
    endListeners: Set<AgentEventEndListener>,
    onPrepared: () => void,
  ) {
    this.#observation = observation;
    this.#endListeners = endListeners;
    this.#onPrepared = onPrepared;
  }

  getProtocol(): AgentEventProtocol | undefined {
    return this.#isDisposed || this.#observation.isClosed ? undefined : this.#observation.protocol;
  }

  /** Returns why the events ended, if they did. Only version 1 keeps the reason. */
  getTerminalReason(): AgentEventEnd | undefined {
    const reason = this.#isDisposed ? undefined : this.#observation.endReason;
    return reason && { ...reason };
  }

  /** Returns a function that ends the subscription. */
  subscribe(listener: AgentEventListener, onTerminal: AgentEventEndListener): Dispose {
    if (this.#isDisposed || this.#observation.isClosed) {
      throw appError('ConnectionClosedError', 'Agent relay is closed');
    }
    // Wrapped, so that two subscriptions with the same functions end separately.
    const forward: AgentEventListener = (event) => listener(event);
    const forwardEnd: AgentEventEndListener = (reason) => onTerminal(reason);
    const unsubscribe = (): void => {
      if (!this.#subscriptions.delete(unsubscribe)) return;
      this.#endListeners.delete(forwardEnd);
      this.#observation.remove(forward);
    };
    this.#subscriptions.add(unsubscribe);
    this.#endListeners.add(forwardEnd);
    const reason = this.getTerminalReason();
    if (reason) onTerminal(reason);
    else this.#observation.add(forward);
    return unsubscribe;
  }

  /** Ends the preparation. Events that have waited for the relay are delivered. */
  finishHandshake(): void {
    if (!this.#isPreparing) return;
    this.#isPreparing = false;
    this.#onPrepared();
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    disposeAll(this.#subscriptions);
    this.finishHandshake();
  }
}
