import type { AgentResponseEvent } from '#shared/apps/agents/response-events.ts';
import type { AgentAcceptanceSnapshot, AgentBinding, AgentResponse } from '../response-model.ts';

/** Who asks, and in which session. The signal fires when the worker that asks has ended. */
export interface AgentRequestContext {
  readonly binding: AgentBinding & { readonly signal?: AbortSignal };
  readonly agent: AgentAcceptanceSnapshot & { readonly scope?: AgentBinding };
  readonly appSessionId: string;
}

/** Has the agents of applications answer. Every operation checks its parameters. */
export interface AgentResponses {
  /** Accepts a request, or returns the response that was accepted under the same client request id. */
  create: (context: AgentRequestContext, params: unknown) => Promise<AgentResponse>;
  retrieve: (context: AgentRequestContext, responseId: string) => AgentResponse;
  listAppSession: (context: AgentRequestContext, params?: unknown) => object;
  /** Sends something to a session whose agent may be busy. */
  input: (context: AgentRequestContext, params: unknown) => object;
  cancel: (
    context: AgentRequestContext,
    responseId: string,
    params: unknown,
  ) => Promise<AgentResponse>;
  respond: (
    context: AgentRequestContext,
    responseId: string,
    params: unknown,
  ) => Promise<AgentResponse>;
  stream: (
    context: AgentRequestContext,
    responseId: string,
    options: {
      readonly startingAfter?: number;
      readonly includePreview?: boolean;
      readonly signal?: AbortSignal;
    },
  ) => AsyncIterable<AgentResponseEvent>;
  /** Returns the session that holds a response of the application. */
  findAppSession: (appId: string, responseId: string) => string | undefined;
  /** Ends the running responses that a worker has asked for, because the worker is gone. */
  invalidateBinding: (binding: AgentBinding) => Promise<void>;
}
