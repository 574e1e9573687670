import { AsyncLocalStorage } from 'node:async_hooks';

/** Describes the tool call on whose behalf upstream requests are sent. */
export interface UpstreamRequestContext {
  /** The turn's id. */
  correlationSource?: string;
  /** The task's id. */
  taskCorrelationSource?: string;
  modelAttribution?: { model?: string; safetyTag?: string };
  /** Identifies the agent's session without revealing the conversation's id. */
  agentSession?: string;
  /** Returns the user's message that the turn answers. */
  readQuery?: () => string;
}

const current = new AsyncLocalStorage<UpstreamRequestContext>();

export function runWithUpstreamRequestContext<Result>(
  context: UpstreamRequestContext,
  work: () => Result,
): Result {
  return current.run(context, work);
}

/** Runs work that outlives the current call, such as a connection or a timer, so that it is not attributed to it. */
export function runOutsideUpstreamRequestContext<Result>(work: () => Result): Result {
  return current.run({}, work);
}

export function getUpstreamRequestContext(): UpstreamRequestContext {
  return current.getStore() ?? {};
}
