import {
  type AgentEventDemand,
  validateAgentEventDemand,
} from '#shared/embedded-apps/agent-event-records.ts';
import { appError } from '#shared/embedded-apps/errors.ts';

interface StopHooks {
  demand: (demand: AgentEventDemand) => Promise<unknown>;
  onFailed: (error: Error) => void;
}

/** Tells the host to end subscriptions, one at a time. A newer stop replaces one that was not sent yet. */
export class StopDemands {
  readonly #hooks: StopHooks;
  #pending: AgentEventDemand | undefined;
  #isSending = false;
  #isClosed = false;

  constructor(hooks: StopHooks) {
    this.#hooks = hooks;
  }

  add(stop: AgentEventDemand): void {
    this.#pending = stop;
    if (!this.#isSending) void this.#sendAll();
  }

  close(): void {
    this.#isClosed = true;
    this.#pending = undefined;
  }

  async #sendAll(): Promise<void> {
    this.#isSending = true;
    try {
      while (this.#pending) {
        const stop = this.#pending;
        this.#pending = undefined;
        const answer = await this.#hooks.demand(stop);
        if (!this.#isClosed && !repeatsDemand(answer, stop)) {
          const text = 'Agent event stop acknowledgement does not match the request';
          throw appError('ProtocolError', text);
        }
      }
    } catch (cause) {
      this.#pending = undefined;
      if (this.#isClosed) return;
      const text = 'Unable to stop Agent event observation';
      this.#hooks.onFailed(appError('TransportError', text, { cause }));
    } finally {
      this.#isSending = false;
    }
  }
}

function repeatsDemand(answer: unknown, stop: AgentEventDemand): boolean {
  const result = validateAgentEventDemand(answer);
  if (!result.valid) return false;
  const { revision, subscriptionId, active } = result.value;
  return revision === stop.revision && subscriptionId === stop.subscriptionId && !active;
}
