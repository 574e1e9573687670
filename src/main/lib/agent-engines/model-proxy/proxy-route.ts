import type { AnswerNotes, UpstreamFailure } from '../model-connections/model-connection.ts';
import type { ContextPolicy, ModelRequestContextBudget } from './context-budget.ts';
import type { ModelUpstream } from './model-upstreams.ts';
import type { OwnServer } from './own-server.ts';
import { ModelProxyRequestError } from './request-policy.ts';

/** Lets a side task of a turn, such as a review, make a limited number of model calls. */
export interface AuxiliaryRegistration {
  runtimeScopeId: string;
  sessionId: string;
  turnId: string;
  requestSetId: string;
  executionId: string;
  maxModelCalls: number;
}

/** The proxy's state for one engine runtime. */
export interface ProxyRoute {
  routeId: string;
  runtimeScopeId: string;
  sessionId?: string;
  /** The digest of the local key. The key itself is not kept. */
  tokenHash: string;
  upstream: ModelUpstream;
  controllers: Set<AbortController>;
  auxiliary: Map<string, AuxiliaryRegistration & { modelCalls: number }>;
  contextPolicy?: ContextPolicy;
  geminiNative: boolean;
  contextBudget: ModelRequestContextBudget;
  /** Holds what has been learned about the user's own server. An engine speaks one format with it. */
  ownServer?: OwnServer;
  lastFailure?: UpstreamFailure;
  /** Set once a request has offered tools. */
  answerNotes?: AnswerNotes;
}

/** Counts one call of an auxiliary execution and returns its attribution. Throws if no call is left. */
export function chargeAuxiliaryCall(
  route: ProxyRoute,
  executionId: string,
): Record<string, string> {
  const execution = route.auxiliary.get(executionId);
  if (!execution) {
    const message = 'The auxiliary execution is not registered';
    throw new ModelProxyRequestError(403, 'AUXILIARY_EXECUTION_UNKNOWN', message);
  }
  if (execution.modelCalls >= execution.maxModelCalls) {
    // A 429 would make the engine retry.
    const message = 'The auxiliary execution has no model calls left';
    throw new ModelProxyRequestError(403, 'AUXILIARY_BUDGET_EXCEEDED', message);
  }
  execution.modelCalls += 1;
  return { 'x-turn-id': execution.turnId, 'x-request-set-id': execution.requestSetId };
}
