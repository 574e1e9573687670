import { errorMessage } from '#shared/errors.ts';
import type { SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import type { AgentOutcome } from './agent-loop.ts';
import { ModelFailure } from './model/model-failure.ts';

export type TurnEnd = Omit<SdkResultMessage, 'type' | 'duration_ms' | 'session_id' | 'uuid'>;

export function endOf({ end, text, steps, usage, stopReason }: AgentOutcome): TurnEnd {
  const common = { num_turns: steps, usage, stop_reason: stopReason };
  if (end === 'completed') return { subtype: 'success', is_error: false, result: text, ...common };
  if (end === 'max-turns') {
    const errors = [`The agent stopped after ${steps} steps`];
    return { subtype: 'error_max_turns', is_error: true, errors, ...common };
  }
  // The user or a hook denied a call and asked for the turn to end.
  return {
    subtype: 'error',
    is_error: true,
    errors: text ? [text] : [],
    terminal_reason: 'interrupted',
    ...common,
  };
}

export function endOfFailure(error: unknown, signal: AbortSignal): TurnEnd {
  const common = { subtype: 'error', is_error: true, num_turns: 0 };
  if (signal.aborted) return { ...common, errors: [], terminal_reason: 'interrupted' };
  if (!(error instanceof ModelFailure)) return { ...common, errors: [errorMessage(error)] };
  return {
    ...common,
    errors: [error.reason],
    terminal_reason: error.kind,
    error_source: error.source,
  };
}

/** This is the result of "/compact" when there is nothing to summarise. */
export const nothingToCompact: TurnEnd = {
  subtype: 'error',
  is_error: true,
  num_turns: 0,
  errors: ['Compaction returned no result (status=7).'],
};
