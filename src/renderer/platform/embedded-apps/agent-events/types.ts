import type {
  AgentEventDemand,
  AgentEventEnd,
  AgentEventEnvelope,
} from '#shared/embedded-apps/agent-event-records.ts';

export type AgentEventListener = (event: AgentEventEnvelope) => unknown;
export type AgentEventEndListener = (reason: AgentEventEnd) => void;

export interface AgentEventHooks {
  /** Reports to the connection's current error observers. */
  report(error: Error): void;
  /** Returns a function that reports to the error observers of this moment. */
  captureReporter(): (error: Error) => void;
  /** Copies a value into the connection's memory budget. Throws if there is no room. */
  reserve<Value>(value: Value): { value: Value; release(): void };
  /** Returns whether the connection is ready or the application has confirmed its initialisation. */
  canReceive(): boolean;
  /** Sends a demand request and returns its result. */
  demand(demand: AgentEventDemand): Promise<unknown>;
  /** The host could not be told to stop, so the connection must fail. */
  stopFailed(error: Error): void;
}
