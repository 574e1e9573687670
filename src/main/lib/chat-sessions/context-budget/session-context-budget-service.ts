import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelExecutionHarness, ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { type HistoryMessage, microCompactHistory } from './micro-compaction.ts';
import {
  buildNormalizedMessages,
  estimateTokens,
  estimatorVersion,
  type RequiredInput,
} from './normalized-messages.ts';

/** Reports that a turn's input cannot be made to fit its model. */
export class SessionContextBudgetError extends CodedError {
  declare readonly code: 'session_context_input_too_large' | 'session_context_recovery_unavailable';
}

interface BudgetRequest extends RequiredInput {
  subChatId: string;
  route: Pick<
    ModelExecutionRouteV2,
    'harness' | 'apiProtocol' | 'limits' | 'catalogVersion' | 'catalogScopeId'
  >;
  history: readonly HistoryMessage[];
  /** Stores the whole history where the agent can read it, and returns a short note that says where. */
  offloadHistory?: (history: readonly HistoryMessage[]) => string;
}

interface Reduction {
  action: 'pass-through' | 'host-checkpoint' | 'offloaded';
  /** The history to send. */
  history: readonly HistoryMessage[];
}

interface BudgetDecision extends Reduction {
  /** Identifies the reduced history. */
  checkpoint?: string;
  originalEstimatedInputTokens: number;
  estimatedInputTokens: number;
  inputBudgetTokens: number;
  estimatorVersion: string;
}

/** The share of the input limit that an engine keeps for its own prompt, its tools and the turn's work. */
const nativeContextReserves: Partial<Record<ModelExecutionHarness, number>> = {
  'dovri-cli': 0.5,
  opencode: 0.5,
  codex: 0.5,
  vudivadaz: 0.5,
};

/** Decides how much of a conversation's history fits into the input of a turn. */
export class SessionContextBudgetService {
  readonly #log: CategoryLogger;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /** Throws a `SessionContextBudgetError` if the required input, or the latest history with it, does not fit. */
  evaluate(request: BudgetRequest): BudgetDecision {
    const { harness, apiProtocol, limits, catalogVersion, catalogScopeId } = request.route;
    const { contextWindow = Infinity, maxInputTokens = Infinity, maxOutputTokens = 0 } = limits;
    const reserve = nativeContextReserves[harness] ?? 0;
    // Some routes allow output as long as the whole window, which would leave no room for input.
    const inputLimit = Math.max(contextWindow - maxOutputTokens, contextWindow / 2);
    const inputBudgetTokens = Math.floor(Math.min(maxInputTokens, inputLimit) * (1 - reserve));
    const estimate = (history: readonly HistoryMessage[]): number =>
      estimateTokens(buildNormalizedMessages(request, history));

    const { action, history } = reduceHistory(request, inputBudgetTokens - estimate([]));
    this.#log.info('Session context budget evaluated', {
      subChatId: request.subChatId.slice(-8),
      harness,
      apiProtocol,
      catalogVersion,
      catalogScopeIdSuffix: catalogScopeId.slice(-8),
      nativeContextReserveApplied: reserve > 0,
      contextAction: action,
      estimatorVersion,
    });
    return {
      action,
      history,
      ...(action !== 'pass-through' && { checkpoint: canonicalJsonDigest(history) }),
      originalEstimatedInputTokens: estimate(request.history),
      estimatedInputTokens: estimate(history),
      inputBudgetTokens,
      estimatorVersion,
    };
  }
}

function reduceHistory({ history, offloadHistory }: BudgetRequest, budget: number): Reduction {
  if (budget < 0) throw new SessionContextBudgetError('session_context_input_too_large');
  if (estimateTokens(history) <= budget) return { action: 'pass-through', history };
  const compacted = microCompactHistory(history);
  if (estimateTokens(compacted) <= budget) return { action: 'host-checkpoint', history: compacted };
  if (offloadHistory) {
    const note = { role: 'system', content: offloadHistory(history) } as const;
    const remaining = budget - estimateTokens([note]);
    if (remaining >= 0)
      return { action: 'offloaded', history: [note, ...takeNewest(compacted, remaining)] };
  }
  const newest = takeNewest(compacted, budget);
  if (newest.length > 0) return { action: 'host-checkpoint', history: newest };
  throw new SessionContextBudgetError('session_context_recovery_unavailable');
}

function takeNewest(history: readonly HistoryMessage[], budget: number): HistoryMessage[] {
  let used = 0;
  const lastDropped = history.findLastIndex((message) => {
    used += estimateTokens([message]);
    return used > budget;
  });
  return history.slice(lastDropped + 1);
}
